#include "hal_ostrel/i2c/i2c_commands.h"

#include <cstring>

#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/i2c/device_operations.h"
#include "hal_ostrel/i2c/i2c_discovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/i2c_scan.h"
#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "project_ostrel/halted.h"
#include "project_ostrel/locks.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/parameters.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/resource/memory.h"

namespace {

constexpr uint32_t most_data_bytes = 8;  // of one number on the command line

uint32_t number(const char* text) { return static_cast<uint32_t>(cli_parse_number(text)); }
bool is(const char* word, const char* wanted) { return strcmp(word, wanted) == 0; }

void print_outcome(uint32_t code) {
  if (code == 0)
    debug_printf(0, "   OK\n");
  else
    debug_printf(0, "   Error! (0x%x)\n", code);
}

// The bootstrap NVRAM behind a device as typed, or null.
const nvram_device_descriptor* as_bootstrap(const nvram_device_descriptor& device) {
  const nvram_device_descriptor* bootstrap = board_nvram_device(nvram_bootstrap);
  const bool same =
      bootstrap && bootstrap->bus == device.bus && bootstrap->address == device.address;
  return same ? bootstrap : nullptr;
}

// True when the write may go ahead.
bool cli_i2c_write_guard(const nvram_device_descriptor& device, uint32_t offset) {
  const nvram_device_descriptor* bootstrap = as_bootstrap(device);
  return !bootstrap || uint64_t{offset} + device.offset_base >= bootstrap->addressable_size;
}

void refuse_write(uint32_t handle) {
  debug_printf(0, "   Write command to handle %u is disabled.\n", handle);
}

// Memory for what a command reads; null, with a message, when there is none.
class read_buffer {
 public:
  explicit read_buffer(uint32_t length) {
    if (length == 0) {
      log_alert("   Invalid length\n");
      return;
    }
    data_ = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, length));
    if (!data_) debug_printf(0, "Aborting, unable to allocate memory\n");
  }
  ~read_buffer() {
    if (data_) __mem_free(LPRAM, data_);
  }
  read_buffer(const read_buffer&) = delete;
  read_buffer& operator=(const read_buffer&) = delete;
  uint8_t* data() const { return data_; }

 private:
  uint8_t* data_ = nullptr;
};

void dump_read(const nvram_device_descriptor& device, uint32_t offset, uint8_t* data,
               uint32_t length) {
  if (as_bootstrap(device)) bootstrap_blank_carrier_values(offset, data, length);
  for (uint32_t i = 0; i < length; i++)
    if (i2c_is_carrier_secret(device.address, offset + i)) data[i] = 0;
  cli_hex_dump(data, length, dump_offset);
}

void cli_hal_i2c_show_handles(uint32_t, char**) {
  constexpr const char* names[] = {
      "bootstrap",         "host_nvram",  "cache_nvram",    "spd_info",      "asic_temp_sensor",
      "board_temp_sensor", "local_nvram", "pswc_registers", "ddr_vref_asic", "ddr_vref_dram"};
  uint32_t handle = nvram_bootstrap;
  for (const char* name : names) debug_printf(0, "   [%u] %s\n", handle++, name);
  debug_printf(0, "All handles not listed are reserved\n");
}

// The heartbeat has no time for a search, while after a lock-up there is nothing else to do.
bool search_is_refused() { return !is_halted() && cli_refused_in_forced_context(); }

void cli_hal_i2c_discover(uint32_t argc, char** argv) {
  if (search_is_refused()) return;
  const uint32_t passes = argc > 0 ? number(argv[0]) : 1;
  for (uint32_t pass = 1; pass <= passes; pass++) {
    debug_printf(0, "\nDiscovery %d/%d:", pass, passes);
    if (!hal_adapter.engine_regs) {
      debug_printf(0, "HAL I2C bus not detected!\n");
      return print_outcome(1);
    }
    hal_i2c_discover();
    if (!diags_may_go_on()) break;
  }
  print_outcome(0);
}

// The port map's paths exist only on a QVD5.
template <class Scan>
uint32_t scan_port_map(const Scan& scan) {
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  if (hal_adapter.kind != hal_device_qvd5) {
    debug_printf(0, "Scanning HPM not supported on this platform!\n");
    return 2;
  }
  scan();
  return 0;
}

void cli_hal_i2c_scan(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "Syntax: hal i2c scan {hpm | gpo | bus <bus#> | dev <addr>}\n");
    return;
  }
  const char* what = argv[0];
  if ((is(what, "bus") || is(what, "dev")) && argc < 2) {
    debug_printf(0, "missing arg\n");
    return;
  }
  if (search_is_refused()) return;
  uint32_t code = 0;
  if (is(what, "hpm")) {
    hpm_print_records();
    code = scan_port_map(hpm_scan);
  } else if (is(what, "gpo")) {
    code = hal_i2c_scan(-2);
  } else if (is(what, "bus")) {
    code = hal_i2c_scan(static_cast<int8_t>(number(argv[1])));
  } else if (is(what, "dev")) {
    const auto address = static_cast<uint8_t>(number(argv[1]));
    code = scan_port_map([address] {
      debug_printf(0, "Using HPM to find all instances of device 0x%x\n", address);
      hpm_scan_address(address);
    });
  }
  print_outcome(code);
}

