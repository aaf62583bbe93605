#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"

#include <cstddef>
#include <cstring>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/misc/checksum.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "src/base/interlocked.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/resource/memory.h"

namespace {

constexpr uint32_t table_header_size = 8;
constexpr uint32_t misc_ctrl_size = 25;
constexpr uint32_t misc_ctrl_offset = 22;
constexpr uint32_t queue_mode_size = 4;

struct entry_header {
  uint8_t length;  // in 4-byte words; 0 ends the table
  uint8_t id;
  uint8_t checksum;
};
static_assert(sizeof(entry_header) == bootstrap_header_size);

uint32_t first_entry() { return hal_info.bootstrap_offset + table_header_size; }

uint32_t table_end() {
  const uint32_t length = hal_info.bootstrap_length;
  return length > table_header_size ? hal_info.bootstrap_offset + length : first_entry() + length;
}

interlocked<uint8_t> latest_queue_mode;  // as read or written last

template <size_t N>
bool read_bytes(uint8_t (&bytes)[N], uint32_t offset) {
  return board_nvram_read(nvram_bootstrap, bytes, offset, N) == N;
}

int32_t read_misc_ctrl_entry(uint8_t (&entry)[misc_ctrl_size], uint32_t* position) {
  uint32_t size;
  const int32_t found = bootstrap_find_entry(bootstrap_misc_ctrl, &size);
  int32_t status = bootstrap_ok;
  if (found < 0) {
    status = bootstrap_absent;
  } else if (size < sizeof entry) {
    status = bootstrap_too_small;
  } else if (!read_bytes(entry, found)) {
    status = bootstrap_short_read;
  }
  if (status != bootstrap_ok)
    debug_printf(0, "Error reading bootstrap misc ctrl! status=%d = %s\n", status, "Error");
  *position = found;
  return status;
}

}  // namespace

int32_t bootstrap_find_entry(uint8_t id, uint32_t* size) {
  uint32_t position = first_entry();
  while (position + sizeof(entry_header) < table_end()) {
    entry_header header;
    if (board_nvram_read(nvram_bootstrap, &header, position, sizeof header) != sizeof header)
      return bootstrap_short_read;
    const uint32_t entry_size = header.length * 4;
    if (entry_size == 0 || position + entry_size >= table_end()) break;
    if (header.id == id) {
      if (size) *size = entry_size;
      return position;
    }
    position += entry_size;
  }
  return bootstrap_absent;
}

int32_t bootstrap_read_entry(void* buffer, uint32_t length, uint8_t id) {
  if (!buffer || length == 0) return bootstrap_absent;
  uint32_t size;
  const int32_t position = bootstrap_find_entry(id, &size);
  if (position < 0) return bootstrap_absent;
  if (size < length) return bootstrap_too_small;
  if (board_nvram_read(nvram_bootstrap, buffer, position, length) != length)
    return bootstrap_short_read;
  if (length == size && sum_bytes8(buffer, length) != 0) return bootstrap_bad_checksum;
  return bootstrap_ok;
}

int32_t bootstrap_read_entry_data(void* buffer, uint32_t length, uint8_t id) {
  const uint64_t whole = uint64_t{length} + bootstrap_header_size;
  auto* entry = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, whole));
  if (!entry) return bootstrap_no_memory;
  const int32_t status = bootstrap_read_entry(entry, static_cast<uint32_t>(whole), id);
  if (status == bootstrap_ok) memcpy(buffer, entry + bootstrap_header_size, length);
  __mem_free(LPRAM, entry);
  return status;
}

int32_t bootstrap_write_entry_data(const void* data, uint32_t length, uint8_t id) {
  uint8_t entry[64];
  const uint32_t whole = length + bootstrap_header_size;
  uint32_t size;
  const int32_t position = bootstrap_find_entry(id, &size);
  if (position < 0) return bootstrap_absent;
  if (size != whole || whole > sizeof entry) return bootstrap_too_small;
  if (board_nvram_read(nvram_bootstrap, entry, position, whole) != whole) {
    return bootstrap_short_read;
  }
  memcpy(entry + bootstrap_header_size, data, length);
  uint8_t& checksum = entry[offsetof(entry_header, checksum)];
  checksum = 0;
  checksum = checksum_byte(entry, whole);
  return board_nvram_write(nvram_bootstrap, entry, position, whole) == whole ? bootstrap_ok
                                                                             : bootstrap_short_read;
}

