/*
 * Starts and stops drive motors with START STOP UNIT, and keeps each drive's spin state where
 * spin_drive() is the way in. A spin-up marks the drive as spinning up, asks its expander about a
 * hold, starts the motor, resets the link if needed and then polls until the drive is ready. The
 * new state is recorded only after success, so a failed spin-up leaves the mark. Commands run one
 * at a time on a borrowed logical request, whose physical request also holds the sense data that
 * the next decision reads. Stopping the internal drives together works differently: one request
 * per drive, and a single wait for them.
 */
#include "src/core/spin_down.h"

#include <algorithm>
#include <span>

#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expander/smp.h"
#include "src/pal/devices/expanders.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/resource/transfer_buffer.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t most_tries = 3;
constexpr uint32_t poll_ticks = 50;

bool takes_start_stop(uint32_t drive) {
  const uint8_t type = pal_device(drive).DeviceType;
  return type == device_SATA || type == device_SAS || type == device_NVMe;
}

bool is_present(uint32_t drive) { return drive_params[drive].drive_present; }

// The caller's logical request. Without one: an ERROR task's own, else one for the time.
class borrowed_request {
 public:
  // An ERROR task gets the request that recovery keeps for it, so it needs no allocation here.
  // `allocated_` is set first, as the choice of `request_` depends on it; the members must stay
  // declared in that order.
  explicit borrowed_request(lreq_struct* given)
      : allocated_(!given && !is_error_task(current_task())),
        request_(given        ? given
                 : allocated_ ? lreq_alloc()
                              : recovery().logical) {}
  ~borrowed_request() {
    // Only a request that was allocated here goes back; a given one stays the caller's.
    if (allocated_) lreq_free(request_);
  }
  borrowed_request(const borrowed_request&) = delete;
  lreq_struct& operator*() const { return *request_; }

 private:
  bool allocated_;
  lreq_struct* request_;
};

// A null pointer gives an empty span whatever `length` says.
transfer_buffer smp_buffer(void* given, uint32_t length) {
  return {{static_cast<uint8_t*>(given), given ? length : 0}, smp_buffer_size};
}

// True if the link needs a reset after the start. A drive at most one hop away has no expander to
// ask, and a known parent without the flag isn't asked either. If the question fails, the answer
// is also true.
bool expander_holds_spin_up(uint32_t drive, lreq_struct& logical, void* buffer, uint32_t length) {
  const PAL_DEVICE_PATH& path = device_path(drive);
  if (path.NumHops <= 1) return false;
  const uint32_t parent = path.ParentDevIndex;
  if (parent < device_count && !(expander_info(parent).Flags & EIF_CHK_NOTIFY_ENABLE_SPINUP)) {
    return false;
  }
  bool needs_reset = false;
  // The call sets `needs_reset`, and `||` makes sure that it is read only afterwards.
  return command_failed(
             ChkExpndrNotifyEnableSpinupFailure(drive, &logical, buffer, length, needs_reset)) ||
         needs_reset;
}

// The first try doesn't wait for the motor. NON_FATAL_ERROR: the drive runs, but can't read its
// medium. Waiting until it is ready wouldn't help, so the caller doesn't.
uint32_t spinup_start_unit(uint32_t drive, lreq_struct& logical) {
  constexpr uint32_t start_seconds = 45;
  constexpr uint32_t seconds_after_timeout = 8;
  constexpr uint8_t asc_unrecovered_read = 0x11;
  constexpr uint8_t asc_record_not_found = 0x14;
  preq_struct& request = *logical.physical;
  // This is the result if the drive is gone before the first try.
  uint32_t result = FATAL_ERROR;
  for (uint32_t tries = 1; tries <= most_tries && is_present(drive); tries++) {
    // If the try before the last one timed out, the last gets only 8 seconds. A drive that never
    // answers so costs 45 + 45 + 8 = 98 seconds of timeouts and not 135.
    const bool hopeless = tries == most_tries && request.iop_error == SMGR_ERR_CMD_TMO;
    request.timeout_seconds = hopeless ? seconds_after_timeout : start_seconds;
    // Set anew for each try; option_keep_request_type goes with it, so that the command runs under
    // this type.
    logical.request_type = req_spin_up;
    const uint8_t options =
        option_keep_request_type | option_start | (tries == 1 ? option_immediate : 0);
    result = run_internal_command(
        {.opcode = SCSI_START_UNIT, .drive = drive, .options = options, .logical = &logical});
    if (!command_failed(result)) break;

    const decoded_sense sense = preq_decode_sense(request);
    // The start has been accepted and the motor is on its way. More tries would gain nothing;
    // spinup_wait_ready() does the waiting.
    if (is_starting_up(sense)) return 0;
    if (pal_device(drive).DeviceType == device_SATA && sense.key == sense_medium_error &&
        (sense.asc == asc_unrecovered_read || sense.asc == asc_record_not_found)) {
      return NON_FATAL_ERROR;
    }
  }
  return result;
}

