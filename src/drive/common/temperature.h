// The drives' temperatures, and the failures that they predict on the same log page.
#pragma once

#include <cstdint>
#include <span>

struct lreq_struct;  // src/resource/lreq.h

enum temperature_state : uint32_t {
  temperature_normal = 0,
  temperature_over = 1,
  temperature_over_reported = 2,  // the drive itself warns
  temperature_previously_over = 3,
  temperature_invalid = 4,
  temperature_invalid_threshold = 5,
  temperature_invalid_inputs = 6,
};
const char* drive_temp_state_name(uint32_t state);

// In degrees Celsius.
struct temperature_reading {
  uint8_t current;
  uint8_t threshold;
  uint8_t maximum;
  uint8_t drive_warns;
};

// Takes its own request and buffer where it gets none. A buffer has at least 512 bytes.
void drive_check_temperature(uint32_t drive, lreq_struct* request = nullptr,
                             std::span<uint8_t> buffer = {});
// Also notes a predicted failure, wear and the power-on time in the drive's entry.
void drive_read_ie_log_page(uint32_t drive, std::span<uint8_t> buffer, lreq_struct& request,
                            temperature_reading& reading);
// Enters the state, and logs a new one. `reading` is null only for temperature_over_reported.
void drive_temp_update(uint32_t drive, uint32_t state, const temperature_reading* reading);
void drive_temp_message_prefix(uint32_t drive);
void drive_log_worn_out(uint32_t drive);
