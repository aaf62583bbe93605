// The errors that expanders count, and the failed phys that their enclosures report. Declared in
// checks.h and phy_errors.h.
#include <algorithm>
#include <cstring>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/device_port.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expander/smp.h"
#include "src/drive/common/phy/checks.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/encl/ses/ses_pages.h"
#include "src/event/event_log.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"
#include "src/resource/memory.h"

interlocked<uint8_t> bkgnd_phy_event_flag;

namespace {

// One of a phy's two counters, with its baseline.
struct error_counter {
  uint32_t count;
  uint32_t& baseline;
  uint32_t& baseline_time;

  int32_t delta() const { return rise(count, baseline); }
  void take_baseline() const {
    baseline = count;
    baseline_time = OS_time_get();
  }
  // Whether the count has risen by more than `limit`. Renews the baseline if so, and once a day.
  bool passes(int32_t limit) const {
    if (delta() < 0) take_baseline();
    const bool passed = delta() > limit;
    if (passed) baseline = count;
    if (is_older_than_a_day(baseline_time)) take_baseline();
    return passed;
  }
};

bool is_worth_asking(uint32_t expander, uint32_t phy) {
  const PAL_DEVICE_INFO& device = pal_device(expander);
  const uint32_t attached = device.PhytoIndex[phy];
  const bool being_reset =
      attached < device_not_found && pal_device(attached).DevState == DevState::UNDER_RESET;
  return (device.NegLinkRate[phy] & link_rate_mask) != link_rate_disabled &&
         expander_info(expander).PhyRouteAttr[phy] != route_vacant && !being_reset;
}

// A link that comes or goes counts errors that mean nothing.
bool has_steady_link(uint32_t expander, uint32_t phy) {
  const PAL_ROOT* const root = device_path(expander).PALRootPtr;
  return pal_device(expander).NegLinkRate[phy] & link_rate_negotiated &&
         !has_phy(expander_info(expander).PhyStsChgdMap, phy) &&
         !(root && root->Flags & root_phy_baselines_stale);
}

void tell_first_errors(uint32_t expander, uint32_t phy, const error_counter& dwords,
                       const error_counter& disparities) {
  PAL_EXP_INFO& block = expander_info(expander);
  if (has_phy(block.ErrorPrintedMap, phy) || (dwords.delta() <= 0 && disparities.delta() <= 0)) {
    return;
  }
  debug_printf(0,
               "First error(s) detected on expander D%03u, phy %u\n\tInvalid DWORD Count - "
               "Initial: %u\tCurrent: %u\n\tDisparity Error Count - Initial: %u\tCurrent: %u\n",
               expander, phy, dwords.baseline, dwords.count, disparities.baseline,
               disparities.count);
  add_phy(block.ErrorPrintedMap, phy);
  expander_flag_box_phy_error(expander);
}

void flag_in_module(SAS_ENCLOSURE_DATA& box, uint32_t module, size_t position, uint32_t expander) {
  constexpr uint32_t has_phy_error = 0x1;
  box.io_module_err_map |= 1u << module;
  io_module_record::error_info& errors = box.io_module[module].exp_err_info[position];
  errors.index = expander;
  errors.flags |= has_phy_error;
}

uint32_t sep_of(uint32_t expander) {
  const PAL_DEVICE_INFO& device = pal_device(expander);
  for (const uint32_t attached : std::span(device.PhytoIndex, device.NumPhys)) {
    if (attached < device_count && pal_device(attached).DeviceType == device_SES) return attached;
  }
  return device_not_found;
}

// A diagnostic page for the length of a scope; empty when it could not be read.
class ses_page {
 public:
  ses_page(ses_page_code code, uint32_t sep, const char* kind) {
    uint32_t length = 0;
    if (command_failed(encl_ses_get_page_length(code, sep, &length))) return;
    memory_ = static_cast<uint8_t*>(__mem_alloc(SHRAM, false, length));
    if (!memory_) {
      log_alert("%s Cannot allocate space for %s page length=%u index=%u\n",
                "check_expander_phy_status", kind, length, sep);
      return;
    }
    memset(memory_, 0, length);
    if (!command_failed(encl_ses_receive_diagnostic(code, sep, memory_, length))) size_ = length;
  }
  ~ses_page() {
    if (memory_) __mem_free(SHRAM, memory_);
  }
  ses_page(const ses_page&) = delete;
  ses_page& operator=(const ses_page&) = delete;

  std::span<const uint8_t> bytes() const { return {memory_, size_}; }

 private:
  uint8_t* memory_ = nullptr;
  size_t size_ = 0;
};

void report_failed_phy(uint32_t expander, uint32_t phy) {
  char connector[2];
  board_get_connector_name(connector, get_device_connector(expander, the_active_path, false));
  _log_event(event_phy_failed,
             {drive_params[expander].box_index, expander, phy,
              get_box_on_port(expander, the_active_path), std::bit_cast<uint16_t>(connector)});
}

}  // namespace

