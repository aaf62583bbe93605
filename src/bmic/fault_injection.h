// Faults that a test tool asks for, repeated by the heartbeat.
#pragma once

#include <cstdint>

struct fault_injection_timer {
  uint8_t armed;
  uint32_t time_to_first_error;  // seconds left
  uint32_t time_to_next_error;
  uint32_t time_between_errors;
};
extern fault_injection_timer fault_timer;

void inject_fault();

extern uint8_t corrupt_background_media;
void inject_background_media_corruption();
