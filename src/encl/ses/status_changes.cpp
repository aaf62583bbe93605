// Fans, power supplies and temperatures: what has changed since the status page before. Declared in
// ses_boxes.h.
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/encl/ses/ses_buffer.h"
#include "src/event/enclosure_events.h"
#include "src/event/event_log.h"
#include "src/resource/preq.h"

namespace {

enum alarm_number : uint8_t { count_of_fans = 0, count_of_temperatures = 1, count_of_supplies = 3 };

enum class severity : uint8_t { normal = 0, warning = 1, failure = 2, not_yet_seen = 255 };

// Logging an event may leave the stack lock, and the module's pages may go meanwhile.
class page_copies {
 public:
  explicit page_copies(const ses_page_set& pages)
      : memory_(pages.ses_config_page_size + 2 * pages.ses_status_page_size) {
    if (!memory_) return;
    uint8_t* const config = memory_.bytes();
    uint8_t* const before = config + pages.ses_config_page_size;
    uint8_t* const now = before + pages.ses_status_page_size;
    memcpy(config, pages.ses_config_page, pages.ses_config_page_size);
    memcpy(before, pages.ses_status_page, pages.ses_status_page_size);
    memcpy(now, pages.ses_current_status_page, pages.ses_status_page_size);
    copies_.ses_config_page = config;
    copies_.ses_encl_desc = config + ses_header_size;
    copies_.ses_status_page = before;
    copies_.ses_current_status_page = now;
    copies_.ses_config_page_size = pages.ses_config_page_size;
    copies_.ses_status_page_size = pages.ses_status_page_size;
  }
  explicit operator bool() const { return bool(memory_); }
  const ses_page_set& pages() const { return copies_; }

 private:
  const ses_buffer memory_;
  ses_page_set copies_ = {};
};

class status_comparison {
 public:
  status_comparison(uint32_t box, const ses_page_set& pages, status_pass pass)
      : number_(box), box_(sas_enclosure[box]), pages_(pages), pass_(pass) {}

  void run() {
    for_each_ses_type(pages_, [this](const ses_type_header& type, uint32_t first) {
      switch (type.type) {
        case ses_power_supply:
          return look_at_supplies(type, first);
        case ses_cooling:
          return look_at_fans(type, first);
        case ses_temperature_sensor:
          return look_at_sensors(type, first);
      }
    });
    if (box_.flags & box_is_hot) end_temperature_alarms();
  }

 private:
  const uint8_t* element_before(uint32_t number) const {
    return ses_element(pages_.ses_status_page, pages_.ses_status_page_size, number);
  }
  const uint8_t* element_now(uint32_t number) const {
    return ses_element(pages_.ses_current_status_page, pages_.ses_status_page_size, number);
  }

  void set_alarm(uint8_t bit, bool on) {
    uint8_t& status = box_.alarm_data.alarm_status;
    status = static_cast<uint8_t>(on ? status | bit : status & ~bit);
  }
  void count_alarm(alarm_number kind) {
    box_.alarm_data.alarm_count++;
    box_.alarm_data.specific_alarm_counts[kind]++;
  }

  void look_at_supplies(const ses_type_header& type, uint32_t first) {
    const uint32_t group = supply_groups_++;
    const severity found = encl_ses_check_element_group(type, first, group);
    if (found != severity::normal || group == 0)
      set_alarm(alarm_power_supply, found != severity::normal);
  }

  void look_at_fans(const ses_type_header& type, uint32_t first) {
    const uint32_t group = ++fan_groups_;
    if (group == 1) set_alarm(alarm_all_fans | alarm_some_fan, false);
    const severity found = encl_ses_check_element_group(type, first, group);
    if (found == severity::failure) failed_fan_groups_++;
    any_fan_alarm_ |= found != severity::normal;
    if (!any_fan_alarm_) return;
    const bool all = failed_fan_groups_ == fan_groups_;
    set_alarm(alarm_all_fans, all);
    set_alarm(alarm_some_fan, !all);
  }

  // A failure when all parts of the group count, or there are none; a warning when some do.
  severity encl_ses_check_element_group(const ses_type_header& type, uint32_t first,
                                        uint32_t group) {
    const bool fans = type.type == ses_cooling;
    const severity overall = fans ? compare(type.type, first, group, 0) : severity::normal;
    uint32_t parts = 0, counted = 0;
    for (uint32_t part = 1; part <= type.element_count && element_now(first + part); part++) {
      const severity found = compare(type.type, first, group, part);
      parts++;
      counted += found == severity::failure || (fans && found == severity::warning);
    }
    if (overall != severity::normal) return overall;
    if (counted == parts) return severity::failure;
    return counted ? severity::warning : severity::normal;
  }

  severity compare(uint8_t type, uint32_t first, uint32_t group, uint32_t part) {
    const uint8_t* const before = element_before(first + part);
    const uint8_t* const now = element_now(first + part);
    if (!before || !now) return severity::normal;
    return encl_ses_report_element_change(
        type, group, part,
        pass_ == status_pass::initial ? uint8_t{ses_status_not_yet_seen} : ses_status_of(before),
        ses_status_of(now));
  }

  static severity severity_of(uint8_t type, uint8_t status) {
    switch (status) {
      case ses_status_critical:
        return severity::failure;
      case ses_status_non_critical:
        return severity::warning;
      case ses_status_not_installed:
        return type == ses_power_supply ? severity::warning : severity::failure;
      default:
        return severity::normal;
    }
  }

  static bool is_there(uint8_t status) {
    return status == ses_status_ok || status == ses_status_critical ||
           status == ses_status_non_critical;
  }

