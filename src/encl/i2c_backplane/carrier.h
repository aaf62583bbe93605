// Drive carriers with a microcontroller (Yarrow Carriers): their LEDs, their EEPROM, and whether
// they are genuine. A carrier is reached over its backplane's I2C bus or, in a SAS enclosure of the
// maker's, through the enclosure processor (SEP).
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "src/encl/common/hot_plug.h"

enum carrier_register : uint8_t {
  carrier_i2c_address = 0,
  carrier_type = 1,
  carrier_application_version = 2,
  carrier_control_1 = 3,  // backplane_led
  carrier_control_2 = 4,  // keys
  carrier_activity_test = 5,
  carrier_status = 6,
  carrier_eeprom_page = 7,
  carrier_straps = 8,
  carrier_box_number = 9,
  carrier_capability = 10,
  carrier_write_protect = 11,
  carrier_boot_loader_version = 12,
  carrier_control_3 = 13,
  carrier_slot_status = 14,
  carrier_slot_control = 15,
  carrier_challenge = 16,  // 16 bytes, as the next
  carrier_response = 32,
  carrier_record_port = 58,
  carrier_eeprom_window = 128,
};
using carrier_registers = std::array<uint8_t, 16>;  // the first ones

constexpr uint8_t carrier_in_boot_loader = 0x01;  // of the status
constexpr uint8_t carrier_enhanced_loader = 0x80;
constexpr uint8_t carrier_is_protected = 1;
constexpr uint8_t carrier_is_writable = 0;

// The LED register of a carrier, and of a bay of a Tarvo backplane.
enum backplane_led : uint8_t {
  backplane_led_fault = 0x01,
  backplane_led_predictive = 0x02,
  backplane_led_locate = 0x08,
  backplane_led_online = 0x10,
  backplane_led_do_not_remove = 0x20,
  backplane_led_rebuild = 0x40,
};

// Where a carrier is.
struct carrier_place {
  uint8_t address;  // on the I2C bus; no_i2c_address: through the SEP
  uint8_t box;
  uint8_t bay;
};
using some_carrier = std::optional<carrier_place>;
some_carrier carrier_of_drive(uint32_t drive);  // none unless it is genuine
some_carrier carrier_of_bay(uint32_t box, uint32_t bay);

// All wait for the carrier and return whether it worked; with none they fail at once.
bool get_yarrow_carrier_registers(const some_carrier& carrier, carrier_registers& registers);
bool get_yc_tray_data(const some_carrier& carrier, void* data, uint32_t offset, uint32_t count);
bool put_yc_tray_data(const some_carrier& carrier, const void* data, uint32_t offset,
                      uint32_t count);
bool yc_write_protect(const some_carrier& carrier, uint8_t value);

// A microcontroller that is busy misses its LEDs. That is logged once, and the minute's poll sends
// them again.
void note_led_write(uint32_t drive, uint8_t leds, bool done);
// For tests of the LEDs, by pattern.
bool test_write_led_control_i2c(uint32_t drive, uint32_t pattern);

// A SEP speaks for the microcontrollers of its box.
enum sep_carrier_command : uint8_t {
  sep_write_eeprom = 0x20,
  sep_read_eeprom = 0x21,
  sep_write_register = 0x22,
  sep_read_registers = 0x23,
  sep_read_enclosure_info = 0x25,
  sep_write_authentication = 0x30,
  sep_read_authentication = 0x32,
  sep_read_activity = 0x45,
  sep_write_bay_leds = 0x48,
};
struct sep_carrier_request {
  sep_carrier_command command;
  uint8_t bay = 0;
  uint8_t offset = 0;  // a register, or a place in the EEPROM
  uint8_t value = 0;
  void* data = nullptr;
  uint32_t length = 0;
};
// To the SEP that has the feature; returns the status of the command.
uint32_t send_to_carrier_sep(uint32_t sep, const sep_carrier_request& request);
constexpr uint32_t encl_info_size = 32;
bool yc_read_encl_info_through_sep(uint32_t box, uint32_t bay, void* info);

// Authentication. The values come from the bootstrap NVRAM and are never printed.
void yc_load_authentication_values();
// carrier_genuine, carrier_not_genuine, or carrier_unreachable.
uint8_t authenticate_yarrow_carrier(uint8_t address, uint32_t box);
// Completes a block for the diagnostics by asking a carrier for its response.
struct authentication_block {
  uint8_t key;
  uint8_t challenge[16];
  uint8_t response[16];
};
static_assert(sizeof(authentication_block) == 33);
void generate_authentication_response(authentication_block& block);

// Presence and state, in the drive's parameters.

void fill_in_yc_enclosure_map(uint32_t drive, uint32_t box, uint32_t bay_index, uint8_t address);
// Notes the carrier as genuine, unless it turns out unprogrammed, and asks it about itself.
void yc_read_carrier_info(uint32_t drive, uint32_t box);
void forget_carrier(uint32_t drive);

// True when the carrier has taken the image's firmware, or needs none.
bool yarrow_carrier_pic_flash(uint8_t address, uint32_t box, const char* image,
                              uint32_t image_length, bool force);
