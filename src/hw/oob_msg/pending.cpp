// Answers for what isn't built yet.
#include "src/hw/oob_msg/kivo_channel.h"

void kivo_channel_setup() {}
void kivo_channel_poll() {}
