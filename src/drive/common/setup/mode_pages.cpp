// The mode pages of a drive that is being set up. Declared in parameters.h. Of a drive that belongs
// to the host only the ready LED is set. A page that can't be written stays as it is.
#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/bmic/controller_features.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/parameters.h"
#include "src/drive/common/write_cache.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/ris/state/drive_failure.h"

namespace {

struct phy_control_page {
  uint8_t headers[19];
  uint8_t phy_count;
  struct {
    uint8_t other_fields[33];
    uint8_t maximum_rates;  // the hardware's in the low half
    uint8_t rest[14];
  } phy[device_phy_limit];
};
static_assert(sizeof(phy_control_page) == 6164);
static_assert(sizeof(phy_control_page) <= drive_setup_buffer_size);

class page_setup {
 public:
  page_setup(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer)
      : drive_(drive), request_(request), buffer_(buffer) {}

  uint32_t run() {
    const bool parallel = type_ == device_PSCSI;
    if (parallel || is_sas() || type_ == device_NVMe) {
      if (!report_failure_predictions()) return status_refused;
      if (parallel) drive_read_phy_mode_page(drive_, &request_, buffer_);
    }
    turn_write_cache_off();
    if (parallel || is_sas()) {
      note_changeable_write_cache();
      report_recovered_errors();
    }
    if (for_arrays_ && entry_.blocks > UINT32_MAX) use_descriptor_sense();
    if (is_sas()) set_ready_led();
    return 0;
  }

 private:
  bool is_sas() const { return type_ == device_SAS; }

  bool read(mode_page_code code, mode_values values) {
    return !command_failed(read_mode_page(drive_, &request_, code, values, page_, &sense_));
  }

  bool write(bool save) {
    return !command_failed(
        write_mode_page(drive_, &request_, save ? mode_save::yes : mode_save::no, page_));
  }

  // False when the drive was failed.
  bool report_failure_predictions() {
    constexpr uint8_t exceptions_disabled = 0x08;
    constexpr uint8_t method_mask = 0x0F, as_recovered_error = 4;
    if (!read(mode_informational_exceptions, mode_changeable)) {
      if (sense_.iop_error == SMGR_ERR_COMPLETION) return true;  // it merely lacks the page
      fail_device(drive_, request_.physical, failure_mode_pages);
      return false;
    }
    if (!(page_.flags & exceptions_disabled)) return true;
    entry_.smart_supported = smart_is_supported;
    if (!read(mode_informational_exceptions, mode_saved) || page_.flags & exceptions_disabled) {
      return true;
    }
    entry_.smart_supported |= smart_is_enabled;
    if (for_arrays_ && (page_.more_flags & method_mask) != as_recovered_error) {
      page_.more_flags =
          static_cast<uint8_t>((page_.more_flags & ~method_mask) | as_recovered_error);
      write(is_sas());
    }
    return true;
  }

  // It stays off until the configuration asks for it. Flushes rely on write_cache_is_enabled, so
  // that follows every step.
  void turn_write_cache_off() {
    const write_cache_turn turn(drive_);
    if (!turn) return;  // another task sets it as the configuration asks
    if (!read(mode_caching, is_sas() ? mode_saved : mode_current)) return;
    if (!(page_.flags & caching_write_cache)) {
      if (!is_sas()) note_write_cache_off();  // saved values don't tell what is in force
      return;
    }
    entry_.write_cache_status |= write_cache_was_enabled | write_cache_is_enabled;
    if (!for_arrays_) return;
    page_.flags &= static_cast<uint8_t>(~caching_write_cache);
    if (write(is_sas()) && drive_says_cache_is_off(drive_, &request_, page_))
      note_write_cache_off();
  }

  // A drive whose page has once been unreadable isn't checked after resets, so it stays suspect.
  void note_write_cache_off() {
    if (entry_.write_cache_status & error_on_get_status) return;
    entry_.write_cache_status &= static_cast<uint8_t>(~write_cache_is_enabled);
  }

  // Also switches such a cache as the configuration asks.
  void note_changeable_write_cache() {
    if (!read(mode_caching, mode_changeable) || !(page_.flags & caching_write_cache)) return;
    entry_.write_cache_status &= static_cast<uint8_t>(~is_status_initialized);
    entry_.write_cache_status |= write_cache_changeable;
    drive_set_write_cache(drive_, buffer_, &request_);
  }

  void report_recovered_errors() {
    constexpr uint8_t post_error = 0x04;
    if (!read(mode_error_recovery, mode_saved) || page_.flags & post_error || !for_arrays_) return;
    page_.flags |= post_error;
    write(is_sas());
  }

  // Fixed-format sense data have no room for the number of a block beyond 2^32.
  void use_descriptor_sense() {
    constexpr uint8_t descriptor_sense = 0x04;
    if (!read(mode_control, mode_current)) {
      log_error("Mode Sense - Control mode page.\n");
    } else if (!(page_.flags & descriptor_sense)) {
      page_.flags |= descriptor_sense;
      write(is_sas());
    }
  }

  void set_ready_led() {
    constexpr uint8_t ready_led_meaning = 0x10;
    if (command_failed(drive_read_phy_mode_page(drive_, &request_, buffer_))) return;
    if (pal_device(drive_).NumPhys == 0) return;
    if (!read(mode_port, mode_current) && sense_.iop_error != SMGR_ERR_UNDERFLOW) return;
    if (!ctlr_feature_record.set_ready_led) return;
    page_.flags &= static_cast<uint8_t>(~ready_led_meaning);
    if (!ctlr_feature_record.ready_led_inverted) page_.flags |= ready_led_meaning;
    write(true);
  }

  const uint32_t drive_;
  lreq_struct& request_;
  const drive_setup_buffer buffer_;
  mode_page& page_ = page_in<mode_page>(buffer_);
  drive_params_entry& entry_ = drive_params[drive_];
  const uint8_t type_ = pal_device(drive_).DeviceType;
  const bool for_arrays_ = !drive_is_host_side(drive_);
  internal_sense_result sense_ = {};  // of the last read
};

}  // namespace

uint32_t drive_setup_mode_pages(uint32_t drive, lreq_struct& request, drive_setup_buffer buffer) {
  stack_lock_guard lock;
  return page_setup(drive, request, buffer).run();
}

uint32_t drive_read_phy_mode_page(uint32_t drive, lreq_struct* request, drive_setup_buffer buffer) {
  if (drive >= PALMGR.MaxDrivesOnCtlr) return status_no_such_drive;
  constexpr uint8_t phy_control_and_discover = 0x01;
  constexpr uint32_t tries = 2;
  stack_lock_guard lock;
  auto& page = page_in<phy_control_page>(buffer);
  uint32_t status = status_refused;
  for (uint32_t i = 0; i < tries && command_failed(status); i++) {
    std::ranges::fill(buffer.first(sizeof page), 0);
    status = run_internal_command({.opcode = SCSI_MODE_SENSE_6,
                                   .subpage_code = phy_control_and_discover,
                                   .drive = drive,
                                   .options = mode_port,
                                   .buffer = &page,
                                   .length = UINT8_MAX,  // all that this CDB can ask for
                                   .logical = request});
  }
  if (command_failed(status)) return status;

  const uint16_t phys = std::min<uint16_t>(page.phy_count, device_phy_limit);
  pal_device(drive).NumPhys = phys;
  drive_allocate_max_rates(drive, phys);
  for (uint32_t phy = 0; phy < phys; phy++) {
    drive_set_phy_rate_limit(drive, phy, page.phy[phy].maximum_rates);
  }
  return status;
}