void bootstrap_blank_carrier_values(uint32_t offset, uint8_t* data, uint32_t length) {
  uint32_t size;
  const int32_t entry = bootstrap_find_entry(bootstrap_carrier_table, &size);
  if (entry < 0) return;
  const uint32_t first = entry + bootstrap_header_size;
  const uint32_t device_size = board_nvram_device(nvram_bootstrap)->addressable_size;
  for (uint32_t i = 0; i < length; i++) {
    const uint32_t position = (offset + i) % device_size;
    if (position >= first && position < entry + size) data[i] = 0;
  }
}

void nvram_show_bytes(uint32_t handle, uint32_t offset, const void* data, uint32_t length) {
  if (length == 0) return;
  auto* const shown = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, length));
  if (!shown) return;
  memcpy(shown, data, length);
  if (handle == nvram_bootstrap) bootstrap_blank_carrier_values(offset, shown, length);
  cli_hex_dump(shown, length, dump_offset);
  __mem_free(LPRAM, shown);
}

uint8_t bootstrap_get_misc_ctrl() {
  static interlocked<uint8_t> latest;
  uint8_t entry[misc_ctrl_size];
  uint32_t position;
  if (read_misc_ctrl_entry(entry, &position) == bootstrap_ok) latest = entry[misc_ctrl_offset];
  return latest;
}

uint8_t bootstrap_set_platform_image(bool on) {
  uint8_t entry[misc_ctrl_size];
  uint32_t position;
  if (read_misc_ctrl_entry(entry, &position) != bootstrap_ok) return 0;
  const uint8_t old = entry[misc_ctrl_offset];
  const uint8_t now = on ? old | misc_ctrl_platform_image : old & ~misc_ctrl_platform_image;
  entry[misc_ctrl_offset] = now;
  entry[offsetof(entry_header, checksum)] += old - now;
  const uint32_t written = board_nvram_write(nvram_bootstrap, entry, position, sizeof entry);
  debug_printf(0, "Completed setting platform_image to %s.  Bytes written = %d. misc_ctrl=0x%x\n",
               on ? "fet" : "mux", written, now);
  return written == sizeof entry ? now : 0;
}

bool bootstrap_get_sas_req_fqm() {
  uint8_t entry[queue_mode_size];
  if (bootstrap_read_entry(entry, sizeof entry, bootstrap_sas_request_queue_mode) == bootstrap_ok)
    latest_queue_mode = entry[bootstrap_header_size];
  return latest_queue_mode != 0;
}

bool bootstrap_set_sas_req_fqm(bool multi) {
  if (bootstrap_get_sas_req_fqm() == multi) return true;
  uint32_t size;
  const int32_t position = bootstrap_find_entry(bootstrap_sas_request_queue_mode, &size);
  if (position == bootstrap_absent) return true;
  uint8_t entry[queue_mode_size];
  if (position < 0 || !read_bytes(entry, position)) return false;
  if (size == sizeof entry && sum_bytes8(entry, sizeof entry) != 0) return false;
  uint8_t& mode = entry[bootstrap_header_size];
  uint8_t& checksum = entry[offsetof(entry_header, checksum)];
  checksum += mode - multi;
  mode = multi;
  if (board_nvram_write(nvram_bootstrap, entry, position, sizeof entry) != sizeof entry)
    return false;
  latest_queue_mode = mode;
  return true;
}

namespace {

struct fake_entry {
  uint8_t id;
  uint8_t length;
  const char* announcement;
};

// In this order. The misc_ctrl entry is as long as its readers want it.
constexpr fake_entry fake_entries[] = {
    {bootstrap_carrier_table, 9, "Faking Yarrow Carrier table entry.\n"},
    {bootstrap_read_only_table, 2, "Faking Read only table entry.\n"},
    {bootstrap_misc_ctrl, 7, "Faking platform_image base table entry.\n"},
};
constexpr uint32_t longest_fake_entry = 9 * 4;

int32_t test_entry(const fake_entry& fake) {
  uint8_t entry[longest_fake_entry];
  return bootstrap_read_entry(entry, fake.length * 4, fake.id);
}

// The entry and the zero length that ends the table behind it.
uint32_t write_fake_entry(const fake_entry& fake, uint32_t position) {
  debug_printf(0, fake.announcement);
  uint8_t entry[longest_fake_entry + 4] = {fake.length, fake.id};
  entry[offsetof(entry_header, checksum)] = checksum_byte(entry, 2);
  return board_nvram_write(nvram_bootstrap, entry, position, fake.length * 4 + 4);
}

void show_bus_selection() {
  const uint8_t misc_ctrl = bootstrap_get_misc_ctrl();
  if (misc_ctrl & misc_ctrl_platform_image) {
    debug_printf(0, "misc_ctrl = 0x%x.  Will use FET/GPO solution\n", misc_ctrl);
  } else {
    debug_printf(0, "misc_ctrl = 0x%x.  Will use in-band MUX solution\n", misc_ctrl);
  }
}

// An erased device reads as all ones.
bool table_is_empty() {
  uint8_t length[1];
  return read_bytes(length, first_entry()) && (length[0] == 0 || length[0] == 0xFF);
}

}  // namespace

