// Answers for what isn't built yet.
#include <cstring>

#include "src/event/event_text.h"

// Nearly all begin their detail with the first number, by which repeated events are known.
void event_build_device_text(event_record& record, const event_data& data, event_mode) {
  const le16 number = static_cast<uint16_t>(data.data1);
  memcpy(record.class_detail, &number, sizeof number);
}
void event_inject_random() {}
