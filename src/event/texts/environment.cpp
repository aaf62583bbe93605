// Temperatures, power supplies and doors, of boxes and of the controller.
#include <iterator>

#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"

namespace {

enum subject : uint16_t {
  environment_temperature = 0,
  environment_power_supply = 1,
  environment_controller_temperature = 4,
  environment_power_mode = 5,
};

const char* box_phrase(uint16_t subclass, uint16_t detail) {
  constexpr const char* temperatures[] = {"Temperature limit reached", "Temperature warning",
                                          "Temperature now within normal range"};
  constexpr uint16_t door = 2;
  switch (subclass) {
    case environment_temperature:
      return detail < std::size(temperatures) ? temperatures[detail] : "Invalid Detail";
    case environment_power_supply:
      return detail ? "Power supply now operational" : "Power supply fault";
    default:
      return subclass == door && detail == 0 ? "Door open" : "Door is now OK (closed)";
  }
}

void build_box(event_record& record, const event_data& data) {
  const box_detail detail =
      box_detail_of(static_cast<uint8_t>(data.data1), static_cast<uint8_t>(data.data2), data.data3);
  set_event_detail(record, detail);
  set_text_of_box(record, box_phrase(record.subclass, record.detail), detail,
                  serial_of_box(detail.box_index));
}

// The controller, its sensor in two numbers, the temperature and its limit.
void event_text_controller_temperature(event_record& record, const event_data& data,
                                       const char* phrase) {
  struct {
    le16 controller;
    le16 sensor;
    uint8_t second_number;
    uint8_t temperature;
    uint8_t limit;
  } const detail = {.controller = static_cast<uint16_t>(data.data1),
                    .sensor = static_cast<uint16_t>(data.data2),
                    .second_number = static_cast<uint8_t>(data.data3),
                    .temperature = static_cast<uint8_t>(data.data4),
                    .limit = static_cast<uint8_t>(data.data5)};
  set_event_detail(record, detail);
  set_event_text(record, "%s, Controller=%u Sensor=%u:%u Temp=%u Limit=%u", phrase,
                 +detail.controller, +detail.sensor, detail.second_number, detail.temperature,
                 detail.limit);
}

const char* controller_temperature_phrase(uint16_t detail) {
  constexpr const char* phrases[] = {"Controller temperature limit reached",
                                     "Controller temperature warning",
                                     "Controller temperature now within normal range",
                                     "Controller temperature has reached critical"};
  return detail < std::size(phrases) ? phrases[detail] : "Invalid Detail";
}

void build_next_power_mode(event_record& record, const event_data& data) {
  struct {
    le32 current;
    le32 next;
    le32 warning;
    le32 processor;
    uint8_t rate;
  } const detail = {static_cast<uint32_t>(data.data1), static_cast<uint32_t>(data.data2),
                    data.data3, data.data4, static_cast<uint8_t>(data.data5)};
  set_event_detail(record, detail);
  set_event_text(record, "Current Power Mode:%u Next Mode:%u Warning:%u CPU:%u P-Rate:%u",
                 +detail.current, +detail.next, +detail.warning, data.data4 / 1000, detail.rate);
}

void build_power_mode(event_record& record, const event_data& data) {
  switch (record.detail) {
    case 0:
      return build_next_power_mode(record, data);
    case 1:
      return event_text_controller_temperature(record, data,
                                               "Controller is in power survival mode");
    case 2:
      return event_text_controller_temperature(record, data,
                                               "Controller returned to normal power levels");
    case 3:
    case 4:
      return set_event_text(record, "Survival mode was %s by user",
                            record.detail == 3 ? "enabled" : "disabled");
  }
}

}  // namespace

void event_text_environment(event_record& record, const event_data& data) {
  switch (record.subclass) {
    case environment_controller_temperature:
      return event_text_controller_temperature(record, data,
                                               controller_temperature_phrase(record.detail));
    case environment_power_mode:
      return build_power_mode(record, data);
    default:
      build_box(record, data);
  }
}
