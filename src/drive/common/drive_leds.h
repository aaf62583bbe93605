// The drives' LEDs, refreshed by the background task.
#pragma once

#include <cstdint>

constexpr uint32_t every_drive = 0xFFFF;

// Asks for a refresh of one drive's LEDs, or every drive's. Callable from any context.
void drive_led_request_update(uint32_t drive);

void drive_leds_initialize();
