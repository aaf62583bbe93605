// The debug commands of the group "yc_test".
#include <algorithm>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/encl/i2c_backplane/tray_data.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"

namespace {

constexpr uint32_t longest_transfer = 256;

struct register_bits {
  const char* line;
  uint8_t shift, mask;
};
struct register_lines {
  const char* line;
  std::array<register_bits, 6> bits = {};
};
constexpr register_lines register_table[] = {
    {"I2C Address: 0x%X\n"},
    {"Carrier Type: 0x%X\n"},
    {"App FW Ver: 0x%X\n"},
    {"Control 1 RW: 0x%X\n",
     {{{"\tFault: %u\n", 0, 1},
       {"\tPredictive Fail: %u\n", 1, 1},
       {"\tLocate: %u\n", 3, 1},
       {"\tConfigured: %u\n", 4, 1},
       {"\tDNR: %u\n", 5, 1},
       {"\tTransformation: %u\n", 6, 1}}}},
    {"Control 2 RW: 0x%X\n"},
    {"Activity Test RW: 0x%X\n",
     {{{"\tACT Test Mode: %u\n", 7, 1}, {"\tActivity: %u\n", 0, 0x7F}}}},
    {"Status R: 0x%X\n",
     {{{"\tBoot Loader: %u\n", 0, 1},
       {"\tCode Protect: %u\n", 1, 1},
       {"\tActivity Input: %u\n", 2, 1},
       {"\tActivity 1-Shot: %u\n", 3, 1},
       {"\tButton 1-Shot: %u\n", 4, 1},
       {"\tEnhanced BL: %u\n", 7, 1}}}},
    {"EEPROM Page RW: 0x%X\n"},
    {"Strap Values R: 0x%X\n",
     {{{"\tStrap1 Taps: %u\n", 0, 0xF}, {"\tStrap2 Taps: %u\n", 4, 0xF}}}},
    {"Box Number R: 0x%X\n"},
    {"Capability R: 0x%X\n"},
    {"EEPROM WP RW: 0x%X\n"},
    {"BL FW Version: 0x%X\n"},
    {"Control 3 RW: 0x%X\n",
     {{{"\tMicro Reset: %u\n", 0, 1},
       {"\tActivity Reset: %u\n", 1, 1},
       {"\tStrap Update: %u\n", 2, 1},
       {"\tButton Reset: %u\n", 3, 1},
       {"\tPWR LED: %u\n", 4, 1},
       {"\tPWR Test Mode: %u\n", 5, 1}}}},
    {"Slot Status RW1C: 0x%X\n", {{{"\tAttention Button Pressed: %u\n", 1, 1}}}},
    {"Slot Control RW: 0x%X\n",
     {{{"\tPower Indicator Control: %u\n", 0, 3},
       {"\tAttention Button Press Enabled: %u\n", 7, 1}}}},
};
static_assert(std::size(register_table) == std::tuple_size_v<carrier_registers>);

void yc_print_registers(std::span<const uint8_t> registers) {
  for (size_t i = 0; i < std::size(register_table); i++) {
    debug_printf(0, register_table[i].line, registers[i]);
    for (const register_bits& bits : register_table[i].bits)
      if (bits.line) debug_printf(0, bits.line, registers[i] >> bits.shift & bits.mask);
  }
}

class shram_buffer {
 public:
  explicit shram_buffer(uint32_t size)
      : bytes_(static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(size)), size) {
    if (!bytes_.data()) log_error("Error - can not allocate buffer space!\n");
  }
  ~shram_buffer() {
    if (bytes_.data()) SHRAM_Free(bytes_.data());
  }
  shram_buffer(const shram_buffer&) = delete;
  explicit operator bool() const { return bytes_.data(); }
  std::span<uint8_t> bytes() const { return bytes_; }

 private:
  const std::span<uint8_t> bytes_;
};

// False when there is nothing to talk to, or nothing to move. An offset past the carrier's end
// would reach its first registers, among them those that no log may show.
bool check_transfer(uint32_t drive, uint32_t offset, uint32_t length) {
  constexpr uint32_t eeprom_size = 256;
  if (drive >= MAX_BMIC_DRIVES) {
    debug_printf(0, "Invalid D%03u\n", drive);
  } else if (!drive_params[drive].drive_installed) {
    log_error("   D%03u is not present\n", drive);
  } else if (length == 0 || length > longest_transfer) {
    debug_printf(0, "Invalid len=%u\n", length);
  } else if (const uint32_t start = drive_is_direct_attached(drive) ? carrier_eeprom_window : 0;
             offset > UINT8_MAX || offset + length > start + eeprom_size) {
    debug_printf(0, "Invalid offset=%u\n", offset);
  } else {
    return true;
  }
  return false;
}

