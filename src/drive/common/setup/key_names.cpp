#include "src/drive/common/setup/key_names.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "src/base/byte_order.h"
#include "src/cli/print/format.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"

namespace {

constexpr uint32_t serial_part_length = 20;

// Model and serial number, the end of both names.
void append_identity(char* name, uint32_t drive) {
  name = std::ranges::copy(drive_params[drive].inquiry.product_id, name).out;
  name = std::fill_n(name, 1 + serial_part_length, '_') - serial_part_length;
  const serial_number_text serial = drive_serial_number_trimmed(drive);
  for (uint32_t i = 0; i < serial_part_length && serial.text[i]; i++) {
    if (serial.text[i] != ' ') name[i] = serial.text[i];
  }
}

// "MS_HDD_SATA___1000GB_07K_"
constexpr uint32_t kind_length = 25;
void write_kind(char* name, uint32_t drive) {
  constexpr uint32_t capacity_at = 12, most_gigabytes = 999999;
  const drive_params_entry& entry = drive_params[drive];
  const uint64_t gigabytes = (entry.blocks << entry.logical_block_size_shift_factor) / 1000000000;
  bounded_snprintf(name, kind_length + 1, "MS_%s_%s_%06uGB_%02uK_",
                   entry.rpm == rpm_solid_state ? "SSD" : "HDD",
                   pal_device(drive).DeviceType == device_SAS ? "SAS_" : "SATA",
                   std::min<uint64_t>(gigabytes, most_gigabytes), entry.rpm / rpm_per_thousand);
  for (char* digit = &name[capacity_at]; *digit == '0'; digit++) *digit = '_';
}

// The constants of the MD5 compression function (RFC 1321).
constexpr uint32_t sines[64] = {
    0xD76AA478, 0xE8C7B756, 0x242070DB, 0xC1BDCEEE, 0xF57C0FAF, 0x4787C62A, 0xA8304613, 0xFD469501,
    0x698098D8, 0x8B44F7AF, 0xFFFF5BB1, 0x895CD7BE, 0x6B901122, 0xFD987193, 0xA679438E, 0x49B40821,
    0xF61E2562, 0xC040B340, 0x265E5A51, 0xE9B6C7AA, 0xD62F105D, 0x02441453, 0xD8A1E681, 0xE7D3FBC8,
    0x21E1CDE6, 0xC33707D6, 0xF4D50D87, 0x455A14ED, 0xA9E3E905, 0xFCEFA3F8, 0x676F02D9, 0x8D2A4C8A,
    0xFFFA3942, 0x8771F681, 0x6D9D6122, 0xFDE5380C, 0xA4BEEA44, 0x4BDECFA9, 0xF6BB4B60, 0xBEBFBC70,
    0x289B7EC6, 0xEAA127FA, 0xD4EF3085, 0x04881D05, 0xD9D4D039, 0xE6DB99E5, 0x1FA27CF8, 0xC4AC5665,
    0xF4292244, 0x432AFF97, 0xAB9423A7, 0xFC93A039, 0x655B59C3, 0x8F0CCC92, 0xFFEFF47D, 0x85845DD1,
    0x6FA87E4F, 0xFE2CE6E0, 0xA3014314, 0x4E0811A1, 0xF7537E82, 0xBD3AF235, 0x2AD7D2BB, 0xEB86D391};
constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

}  // namespace

void drive_build_key_names(uint32_t drive) {
  drive_params_entry& entry = drive_params[drive];
  memset(entry.drive_key_name, 0, sizeof entry.drive_key_name);
  memset(entry.short_drive_key_name, 0, sizeof entry.short_drive_key_name);
  if (entry.inquiry.peripheral > peripheral_type_mask) return;

  write_kind(entry.drive_key_name, drive);
  append_identity(&entry.drive_key_name[kind_length], drive);
  append_identity(std::copy_n("MS_", 3, entry.short_drive_key_name), drive);
}

// Unlike MD5, the second round starts at word 0 and the initial state isn't added at the end.
void drive_key_name_digest(uint32_t drive, uint8_t (&digest)[16]) {
  const auto words = std::bit_cast<std::array<le32, 16>>(drive_params[drive].drive_key_name);
  uint32_t a = 0x67452301, b = 0xEFCDAB89, c = 0x98BADCFE, d = 0x10325476;
  for (uint32_t i = 0; i < std::size(sines); i++) {
    const uint32_t round = i / 16;
    const uint32_t mixed[] = {(b & c) | (~b & d), (d & b) | (~d & c), b ^ c ^ d, c ^ (b | ~d)};
    const uint32_t word[] = {i, 5 * i, 3 * i + 5, 7 * i};
    const uint32_t sum = a + mixed[round] + sines[i] + words[word[round] % 16];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, rotations[round][i % 4]);
  }
  const le32 state[] = {a, b, c, d};
  memcpy(digest, state, sizeof digest);
}
