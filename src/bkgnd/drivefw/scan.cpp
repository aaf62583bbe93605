// Finds the pending requests at the start, and groups their drives into passes.
#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/set_bits.h"
#include "src/bkgnd/drivefw.h"
#include "src/bkgnd/drivefw/pass.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

// Both have a bit for each drive.
struct scan_state {
  uint32_t pending;
  uint32_t chosen;  // for any pass: a drive gets one chance in a life, so that the passes end
};

void count_as_pending(scan_state& scan, uint32_t drive, const ddff_header& header) {
  if (has_bit(scan.pending, drive)) return;
  scan.pending |= 1u << drive;
  ddff_pending_count++;
  if (!(header.descriptor.options & ddff_keep_redundancy)) {
    ddff_state &= static_cast<uint8_t>(~ddff_redundancy_aware);
  }
}

// Progress is reported as a share of the pending count. So a drive that is done stays counted.
void drop_pending(scan_state& scan, uint32_t drive, bool stays_counted) {
  if (!has_bit(scan.pending, drive)) return;
  scan.pending &= ~(1u << drive);
  if (!stays_counted) ddff_pending_count--;
}

void mark_failed(uint32_t drive, ddff_header_buffer& buffer) {
  ddff_status_write(drive, ddff_failed, nullptr, ddff_write_mode::write_through, buffer);
}

void find_pending_requests(scan_state& scan, ddff_header_buffer& buffer) {
  for (const uint32_t drive : set_bits(ddff_eligible_drives())) {
    if (!ddff_read_request_header(drive, buffer, revision_test::skip)) continue;
    if (buffer.header().state.status == ddff_flashing) {
      mark_failed(drive, buffer);  // a restart has cut it off
    } else if (ddff_request_is_valid(drive, buffer.header())) {
      count_as_pending(scan, drive, buffer.header());
    }
  }
  debug_printf(0, "DDFF: %u drive(s) found with firmware upgrade request(s) pending\n",
               ddff_pending_count.load());
}

// True, with the request's header, when the drive is to be flashed. Brings the pending count up to
// date, and marks a request as failed that was cut off or doesn't fit the drive any more.
bool examine_drive(scan_state& scan, uint32_t drive, ddff_header_buffer& buffer) {
  ddff_header& header = buffer.header();
  if (!ddff_drive_is_eligible(drive)) {
    const std::optional<ddff_header> copy = ddff_copy_of(drive);
    drop_pending(scan, drive, copy && copy->state.status & (ddff_completed | ddff_failed));
    return false;
  }
  if (!ddff_read_request_header(drive, buffer, revision_test::make)) {
    const uint32_t status = header.state.status;
    if (has_bit(scan.pending, drive) && status == ddff_pending) mark_failed(drive, buffer);
    drop_pending(scan, drive, status == ddff_completed);
    return false;
  }
  if (header.state.status == ddff_flashing) {
    mark_failed(drive, buffer);
    return false;
  }
  header = ddff_keep_copy(drive, header);
  if (!ddff_request_is_valid(drive, header)) {
    drop_pending(scan, drive, header.state.status != ddff_failed);
    return false;
  }
  count_as_pending(scan, drive, header);
  return !has_bit(scan.chosen, drive);
}

// The cache first writes what it has kept over a power cut, since that would count as host I/O.
bool drives_are_left_alone() {
  if (cache_power_up_flush()) {
    cease_cache_activity(1);
    IoPathVars.stop_background_bs = 0;
  }
  return ddff_host_stays_quiet();
}

// False when the pass has its two models already.
bool join_model(ddff_pass& pass, const ddff_descriptor& request) {
  for (ddff_model& model : pass.models) {
    if (model.matches(request)) return true;
    if (model.in_use) continue;
    model.in_use = true;
    std::ranges::copy(request.vendor_id, model.vendor_id);
    std::ranges::copy(request.product_id, model.product_id);
    std::ranges::copy(request.target_revision, model.target_revision);
    return true;
  }
  return false;
}

void enter_drive(ddff_pass& pass, uint32_t drive) {
  stack_lock_guard lock;
  uint64_t& units = pass.units_of_drive[drive];
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (ris_drive_is_member(drive, unit) || ris_drive_is_spare(drive, unit)) {
      units |= uint64_t{1} << unit;
    }
  }
  pass.waiting |= 1u << drive;

  debug_printf(0, "DDFF: D%03u: Firmware upgrade request and ", drive);
  if (!units) {
    debug_printf(0, "D%03u is not configured\n", drive);
    return;
  }
  debug_printf(0, "is part of unit(s):");
  for (const uint32_t unit : set_bits(units)) {
    const logical_cfg& cfg = ris_unit(unit);
    debug_printf(0, " %02u (RAID %s)", unit,
                 get_raid_level_name(cfg.fault_tolerance_mode, cfg.data_distribution_mode));
  }
  debug_printf(0, "\n");
}

// Returns how many it has chosen.
uint32_t ddff_choose_drives(scan_state& scan, ddff_pass& pass, ddff_header_buffer& buffer) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!examine_drive(scan, drive, buffer)) continue;
    if (!pass.waiting && !drives_are_left_alone()) return 0;
    if (join_model(pass, buffer.header().descriptor)) enter_drive(pass, drive);
  }
  scan.chosen |= pass.waiting;
  return static_cast<uint32_t>(std::popcount(pass.waiting));
}

void write_back_after_pass(ddff_header_buffer& buffer) {
  ddff_release_copies();
  for (const uint32_t drive : set_bits(ddff_changed_copies() & ddff_eligible_drives())) {
    ddff_write_back(drive, buffer);
  }
}

void run_passes(scan_state& scan, ddff_header_buffer& buffer) {
  while (!(ddff_state & ddff_postponed) && ddff_pending_count >= ddff_done_count()) {
    ddff_pass pass = {};
    const uint32_t chosen = ddff_choose_drives(scan, pass, buffer);
    if (chosen == 0) return;
    debug_printf(0, "DDFF: %u drive(s) being done in this pass\n", chosen);
    ddff_flash_pass(pass, buffer);
    write_back_after_pass(buffer);
  }
}

}  // namespace

void ddff_scan_drives() {
  ddff_state |= ddff_redundancy_aware;
  ddff_header_buffer buffer;
  scan_state scan = {};
  if (buffer && !ddff_blocked_by_transformation()) find_pending_requests(scan, buffer);
  if (!scan.pending) {
    ddff_state |= ddff_scanned;
    return;
  }
  ddff_state |= ddff_scanned | ddff_running;
  run_passes(scan, buffer);
  // The host has been told that its changes were made, also those that came after the last pass.
  while (!ddff_retire_copies()) {
    for (const uint32_t drive : set_bits(ddff_changed_copies())) ddff_write_back(drive, buffer);
  }
}
