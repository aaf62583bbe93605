#include "src/encl/i2c_backplane/firmware_records.h"

#include <algorithm>

#include "hal_ostrel/misc/checksum.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/transfers.h"

namespace {

constexpr uint8_t record_port = 58;
constexpr uint8_t record_taken = 0xAA;
constexpr uint8_t command_in_place_of_record = 0xFC;  // only this byte is sent

bool is_hex_digit(char character) {
  return (character >= '0' && character <= '9') || (character >= 'a' && character <= 'f') ||
         (character >= 'A' && character <= 'F');
}

std::optional<uint8_t> take_byte(std::string_view& text) {
  if (text.size() < 2 || !is_hex_digit(text[0]) || !is_hex_digit(text[1])) return {};
  const uint8_t byte = encl_hex_pair_to_byte(text.data());
  text.remove_prefix(2);
  return byte;
}

}  // namespace

bool firmware_records::next(firmware_record& record) {
  const size_t colon = rest_.find(':');
  if (colon == rest_.npos) return false;
  rest_.remove_prefix(colon + 1);
  const std::optional<uint8_t> count = take_byte(rest_);
  if (!count) return false;
  record.bytes[0] = *count;
  record.length = 1;
  if (*count == command_in_place_of_record) return true;
  while (record.length < *count + 5u) {
    const std::optional<uint8_t> byte = take_byte(rest_);
    if (!byte) return false;
    record.bytes[record.length++] = *byte;
  }
  return sum_bytes8(record.bytes, record.length) == 0;
}

std::optional<uint8_t> firmware_version_behind(std::string_view image, std::string_view tag) {
  constexpr size_t radix_length = 2;  // of "0x", usually
  if (!image.starts_with(tag)) return {};
  image.remove_prefix(std::min(tag.size() + radix_length, image.size()));
  return take_byte(image);
}

image_fault check_firmware(std::string_view image, uint32_t records_at, firmware_record_type last,
                           firmware_records& first) {
  image.remove_prefix(std::min<size_t>(records_at, image.size()));
  firmware_records records(image);
  firmware_record record;
  do {
    first = records;
    if (!records.next(record)) return image_fault::bad_record;
    if (record.type() == firmware_end_of_file) return image_fault::no_first_record;
  } while (!record.starts_application());
  while (record.type() != last) {
    if (!records.next(record)) return image_fault::bad_record;
  }
  return image_fault::none;
}

bool send_firmware_record(uint8_t address, uint32_t box, const firmware_record& record,
                          record_reply expected, uint8_t& reply) {
  for (uint32_t i = 0; i < record_tries; i++) {
    reply = 0;
    if (i2c_backplane_write(address, box, record_port, record.length, record.bytes) !=
        record.length)
      continue;
    if (expected == record_reply::none) return true;
    if (backplane_read_register(address, box, record_port, reply) && reply == record_taken)
      return true;
  }
  return false;
}
