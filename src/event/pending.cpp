// Answers for what isn't built yet.
#include "src/event/event_text.h"

void event_build_device_text(event_record&, const event_data&, event_mode) {}
void event_inject_random() {}