// Asks until the drive is ready, is gone, the time is up, or `enough` says so of its answer.
template <class Enough>
uint32_t poll_until_ready(uint32_t drive, lreq_struct& logical, uint32_t ticks, Enough enough) {
  const uint32_t start = OS_time_get();
  while (true) {
    // The command comes before the check of the time, so the drive is asked at least once. The
    // sense data must be read before the next round, which uses the same physical request again.
    const uint32_t result = internal_test_unit_ready(drive, &logical);
    if (!command_failed(result) || enough(preq_decode_sense(*logical.physical)) ||
        !is_present(drive) || OS_time_get() - start >= ticks) {
      return result;
    }
    sleep_ticks(poll_ticks);
  }
}

// Fails only for a drive that says it needs more time: other trouble shows with the next command.
uint32_t spinup_wait_ready(uint32_t drive, lreq_struct& logical) {
  constexpr uint32_t first_wait_ticks = 500;
  const uint32_t result =
      poll_until_ready(drive, logical, first_wait_ticks, [](const decoded_sense& sense) {
        // Becoming ready (04/01) ends this wait at once, as the long wait of spin_up() follows.
        // With 04/11 the drive still waits for the expander's notify, and polling goes on for up
        // to 500 ticks.
        return is_starting_up(sense) && sense.ascq == ascq_becoming_ready;
      });
  if (!command_failed(result) || is_starting_up(preq_decode_sense(*logical.physical)))
    return result;
  return 0;
}

uint32_t spin_up(uint32_t drive, lreq_struct& logical, void* buffer, uint32_t length) {
  constexpr uint32_t final_wait_ticks = 4500;
  {
    // Set before the first command, and left in place by each early return below.
    stack_lock_guard lock;
    drive_params[drive].drive_spin_state = drive_spinning_up;
  }
  // Asked before the start, but acted on only after it has succeeded.
  const bool needs_link_reset = expander_holds_spin_up(drive, logical, buffer, length);
  uint32_t result = spinup_start_unit(drive, logical);
  if (command_failed(result) || result == NON_FATAL_ERROR || !is_present(drive)) return result;
  if (needs_link_reset) {
    send_smp_phy_control_link_reset(drive, &logical, smp_buffer(buffer, length).bytes());
  }
  result = spinup_wait_ready(drive, logical);
  if (!command_failed(result) || !is_present(drive)) return result;
  // A failure up to here means that the drive is still starting up. Now no answer but success ends
  // the wait early, for up to 4500 ticks.
  return poll_until_ready(drive, logical, final_wait_ticks,
                          [](const decoded_sense&) { return false; });
}

uint32_t spin_down(uint32_t drive, lreq_struct& logical) {
  // Starting from a failure lets the loop run its first try, and is also the result for a drive
  // that is already gone.
  uint32_t result = FATAL_ERROR;
  for (uint32_t tries = 0; tries < most_tries && command_failed(result) && is_present(drive);
       tries++) {
    result = spin_down_drive(drive, &logical);
  }
  return result;
}

}  // namespace

