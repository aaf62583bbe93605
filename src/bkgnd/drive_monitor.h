// The drives looked after in the background: monitoring passes and the seek test.
#pragma once

#include <cstdint>

extern uint8_t monitor_insert_countdown;  // seconds to wait after a drive arrived
extern uint8_t monitor_pass_after_hotplug;
extern uint8_t monitor_pass_due;
extern uint8_t monitor_pass_in_progress;
extern uint32_t last_monitor_pass_time;  // of its last step, in ticks

// Looks at the next drive.
void drive_monitor_pass();

extern uint32_t wear_poll_time;  // in ticks; 0: the next minute step polls the drives

extern uint8_t seek_test_active;
void drive_seek_test();