void cli_hal_i2c_mpi(uint32_t argc, char** argv) {
  const char* action = argc > 0 ? argv[0] : "";
  if (is(action, "read")) {
    const bool fet = bootstrap_get_misc_ctrl() & misc_ctrl_platform_image;
    debug_printf(0, fet ? "Platform uses FET switch\n" : "Platform uses in-line MUX\n");
  } else if (is(action, "setup")) {
    cli_fake_bootstrap_entries();
    HAL_API_I2C_UpdateTopology();
  } else if (is(action, "fet") || is(action, "mux")) {
    bootstrap_set_platform_image(is(action, "fet"));
    HAL_API_I2C_UpdateTopology();
  } else {
    debug_printf(0, "   Usage:  hal i2c mpi read - read current status of MPI\n");
    debug_printf(0, "   Usage:  hal i2c mpi setup - setup table entries\n");
    debug_printf(0, "   Usage:  hal i2c mpi fet - set mpi to use FET/GPO solution\n");
    debug_printf(0, "   Usage:  hal i2c mpi mux - set mpi to use in-band MUX solution\n");
  }
}

void cli_hal_i2c_mux(uint32_t argc, char** argv) {
  if (argc > 0 && (is(argv[0], "default") || is(argv[0], "reset"))) {
    call_operation("hal_i2c_reset_mux", hal_adapter.operations.reset_mux);
    return;
  }
  debug_printf(0, "   Usage:  hal i2c mux default - sets mux reset back to default\n");
  debug_printf(0, "   Usage:  hal i2c mux reset - set mux reset signal\n");
}

void cli_hal_i2c_flags(uint32_t argc, char** argv) {
  const uint32_t old = hal_adapter.debug_flags;
  if (argc == 2 && (is(argv[0], "set") || is(argv[0], "clear"))) {
    const uint32_t bits = number(argv[1]);
    hal_adapter.debug_flags = is(argv[0], "set") ? old | bits : old & ~bits;
    debug_printf(0, "HAL flags: old=0x%x. new=0x%x\n", old, hal_adapter.debug_flags);
  } else {
    debug_printf(0, "hal i2c flags [{set | clear} <value>]\n");
  }
  hal_i2c_show_flags();
}

void cli_hal_i2c_mctp(uint32_t, char**) {
  debug_printf(0, "MCTP support not enabled on this compile!\n");
}

void cli_hal_i2c_read(uint32_t argc, char** argv) {
  if (argc != 3) {
    debug_printf(0, "   Usage:  hal i2c read  <handle#> <offset> <#bytes>\n");
    return;
  }
  const uint32_t handle = number(argv[0]);
  const uint32_t offset = number(argv[1]);
  const uint32_t length = number(argv[2]);
  const nvram_device_descriptor* device = board_nvram_device(handle);
  const uint32_t size = device ? device->addressable_size : 0;
  if (length != 0 && uint64_t{offset} + length > size) {
    log_alert("Invalid offset and len combination\n");
    return;
  }
  const read_buffer buffer(length);
  if (!buffer.data()) return;
  const uint32_t read = board_nvram_read(handle, buffer.data(), offset, length);
  if (read < length) debug_printf(0, "   Error! (0x%X)\n", read);
  if (read > 0) dump_read(*device, offset, buffer.data(), read);
}

void cli_hal_i2c_write(uint32_t argc, char** argv) {
  if (argc != 3 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage:  hal i2c write <handle#> <offset> <byte>\n");
    return;
  }
  const uint32_t handle = number(argv[0]);
  const uint32_t offset = number(argv[1]);
  const auto byte = static_cast<uint8_t>(number(argv[2]));
  const nvram_device_descriptor* device = board_nvram_device(handle);
  if (!device) {
    debug_printf(0, "   Unable to get handle(%u) information\n", handle);
    debug_printf(0, "   Error! (0x%X)\n", 0);
    return;
  }
  if (!cli_i2c_write_guard(*device, offset)) return refuse_write(handle);
  const uint32_t written = board_nvram_write(handle, &byte, offset, 1);
  if (written == 1)
    debug_printf(0, "   OK\n");
  else
    debug_printf(0, "   Error! (0x%X)\n", written);
}

nvram_device_descriptor typed_device(char** argv, uint32_t offset_width, uint32_t size) {
  nvram_device_descriptor device = {};
  device.kind = nvram_device_managed_cable;
  device.bus = static_cast<uint8_t>(number(argv[0]));
  // With bit 0 set the address would still reach the device, but match no known one.
  device.address = number(argv[1]) & 0xFE;
  device.offset_width = static_cast<uint8_t>(offset_width);
  device.reserved_7 = 1;
  device.timeout = number(argv[2]);
  device.addressable_size = size;
  return device;
}