bool check_carrier(const drive_params_entry& drive) {
  const uint8_t address = drive.i2c_device_id;
  if (address >= first_carrier_address && address <= last_carrier_address &&
      drive.box_index < box_count)
    return true;
  log_error("Invalid YC addr (0x%x) or box index (0x%x)!\n", address, drive.box_index);
  return false;
}

void yc_test_fill_pattern(std::span<uint8_t> data, uint32_t start, uint32_t pattern) {
  if (data.size() == 1) {
    data[0] = static_cast<uint8_t>(pattern);
    return;
  }
  for (uint32_t i = 0; i < data.size(); i++) {
    const uint32_t values[] = {0, 0xFF, start + i, (start + i) ^ 0xFF, i, ~i};
    data[i] = static_cast<uint8_t>(values[pattern]);
  }
}

uint32_t sep_for(const drive_params_entry& drive) {
  return drive.phys_bay_in_box == no_bay ? device_not_found
                                         : encl_sep_offering(drive.box_index, sep_has_carriers);
}

void read_through_sep(const drive_params_entry& drive, uint32_t offset, std::span<uint8_t> data) {
  const uint32_t sep = sep_for(drive);
  if (sep == device_not_found) return;
  const uint32_t status = send_to_carrier_sep(sep, {.command = sep_read_eeprom,
                                                    .bay = drive.phys_bay_in_box,
                                                    .offset = static_cast<uint8_t>(offset),
                                                    .data = data.data(),
                                                    .length = static_cast<uint32_t>(data.size())});
  if (command_failed(status)) {
    log_error("   status = (0x%X)\n", status);
  } else {
    cli_hex_dump(data.data(), static_cast<uint32_t>(data.size()), dump_offset);
  }
}

