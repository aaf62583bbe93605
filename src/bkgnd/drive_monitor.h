// The drives looked after in the background: monitoring passes and the seek test.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/interlocked.h"

extern interlocked<uint8_t> monitor_insert_countdown;  // seconds to wait after a drive arrived
extern interlocked<uint8_t> monitor_pass_after_hotplug;
extern interlocked<uint8_t> monitor_pass_due;
extern interlocked<uint8_t> monitor_pass_in_progress;
extern uint32_t last_monitor_pass_time;  // of its last step, in ticks

// Looks at the next drive; after the last one, has the drives' logs written.
void drive_monitor_pass();

// Lists the blocks that a drive's own scan has found bad, from what came of its log page, and notes
// the drive's power-on time.
void note_background_scan_results(uint32_t drive, std::span<const uint8_t> received);

extern interlocked<uint8_t> seek_test_active;
// One seek of every drive for which the host has asked for a seek pattern, while LEDs blink.
void drive_seek_test();