void check_expander_phy_errors(lreq_struct& request, uint32_t expander, uint32_t phy,
                               std::span<uint8_t> buffer) {
  constexpr int32_t limit_between_expanders = 10;
  if (!is_worth_asking(expander, phy)) return;
  if (command_failed(get_smp_report_phy_error_log(expander, phy, &request, buffer))) return;
  const auto& log = smp_response_in<smp_phy_error_log>(expander, buffer);
  if (log.header.result != smp_accepted) return;

  PAL_EXP_INFO& block = expander_info(expander);
  const error_counter dwords = {log.invalid_dwords, block.InvalidDwordCount[phy],
                                block.InvalidDwordTime[phy]};
  const error_counter disparities = {log.disparity_errors, block.RunningDisparityErrorCount[phy],
                                     block.DisparityErrorTime[phy]};
  if (!has_steady_link(expander, phy)) {
    remove_phy(block.PhyStsChgdMap, phy);
    if (dwords.delta() != 0) dwords.take_baseline();
    if (disparities.delta() != 0) disparities.take_baseline();
    return;
  }
  tell_first_errors(expander, phy, dwords, disparities);
  const int32_t limit =
      block.PhyRouteAttr[phy] == route_direct ? usual_error_limit : limit_between_expanders;
  bool too_many = dwords.passes(limit);
  too_many |= disparities.passes(limit);
  if (!too_many || pal_device(expander).Flags & device_on_board_expander) return;
  add_phy(block.ErrorEventGeneratedMap, phy);
  _log_event(event_phy_errors, {expander, pal_device(expander).ActivePath, phy});
}

void expander_flag_box_phy_error(uint32_t expander) {
  stack_lock_guard lock;
  const uint32_t index = drive_params[expander].box_index;
  if (index >= box_count ||
      pal_device(expander).Flags & (device_fan_out_expander | device_on_board_expander)) {
    return;
  }
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box.flags |= box_io_module_errors;
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    const std::span listed(box.io_module[module].module_exp_dev_index);
    if (const auto at = std::ranges::find(listed, expander); at != listed.end()) {
      return flag_in_module(box, module, at - listed.begin(), expander);
    }
  }
  log_error("D%03u has valid box_index (%u) but is not present in that box\n", expander, index);
  flag_in_module(box, 0, 0, expander);
}

std::optional<uint32_t> ses_elements_before_expanders(std::span<const uint8_t> page) {
  constexpr uint32_t type_count_at = 10, descriptor_length_at = 11, descriptor_at = 12;
  constexpr uint32_t type_header_size = 4;  // it begins with the type and the number of elements
  if (page.size() < descriptor_at) return {};
  uint32_t elements = 0;
  size_t at = descriptor_at + page[descriptor_length_at];
  for (uint32_t i = 0; i < page[type_count_at] && at + type_header_size <= page.size(); i++) {
    if (page[at] == ses_sas_expander) return elements;
    elements += page[at + 1] + 1;  // and one for the type as a whole
    at += type_header_size;
  }
  return {};
}

// The page tells each phy's status in five bytes, not in an element of four.
bool ses_reports_failed_phy(std::span<const uint8_t> page, uint32_t elements_before, uint32_t phy) {
  constexpr uint32_t bytes_per_phy = 5, status_at = 1;
  constexpr uint8_t code_mask = 0x0F, critical = 0x02, failed = 0x40;
  const size_t at =
      ses_header_size + (elements_before + 1) * ses_element_size + phy * bytes_per_phy + status_at;
  return at < page.size() && (page[at] & code_mask) == critical && page[at] & failed;
}

bool take_expander_phy_event(uint32_t expander) {
  stack_lock_guard lock;
  return std::exchange(expander_info(expander).PhyDisableEventsOccurred, 0);
}

void check_expander_phy_status(uint32_t expander) {
  stack_lock_guard lock;
  const uint32_t sep = sep_of(expander);
  if (sep > last_management_device) return;
  const ses_page configuration(ses_configuration_page, sep, "config");
  const auto elements_before = ses_elements_before_expanders(configuration.bytes());
  if (!elements_before) return;
  const ses_page status(ses_status_page, sep, "status");
  if (status.bytes().empty()) return;
  auto& went_down = expander_info(expander).PhyDisableEvents;
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    if (!has_phy(went_down, phy)) continue;
    remove_phy(went_down, phy);
    if (ses_reports_failed_phy(status.bytes(), *elements_before, phy)) {
      report_failed_phy(expander, phy);
    }
  }
}
