// Random events of every kind, for tests of what listens to them.
#include <algorithm>
#include <iterator>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/base/random.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/event/enclosure_events.h"
#include "src/event/event_text.h"
#include "src/event/texts/places.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"

namespace {

struct injected_event {
  event_code code;
  uint16_t modulus[3];  // data1 to data3 stay below these; 0 gives 0
};
constexpr injected_event injected_events[] = {
    {event_phy_failed, {}},
    {event_phy_errors, {}},
    {event_drive_removed, {32, 2, 2}},
    {event_drive_inserted, {32, 2, 2}},
    {event_power_supply_removed, {2, 1, 1}},
    {event_power_supply_inserted, {2, 1, 1}},
    {event_fan_removed, {2, 1, 1}},
    {event_fan_inserted, {2, 1, 1}},
    {{1, 3, 0}, {2, 1, 1}},
    {{1, 3, 1}, {2, 1, 1}},
    {event_fan_failed, {2, 1, 1}},
    {event_fan_degraded, {2, 1, 1}},
    {event_fan_normal, {2, 1, 1}},
    {event_cache_disabled, {2, 1, 1}},
    {event_cache_enabled, {2, 1, 1}},
    {{2, 5, 0}, {2, 255, 2}},
    {event_box_overheating, {2, 1, 1}},
    {event_box_temperature_warning, {2, 1, 1}},
    {event_box_temperature_normal, {2, 1, 1}},
    {event_power_supply_failed, {2, 1, 1}},
    {event_power_supply_normal, {2, 1, 1}},
    {{3, 2, 0}, {2, 1, 1}},
    {{3, 2, 2}, {2, 1, 1}},
    {{3, 3, 0}, {2, 1, 1}},
    {{3, 3, 1}, {2, 1, 1}},
    {{3, 4, 0}, {2, 1, 1}},
    {{3, 4, 1}, {2, 1, 1}},
    {{3, 4, 2}, {2, 1, 1}},
    {event_drive_failed, {32, 255, 2}},
    {event_drive_failure_imminent, {32, 255, 2}},
    {event_drive_error_log_updated, {32, 255, 2}},
    {event_unit_state_changed, {64, 13, 13}},
    {event_media_exchanged, {1, 1, 1}},
    {event_rebuild_read_error, {64, 32, 32}},
    {event_rebuild_write_error, {64, 32, 32}},
    {event_fatal_drive_error, {64, 1, 255}},
    {event_rebuild_unreadable_blocks, {64, 65535, 65535}},
    {event_scan_unreadable_blocks, {0, 65535, 65535}},
    {event_stripe_inconsistent, {0, 65535, 65535}},
    {event_parity_initialised, {64, 1, 1}},
    {event_non_disk_removed, {32, 2, 2}},
    {event_non_disk_inserted, {32, 2, 2}},
};

// Only the BKGND task touches these.
random_numbers numbers;
uint32_t next_event;

uint32_t below(uint16_t modulus) {
  return modulus ? static_cast<uint32_t>(numbers.next() % modulus) : 0;
}

bool is(const event_code& code, const event_code& other) {
  return code.event_class == other.event_class && code.subclass == other.subclass &&
         code.detail == other.detail;
}

// On a phy that leads on to another expander; nothing without SES boxes.
void inject_failed_phy() {
  for (uint32_t index = 0; index < box_count; index++) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    if (!box.present || box.protocol != box_SES) continue;
    for (const uint16_t expander : box.exp_dev_index) {
      if (!expander || !is_expander(expander)) continue;
      const auto& routes = expander_info(expander).PhyRouteAttr;
      const auto phy = static_cast<uint32_t>(std::ranges::find(routes, route_table) - routes);
      if (phy == std::size(routes)) continue;
      return _log_event(event_phy_failed,
                        {index, expander, phy, get_box_on_port(expander, the_active_path),
                         std::bit_cast<uint16_t>(connector_of_device(expander))});
    }
    return;
  }
}

// Repeats the event of the first drive whose link had errors.
void inject_phy_errors() {
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (device_path(drive).ErrorPrintedMap[0]) return _log_event(event_phy_errors, {drive});
  }
}

}  // namespace

void event_inject_random() {
  stack_lock_guard lock;
  const auto& [code, modulus] = injected_events[next_event];
  next_event = (next_event + 1) % std::size(injected_events);
  if (is(code, event_phy_failed)) return inject_failed_phy();
  if (is(code, event_phy_errors)) return inject_phy_errors();

  numbers.next(OS_timestamp());
  event_data data = {below(modulus[0]), below(modulus[1]), below(modulus[2])};
  if (is(code, event_fatal_drive_error) || is(code, event_rebuild_unreadable_blocks)) {
    // These events tell of bad blocks, each with other data words for their address and number.
    const auto random = numbers.next();
    const auto count = static_cast<uint16_t>(random);
    data.data3 = static_cast<uint32_t>(random >> 32);
    data.data4 = count;
    if (is(code, event_fatal_drive_error)) {
      data.data4 = std::exchange(data.data3, 0);
      data.data5 = static_cast<uint32_t>(random & 0xFF000000) + count;
    }
  }
  _log_event(code, data);
}
