#include "hal_ostrel/i2c/i2c_discovery.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "hal_ostrel/hw/host_port_map.h"
#include "hal_ostrel/i2c/device_operations.h"
#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/nvme_vpd.h"
#include "hal_ostrel/misc/checksum.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/format.h"
#include "src/hw/board/board_id.h"

namespace {

constexpr uint8_t nvme_product_data = 0xA6;  // address
constexpr uint32_t longest_read = 256;
constexpr uint32_t short_read = 48;
constexpr uint32_t detail_room = 10;

void describe_temperature(const uint8_t* data, char* detail) {
  const uint16_t reading = data[0] << 8 | data[1];
  bounded_snprintf(detail, detail_room, "%02dC", whole_degrees(reading));
}

template <uint32_t first, uint32_t second>
void describe_version(const uint8_t* data, char* detail) {
  bounded_snprintf(detail, detail_room, "V=%02x-%02x", data[first], data[second]);
}

void describe_backplane(const uint8_t* data, char* detail) {
  if (data[0] == 1 && sum_bytes8(data, 8) == 0)
    bounded_snprintf(detail, detail_room, "IPMI %02d", data[129] & 0x0F);
  else
    describe_version<0, 1>(data, detail);
}

void describe_nvme_drive(const uint8_t* data, char* detail) {
  const char* mode = "Unknown";
  if (data[1] == 8 && data[2] == 1) {
    if (data[0] == 2) mode = "NVMeMode";
    if (data[0] == 0) mode = "NVMeRaid";
  }
  bounded_snprintf(detail, detail_room, "%s", mode);
}

struct device_class {
  uint8_t first, last;  // addresses
  const char* prefix;
  uint32_t length;  // read at most
  void (*describe)(const uint8_t* data, char* detail) = nullptr;
  uint32_t offset = 0;  // read from there
};

constexpr device_class local_eeprom = {i2c_local_eeprom, i2c_local_eeprom, "Local:", short_read};

constexpr device_class device_classes[] = {
    {0x36, 0x36, "Temp: ", short_read, describe_temperature, 5},
    {i2c_mctp_endpoint, i2c_mctp_endpoint, "MCTP: ", short_read},
    {0x80, 0x8F, "BPPic:", short_read, describe_version<0, 1>},
    {0xA0, 0xA4, "BPSnA:", longest_read, describe_backplane},
    {nvme_product_data, nvme_product_data, "NVPD: ", longest_read, describe_nvme_drive},
    {0xA8, 0xA8, "BPSnA:", longest_read, describe_backplane},
    {i2c_boot_eeprom, i2c_boot_eeprom, "Boot: ", short_read},
    {0xC0, 0xC0, "Tarvo:", short_read, describe_version<0, 1>},
    {0xD0, 0xDF, "SnA:  ", short_read, describe_version<2, 12>},
    {i2c_first_mux, i2c_last_mux, "Mux:  ", short_read},
    {0x00, 0xFF, "Uknwn:", short_read},
};

const device_class& class_of(const i2c_device_entry& entry) {
  if (entry.address == i2c_local_eeprom && entry.bus == i2c_local_bus) return local_eeprom;
  return *std::find_if(std::begin(device_classes), std::end(device_classes),
                       [&](const device_class& each) {
                         return entry.address >= each.first && entry.address <= each.last;
                       });
}

uint32_t discover_known_devices() {
  i2c_device_entry* table = nullptr;
  const uint32_t count = call_operation("hal_i2c_get_table_of_devices",
                                        hal_adapter.operations.get_table_of_devices, &table);
  const auto revert_bus_selection = hal_adapter.operations.revert_bus_selection;
  uint32_t found = 0;
  for (uint32_t i = 0; i < count && i2c_engine_responds(); i++) {
    i2c_device_entry& entry = table[i];
    if (entry.bus_type != i2c_bus_local) continue;
    call_operation("hal_i2c_revert_bus_selection", revert_bus_selection, nullptr);
    i2c_select_path(entry);
    if (!i2c_detect_device(entry.address)) continue;
    entry.present = 1;
    hal_i2c_probe_print(entry);
    found++;
  }
  return found;
}

bool has_backplane(uint8_t bus) {
  const port_map_records* map = hpm_records();
  if (map && map->count > 0)
    return std::find(std::begin(map->sata_raid.bus), std::end(map->sata_raid.bus), bus) !=
           std::end(map->sata_raid.bus);
  // Without a port map the architecture tells: buses 7 and 8 aren't on every board.
  return bus <= 6 || board_architecture == architecture_6_4_split ||
         board_architecture == architecture_8_6_split;
}

uint32_t hal_i2c_discover_sna() {
  constexpr uint8_t addresses[] = {0xA0, 0xA2, 0xA4, 0xA8, 0xD0, 0xD2, 0xD4,
                                   0xD6, 0xD8, 0xDA, 0xDC, 0xDE, 0xC0};
  debug_printf(0, "Including SnA downstream device discovery:\n");
  uint32_t found = 0;
  for (uint8_t bus = i2c_first_switched_bus; bus <= i2c_last_switched_bus; bus++) {
    if (!has_backplane(bus)) continue;
    for (const uint8_t address : addresses) {
      if (!i2c_engine_responds()) return found;
      if (i2c_hidden_by_local_eeprom(bus, address)) continue;
      i2c_device_entry entry = hal_i2c_scan_entry(bus, address);
      if (!i2c_select_path(entry) || !i2c_detect_device(address)) continue;
      entry.present = 1;
      hal_i2c_probe_print(entry);
      found++;
    }
  }
  return found;
}

}  // namespace

