// The start and the end of a drive's flash.
#include "src/bkgnd/drivefw/job.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/block.h"
#include "src/base/crc32.h"
#include "src/bkgnd/pause.h"
#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/identify.h"
#include "src/drive/common/write_cache.h"
#include "src/encl/common/hot_plug.h"
#include "src/pal/device_table.h"
#include "src/resource/memory.h"
#include "src/resource/transfer_buffer.h"
#include "src/resource/xrram.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t asc_invalid_image = 0x13;

uint32_t sectors_for(uint32_t bytes) { return (bytes + block_size - 1) / block_size; }

enum class image_result : uint8_t { loaded, out_of_memory, read_error, invalid };

image_result ddff_read_image(uint32_t drive, const ddff_first_block& request, ddff_model& model) {
  const uint32_t lead = request.image_offset % drive_round_up_to_block(drive, 1);
  const uint32_t length = drive_round_up_to_block(drive, lead + request.image_length);
  auto* const bytes =
      static_cast<uint8_t*>(XRRAM_Alloc_No_Wait(sectors_for(length), &model.image_node));
  if (!bytes) return image_result::out_of_memory;
  model.image = {bytes, request.image_length};

  const uint32_t sector = (request.image_offset - lead) / block_size;
  if (command_failed(ddff_read_reserved(drive, sector, {bytes, length}))) {
    return image_result::read_error;
  }
  memmove(bytes, bytes + lead, request.image_length);
  return crc32_ieee(bytes, request.image_length) == request.image_crc ? image_result::loaded
                                                                      : image_result::invalid;
}

image_result load_model(uint32_t drive, const ddff_header_buffer& buffer, ddff_model& model) {
  const std::span<const ddff_instruction> list = buffer.instructions();
  if (!list.empty()) {
    auto* const copy = static_cast<ddff_instruction*>(__mem_alloc(LPRAM, false, list.size_bytes()));
    if (!copy) return image_result::out_of_memory;
    memcpy(copy, list.data(), list.size_bytes());
    model.instructions = {copy, list.size()};
  }
  const image_result result = ddff_read_image(drive, buffer.header().first, model);
  if (result != image_result::loaded) model.unload();
  return result;
}

void fail_for_invalid_image(uint32_t drive, uint32_t unit, ddff_header_buffer& buffer) {
  debug_printf(0, "DDFF: D%03u: Image data not valid\n", drive);
  ddff_state |= ddff_trouble_seen;
  const ddff_failure_record record = {
      .instruction_offset = static_cast<uint32_t>(buffer.instructions().size_bytes()),
      .drive = static_cast<uint8_t>(drive),
      .box = drive_params[drive].box_index,
      .unit = static_cast<uint8_t>(unit),
      .sense_key = sense_illegal_request,
      .asc = asc_invalid_image};
  ddff_status_write(drive, ddff_failed, &record, ddff_write_mode::deferred, buffer);
}

uint32_t scratch_length(const ddff_model& model) {
  uint32_t longest = 0;
  for (const ddff_instruction& instruction : model.instructions) {
    if (instruction.type == ddff_scsi_instruction && instruction.cdb[0] != SCSI_WR_BUFFER &&
        instruction.data_length <= model.image.size()) {
      longest = std::max<uint32_t>(longest, instruction.data_length);
    }
  }
  return longest;
}

void free_job(ddff_job* job) {
  if (job->scratch) XRRAM_Free(job->scratch_node);
  if (job->request) lreq_free(job->request);
  __mem_free(LPRAM, job);
}

// Null when memory is short.
ddff_job* make_job(uint32_t drive, const ddff_descriptor& request, const ddff_model& model) {
  auto* const job = static_cast<ddff_job*>(__mem_alloc(LPRAM, false, sizeof(ddff_job)));
  if (!job) return nullptr;
  *job = {.drive = drive,
          .list_only = (request.options & ddff_list_only) != 0,
          .due_time = OS_time_get(),
          .model = &model};
  if (const uint32_t length = scratch_length(model)) {
    job->scratch =
        static_cast<uint8_t*>(XRRAM_Alloc_No_Wait(sectors_for(length), &job->scratch_node));
    if (!job->scratch) {
      free_job(job);
      return nullptr;
    }
  }
  job->request = lreq_alloc();
  return job;
}

// The copy has the host's latest word on the request. The drive has to know too, or it would be
// flashed again after a power cut.
ddff_start_result mark_as_flashing(uint32_t drive, ddff_header_buffer& buffer) {
  if (!ddff_host_stays_quiet()) return ddff_start_result::host_io;
  // The drive before this one may have lost its link meanwhile, as its new firmware began.
  if (!ddff_redundancy_is_whole(drive)) return ddff_start_result::not_in_this_pass;
  if (ddff_state & ddff_postponed) return ddff_start_result::postponed;
  for (const ddff_write_mode mode : {ddff_write_mode::deferred, ddff_write_mode::write_through}) {
    if (ddff_status_write(drive, ddff_flashing, nullptr, mode, buffer) != ddff_write_result::done) {
      return ddff_start_result::not_in_this_pass;
    }
  }
  return ddff_start_result::started;
}

