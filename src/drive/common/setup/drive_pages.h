// The pages in which a drive describes itself. Without a request the calling task's own is used.
// Buffers are memory that drives can reach, and are cleared before each read.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/setup/log_pages.h"

// The record at the start of a buffer that is large enough for it.
template <class Page>
Page& page_in(std::span<uint8_t> buffer) {
  static_assert(alignof(Page) == 1);
  return *reinterpret_cast<Page*>(buffer.data());
}

// Tries a second time, unless the drive doesn't know the command. Returns the `driver_status`.
uint32_t drive_read_page(uint32_t drive, lreq_struct* request, uint8_t opcode, uint8_t page,
                         std::span<uint8_t> buffer, internal_sense_result* sense = nullptr);

// What the routines of the set-up return besides the status of a command.
constexpr uint32_t status_refused = FATAL_ERROR;
constexpr uint32_t status_no_such_drive = BAD_REQUEST;

// INQUIRY: vital product data.

struct vpd_header {
  uint8_t peripheral;
  uint8_t code;
  be16 length;
};

template <class Page>
uint32_t read_vpd_page(uint32_t drive, lreq_struct* request, std::span<uint8_t> buffer) {
  return drive_read_page(drive, request, SCSI_INQUIRY, Page::code, buffer.first(sizeof(Page)));
}

// MODE SENSE (6) and MODE SELECT (6).

enum mode_page_code : uint8_t {
  mode_error_recovery = 0x01,
  mode_disk_geometry = 0x04,
  mode_caching = 0x08,
  mode_control = 0x0A,
  mode_port = 0x19,
  mode_informational_exceptions = 0x1C,
};
enum mode_values : uint8_t { mode_current = 0x00, mode_changeable = 0x40, mode_saved = 0xC0 };
enum caching_flag : uint8_t { caching_no_read_ahead = 0x01, caching_write_cache = 0x04 };

struct mode_page {
  uint8_t header[4];
  uint8_t block_descriptor[8];
  uint8_t code;
  uint8_t length;
  uint8_t flags;
  uint8_t more_flags;
  uint8_t other_fields[16];
  be16 rotation_rate;  // of the disk geometry page
  uint8_t rest[3];
};
static_assert(offsetof(mode_page, flags) == 14 && offsetof(mode_page, rotation_rate) == 32);
static_assert(sizeof(mode_page) == 37);

uint32_t read_mode_page(uint32_t drive, lreq_struct* request, mode_page_code code,
                        mode_values values, mode_page& page,
                        internal_sense_result* sense = nullptr);
enum class mode_save : uint8_t { no = 0, yes = 1 };
uint32_t write_mode_page(uint32_t drive, lreq_struct* request, mode_save save, mode_page& page);

// LOG SENSE of a page's cumulative values. Returns the bytes received: 0 when it failed.
uint32_t read_log_page(uint32_t drive, lreq_struct& request, uint8_t code,
                       std::span<uint8_t> buffer);

// Reads one block of an ATA log, by READ LOG or by the older SMART READ LOG. False when the drive
// doesn't give it.
constexpr uint32_t ata_log_size = 512;
constexpr uint8_t ata_statistics_log = 0x04;
bool read_ata_log(uint32_t drive, lreq_struct& request, uint8_t address, std::span<uint8_t> buffer,
                  uint8_t page = 0);
bool read_smart_log(uint32_t drive, lreq_struct& request, uint8_t address,
                    std::span<uint8_t> buffer);
// Looks the log up in the drive's directory of logs, which it reads into the buffer.
bool drive_has_ata_log(uint32_t drive, lreq_struct& request, uint8_t address,
                       std::span<uint8_t> buffer);
// Reads a table of SMART values, as SMART READ DATA does. `filler` fills in the command's
// registers.
bool read_smart_table(uint32_t drive, lreq_struct& request, taskfile_routine filler,
                      std::span<uint8_t> buffer);