uint32_t spin_drive(uint32_t drive, spin_direction direction, void* buffer, uint32_t length) {
  if (drive >= PALMGR.MaxDrivesOnCtlr) return FATAL_ERROR;
  uint32_t result = 0;
  // A device that takes no START STOP UNIT sends no command and is recorded as spinning, whichever
  // direction was asked for.
  drive_spin state = drive_spinning;
  if (takes_start_stop(drive)) {
    const borrowed_request logical(nullptr);
    const bool up = direction == spin_direction::up;
    result = up ? spin_up(drive, *logical, buffer, length) : spin_down(drive, *logical);
    // A drive that vanished on the way counts as failed even if its last command was good, and its
    // state isn't touched.
    if (!is_present(drive)) return FATAL_ERROR;
    if (!up) state = drive_spun_down;
  }
  stack_lock_guard lock;
  // After a failed stop the earlier state stays; after a failed start it is still
  // drive_spinning_up.
  if (result == 0) drive_params[drive].drive_spin_state = state;
  return result;
}

uint32_t spin_down_drive(uint32_t drive, lreq_struct* logical) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || !takes_start_stop(drive) || !logical) return FATAL_ERROR;
  // Without option_start the command stops the motor. With option_immediate it ends before the
  // motor stands still.
  return run_internal_command(
      {.opcode = SCSI_START_UNIT, .drive = drive, .options = option_immediate, .logical = logical});
}

uint32_t ChkExpndrNotifyEnableSpinupFailure(uint32_t drive, lreq_struct* given, void* buffer,
                                            uint32_t length, bool& needs_reset) {
  const uint32_t path = drive < device_count ? pal_device(drive).ActivePath : 0;
  // An invalid drive gets an invalid parent, so that the one check below catches both cases.
  const uint32_t parent = drive < device_count ? device_path(drive).ParentDevIndex : device_count;
  if (parent >= device_count) {
    log_error("%s: D%03u p=%u, parent-D%03u was invalid\n", __func__, drive, path, parent);
    return FATAL_ERROR;
  }
  const borrowed_request logical(given);
  const transfer_buffer frames = smp_buffer(buffer, length);
  const uint32_t result =
      get_smp_discover(parent, lowest_parent_phy(drive), &*logical, frames.bytes());
  if (command_failed(result)) return result;
  const auto& phy = smp_response_in<smp_discover_response>(parent, frames.bytes());
  // `needs_reset` is written only if the expander accepted the question. Otherwise it keeps the
  // caller's value, so set it beforehand.
  if (phy.header.result == smp_accepted) needs_reset = phy.vendor_specific[0] != 0;  // spin-up hold
  return result;
}

void SpinDownInternalDrives() {
  preq_struct* requests[MAX_BMIC_DRIVES] = {};
  uint32_t count = 0;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (drive_params[drive].drive_present != 1) continue;
    // Indexed by drive number; the entries of absent drives stay null and are passed over when the
    // commands are sent.
    requests[drive] = preq_alloc();
    count++;
  }
  if (count == 0) return;

  lreq_struct* const logical = lreq_alloc();
  // The full count is set before the first command goes out, so that early completions can't make
  // the group look finished.
  logical->physical_count = count;
  internal_command_desc command = {
      .opcode = SCSI_START_UNIT, .options = option_immediate, .logical = logical};
  for (; command.drive < MAX_BMIC_DRIVES; command.drive++) {
    command.physical = requests[command.drive];
    if (command.physical) internal_command(command);
  }
  wait_for_internal_commands(*logical);
  // The requests may be freed only now, after the wait: until then the commands still use them.
  for (preq_struct* request : requests) preq_free(request);
  lreq_free(logical);
}

void spin_down_internal_drives_for_host() {
  constexpr uint32_t drives_spun_down = 0x2;  // in word_92 of the configuration table
  SpinDownInternalDrives();
  // The commands end before the motors stand still, so the host is told a second later.
  sleep_ticks(ticks_per_second);
  if (IoPathVars.transport.identifier == transport_ciss) cfg_table->word_92 |= drives_spun_down;
  debug_printf(0, "All internal drives spun down per host request.\n");
}
