#include "src/ris/image/save.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/crc32.h"
#include "src/bkgnd/transformation.h"
#include "src/cache/config_changes.h"
#include "src/cli/print/debug_print.h"
#include "src/core/spin_down.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/write_cache.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/write_hold.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/data_holders.h"
#include "src/tasks/intake/deferred_work.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

uint8_t ris_is_valid_for_saving;
interlocked<uint8_t> ris_save_pending;
interlocked<uint8_t> ris_save_in_progress;
uint8_t ris_save_redo;
uint32_t ris_lacks_second_copy;
interlocked<uint32_t> ris_last_save_time;

// A save holds the stack lock but while it waits. After every wait the image may have changed, or
// be gone.
namespace {

uint32_t saving_task;  // while ris_save_in_progress is set

// Other tasks may be what a running save waits for.
bool may_wait_for_other_save(uint32_t task) {
  return (task == task_PARSE || task == task_MANAGEMENT || task == task_BKGND) &&
         task != saving_task;
}

// False: the caller has nothing more to do. A save that can't run now is left to the background.
bool save_is_due() {
  if (!global_ris) {
    ris_save_pending = 0;
    return false;
  }
  ris_last_save_time = OS_time_get();
  if (IoPathVars.abnormal_volume_state) {
    debug_printf(0, "SAVE_RIS aborted due to abnormal_volume_state\n");
    ris_save_pending = 0;
    return false;
  }
  if (!ris_is_valid_for_saving) {
    debug_printf(0, "save_ris() skipped b/c ris_is_valid_for_saving is false\n");
    return false;
  }
  // What a search for drives finds out, such as a missing member, has to be saved before any write
  // counts.
  if (discovery_in_progress) ris_hold_writes_until_saved(any_unit);
  const bool may_block = task_may_wait_for_drives() && current_task() != task_PAL_EVENT;
  ris_save_pending = discovery_in_progress || !ris_can_be_saved() || !may_block;
  return !ris_save_pending;
}

// Asked after each wait. False: the rest is left to the background, if there still is an image.
bool may_go_on() {
  if (ris_can_be_saved() && !discovery_in_progress) return true;
  ris_save_pending = global_ris != nullptr;
  return false;
}

void stamp_controller_identity() {
  ris_ctlr& ctlr = global_ris->ctlr;
  global_ris->header.header.version = ris_version;
  ctlr.ctlr_pci_id = hal_get_board_id();
  ctlr.ctlr_fw_version =
      static_cast<uint16_t>(ctlr_identity.major_version * 100 + ctlr_identity.minor_version);
  ctlr.ctlr_fw_build_num = ctlr_identity.build;
  std::memcpy(ctlr.ctlr_serial_num, ctlr_identity.serial_number, sizeof ctlr.ctlr_serial_num - 1);
}

// A spare that a failed unit awaits isn't idle: at a start, the whole copy there tells that it has
// the unit's newest data.
bool holds_data(uint32_t drive) {
  return ris_drive_is_new_or_old_member(drive, any_unit) ||
         ris_unit_that_awaits(drive) != unit_count;
}

bool is_in_service(uint32_t drive) {
  return ris_drive_is_configured(drive) &&
         global_ris->array.global_drive_state[drive] != drive_failed;
}

bool is_spun_down(uint32_t drive) {
  return drive_params[drive].drive_spin_state == drive_spun_down;
}

// A spare that sleeps is left alone once it is marked as ours.
void ris_save_prepare_drives() {
  const uint32_t drives = drives_where(present_drives(), [](uint32_t drive) {
    if (holds_data(drive)) return true;
    return ris_drive_is_spare(drive, any_unit) &&
           !(is_spun_down(drive) && drive_params[drive].disk_has_RIS_present);
  });
  ris_run_on_carriers({carrier_command::test_unit_ready}, drives);

  for (const uint32_t drive : set_bits(drives)) {
    const drive_params_entry& params = drive_params[drive];
    if (params.drive_present && params.drive_spin_state != drive_spinning && is_in_service(drive) &&
        (holds_data(drive) || !params.disk_has_RIS_present)) {
      spin_drive(drive, spin_direction::up);
    }
  }
}

// The drives of one pass.
struct carriers {
  uint32_t all;
  uint32_t idle_spares;
};

carriers take_snapshot() {
  REQUIRE_IN_TESTS(configuration_is_consistent(), LOCKUP_UNEXPECTED_PROGRAM_ERROR);
  stamp_controller_identity();
  driveid_ris_check();
  ris_update_last_unit_in_use();
  global_ris->header.header.valid_length = ris_valid_length(global_ris->array.last_unit_in_use);
  std::memcpy(static_cast<void*>(ris_write_buffer), global_ris, ris_image_bytes);
  ris_save_redo = 0;
  ris_note_snapshot_taken();

  const uint32_t all = drives_where(present_drives(), [](uint32_t drive) {
    return is_in_service(drive) && (holds_data(drive) || !is_spun_down(drive));
  });
  return {all, all & ~drives_where(all, holds_data)};
}

// The load takes the highest count for the latest image, so a snapshot of an earlier one must never
// get it. The live count also changes outside of saves: it outdoes a disk that comes with more.
bool snapshot_is_outdated() {
  return ris_write_buffer->array.updates_since_set_config != ris_updates_since_set_config();
}

// Only passes that write are counted: the load forgives a drive that is one behind, and no more.
void count_pass() {
  const uint32_t count = ++global_ris->array.updates_since_set_config;
  ris_write_buffer->array.updates_since_set_config = count;
  ris_write_buffer->disk.data_holders_saved_at = count;
  cache_store_update_count(count);
}

ris_header stored_header(uint32_t length, bool idle_spare) {
  const ris_header& live = ris_write_buffer->header.header;
  const auto* covered = reinterpret_cast<uint8_t*>(ris_write_buffer) + sizeof(ris_drive_header);
  ris_stored_header stored = {.crc = crc32_ieee(covered, length - sizeof(ris_drive_header)),
                              .version = live.version,
                              .size_in_blks = live.size_in_blks,
                              .update_counter = live.update_counter,
                              .valid_length = length,
                              .inactive_spare_drive = idle_spare};
  std::memcpy(stored.signature, ris_signature, sizeof ris_signature);
  return std::bit_cast<ris_header>(stored);
}

// Gives the whole image's CRC.
uint32_t stage_headers(const carriers& drives) {
  const ris_header full = stored_header(ris_write_buffer->header.header.valid_length, false);
  const ris_header idle = stored_header(ris_idle_spare_length, true);
  for (const uint32_t drive : set_bits(drives.all)) {
    ris_set_carrier_header(drive, {.bmic_index = static_cast<uint16_t>(drive),
                                   .offset_to_crc = sizeof(ris_drive_header),
                                   .header = drives.idle_spares >> drive & 1 ? idle : full,
                                   .driveid_hash = driveid_of_drive(drive)});
  }
  return std::bit_cast<ris_stored_header>(full).crc;
}

// Gives those of the drives that have everything on their medium.
uint32_t flush(uint32_t drives) {
  const uint32_t caching = drives_where(drives, drive_cache_is_on);
  return (drives & ~caching) | ris_run_on_carriers({carrier_command::flush}, caching);
}

// Writes one copy of the image. Gives those of the drives that have it on their medium.
uint32_t write_copy(uint32_t drives, uint32_t sector) {
  return flush(ris_run_on_carriers({.command = carrier_command::write, .sector = sector}, drives));
}

void note_image(uint32_t crc, uint32_t drives, uint32_t have_it) {
  if (!global_ris) return;
  for (const uint32_t drive : set_bits(drives)) {
    has_bit(have_it, drive) ? ris_note_image_taken(drive, crc) : ris_note_image_refused(drive, crc);
  }
}

// Gives the drives that have both copies now.
uint32_t ris_save_write_drives(const carriers& drives) {
  const uint32_t crc = stage_headers(drives);
  for (const uint32_t drive : set_bits(drives.all)) drive_params[drive].disk_has_RIS_present = 1;
  // A write that fails may leave parts of a copy, and a cache writes back in any order. So one copy
  // is whole before the other is touched.
  const uint32_t mended = write_copy(drives.all & ris_lacks_second_copy, reserved_image_second);
  ris_lacks_second_copy &= ~mended;
  const uint32_t have_first = write_copy(drives.all & ~ris_lacks_second_copy, reserved_image_first);
  note_image(crc, drives.all, have_first);
  const uint32_t have_second = mended | write_copy(have_first & ~mended, reserved_image_second);
  ris_lacks_second_copy |= have_first & ~have_second;
  return have_first & have_second;
}

void save_once() {
  ris_save_prepare_drives();
  if (!may_go_on()) return;
  const carriers drives = take_snapshot();

  // The image may say that data is there, rebuilt or initialised, which is still in a cache. If a
  // drive loses it, that image must reach no drive.
  const uint32_t flushed = flush(drives.all);
  if (!may_go_on()) return;
  const bool lacks_data =
      flushed != drives.all && !(IoPathVars.diags_options & diags_never_fail_drives);
  if (lacks_data || snapshot_is_outdated()) {
    ris_save_redo = 1;
    return;
  }

  count_pass();
  const uint32_t written = ris_save_write_drives(drives);
  if (drives.all != 0 && written == 0 && !ris_save_redo) return ris_note_snapshot_refused();
  // A drive that left meanwhile was failed, which asks for the next pass. Only during a search or a
  // removal it may be missing without that.
  if (written == drives.all || may_go_on()) ris_note_snapshot_saved();
}

bool claim_saving() {
  stack_lock_guard lock;
  if (ris_save_in_progress) return false;
  ris_save_in_progress = 1;
  saving_task = current_task();
  return true;
}

void remember_signature() {
  const uint32_t signature = ris_write_buffer->array.configuration_signature;
  if (signature == local_nvram_image.global_config_sig) return;
  local_nvram_image.global_config_sig = signature;
  if (IoPathVars.expand_running) expand_checkpoint();
  stack_lock_pause outside;
  save_local_nvram(local_nvram_image);
}

}  // namespace

