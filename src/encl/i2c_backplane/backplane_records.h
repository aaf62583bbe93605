// What the backplanes' EEPROMs say: the bays, their numbers, and the addresses of their carriers.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

#include "src/cli/print/field_desc.h"

enum backplane_type : uint8_t {
  backplane_legacy = 0,
  backplane_with_carriers = 1,  // a microcontroller in each drive carrier
  backplane_with_tarvo = 2,     // one microcontroller for all bays
  backplane_of_expander = 3,
  backplane_nvme = 4,
};

constexpr uint8_t sas_rate_none = 0xFF;  // as `supported_SAS_rate`: the bays take PCIe drives only

struct bay_descriptor {
  uint8_t bay_count;
  uint8_t host_feature_support;  // bay_feature
  uint8_t phy_to_bay_number[4];  // by the phy's place in its connector

  // The numbers of the bays that there are.
  std::span<const uint8_t> numbers() const {
    return std::span(phy_to_bay_number).first(std::min<size_t>(bay_count, 4));
  }
};
constexpr uint8_t bay_feature_multipath = 0x10;
FIELD_TABLE(bay_descriptor, FIELD(bay_count), FIELD(host_feature_support),
            FIELD(phy_to_bay_number).as_block());

// As it lies in the EEPROM.
struct backplane_record {
  uint8_t record_format;
  uint8_t nvram_version;
  uint8_t backplane_id_MSB;
  uint8_t backplane_id_LSB;
  uint8_t total_sas_bay_count;
  uint8_t sas_port_bay_1_4_bay_count;
  uint8_t sas_port_bay_5_8_bay_count;
  uint8_t reserved_7;
  char name[20];
  uint8_t server_generation;
  uint8_t supported_SAS_rate;
  uint8_t supported_PCIe_rate;
  uint8_t PCIe_bay_link_width;
  uint8_t PCIe_hotplug_type;
  uint8_t type;                   // backplane_type
  bay_descriptor descriptors[8];  // of the port at A0h, and of that at A2h
  uint8_t reserved_82[45];
  uint8_t check_sum;

  uint16_t id() const { return static_cast<uint16_t>(backplane_id_MSB << 8 | backplane_id_LSB); }
};
static_assert(offsetof(backplane_record, name) == 8);
static_assert(offsetof(backplane_record, descriptors) == 34);
static_assert(sizeof(backplane_record) == 128);
FIELD_TABLE(backplane_record, FIELD(record_format), FIELD(nvram_version), FIELD(backplane_id_MSB),
            FIELD(backplane_id_LSB), FIELD(total_sas_bay_count), FIELD(sas_port_bay_1_4_bay_count),
            FIELD(sas_port_bay_5_8_bay_count), FIELD(name), FIELD(server_generation),
            FIELD(supported_SAS_rate), FIELD(supported_PCIe_rate), FIELD(PCIe_bay_link_width),
            FIELD(PCIe_hotplug_type), FIELD_AS(type, "backplane_type"),
            FIELD_AS(descriptors, "bay_descriptor"), FIELD(check_sum));

constexpr uint8_t backplane_eeprom_a = 0xA0;
constexpr uint8_t backplane_eeprom_b = 0xA2;
constexpr uint8_t tarvo_address = 0xC0;
constexpr uint8_t first_carrier_address = 0xD0;
constexpr uint8_t last_carrier_address = 0xDE;
constexpr uint8_t no_i2c_address = 0xFF;

enum backplane_format : uint32_t {
  backplane_not_read = 0,
  backplane_format_1 = 1,  // without descriptors
  backplane_format_2 = 2,
  backplane_format_unknown = 3,
};

struct bp_data {
  uint8_t box_index;
  uint8_t eeprom_addr;   // no_i2c_address: none answered
  uint8_t eeprom_valid;  // the record was read whole, and its checksum holds
  uint32_t format;       // backplane_format
  backplane_record record;

  // 0 when the record isn't valid.
  uint16_t id() const { return eeprom_valid ? record.id() : 0; }
  bool has_valid_id() const { return eeprom_valid && id() >= 128 && id() != 0xFFFF; }
  bool has_type(backplane_type type) const { return eeprom_valid && record.type == type; }
  // Describes the bays of the port that this connector leads to.
  const bay_descriptor& port() const;
};
FIELD_TABLE(bp_data, FIELD(box_index), FIELD(eeprom_addr), FIELD(eeprom_valid), FIELD(format));

// A backplane for each internal signal group, by box index; null before the backplanes were looked
// for, as on boards without a sideband. Guarded by the stack lock.
constexpr uint32_t backplane_limit = 8;
extern bp_data* bp_data_cache;
// Null for a box that can't have a backplane.
bp_data* backplane_of_box(uint32_t box);

backplane_format i2c_get_backplane_format(const bp_data& backplane);
const char* backplane_type_name(uint8_t type);
// 4, as most have, for a record that isn't valid; 0 without an EEPROM or in the old format.
uint32_t described_bay_count(const bp_data& backplane);

uint8_t i2c_get_bay_number(uint32_t box, uint32_t bay_index);
// The addresses of carriers; no_i2c_address for none.
uint8_t i2c_yc_addr_of_index(uint32_t index);
uint8_t i2c_yc_addr_of_bp_index(const bp_data& backplane, uint32_t index);
uint8_t i2c_yc_addr_of_box_bay(uint32_t box, uint32_t bay_index);
uint8_t i2c_get_yc_addr_from_bay(uint32_t box, uint32_t bay);
