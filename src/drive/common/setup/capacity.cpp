// A drive's size, and with it the place of its reserved area. Declared in parameters.h.
#include <algorithm>
#include <bit>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/reserved_area.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/parameters.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/ris/state/drive_failure.h"

namespace {

struct short_capacity_data {
  be32 last_block;  // all ones: the drive is larger than this can say
  be32 block_size;
};

struct long_capacity_data {
  be64 last_block;
  be32 block_size;
  uint8_t protection;
  uint8_t exponents;
  be16 lowest_aligned_block;
  uint8_t reserved[16];
};
static_assert(offsetof(long_capacity_data, lowest_aligned_block) == 14);
static_assert(sizeof(long_capacity_data) == 32);

struct capacity {
  uint64_t blocks = 0;
  uint32_t block_size = 0;
  uint8_t physical_shift = 0;
  uint32_t misalignment = 0;
};

// A drive may claim physical blocks of up to 16 MiB. Those of real ones are far smaller, and a
// repair has no locks for more.
uint8_t physical_shift_of(const long_capacity_data& data) {
  constexpr int largest_shift = std::countr_zero(largest_physical_block);
  return static_cast<uint8_t>(std::min(data.exponents & 0x0F, largest_shift));
}

// Fails the drive when it won't tell.
uint32_t ask_capacity(uint32_t drive, lreq_struct& request, std::span<uint8_t> buffer,
                      capacity& result) {
  constexpr uint8_t whole_medium = 1;  // 0 would set the partial-medium indicator
  const uint32_t short_status = drive_read_page(drive, &request, SCSI_RD_CAPACITY_10, whole_medium,
                                                buffer.first(sizeof(short_capacity_data)));
  if (command_failed(short_status)) {
    drive_fail_setup(drive, request, failure_read_capacity, "READ_CAPACITY FAILED");
    return std::max(short_status, status_refused);
  }
  const auto short_data = page_in<short_capacity_data>(buffer);

  constexpr uint8_t read_capacity_16 = 0x10;
  internal_sense_result sense;
  const uint32_t status = drive_read_page(drive, &request, SCSI_SRV_ACTION_IN, read_capacity_16,
                                          buffer.first(sizeof(long_capacity_data)), &sense);
  if (!command_failed(status)) {
    const auto& data = page_in<long_capacity_data>(buffer);
    result = {data.last_block + 1, data.block_size, physical_shift_of(data),
              data.lowest_aligned_block & 0x3FFFu};
  } else if (sense.sense_key == sense_illegal_request || short_data.last_block != UINT32_MAX) {
    result = {uint64_t{short_data.last_block} + 1, short_data.block_size};
  } else {
    drive_fail_setup(drive, request, failure_read_capacity, "READ_CAPACITY_16 FAILED");
    return status;
  }
  return 0;
}

uint32_t hold_misaligned(uint32_t drive, uint32_t misalignment) {
  log_error("READ_CAPACITY_16: D%03u physical block alignment 0x%08X != 0\n", drive, misalignment);
  drive_hold_as_non_disk(drive);
  drive_params[drive].init_failure_reason = failure_invalid_capacity;
  drive_note_setup_failure(drive, "INVALID PBLOCK ALIGNMENT");
  return status_refused;
}

}  // namespace

uint32_t set_drive_param_read_capacity(uint32_t drive, lreq_struct* request,
                                       std::span<uint8_t> buffer) {
  if (drive >= PALMGR.MaxDrivesOnCtlr) return status_no_such_drive;
  if (!request) request = get_thread_logical();
  stack_lock_guard lock;
  capacity size;
  if (const uint32_t status = ask_capacity(drive, *request, buffer, size)) return status;
  if (size.misalignment) return hold_misaligned(drive, size.misalignment);

  // The shift of 1536 is that of 512: such a drive must not get past here.
  if (!std::has_single_bit(size.block_size)) {
    log_error("%s D%03u logical_block_size=%u bytes is not a factor of 2\n",
              "set_drive_param_read_capacity", drive, size.block_size);
    drive_hold_as_non_disk(drive);
    return status_refused;
  }
  if (drive_is_held_zoned(drive)) debug_printf(0, "Skipping REPORT_ZONES for SW RAID\n");

  const auto shift = static_cast<uint8_t>(std::countr_zero(size.block_size));
  const uint64_t reserved_blocks = reserved_area_bytes >> shift;
  if (size.blocks <= reserved_blocks) {
    drive_fail_setup(drive, *request, failure_invalid_capacity, "DRIVE TOO SMALL");
    return status_refused;
  }
  drive_params_entry& entry = drive_params[drive];
  const bool is_known = entry.blocks == size.blocks &&
                        entry.logical_block_size_shift_factor == shift &&
                        entry.physical_block_size_shift_factor == size.physical_shift;
  if (is_known) return 0;  // it is set up anew in service, as after new firmware
  // Together, for whoever sees `blocks` may write to the reserved area.
  entry.logical_block_size_shift_factor = shift;
  entry.physical_block_size_shift_factor = size.physical_shift;
  entry.metadata_start = size.blocks - reserved_blocks;
  entry.blocks = size.blocks;
  return 0;
}