  severity encl_ses_report_element_change(uint8_t type, uint32_t group, uint32_t part,
                                          uint8_t before, uint8_t now) {
    const bool fan = type == ses_cooling;
    const severity result = severity_of(type, now);
    if (now == before) return result;
    if (before == ses_status_not_yet_seen) {
      if (result == severity::normal) return result;
      if (now == ses_status_not_installed && !fan) return result;
      if (now == ses_status_not_installed) now = ses_status_critical;
    }
    const auto label = static_cast<uint8_t>(part - 1);  // 255 for the whole group
    const event_data data = {0, label, number_, group};
    const auto tell = [&](const char* format) {
      debug_printf(0, format, ses_element_type_name(type), number_, label, group,
                   ses_element_status_name(now), now, ses_element_status_name(before), before);
    };
    if (before == ses_status_not_installed && is_there(now)) {
      _log_event(fan ? event_fan_inserted : event_power_supply_inserted, data);
      tell("%s was inserted: Box %u Element %u Module %u is %s (0x%x) and it was %s (0x%x)\n");
    }

    const auto raise_alarm = [&](const event_code& event) {
      count_alarm(fan ? count_of_fans : count_of_supplies);
      _log_event(event, data);
    };
    if (now == ses_status_ok) {
      _log_event(fan ? event_fan_normal : event_power_supply_normal, data);
    } else if (now == ses_status_critical) {
      raise_alarm(fan ? event_fan_failed : event_power_supply_failed);
    } else if (now == ses_status_not_installed && is_there(before)) {
      raise_alarm(fan ? event_fan_removed : event_power_supply_removed);
    } else {
      if (now == ses_status_non_critical && fan) raise_alarm(event_fan_degraded);
      return result;
    }
    tell("%s State Changed: Box %u Element %u Module %u is %s (0x%x) and it was %s (0x%x)\n");
    return result;
  }

  void look_at_sensors(const ses_type_header& type, uint32_t first) {
    const uint32_t group = sensor_groups_++;
    for (uint32_t part = 1; part <= type.element_count; part++) {
      const uint8_t* const before = element_before(first + part);
      const uint8_t* const now = element_now(first + part);
      if (!before || !now) return;
      const severity found = encl_ses_check_temperature_element(group, part, before, now);
      has_warning_ |= found == severity::warning;
      has_failure_ |= found == severity::failure;
    }
  }

  static severity temperature_of(const uint8_t* element) {
    constexpr uint8_t over_failure = 0x08, over_warning = 0x04;
    if (element[3] & over_failure) return severity::failure;
    return element[3] & over_warning ? severity::warning : severity::normal;
  }

  static const char* name_of(severity state) {
    switch (state) {
      case severity::failure:
        return "Failure";
      case severity::warning:
        return "Warning";
      case severity::normal:
        return "Ok";
      default:
        return "Initial Unknown State";
    }
  }

  severity encl_ses_check_temperature_element(uint32_t group, uint32_t part, const uint8_t* before,
                                              const uint8_t* now) {
    const bool initial = pass_ == status_pass::initial;
    const severity was = initial ? severity::not_yet_seen : temperature_of(before);
    const severity is = temperature_of(now);
    if (was == is || (initial && is == severity::normal)) return is;
    const uint32_t label = part - 1;
    if (is != severity::normal) {
      set_alarm(alarm_temperature, true);
      box_.alarm_data.temp_status |= temp_status_of(is);
      count_alarm(count_of_temperatures);
      box_.flags |= box_is_hot;
    }
    _log_event(is == severity::failure   ? event_box_overheating
               : is == severity::warning ? event_box_temperature_warning
                                         : event_box_temperature_normal,
               {0, label, number_, group});
    debug_printf(0, "%s State Changed: Box %u Element %u Module %u is %s and it was %s\n",
                 "Temp Sensor", number_, label, group, name_of(is), name_of(was));
    return is;
  }

  static uint8_t temp_status_of(severity state) { return state == severity::failure ? 2 : 1; }

  void end_temperature_alarms() {
    uint8_t& told = box_.alarm_data.temp_status;
    if (!has_warning_) told &= static_cast<uint8_t>(~temp_status_of(severity::warning));
    if (!has_failure_) told &= static_cast<uint8_t>(~temp_status_of(severity::failure));
    if (has_warning_ || has_failure_) return;
    set_alarm(alarm_temperature, false);
    told = 0;
    box_.flags = static_cast<uint16_t>(box_.flags & ~(box_is_hot | box_has_hot_drive));
  }

  const uint32_t number_;
  SAS_ENCLOSURE_DATA& box_;
  const ses_page_set& pages_;
  const status_pass pass_;
  uint32_t supply_groups_ = 0, fan_groups_ = 0, sensor_groups_ = 0;
  uint32_t failed_fan_groups_ = 0;
  bool any_fan_alarm_ = false;
  bool has_warning_ = false, has_failure_ = false;
};

}  // namespace

void encl_ses_process_status_changes(uint32_t index, status_pass pass) {
  stack_lock_guard lock;
  const ses_page_set* const pages = ses_active_pages(index);
  if (!pages || !pages->ses_encl_desc || !pages->ses_status_page || !pages->ses_current_status_page)
    return;
  const page_copies copies(*pages);
  if (!copies) return;  // the next pass still finds what has changed
  memcpy(pages->ses_status_page, pages->ses_current_status_page, pages->ses_status_page_size);
  status_comparison(index, copies.pages(), pass).run();
}

uint32_t encl_ses_read_status(uint32_t index) {
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  return ses_active_pages(index)
             ? ses_read_status_into(index, box.active_io_module, held_current_status)
             : uint32_t{FATAL_ERROR};
}
