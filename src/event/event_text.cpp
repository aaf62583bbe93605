#include "src/event/event_text.h"

#include <iterator>

#include "src/cli/print/format.h"

namespace {

constexpr uint16_t notifier_event = 0;
constexpr uint16_t log_line_event = 11;

const char* notifier_text(uint16_t subclass, uint16_t detail) {
  constexpr const char* texts[] = {"No events to report.", "Event Notifier Disabled.",
                                   "Event timeout reached; no events to report."};
  if (subclass == 1 && detail == 0) return "Event queue overflow.";
  return subclass == 0 && detail < std::size(texts) ? texts[detail] : "";
}

}  // namespace

void event_build_text(event_record& record, const event_data& data, event_mode mode) {
  switch (record.event_class) {
    case notifier_event:
      bounded_snprintf(record.text, sizeof record.text, "%s",
                       notifier_text(record.subclass, record.detail));
      break;
    case log_line_event:
      if (mode == event_mode::replay) break;  // the line is gone
      bounded_snprintf(record.text, sizeof record.text, "%.*s", data.data2,
                       reinterpret_cast<const char*>(data.data1));
      break;
    default:
      event_build_device_text(record, data, mode);
  }
}