void ris_save_init() { ris_carriers_init(); }

void ris_note_image_taken(uint32_t index, uint32_t crc) {
  global_ris->disk.earlier_images[index] = {.taken = crc, .refused = {}};
}

void ris_note_image_refused(uint32_t index, uint32_t crc) {
  auto& refused = global_ris->disk.earlier_images[index].refused;
  uint32_t* place = std::ranges::find(refused, 0u);
  // One that takes no more writes may have one of the first, however many it refuses later.
  if (place == std::end(refused)) {
    place = std::shift_left(std::begin(refused) + std::size(refused) / 2, place, 1);
  }
  *place = crc;
}

bool ris_can_be_saved_later() {
  return global_ris && ris_is_valid_for_saving && !IoPathVars.abnormal_volume_state && !lockup_code;
}

bool ris_can_be_saved() { return ris_can_be_saved_later() && !IoPathVars.driver_disabled; }

void save_ris() {
  stack_lock_guard lock;
  if (!save_is_due()) return;

  if (!claim_saving()) {
    ris_save_redo = 1;
    while (ris_save_in_progress && may_wait_for_other_save(current_task())) sleep_ticks(1);
    return;
  }
  do {
    save_once();
    if (!ris_save_redo && may_go_on()) remember_signature();
  } while (ris_save_redo && may_go_on());
  ris_save_in_progress = 0;
}

bool ris_suspend_saves(uint32_t longest_wait) {
  constexpr uint32_t between_tries = 10;
  for (uint32_t waited = 0; !claim_saving(); waited += between_tries) {
    if (waited > longest_wait) return false;
    sleep_serving_deferred_work(between_tries);
  }
  return true;
}

void ris_resume_saves() {
  stack_lock_guard lock;
  ris_save_in_progress = 0;
  if (std::exchange(ris_save_redo, 0)) ris_save_pending = 1;
}

bool ris_last_save_is_older_than(uint32_t ticks) {
  stack_lock_guard lock;
  return ris_last_save_time == 0 || OS_time_get() - ris_last_save_time > ticks;
}
