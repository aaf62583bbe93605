#include "src/encl/i2c_backplane/backplane_records.h"

#include <algorithm>
#include <iterator>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"

bp_data* bp_data_cache;

namespace {

constexpr uint32_t carrier_address_count = 8;

// Bays have the numbers that the record gives them.
bool numbers_its_bays(const bp_data& backplane) {
  return backplane.eeprom_valid && backplane.record.type != backplane_legacy;
}

}  // namespace

const bay_descriptor& bp_data::port() const {
  if (eeprom_addr != backplane_eeprom_a && eeprom_addr != backplane_eeprom_b)
    debug_printf(0, "Unknown eeprom v2 addr 0x%x\n", eeprom_addr);
  return record.descriptors[eeprom_addr == backplane_eeprom_b];
}

bp_data* backplane_of_box(uint32_t box) {
  return bp_data_cache && box < backplane_limit ? &bp_data_cache[box] : nullptr;
}

backplane_format i2c_get_backplane_format(const bp_data& backplane) {
  constexpr uint8_t erased = 0xFF;
  const backplane_record& record = backplane.record;
  switch (record.record_format) {
    case 0:
    case erased:
      return backplane_format_unknown;
    case 1:
      if (record.type != backplane_legacy) {
        log_alert("Format 1 backplane is being used for type %u(%s)\n", record.type,
                  backplane_type_name(record.type));
      }
      return backplane_format_1;
    case 2:
      if (record.type != backplane_legacy) return backplane_format_2;
      log_alert("Format 2 backplane is being used for type %u(%s)\n", record.type,
                backplane_type_name(record.type));
      return backplane_format_1;
    default:
      return backplane_format_2;
  }
}

const char* backplane_type_name(uint8_t type) {
  static constexpr const char* names[] = {"Legacy", "YC-V9+", "Tarvo", "Expander", "NVMe"};
  return type < std::size(names) ? names[type] : "??????";
}

uint32_t described_bay_count(const bp_data& backplane) {
  if (backplane.eeprom_addr == no_i2c_address) return 0;
  if (!backplane.eeprom_valid) return 4;
  return backplane.format == backplane_format_2 ? backplane.port().bay_count : 0;
}

uint8_t i2c_get_bay_number(uint32_t box, uint32_t bay_index) {
  const bp_data* const backplane = backplane_of_box(box);
  if (backplane && backplane->eeprom_valid && backplane->format == backplane_format_2) {
    const std::span numbers = backplane->port().numbers();
    if (bay_index < numbers.size()) return numbers[bay_index];
    log_alert("Unable to get backplane data for indices: box=%d bay=%d\n", box, bay_index);
  }
  const auto number = static_cast<uint8_t>(bay_index + 1);
  debug_printf(0, "Reverting to default bay num bay_index=%d box_index=%d -> %d\n", bay_index, box,
               number);
  return number;
}

uint8_t i2c_yc_addr_of_index(uint32_t index) {
  return index < carrier_address_count ? static_cast<uint8_t>(first_carrier_address + 2 * index)
                                       : no_i2c_address;
}

uint8_t i2c_yc_addr_of_bp_index(const bp_data& backplane, uint32_t index) {
  constexpr uint32_t bays_at_a = 4;
  switch (backplane.eeprom_addr) {
    case backplane_eeprom_a:
      return i2c_yc_addr_of_index(index);
    case backplane_eeprom_b:
      return i2c_yc_addr_of_index(index + bays_at_a);
    default:
      debug_printf(0, "Unknown eeprom addr 0x%x\n", backplane.eeprom_addr);
      return no_i2c_address;
  }
}

uint8_t i2c_yc_addr_of_box_bay(uint32_t box, uint32_t bay_index) {
  const bp_data* const backplane = backplane_of_box(box);
  if (!backplane) return no_i2c_address;
  if (numbers_its_bays(*backplane) && backplane->format != backplane_format_2)
    return no_i2c_address;
  return i2c_yc_addr_of_bp_index(*backplane, bay_index);
}

uint8_t i2c_get_yc_addr_from_bay(uint32_t box, uint32_t bay) {
  const bp_data* const backplane = backplane_of_box(box);
  if (!backplane || bay == no_bay) return no_i2c_address;
  if (!numbers_its_bays(*backplane)) return i2c_yc_addr_of_index(bay - 1);
  if (backplane->format != backplane_format_2) return no_i2c_address;
  const std::span numbers = backplane->port().numbers();
  const auto found = std::ranges::find(numbers, bay);
  if (found == numbers.end()) return no_i2c_address;
  return i2c_yc_addr_of_bp_index(*backplane, static_cast<uint32_t>(found - numbers.begin()));
}
