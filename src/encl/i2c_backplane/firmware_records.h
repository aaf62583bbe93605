// The firmware images of microcontrollers: a line that names the kind and the version, then Intel
// HEX records, which their boot loaders take one by one.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

enum firmware_record_type : uint8_t {
  firmware_data = 0x00,
  firmware_end_of_file = 0x01,
  firmware_last_of_carrier = 0xFF,
};

// As the boot loader takes it: byte count, address, type, data and checksum.
struct firmware_record {
  uint8_t bytes[255 + 5];
  uint32_t length;

  uint8_t type() const { return length > 1 ? bytes[3] : uint8_t{firmware_data}; }
  bool starts_application() const {
    return length > 1 && type() == firmware_data && bytes[1] == 0x18 && bytes[2] == 0;
  }
};

// Goes through the records of a text.
class firmware_records {
 public:
  explicit firmware_records(std::string_view text) : rest_(text) {}
  // False at the end, and at a record that is cut off or has a wrong checksum.
  bool next(firmware_record& record);

 private:
  std::string_view rest_;
};

// The version: two digits, behind the tag and two characters more. None unless the image begins
// with the tag.
std::optional<uint8_t> firmware_version_behind(std::string_view image, std::string_view tag);

// Looks at every record from this offset up to the last one, so that no device enters its boot
// loader for an image that it couldn't finish. `first` is then before the record that starts the
// application.
enum class image_fault : uint8_t { none, no_first_record, bad_record };
image_fault check_firmware(std::string_view image, uint32_t records_at, firmware_record_type last,
                           firmware_records& first);

constexpr uint32_t record_tries = 3;
// Sends the record until it is acknowledged. `reply` is what the device last said.
enum class record_reply : uint8_t { awaited, none };
bool send_firmware_record(uint8_t address, uint32_t box, const firmware_record& record,
                          record_reply expected, uint8_t& reply);