// Of the eight characters of a SATA drive, INQUIRY shows the last four unless they are blank.
void record_new_revision(uint32_t drive, const char (&revision)[4]) {
  stack_lock_guard lock;
  drive_params_entry& entry = drive_params[drive];
  std::ranges::copy(revision, entry.inquiry.product_revision);
  if (pal_device(drive).DeviceType == device_SATA) {
    char* const second_half = entry.firmware_version + sizeof revision;
    const bool is_short = memcmp(second_half, "    ", sizeof revision) == 0;
    std::ranges::copy(revision, is_short ? entry.firmware_version : second_half);
  }
  drive_check_model_quirks(drive);
}

// New firmware may have stopped the drive, and forgotten its settings.
void bring_up(uint32_t drive) {
  const transfer_buffer buffer(drive_setup_buffer_size);
  encl_bring_up_drive(drive, buffer.bytes().first<drive_setup_buffer_size>());
  drive_set_write_cache(drive, buffer.bytes());  // the bring-up has turned it off
}

}  // namespace

bool ddff_model::matches(const ddff_descriptor& request) const {
  return in_use && std::ranges::equal(vendor_id, request.vendor_id) &&
         std::ranges::equal(product_id, request.product_id) &&
         std::ranges::equal(target_revision, request.target_revision);
}

void ddff_model::unload() {
  if (!instructions.empty()) __mem_free(LPRAM, instructions.data());
  if (!image.empty()) XRRAM_Free(image_node);
  instructions = {};
  image = {};
}

bool ddff_must_make_way() { return bkgnd_is_asked_to_pause() || threads_stop_requested; }

bool ddff_host_stays_quiet() {
  for (uint32_t tick = 0; tick <= 2 * ticks_per_second; tick++) {
    if (tick) sleep_ticks(1);
    if (IoPathVars.stop_background_bs || ddff_must_make_way()) {
      debug_printf(0, "DDFF: Host IO detected, postponing remaining drives until next reboot\n");
      ddff_state |= ddff_postponed;
      return false;
    }
  }
  return true;
}

ddff_start_result ddff_flash_drive(uint32_t drive, uint32_t unit, ddff_header_buffer& buffer,
                                   std::span<ddff_model> models, ddff_job*& job) {
  if (!ddff_read_request_header(drive, buffer, revision_test::make)) {
    return ddff_start_result::unreadable;
  }
  const ddff_header& header = buffer.header();
  const auto model = std::ranges::find_if(
      models, [&header](const ddff_model& each) { return each.matches(header.descriptor); });
  if (header.state.status != ddff_pending || model == models.end()) {
    return ddff_start_result::not_in_this_pass;
  }
  switch (model->image.empty() ? load_model(drive, buffer, *model) : image_result::loaded) {
    case image_result::loaded:
      break;
    case image_result::out_of_memory:
      return ddff_start_result::out_of_memory;
    case image_result::read_error:
      return ddff_start_result::unreadable;
    case image_result::invalid:
      fail_for_invalid_image(drive, unit, buffer);
      return ddff_start_result::not_in_this_pass;
  }

  ddff_job* const made = make_job(drive, header.descriptor, *model);
  if (!made) return ddff_start_result::out_of_memory;
  const ddff_start_result result = mark_as_flashing(drive, buffer);
  if (result != ddff_start_result::started) {
    free_job(made);
    return result;
  }
  drive_led_request_update(drive);
  if (!made->list_only) drive_prepare_for_own_cache(drive);
  job = made;
  return result;
}

bool ddff_redundancy_is_whole(uint32_t drive) {
  stack_lock_guard lock;
  if (!(ddff_state & ddff_redundancy_aware) || !global_ris) return true;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!ris_drive_is_member(drive, unit) && !ris_drive_is_spare(drive, unit)) continue;
    const logical_cfg& cfg = ris_unit(unit);
    if (cfg.fault_tolerance_mode != raid_0 && cfg.volume_state != volume_OK) return false;
  }
  return true;
}

// The request of a flash that has failed keeps that status: this change is refused.
void ddff_end_job(ddff_job* job, ddff_header_buffer& buffer) {
  const uint32_t drive = job->drive;
  const bool list_only = job->list_only;
  debug_printf(0, "D%03u: Completed\n", drive);
  ddff_status_write(drive, ddff_completed, nullptr, ddff_write_mode::deferred, buffer);
  drive_led_request_update(drive);
  free_job(job);

  // The drive serves its units again, while others may still be flashed for long. One that has gone
  // may be back at the end of the pass.
  if (!list_only && ddff_drive_is_eligible(drive)) bring_up(drive);
  if (!ddff_drive_is_eligible(drive)) return;
  const ddff_header header = ddff_write_back(drive, buffer);
  if (header.state.status == ddff_completed && !list_only) {
    record_new_revision(drive, header.descriptor.target_revision);
  }
}
