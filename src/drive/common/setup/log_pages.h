// The forms that drives' logs share: SCSI log pages with their parameters, and the SMART tables.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>

#include "src/base/byte_order.h"

struct log_page_header {
  uint8_t code;
  uint8_t subpage;
  be16 length;

  bool is(uint8_t page) const { return (code & 0x3F) == page; }
};

struct log_parameter_header {
  be16 code;
  uint8_t control;
  uint8_t length;
};

// If the bytes received are of this page, calls `visit(code, bytes with the header)` for every
// parameter that lies wholly within them and within the page.
template <class Visit>
void for_each_log_parameter(std::span<const uint8_t> received, uint8_t page, Visit visit) {
  if (received.size() < sizeof(log_page_header)) return;
  const auto& header = *reinterpret_cast<const log_page_header*>(received.data());
  if (!header.is(page)) return;
  std::span<const uint8_t> rest = received.subspan(sizeof header);
  rest = rest.first(std::min<size_t>(rest.size(), header.length));
  while (rest.size() >= sizeof(log_parameter_header)) {
    const auto& parameter = *reinterpret_cast<const log_parameter_header*>(rest.data());
    const size_t size = sizeof parameter + parameter.length;
    if (size > rest.size()) return;
    visit(parameter.code, rest.first(size));
    rest = rest.subspan(size);
  }
}

// The number with which a parameter's value begins.
template <class Ordered>
std::optional<Ordered> log_parameter_value(std::span<const uint8_t> received, uint8_t page,
                                           uint16_t wanted) {
  std::optional<Ordered> found;
  for_each_log_parameter(received, page, [&](uint16_t code, std::span<const uint8_t> parameter) {
    const std::span<const uint8_t> value = parameter.subspan(sizeof(log_parameter_header));
    if (code == wanted && value.size() >= sizeof(Ordered))
      found = from_bytes<Ordered>(value.data());
  });
  return found;
}

constexpr uint8_t background_scan_page = 0x15;
inline std::optional<uint32_t> background_scan_power_on_minutes(std::span<const uint8_t> received) {
  return log_parameter_value<be32>(received, background_scan_page, 0);
}

// SMART data and SMART thresholds.
struct smart_table {
  le16 revision;
  struct attribute {
    uint8_t id;
    uint8_t threshold;  // in the table of thresholds
    uint8_t flags;
    uint8_t value;  // in the table of data, as the following
    uint8_t worst;
    uint8_t raw[7];
  } attributes[30];

  const attribute* find(uint8_t id) const {
    const attribute* const found = std::ranges::find(attributes, id, &attribute::id);
    return found != std::end(attributes) ? found : nullptr;
  }
};
static_assert(sizeof(smart_table) == 362);
