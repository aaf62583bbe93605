// The seek test keeps the heads of chosen drives moving while their LEDs blink.
#include "project_ostrel/locks.h"
#include "src/base/random.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"

interlocked<uint8_t> seek_test_active;

namespace {

constexpr uint8_t seek_patterns = blink_full_stroke | blink_sweep;
constexpr uint32_t sweep_steps = 6;

// Only the BKGND task touches these.
uint32_t first_step;  // of the next round
random_numbers random_targets;

uint64_t seek_target(uint8_t pattern, uint32_t step, uint64_t blocks) {
  if (blocks == 0) return 0;
  if (pattern == seek_patterns) return random_targets.next(OS_timestamp()) % blocks;
  if (pattern == blink_full_stroke) return step % 2 ? blocks - 1 : 0;
  const uint64_t third = blocks / 3;
  const uint64_t sweep[sweep_steps] = {0, third, 2 * third, blocks - 1, 2 * third, third};
  return sweep[step % sweep_steps];
}

uint32_t chosen_drives() {
  uint32_t drives = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_params[drive].drive_present && blink_request.drive[drive] & seek_patterns) {
      drives |= 1u << drive;
    }
  }
  return drives;
}

// False: nothing was started.
bool start_seek(uint32_t drive, uint32_t step, lreq_struct& logical, preq_struct& physical) {
  const drive_params_entry& entry = drive_params[drive];
  if (!entry.drive_present) return false;
  const uint64_t block =
      seek_target(blink_request.drive[drive] & seek_patterns, step, entry.blocks);
  physical.drive = static_cast<uint16_t>(drive);
  internal_command_desc command = {.opcode = block > UINT32_MAX ? SCSI_VERIFY_16 : SCSI_VERIFY_10,
                                   .drive = drive,
                                   .lba = block,
                                   .length = drive_round_up_to_block(drive, 1),
                                   .logical = &logical,
                                   .physical = &physical};
  return internal_command(command) == 0;
}

}  // namespace

void drive_seek_test() {
  stack_lock_guard lock;
  const uint32_t drives = chosen_drives();
  if (!drives) return;
  lreq_struct& logical = *lreq_alloc();
  preq_struct* physicals[MAX_BMIC_DRIVES];
  for (const uint32_t drive : set_bits(drives)) physicals[drive] = preq_alloc();

  // Each round begins one step further, so that every drive goes through its whole pattern.
  uint32_t step = first_step;
  first_step = (first_step + 1) % sweep_steps;
  logical.physical_count = static_cast<uint32_t>(std::popcount(drives));
  bool will_be_woken = true;
  for (const uint32_t drive : set_bits(drives)) {
    if (start_seek(drive, step++, logical, *physicals[drive])) continue;
    will_be_woken = OS_atomic_decrement(&logical.physical_count) != 0;
  }
  if (will_be_woken) wait_for_internal_commands(logical);

  for (const uint32_t drive : set_bits(drives)) preq_free(physicals[drive]);
  lreq_free(&logical);
}
