// The command channel of the server's management processor.
#pragma once

#include <cstdint>

void kivo_channel_setup();
// One step of the channel, once a second.
void kivo_channel_poll();