void hal_i2c_discover() {
  const auto revert_bus_selection = hal_adapter.operations.revert_bus_selection;
  uint32_t found;
  {
    const mutex_guard hold(hal_i2c.doz_i2c_mutex);
    if (!hold || !hal_adapter.engine_regs) return;
    debug_printf(0, "\nBegin discovering i2c devices...\n");
    call_operation("hal_i2c_revert_bus_selection", revert_bus_selection, nullptr);
    found = discover_known_devices();
    found += hal_i2c_discover_sna();
    call_operation("hal_i2c_revert_bus_selection", revert_bus_selection, nullptr);
  }
  debug_printf(0, "%u total i2c devices were discovered on i2c bus\n", found);
}

i2c_device_entry hal_i2c_scan_entry(uint8_t bus, uint8_t address) {
  if (address >= i2c_first_mux && address <= i2c_last_mux)
    return i2c_mux_entry(address, bus, i2c_bus_numbered);
  const bool wide =
      address == i2c_boot_eeprom || (address == i2c_local_eeprom && bus == i2c_local_bus);
  return {.dev_kind = i2c_unpaged,
          .address = address,
          .size = 256,
          .page_size = 8,
          .offset_width = wide ? i2c_two_offset_bytes : i2c_one_offset_byte,
          .bus_type = i2c_bus_numbered,
          .bus = bus};
}

void hal_i2c_probe_print(i2c_device_entry& entry) {
  const device_class& kind = class_of(entry);
  uint8_t data[longest_read] = {};
  const uint32_t length =
      kind.length == longest_read ? longest_read : std::min(entry.size, kind.length);
  const uint32_t read = i2c_transfer({nullptr, &entry, data, kind.offset, length, i2c_read});
  if (read != length)
    debug_printf(0, "bad rtn length! addr=%02x ret=%d req=%d\n", entry.address, read, length);

  for (uint32_t i = 0; i < length; i++)
    if (i2c_is_carrier_secret(entry.address, kind.offset + i)) data[i] = 0;
  char detail[detail_room] = "N/A";
  if (kind.describe) kind.describe(data, detail);
  memcpy(entry.detail, detail, sizeof entry.detail);
  debug_printf(0, "%s B/T=%u/%u A=%2x %-10s D=%02x %02x %02x %02x %02x %02x %02x %02x\n",
               kind.prefix, entry.bus, entry.bus_type, entry.address, detail, data[0], data[1],
               data[2], data[3], data[4], data[5], data[6], data[7]);
  if (entry.address == nvme_product_data && hal_adapter.debug_flags & hal_verbose_scan)
    nvme_vpd_dump_details(data, length);
}

void hal_i2c_show_flags() {
  const auto flag = [](hal_debug_flag bit) { return (hal_adapter.debug_flags & bit) != 0; };
  debug_printf(0, "0x01: verbose_scan     = %d\n", flag(hal_verbose_scan));
  debug_printf(0, "0x02: mctp_start_stop  = %d\n", flag(hal_mctp_start_stop));
  debug_printf(0, "0x04: mctp_resp_header = %d\n", flag(hal_mctp_resp_header));
  debug_printf(0, "0x08: mctp_resp_decode = %d\n", flag(hal_mctp_resp_decode));
  debug_printf(0, "0x10: mctp_send_resp   = %d\n", flag(hal_mctp_send_resp));
  debug_printf(0, "0x20: mctp_send_frag*  = %d\n", flag(hal_mctp_send_frag));
  debug_printf(0, "\n");
}
