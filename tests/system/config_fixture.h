// For tests that send and read the buffers of the configuration commands byte by byte.
#pragma once

#include "tests/system/stored_copy.h"
#include "tests/system/unit_fixture.h"

using bytes = std::vector<uint8_t>;

enum unit_command : uint8_t {
  id_unit = 0x10,
  sense_unit_status = 0x12,
  sense_config = 0x50,
  set_config = 0x51,
  bypass_unit_state = 0x52,
  reorder_units = 0x56,
  label_unit = 0x57,
  sense_mirror_pairs = 0x5D,
  split_resync = 0x5E,
  fail_drive = 0xF1,
};

// Little-endian numbers in a buffer.
struct buffer_field {
  size_t offset;
  unsigned width;
  uint64_t value;
};
inline bytes with(bytes data, const std::vector<buffer_field>& fields) {
  for (const buffer_field& field : fields) {
    for (unsigned i = 0; i < field.width; i++) data.at(field.offset + i) = field.value >> 8 * i;
  }
  return data;
}
inline uint64_t number_in(const bytes& data, size_t offset, unsigned width) {
  uint64_t value = 0;
  for (unsigned i = 0; i < width; i++) value |= uint64_t{data.at(offset + i)} << 8 * i;
  return value;
}
inline bytes part_of(const bytes& data, size_t offset, size_t length) {
  return {data.begin() + offset, data.begin() + offset + length};
}

class ConfigTest : public UnitTest {
 protected:
  using UnitTest::UnitTest;

  host::reply send(unit_command code, const bytes& data, uint8_t unit = 0) {
    return controller->run(host::management_command(code, unit, host::buffer(data), true));
  }
  host::reply order(unit_command code, uint8_t unit = 0) {
    return controller->run(host::management_command(code, unit, {}, true));
  }
  bytes ask(unit_command code, size_t length, uint8_t unit = 0) {
    const host::buffer data(length);
    const host::reply answer = controller->run(host::management_command(code, unit, data));
    EXPECT_TRUE(answer.good()) << answer.text();
    return data.bytes(length);
  }
  // None for a unit that does not exist.
  host::drive_set members_of(uint8_t number = 0) {
    return unit(number).layout().value_or(host::unit_layout{}).members;
  }
  testing::AssertionResult logged(std::string_view text) {
    if (controller->log().find(text) != std::string::npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << "no \"" << text << "\" in\n" << log_tail();
  }
};
