#include "host/hardware/bootstrap_nvram.h"

#include <numeric>

namespace host {

namespace {
constexpr size_t first_entry = 264;
constexpr uint8_t misc_control = 2;
constexpr size_t misc_control_byte = 22 - 3;  // behind the header
constexpr uint8_t platform_uses_fet = 0x08;
constexpr uint8_t request_queue_mode = 14;
constexpr uint8_t power_management = 22;
}  // namespace

std::vector<bootstrap_entry> standard_bootstrap_entries(bool fet_switch) {
  std::vector<uint8_t> misc(25);
  if (fet_switch) misc[misc_control_byte] = platform_uses_fet;
  return {{misc_control, misc}, {request_queue_mode, {0}}, {power_management, {0, 0, 0, 0, 0}}};
}

std::vector<uint8_t> bootstrap_nvram(std::span<const bootstrap_entry> entries) {
  std::vector<uint8_t> contents(first_entry);
  for (const bootstrap_entry& entry : entries) {
    const size_t start = contents.size();
    const size_t words = (3 + entry.data.size() + 3) / 4;
    contents.insert(contents.end(), {uint8_t(words), entry.id, 0});
    contents.insert(contents.end(), entry.data.begin(), entry.data.end());
    contents.resize(start + words * 4);
    contents[start + 2] = -std::accumulate(contents.begin() + start, contents.end(), 0);
  }
  contents.push_back(0);  // a length of 0 ends the table
  return contents;
}

}  // namespace host
