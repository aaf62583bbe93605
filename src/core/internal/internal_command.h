// Commands of the firmware's own to a drive. Results are the `driver_status` of the physical
// request, whose error fields and sense data tell more.
//
//   const uint32_t result = run_internal_command(
//       {.opcode = SCSI_READ_16, .drive = drive, .buffer = buffer, .lba = lba, .length = bytes});
//   if (command_failed(result)) ...
#pragma once

#include <cstdint>

#include "src/base/scsi_codes.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"

// Opcodes that the table of SCSI opcodes lacks.
constexpr uint8_t SMP_REQUEST_OPCODE = 0x40;  // with `p_request_type` platform_SMP
constexpr uint8_t SCSI_SECURITY_IN = 0xA2;

// `options`; for most opcodes it is the page, the mode or the service action instead.
enum internal_option : uint8_t {
  // Of READ, WRITE, START STOP UNIT, SEND DIAGNOSTIC and SMP: the logical request keeps these.
  option_keep_request_type = 0x40,
  option_keep_unit = 0x80,
  option_start = 0x01,  // START STOP UNIT
  option_immediate = 0x02,
  option_repeat_mask = 0x07,      // WRITE: so many copies of the buffer, one after the other,
  option_second_buffer = 0x08,    // each behind a copy of `second_buffer`
  option_read_xor = 0x20,         // READ: also into `parity_buffer_address`
  option_smp_two_buffers = 0x10,  // SMP: the response lies smp_response_offset into the buffer
  option_report_opcodes = 0x10,   // MAINTENANCE IN: its only form
  option_supported_pages = 0xFF,  // INQUIRY: page 0; 0 asks for the standard data
};
constexpr uint32_t smp_response_offset = 48;

constexpr uint32_t keep_retry_count = 1;  // in `flags`: the caller has set the request's

struct internal_command_desc;
// Puts the ATA registers into `scsi_cdb` of the descriptor's physical request.
using taskfile_routine = void (*)(internal_command_desc& command);

struct internal_command_desc {
  uint8_t opcode;  // SCSI_KR_SEP_PASS_THRU_10: the caller has built the CDB
  uint8_t subpage_code;
  uint32_t drive;
  uint8_t options;
  uint8_t wait;  // 1: the calling task waits for the end
  uint8_t dma_field;
  uint8_t cdb_byte6;
  void* second_buffer;
  uint32_t second_length;
  void* buffer;  // from SHRAM or XRRAM: the drive moves the data itself
  uint64_t lba;
  uint32_t length;  // bytes
  lreq_struct* logical;
  preq_struct* physical;
  taskfile_routine taskfile_filler;
  uint32_t flags;
};

// What most callers want: waits, and goes through the own physical request of `logical`, which
// keeps the error fields. Without `logical` the calling task's reserved one serves.
uint32_t run_internal_command(internal_command_desc command);

// For callers that prepare the physical request, or send several under one logical request. Set
// `physical_count` first. When it falls to 0 the logical request's callback runs, or the calling
// task is woken, also without `wait`. The physical request stays the caller's.
// A nonzero result without `wait` means that nothing was started.
uint32_t internal_command(internal_command_desc& command);
// The same without making the physical request the logical one's.
uint32_t __internal_command(internal_command_desc& command);
// For those that were sent without `wait`.
void wait_for_internal_commands(const lreq_struct& logical);
// A command without data that nobody waits for. The CMPLT task runs `ended` on its logical request,
// which has a physical one. False: nothing was started, and `ended` doesn't run.
bool begin_internal_command(uint8_t opcode, uint32_t drive,
                            callback_result (*ended)(lreq_struct*, void* context, uint8_t),
                            void* context);

// In the following a null `logical` stands for the calling task's reserved request.
uint32_t internal_test_unit_ready(uint32_t drive, lreq_struct* logical);
// Asks once more if the drive first reports its reset.
uint32_t test_unit_ready_after_reset(uint32_t drive, lreq_struct* logical);
// Resets the drive before the last try; `retry` allows two more tries, 5 s apart, before that. A
// SAS drive that only waits to be started counts as ready.
uint32_t test_unit_ready_with_retries(uint32_t drive, lreq_struct* logical, bool retry);
uint32_t internal_request_sense(uint32_t drive, lreq_struct* logical);

struct internal_sense_result {
  uint8_t iop_error;
  uint8_t scsi_status;
  uint8_t asc;  // FFh without sense data, as `ascq`
  uint8_t sense_key;
  uint32_t information;  // 0 unless valid
  uint8_t ascq;
};
// Up to two attempts, or three if the drive is reset. `buffer` goes to the drive; without one, a
// transfer buffer is taken for the time. `copy_out` gets `length` bytes of it afterwards. Each
// pointer may be null.
uint32_t internal_command_with_sense(uint32_t drive, lreq_struct* logical, uint8_t opcode,
                                     uint8_t options, void* copy_out, void* buffer, uint32_t length,
                                     internal_sense_result* result);

// A CDB of the caller's, to the maker's own drives and enclosures: 27h sends data, others fetch it.
uint32_t internal_raw_cdb_command(uint32_t drive, const uint8_t (&cdb)[10], void* buffer,
                                  uint32_t length);