void cli_hal_i2c_direct_read(uint32_t argc, char** argv) {
  if (argc != 6) {
    debug_printf(0,
                 "   Usage:  hal i2c direct_read <bus> <addr> <timeout> <addr_width> <offset> "
                 "<len>\n");
    return;
  }
  const uint32_t offset = number(argv[4]);
  const uint32_t length = number(argv[5]);
  const read_buffer buffer(length);
  if (!buffer.data()) return;
  const nvram_device_descriptor device = typed_device(argv, number(argv[3]), offset + length);
  const uint32_t read = HAL_API_I2C_Read(device, offset, length, buffer.data());
  if (read < length) {
    debug_printf(0, "I2C read failed (0x%X)\n", read);
    return;
  }
  debug_printf(0, "Successful read of %u bytes:\n", read);
  dump_read(device, offset, buffer.data(), read);
  debug_printf(0, "\n");
}

bool fits_a_number(uint32_t length) {
  if (length >= 1 && length <= most_data_bytes) return true;
  debug_printf(0, "size needs to be between 1 and %d\n", most_data_bytes);
  return false;
}

void cli_hal_i2c_direct_write(uint32_t argc, char** argv) {
  if ((argc != 6 && argc != 7) || !cli_are_numbers(argc, argv)) {
    debug_printf(0,
                 "   Usage:  hal i2c direct_write <bus> <addr> <timeout> <addr_width> <offset> "
                 "<data> [len (default: 1)]\n");
    return;
  }
  const uint32_t offset = number(argv[4]);
  const uint64_t value = cli_parse_number(argv[5]);
  const uint32_t length = argc == 7 ? number(argv[6]) : 1;
  if (!fits_a_number(length)) return;
  const nvram_device_descriptor device = typed_device(argv, number(argv[3]), offset);
  if (!cli_i2c_write_guard(device, offset)) return refuse_write(nvram_bootstrap);
  uint8_t data[most_data_bytes];
  for (uint32_t i = 0; i < length; i++) data[i] = value >> 8 * (length - 1 - i) & 0xFF;
  const bool written = HAL_API_I2C_Write(device, offset, length, data) == length;
  debug_printf(0, "I2C write %s\n", written ? "Succeeded" : "Failed");
}

// Transfers whose start and stop the caller controls aren't provided: the next two only look at
// their arguments.

void cli_hal_i2c_generic_read(uint32_t argc, char** argv) {
  if (argc != 6) {
    debug_printf(0,
                 "   Usage:  hal i2c generic_read <bus> <addr> <timeout> <len> <write_array> "
                 "<write_length>\n");
    return;
  }
  const uint32_t length = number(argv[3]);
  const read_buffer buffer(number(argv[5]) == 0 ? 0 : length);
  if (buffer.data()) debug_printf(0, "I2C read failed (0x%X)\n", 0xFFFFFFFF);
}

void cli_hal_i2c_generic_write(uint32_t argc, char** argv) {
  if (argc != 5) {
    debug_printf(0, "   Usage:  hal i2c generic_write <bus> <addr> <timeout> <data> <len>\n");
    return;
  }
  if (!fits_a_number(number(argv[4]))) return;
  const nvram_device_descriptor* bootstrap = as_bootstrap(typed_device(argv, 0, 0));
  if (bootstrap && bootstrap->addressable_size > 0) return refuse_write(nvram_bootstrap);
  debug_printf(0, "I2C write %s\n", "Failed");
}

constexpr cli_cmd_entry commands[] = {
    {"hal", "i2c", "show_handles", cli_hal_i2c_show_handles, "Display list of I2C device handles"},
    {"hal", "i2c", "discover", cli_hal_i2c_discover,
     "makes bus selections to read from known devices"},
    {"hal", "i2c", "scan", cli_hal_i2c_scan, "detects ACK for any device for given scheme"},
    {"hal", "i2c", "mpi", cli_hal_i2c_mpi, "access bootstrap nvram"},
    {"hal", "i2c", "mux", cli_hal_i2c_mux, "control mux reset signal"},
    {"hal", "i2c", "flags", cli_hal_i2c_flags, "set/clear hal i2c flags output"},
    {"hal", "i2c", "mctp", cli_hal_i2c_mctp, "mctp conversion and tests"},
    {"hal", "i2c", "read", cli_hal_i2c_read, "Read from an I2C handle"},
    {"hal", "i2c", "write", cli_hal_i2c_write, "Write to an I2C handle"},
    {"hal", "i2c", "direct_read", cli_hal_i2c_direct_read, "Read from an I2C bus/device"},
    {"hal", "i2c", "direct_write", cli_hal_i2c_direct_write, "Write to an I2C bus/device"},
    {"hal", "i2c", "generic_read", cli_hal_i2c_generic_read,
     "Read from an I2C bus/device, manually controlling start/stop sequences"},
    {"hal", "i2c", "generic_write", cli_hal_i2c_generic_write,
     "Write to an I2C bus/device, manually controlling start/stop sequences"},
};

}  // namespace

void cli_hal_i2c_register() { cli_register_commands(commands); }