void cli_yc_readd(uint32_t argc, char** argv) {
  if (argc < 3) {
    debug_printf(0, "   Usage:  yc_test readd <drive#>  <offset>  <#bytes>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<3>(argv);
  if (!numbers) return;
  const auto [drive, offset, length] = *numbers;
  const asked_by_user insistent;
  stack_lock_guard lock;
  if (!check_transfer(drive, offset, length)) return;
  const drive_params_entry& entry = drive_params[drive];
  const bool direct = drive_is_direct_attached(drive);
  if (direct && !check_carrier(entry)) return;
  const shram_buffer buffer(length);
  if (!buffer) return;
  if (!direct) return read_through_sep(entry, offset, buffer.bytes());

  const uint8_t address = entry.i2c_device_id, box = entry.box_index;
  const backplane_sequence alone(box);
  if (!backplane_write_register(address, box, carrier_eeprom_page, 0)) {
    log_error("can not send page value!\n");
    return;
  }
  const uint32_t moved = i2c_backplane_read(address, box, offset, length, buffer.bytes().data());
  for (uint32_t i = 0; i < moved; i++)
    if (i2c_is_carrier_secret(address, offset + i)) buffer.bytes()[i] = 0;
  if (moved != length) {
    log_error("   status = (0x%X)\n", moved);
  } else if (offset == 0 && length == std::tuple_size_v<carrier_registers>) {
    yc_print_registers(buffer.bytes());
  } else {
    cli_hex_dump(buffer.bytes().data(), length, dump_offset);
  }
}

// Returns whether all of it went.
bool write_to_drive(uint32_t number, uint32_t offset, std::span<uint8_t> data, uint32_t& status) {
  const drive_params_entry& drive = drive_params[number];
  const auto length = static_cast<uint32_t>(data.size());
  if (drive_is_direct_attached(number)) {
    status = i2c_backplane_write(drive.i2c_device_id, drive.box_index, offset, length, data.data());
    return status == length;
  }
  status = send_to_carrier_sep(sep_for(drive), {.command = sep_write_eeprom,
                                                .bay = drive.phys_bay_in_box,
                                                .offset = static_cast<uint8_t>(offset),
                                                .data = data.data(),
                                                .length = length});
  return !command_failed(status);
}

void cli_yc_writed(uint32_t argc, char** argv) {
  constexpr uint32_t pattern_count = 6;
  if (argc < 4) {
    debug_printf(0, "   Usage:  yc_test writed <drive#>  <offset> <#bytes>  <pattern#>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<4>(argv);
  if (!numbers) return;
  const auto [drive, offset, length, pattern] = *numbers;
  const asked_by_user insistent;
  stack_lock_guard lock;
  if (!check_transfer(drive, offset, length)) return;
  if (pattern >= pattern_count) {
    log_error("   Bad pattern value!\n");
    return;
  }
  const drive_params_entry& entry = drive_params[drive];
  const bool direct = drive_is_direct_attached(drive);
  if (direct ? !check_carrier(entry) : sep_for(entry) == device_not_found) return;
  const shram_buffer buffer(length);
  if (!buffer) return;
  yc_test_fill_pattern(buffer.bytes(), offset, pattern);
  uint32_t status;
  if (write_to_drive(drive, offset, buffer.bytes(), status)) {
    debug_printf(0, "Done. status = %u\n", status);
  } else {
    log_error("   status = (0x%X)\n", status);
  }
}

// This build has no image of its own to flash.
void cli_yc_flash(uint32_t argc, char** argv) {
  constexpr uint32_t image_count = 2;
  if (argc < 4) {
    debug_printf(0, "   Usage:  yc_test flash <addr> <box_index> <0 | 1>  <times_to_flash>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<4>(argv);
  if (!numbers) return;
  const auto [address, box, image, times] = *numbers;
  if (address < first_carrier_address || address > last_carrier_address) {
    debug_printf(0, "   Invalid device address!\n");
  } else if (image >= image_count) {
    debug_printf(0, "   Wrong image selector!\n");
  } else {
    debug_printf(0, "NULL pointer returned from ROM_layout_get_pointer()\n");
  }
}

void cli_yc_clear_wp(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "   Usage:  yc_test clear_wp <drive#>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<1>(argv);
  if (!numbers || (*numbers)[0] >= MAX_BMIC_DRIVES) return;
  const asked_by_user insistent;
  stack_lock_guard lock;
  debug_printf(0, "ret_val = %u\n",
               yc_write_protect(carrier_of_drive((*numbers)[0]), carrier_is_writable));
}

void cli_yc_show_tray(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "   Usage:  yc_test show_tray <drive#>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<1>(argv);
  if (!numbers) return;
  if ((*numbers)[0] >= MAX_BMIC_DRIVES) {
    debug_printf(0, "Invalid D%03u\n", (*numbers)[0]);
    return;
  }
  const asked_by_user insistent;
  display_tray_data((*numbers)[0]);
  debug_printf(0, "Done\n");
}

void cli_yc_write_tray(uint32_t argc, char** argv) {
  if (argc < 3) {
    debug_printf(0, "   Usage:  yc_test write_tray <drive#> <reason#> <data_type#>\n");
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<3>(argv);
  if (!numbers || (*numbers)[1] > UINT8_MAX || (*numbers)[2] > UINT8_MAX) return;
  const asked_by_user insistent;
  save_yarrow_carrier_tray_data((*numbers)[0], static_cast<uint8_t>((*numbers)[1]),
                                static_cast<uint8_t>((*numbers)[2]));
  debug_printf(0, "Done\n");
}

constexpr cli_cmd_entry commands[] = {
    {"yc_test", nullptr, "readd", cli_yc_readd,
     "read from a yarrow_carrier via it's BMIC device index"},
    {"yc_test", nullptr, "writed", cli_yc_writed,
     "write to a yarrow_carrier via it's BMIC device index"},
    {"yc_test", nullptr, "flash", cli_yc_flash, "flash a yarrow carrier with the image from ROM"},
    {"yc_test", nullptr, "reset_bus",
     [](uint32_t argc, char** argv) { cli_reset_backplane_bus("yc_test", argc, argv); },
     "reset a specified i2c bus which also causes the yarrow carrier PICs to reset"},
    {"yc_test", nullptr, "clear_wp", cli_yc_clear_wp,
     "clears the write-protect on a specified yarrow carrier"},
    {"yc_test", nullptr, "show_tray", cli_yc_show_tray,
     "pretty-print the yarrow carrier tray data to SOB"},
    {"yc_test", nullptr, "write_tray", cli_yc_write_tray, "write the tray data"},
    {"yc_test", nullptr, "bp_info",
     [](uint32_t argc, char** argv) { cli_display_bp_info("yc_test", argc, argv); },
     "display bp info"},
};

}  // namespace

void cli_reset_backplane_bus(const char* group, uint32_t argc, char** argv) {
  if (argc < 2) {
    debug_printf(0, "   Usage:  %s reset_bus <bus#> <duration_ms>\n", group);
    return;
  }
  if (cli_refused_in_forced_context()) return;
  const auto numbers = cli_try_parse_numbers<2>(argv);
  if (!numbers) return;
  constexpr uint32_t longest_ms = 5000;  // nobody else reaches the buses meanwhile
  debug_printf(0, "Start reset\n");
  {
    stack_lock_pause outside;
    HAL_API_I2C_ResetBus((*numbers)[0], std::min((*numbers)[1], longest_ms));
  }
  debug_printf(0, "End reset\n");
  drive_led_request_update(every_drive);
}

void cli_display_bp_info(const char* group, uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "   Usage:  %s bp_info [box_index]\n", group);
    return display_bp_info(every_backplane);
  }
  display_bp_info(static_cast<uint32_t>(cli_parse_number(argv[0])));
}

void yc_cli_register() { cli_register_commands(commands); }
