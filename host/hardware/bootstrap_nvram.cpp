#include "host/hardware/bootstrap_nvram.h"

#include <array>
#include <numeric>
#include <set>

#include "host/hardware/backplane.h"

namespace host {

namespace {
constexpr size_t first_entry = 264;
constexpr uint8_t misc_control = 2;
constexpr size_t header_size = 3;
constexpr size_t misc_control_byte = 22 - header_size;  // in its data
constexpr uint8_t platform_uses_fet = 0x08;
constexpr uint8_t carrier_authentication = 10;
constexpr uint8_t request_queue_mode = 14;
constexpr uint8_t power_management = 22;

// The number of a key, a challenge, and the answer that a genuine carrier gives.
std::vector<uint8_t> authentication_values() {
  constexpr uint8_t key = 3;
  std::array<uint8_t, 16> challenge;
  std::iota(challenge.begin(), challenge.end(), uint8_t{0x40});
  const std::array<uint8_t, 16> response = carrier_response(key, challenge);
  std::vector<uint8_t> values = {key};
  values.insert(values.end(), challenge.begin(), challenge.end());
  values.insert(values.end(), response.begin(), response.end());
  return values;
}

// In place of the 0 that ended the table.
void append(std::vector<uint8_t>& contents, const bootstrap_entry& entry) {
  contents.pop_back();
  const size_t start = contents.size();
  const size_t words = (header_size + entry.data.size() + 3) / 4;
  contents.insert(contents.end(), {uint8_t(words), entry.id, 0});
  contents.insert(contents.end(), entry.data.begin(), entry.data.end());
  contents.resize(start + words * 4);
  contents[start + 2] = -std::accumulate(contents.begin() + start, contents.end(), 0);
  contents.push_back(0);
}

}  // namespace

std::vector<bootstrap_entry> standard_bootstrap_entries(bool fet_switch) {
  std::vector<uint8_t> misc(25);
  if (fet_switch) misc[misc_control_byte] = platform_uses_fet;
  return {{misc_control, misc},
          {carrier_authentication, authentication_values()},
          {request_queue_mode, {0}},
          {power_management, {0, 0, 0, 0, 0}}};
}

std::vector<uint8_t> bootstrap_nvram(std::span<const bootstrap_entry> entries) {
  std::vector<uint8_t> contents(first_entry + 1);  // a length of 0 ends the table
  for (const bootstrap_entry& entry : entries) append(contents, entry);
  return contents;
}

void add_missing_entries(eeprom& memory, std::span<const bootstrap_entry> entries) {
  std::vector<uint8_t> contents = memory.read_back(0, eeprom_shape{}.size);
  std::set<uint8_t> present;
  size_t end = first_entry;
  while (end + 1 < contents.size() && contents[end] != 0) {
    present.insert(contents[end + 1]);
    end += 4u * contents[end];
  }
  if (end >= contents.size()) return;  // a test has spoilt it
  contents.resize(end + 1);
  for (const bootstrap_entry& entry : entries)
    if (!present.contains(entry.id)) append(contents, entry);
  if (contents.size() > end + 1) memory.overwrite(0, contents);
}

}  // namespace host
