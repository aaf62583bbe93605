// The parts of the checks in phy_errors.h. Those that take a request expect the stack lock.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "project_ostrel/services.h"

struct lreq_struct;  // src/resource/lreq.h

constexpr uint32_t usual_error_limit = 500;

// The limit grows with each event, so that a link that stays noisy doesn't flood the log.
constexpr uint32_t doubled_limit(uint32_t limit, uint32_t first_limit) {
  constexpr uint32_t highest_limit = 0xFFFFFF;
  return limit * 2 > highest_limit ? first_limit : limit * 2;
}

inline bool is_older_than_a_day(uint32_t time) {
  return OS_time_get() - time > 24 * 3600 * ticks_per_second;
}

// Negative when the device has begun to count anew.
constexpr int32_t rise(uint32_t count, uint32_t baseline) {
  return static_cast<int32_t>(count - baseline);
}

void check_SATA_drive_phy_DWORD_errors(uint32_t drive, lreq_struct& request);
void check_SAS_drive_phy_DWORD_errors(uint32_t drive, lreq_struct& request);
void check_expander_phy_errors(lreq_struct& request, uint32_t expander, uint32_t phy,
                               std::span<uint8_t> buffer);
void expander_flag_box_phy_error(uint32_t expander);

// The elements that precede the expanders' in an enclosure's status page, by its configuration
// page.
std::optional<uint32_t> ses_elements_before_expanders(std::span<const uint8_t> configuration);
bool ses_reports_failed_phy(std::span<const uint8_t> status, uint32_t elements_before,
                            uint32_t phy);