void cli_fake_bootstrap_entries() {
  constexpr int32_t short_write = 100;
  debug_printf(0, "Creating fake bootstrap entries as needed...\n");
  // A table with entries belongs to the platform's makers: nothing is added to it.
  const bool empty = table_is_empty();
  uint32_t position = first_entry();
  int32_t status = bootstrap_ok;
  for (const fake_entry& fake : fake_entries) {
    status = test_entry(fake);
    uint32_t written = 0;
    if (status != bootstrap_ok && empty) {
      const uint32_t size = fake.length * 4;
      written = write_fake_entry(fake, position);
      position += size;
      if (fake.id == bootstrap_misc_ctrl) show_bus_selection();
      status = written < size + 4 ? short_write : test_entry(fake);
    }
    if (status == bootstrap_ok) continue;
    if (fake.id == bootstrap_carrier_table) {
      debug_printf(0, "Error with fake_yarrow_carrier_entry! status=%d. bytes_written=%d\n", status,
                   written);
    } else {
      debug_printf(0, "Error with fake_read_only_entry! status=%d\n", status);
    }
    break;
  }
  debug_printf(0, "Done.  Status=%x\n", status);
}

void cli_set_platform_id(uint32_t argc, char** argv) {
  if (argc == 0 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "  Usage: set platform_id <id>\n");
    debug_printf(0, "  Current platform id = %u\n", hal_info.platform_id);
    return;
  }
  hal_info.platform_id = static_cast<uint8_t>(cli_parse_number(argv[0]));
  debug_printf(0, "  New platform id = %u\n", hal_info.platform_id);
}

namespace {

struct [[gnu::packed]] tweak_settings {
  entry_header header;
  uint16_t modifiers;
  uint8_t reserved_5[22];
  uint16_t device_discovery_timeout;
  uint8_t config_utility_key_bind;
  uint8_t spinup_count;
  uint8_t spinup_interval;
};
static_assert(offsetof(tweak_settings, device_discovery_timeout) == 27);
static_assert(sizeof(tweak_settings) == 32);

const char* key_bind_text(const void* element, uint32_t, uint32_t) {
  constexpr const char* keys[] = {"Disabled", "Ctlr+A", "F8"};
  const uint8_t key = *static_cast<const uint8_t*>(element);
  return key < 3 ? keys[key] : "Undefined";
}

constexpr bit_name modifier_names[] = {
    {"cable_rates", 1 << 0, "Override SAS Cable Rate Limits"},
    {"default_spares", 1 << 1, "Default value for look for missing spares"},
    {"fault_led_cfg_drv", 1 << 2, "Light fault LED if configured drive removed"},
    {"switch_mode_op", 1 << 3, "Switch mode operation"},
    {"alt_sgpio_numbering", 1 << 4, "Alternative SGPIO numbering scheme"},
    {"override_activity_led", 1 << 5, "Override Drive Activity LED State"},
    {"set_activity_led", 1 << 6, "Drive Activity LED On"},
    {"global_unmask_sep", 1 << 7, "Globally unmask SEPs"},
    {"sas_cable_check", 1 << 8, "Ignore SAS cable check"},
    {"spare_spin_down", 1 << 9, "Spin down spare drives"},
    {"common_wwn_for_int_conn", 1 << 11, "Use a common WWN for internal connectors"},
};

}  // namespace

FIELD_TABLE(tweak_settings, FIELD(modifiers).bits(modifier_names), FIELD(device_discovery_timeout),
            FIELD(config_utility_key_bind).suffix(key_bind_text),
            FIELD_AS(spinup_count, "spinup count"), FIELD_AS(spinup_interval, "spinup interval"));

void cli_show_tweak_settings(uint32_t, char**) {
  tweak_settings settings;
  if (bootstrap_read_entry(&settings, sizeof settings, bootstrap_tweak_settings) != bootstrap_ok) {
    debug_printf(0, "There are no tweak settings\n");
    return;
  }
  cli_print_record(settings);
}
