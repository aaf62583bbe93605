// A firmware request as a tool stores it in a drive's reserved area: this header, a list of
// instructions, and the image. The stack leaves the tool's own fields as they are.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/byte_order.h"

inline constexpr char ddff_version[4] = {'0', '2', '0', '2'};  // the newest format we know
constexpr uint32_t ddff_magic = 0x436C4272;

enum ddff_status : uint32_t {
  ddff_staged = 0x01,
  ddff_pending = 0x02,  // to be flashed at the next start
  ddff_flashing = 0x04,
  ddff_cancelled = 0x08,
  ddff_completed = 0x10,
  ddff_failed = 0x20,
  ddff_held = 0x40,
  ddff_status_mask = 0x7F,
};

enum ddff_option : uint32_t {
  ddff_list_only = 0x01,  // the instructions are printed, not executed
  ddff_allow_lower_revision = 0x02,
  ddff_allow_same_revision = 0x04,
  ddff_keep_redundancy = 0x08,  // no unit may have more drives in a flash than it can spare
  ddff_immediate = 0x10,        // not supported
};

struct ddff_failure_record {
  le32 instruction_offset;  // in the list; its length when the image is at fault
  uint8_t drive;
  uint8_t box;
  uint8_t unit;
  uint8_t reserved;
  uint8_t completion_status;
  uint8_t sense_key;
  uint8_t asc;
  uint8_t ascq;
};
static_assert(sizeof(ddff_failure_record) == 12);

struct ddff_first_block {
  le32 magic;
  le32 length;
  le32 crc;  // of the rest of this block
  uint8_t tool_12[4];
  le32 status_length;
  le32 status_crc;
  le32 data_offset;  // the data is the descriptor and the instructions
  le32 data_length;
  le32 data_crc;
  le32 image_offset;
  le32 image_length;
  le32 image_crc;
};
static_assert(sizeof(ddff_first_block) == 48);

struct ddff_status_block {
  le32 length;
  le32 summary;  // only in the reply to SENSE_DRIVE_FW_STATUS
  le32 status;   // ddff_status
  uint8_t tool_12[8];
  le32 date;  // when it was cancelled, completed or failed
  le32 time;
  char revision_before[4];
  ddff_failure_record failure;
};
static_assert(sizeof(ddff_status_block) == 44);

struct ddff_descriptor {
  le32 length;
  le32 options;  // ddff_option
  uint8_t tool_8[36];
  char target_revision[4];
  char format_version[4];
  char vendor_id[8];
  char product_id[16];
  char built_for_revision[4];
  uint8_t tool_80[20];
  le32 list_offset;  // from the data offset
  le32 instruction_count;
  le32 instruction_size;
};
static_assert(offsetof(ddff_descriptor, target_revision) == 44);
static_assert(sizeof(ddff_descriptor) == 112);

struct ddff_header {
  ddff_first_block first;
  ddff_status_block state;
  ddff_descriptor descriptor;
};
static_assert(sizeof(ddff_header) == 204);

enum ddff_instruction_type : uint8_t {
  ddff_scsi_instruction = 'S',
  ddff_controller_instruction = 'C'
};

// Which outcome of a SCSI instruction's last attempt lets the list go on.
enum ddff_outcome_check : uint16_t {
  ddff_accept_any = 0x01,
  ddff_match_key = 0x10,
  ddff_match_key_asc = 0x20,
  ddff_match_key_asc_ascq = 0x40,
};

constexpr uint32_t ddff_always_transfers = 0x2;  // in `flags`: even with a length of 0

enum ddff_controller_command : uint8_t { ddff_pause = 1, ddff_reset_device = 2 };

struct ddff_controller_operation {
  uint8_t command;
  le16 pause_milliseconds;
};

static_assert(sizeof(ddff_controller_operation) == 3);

struct ddff_instruction {
  uint8_t type;
  uint8_t timeout_seconds;
  le16 outcome_check;
  le32 flags;
  le32 data_offset;  // in the image
  le32 data_length;
  le16 attempts;
  le16 reissue_milliseconds;
  uint8_t expected_key;
  uint8_t expected_asc;
  uint8_t expected_ascq;
  uint8_t cdb_length;
  uint8_t cdb[16];  // or a ddff_controller_operation
};
static_assert(sizeof(ddff_instruction) == 40);
