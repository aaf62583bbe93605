#include "hal_ostrel/hw/host_port_map.h"

#include <atomic>
#include <span>

#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/i2c/i2c_discovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/i2c_scan.h"
#include "hal_ostrel/i2c/qvd.h"
#include "hal_ostrel/misc/checksum.h"
#include "project_ostrel/services.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/hw/board/board.h"
#include "src/hw/board/board_id.h"

namespace {

constexpr uint32_t last_sata_phy = 13;  // that has a signal group
constexpr uint32_t first_nvme_phy = 14;
constexpr uint32_t sata_bus_count = i2c_last_switched_bus - i2c_first_switched_bus + 1;
constexpr uint8_t first_nvme_bus = i2c_first_port_map_bus;
constexpr uint8_t last_nvme_bus = i2c_last_port_map_bus - 1;  // the last one gets no record
constexpr uint8_t last_select_code = 15;

port_map_records good_records;
std::atomic<const port_map_records*> published_records;

struct port_map_parse {
  port_map_records& records;
  phy_to_connector_map& connectors;
  uint8_t& next_nvme_bus;
  uint32_t sata_signal_groups;
  uint32_t nvme_connectors;
  uint32_t nvme_raid_connectors;
  uint32_t nvme_raid_phys;
};

uint8_t record_type(const port_map_record& record) { return record.host.type_and_letter >> 4; }
uint8_t letter_code(const port_map_record& record) { return record.host.type_and_letter & 0xF; }
char port_letter(const port_map_record& record) {
  const uint8_t code = letter_code(record);
  return code <= 4 ? "IABCD"[code] : 'U';
}

uint8_t first_phy(const port_map_record& record) { return record.host.first & 0x3F; }
uint8_t last_phy(const port_map_record& record) { return record.host.last & 0x3F; }
bool sata_without_raid(const port_map_record& record) { return record.host.raid & 2; }
bool nvme_with_raid(const port_map_record& record) { return record.host.raid & 1; }

bool is_mux(uint8_t address) { return address >= i2c_first_mux && address <= i2c_last_mux; }

bool has_i2c_path(const port_map_record& record) {
  return record.host.select_code >= 1 && record.host.select_code <= last_select_code;
}
bool same_i2c_path(const port_map_record& a, const port_map_record& b) {
  return a.host.select_code == b.host.select_code && a.host.second_mux == b.host.second_mux &&
         a.host.third_mux == b.host.third_mux && a.host.mux_channels == b.host.mux_channels;
}

// 0 when they don't all fit.
uint32_t phy_mask(uint32_t first, uint32_t count) {
  if (first + count > 32) return 0;
  return static_cast<uint32_t>(((uint64_t{1} << count) - 1) << first);
}

void set_bus(port_map_buses& buses, uint32_t index, uint8_t bus) {
  if (index >= port_map_bus_limit) return;
  buses.map |= 1u << index;
  buses.bus[index] = bus;
}

// False when all ports of this kind are taken.
bool add_port(uint8_t& count, char (&ids)[board_port_limit][2],
              uint32_t (&phy_maps)[board_port_limit], const port_map_record& record,
              uint32_t phys) {
  if (count >= board_port_limit) return false;
  ids[count][0] = static_cast<char>(record.host.connector + '0');
  ids[count][1] = port_letter(record);
  phy_maps[count] = phys;
  count++;
  return true;
}

// The record's group of four phys. On AMD boards the groups are counted in the map's order.
uint32_t signal_group(const port_map_record& record, uint32_t running) {
  const uint32_t group = first_phy(record) / 4;
  if (board_architecture == architecture_amd) return running;
  if (running != group) debug_printf(0, "HPM FYI: orig index=%d. temp index=%d\n", group, running);
  return group;
}

void assign_sata_bus(port_map_parse& parse, port_map_record& record,
                     const port_map_record* previous) {
  if (record.host.select_code == 0) return;
  // A previous record without a connector has no bus to share.
  if (previous && previous->bus && same_i2c_path(*previous, record)) {
    record.bus = previous->bus;
    return;
  }
  if (first_phy(record) > last_sata_phy || last_phy(record) > last_sata_phy) return;
  const uint32_t group = signal_group(record, parse.sata_signal_groups);
  if (group >= sata_bus_count) {
    record.bus = i2c_no_bus;
    return;
  }
  record.bus = static_cast<uint8_t>(i2c_first_switched_bus + group);
  parse.sata_signal_groups++;
  parse.connectors.internal_signals++;
  set_bus(parse.records.sata_raid, group, record.bus);
}

void hpm_parse_sata_record(port_map_parse& parse, port_map_record& record,
                           const port_map_record* previous) {
  if (sata_without_raid(record)) return;
  if (last_phy(record) >= first_phy(record)) {
    record.phy_mask = phy_mask(first_phy(record), last_phy(record) - first_phy(record) + 1);
  }
  if (record.host.connector == port_map_no_connector) return;
  phy_to_connector_map& connectors = parse.connectors;
  if (!add_port(connectors.internal_ports, connectors.int_conn_id, connectors.int_phy_map, record,
                record.phy_mask))
    debug_printf(0, "Unable to parse SATA record! Too many connectors\n");
  assign_sata_bus(parse, record, previous);
}

uint8_t take_nvme_bus(port_map_parse& parse) {
  return parse.next_nvme_bus <= last_nvme_bus ? parse.next_nvme_bus++ : i2c_no_bus;
}

void enable_raid_phy(port_map_parse& parse, uint32_t phy, uint32_t lane) {
  if (phy < 32) parse.records.raid_drives |= 1u << phy;
  if (parse.nvme_connectors < port_map_bus_limit)
    parse.records.raid_lanes[parse.nvme_connectors] |= static_cast<uint8_t>(1 << lane);
}

bool is_second_phy(const port_map_record& first, const port_map_record& next) {
  return record_type(next) == port_map_nvme && same_i2c_path(first, next) &&
         next.host.connector == first.host.connector && letter_code(next) == letter_code(first);
}

void parse_nvme_pair(port_map_parse& parse, port_map_record& first, port_map_record& second,
                     uint32_t index, uint32_t phy_base) {
  second.processed = 1;
  second.bus = first.bus;
  debug_printf(0, "HPM record %02u raid1=%u. raid2=%d\n", index, nvme_with_raid(first),
               nvme_with_raid(second));
  const bool swapped = first.host.last & 1;
  if (swapped) debug_printf(0, "Swapping NVMe PHYs %u<->%u\n", phy_base, phy_base + 1);
  first.lane = swapped;
  second.lane = !swapped;
  for (port_map_record* record : {&first, &second}) {
    if (!nvme_with_raid(*record)) continue;
    record->phy_number = static_cast<uint8_t>(phy_base + record->lane);
    enable_raid_phy(parse, record->phy_number, record->lane);
  }
}

// The connector map has no place for NVMe connectors: they stand among the external ones.
void add_raid_connector(port_map_parse& parse, const port_map_record& record, uint32_t phy_base,
                        uint32_t phys) {
  phy_to_connector_map& connectors = parse.connectors;
  if (add_port(connectors.external_ports, connectors.ext_conn_id, connectors.ext_phy_map, record,
               phy_mask(phy_base, phys))) {
    connectors.external_signals++;
    parse.nvme_raid_phys += phys;
  } else {
    debug_printf(0, "Unable to parse NVMe record! Too many connectors\n");
  }
  set_bus(parse.records.nvme_raid, parse.nvme_raid_connectors++, record.bus);
}

void hpm_parse_nvme_records(port_map_parse& parse) {
  port_map_records& records = parse.records;
  for (uint32_t i = 0; i < records.count; i++) {
    port_map_record& record = records.record[i];
    if (record_type(record) != port_map_nvme || record.processed) continue;
    record.processed = 1;
    record.bus = take_nvme_bus(parse);
    const uint32_t phy_base = first_nvme_phy + parse.nvme_raid_phys;

    uint32_t phys = 1;
    bool raid = nvme_with_raid(record);
    if (i + 1 < records.count && is_second_phy(record, records.record[i + 1])) {
      port_map_record& second = records.record[i + 1];
      phys = 2;
      raid = raid || nvme_with_raid(second);
      parse_nvme_pair(parse, record, second, i, phy_base);
    } else if (raid) {
      enable_raid_phy(parse, phy_base, 0);
    }
    if (raid) add_raid_connector(parse, record, phy_base, phys);
    set_bus(records.nvme_all, parse.nvme_connectors++, record.bus);
    records.nvme_phys += phys;
  }
}

void print_path(const port_map_record& record) {
  const host_port_map_record& host = record.host;
  debug_printf(0, "   Bus=%02d Mx1=%02x Mx2:Addr=%02x Ctrl=%02x Mx3:Addr=%02x Ctrl=%02x\n",
               record.bus, host.select_code, host.second_mux, host.mux_channels >> 4,
               host.third_mux, host.mux_channels & 0xF);
}

void print_sata_record(const port_map_record& record, uint32_t index, uint32_t sata_index) {
  debug_printf(0, "Rec [%02u] SATA[%02u] Port %u%c ", index, sata_index, record.host.connector,
               port_letter(record));
  debug_printf(0, "Start=%02u End=%02u PhyMap=%08x%s\n", first_phy(record), last_phy(record),
               record.phy_mask, sata_without_raid(record) ? " (no RAID)" : "");
  print_path(record);
}

void print_nvme_record(const port_map_record& record, uint32_t index, uint32_t nvme_index) {
  const uint32_t cpu = letter_code(record);
  const uint32_t port = record.host.first >> 4;
  const uint32_t lane = record.host.first & 0xF;
  const uint32_t slot = (4 * (3 * cpu + port) + lane - 15) & 0xFF;
  const uint32_t vpp = record.host.last & 0xF;
  const uint32_t vpp_address = (vpp + 0x40) & ~1u;
  debug_printf(0, "Rec [%02d] NVMe[%02d] CPU=%d Connector=%d%c Phy=%02u Raid=%u\n", index,
               nvme_index, cpu, record.host.connector, port_letter(record), record.phy_number,
               nvme_with_raid(record));
  debug_printf(0, "   Port=%d%c->SlotId=%02u(0x%x) Vpp=%02x->Addr=%02x=%02x.%d Hotplug%s\n", port,
               static_cast<char>('A' + lane), slot, slot, vpp, vpp_address, vpp_address + 0x40,
               vpp & 1, record.host.last & 0x80 ? "+" : "-");
  print_path(record);
}

void print_buses(const char* title, const port_map_buses& buses) {
  debug_printf(0, title, buses.map);
  for (const uint8_t bus : buses.bus) debug_printf(0, "%02u ", bus);
  debug_printf(0, "\n");
}

void hpm_print_maps(const port_map_records& records) {
  print_buses("SATA Raid Map: 0x%02x: ", records.sata_raid);
  print_buses("NVMe Raid Map: 0x%02X: ", records.nvme_raid);
  print_buses("NVMe All  Map: 0x%02X: ", records.nvme_all);
  debug_printf(0, "Raid enabled drives: ");
  for (uint32_t phy = 0; phy < 32; phy++)
    if (records.raid_drives >> phy & 1) debug_printf(0, "%03u ", phy);
  debug_printf(0, "\nRaid enabled bus/phy:");
  for (uint32_t i = 0; i < port_map_bus_limit; i++)
    for (uint32_t lane = 0; lane < 2; lane++)
      if (records.raid_lanes[i] >> lane & 1)
        debug_printf(0, "%u%c ", first_nvme_bus + i, static_cast<char>('a' + lane));
  debug_printf(0, "\n");
}

void print_unknown_type(const port_map_record& record, uint32_t index) {
  debug_printf(0, "Record [%02d] type Unknown (0x%x)\n", index, record_type(record));
}

void print_records(const port_map_records& records) {
  uint32_t sata = 0;
  uint32_t nvme = 0;
  debug_printf(0, "Host Port Map has %d records\n", records.count);
  for (uint32_t i = 0; i < records.count; i++) {
    const port_map_record& record = records.record[i];
    if (record_type(record) == port_map_sata) {
      print_sata_record(record, i, sata++);
    } else if (record_type(record) == port_map_nvme) {
      if (nvme == 0) debug_printf(0, "\n");
      print_nvme_record(record, i, nvme++);
    } else {
      print_unknown_type(record, i);
    }
  }
  debug_printf(0, "Total records: SATA=%d. NVMe=%d.\n", sata, nvme);
  hpm_print_maps(records);
}

// False at the first record that isn't one.
bool take_records(port_map_parse& parse, const host_port_map& map) {
  for (uint32_t i = 0; i < parse.records.count; i++) {
    port_map_record& record = parse.records.record[i];
    record.host = map.record[i];
    if (record.host.start != port_map_record_start) {
      debug_printf(0, "Invalid record start byte. Entry %d\n", i);
      return false;
    }
    if (sum_bytes8(&record.host, sizeof record.host) != 0) {
      debug_printf(0, "Bad checksum host port map record %d\n", i);
      return false;
    }
    if (record_type(record) == port_map_sata) {
      hpm_parse_sata_record(parse, record, i > 0 ? &parse.records.record[i - 1] : nullptr);
      record.processed = 1;
    } else if (record_type(record) != port_map_nvme) {
      print_unknown_type(record, i);
    }
  }
  return true;
}

}  // namespace

const port_map_records* hpm_records() { return published_records.load(std::memory_order_acquire); }

bool hpm_convert(const host_port_map& map, uint8_t& next_nvme_bus, port_map_records& records,
                 phy_to_connector_map& connectors) {
  records = {};
  connectors = internal_connectors(0, {});
  const uint32_t count = map.record_count;
  if (count == 0 || count > port_map_record_limit) return false;
  records.count = count;
  port_map_parse parse = {.records = records,
                          .connectors = connectors,
                          .next_nvme_bus = next_nvme_bus,
                          .sata_signal_groups = 0,
                          .nvme_connectors = 0,
                          .nvme_raid_connectors = 0,
                          .nvme_raid_phys = 0};
  const bool complete = take_records(parse, map);
  hpm_parse_nvme_records(parse);
  print_records(records);
  return complete;
}

uint32_t hpm_parse(const host_port_map* map, phy_to_connector_map& connectors) {
  static uint8_t next_nvme_bus = first_nvme_bus;  // goes on behind a map that wasn't good
  if (hpm_records()) return 0;
  if (!map) return 1;
  debug_printf(0, "HPM Sig 0x%08x Ver %u\n", map->signature, map->version);
  if (map->signature != port_map_signature || map->version > port_map_last_version) {
    debug_printf(0, "ERROR: Host Port Map record signature / version mismatch!\n");
    return 1;
  }
  if (!hpm_convert(*map, next_nvme_bus, good_records, connectors)) {
    log_alert("HPM does not look complete.  Reverting to defaults...\n");
    return 1;
  }
  published_records.store(&good_records, std::memory_order_release);
  return 0;
}

uint32_t hpm_phys_of_signal_group(const port_map_records& records, uint32_t group) {
  if (group >= port_map_bus_limit || !(records.sata_raid.map >> group & 1)) return 0;
  uint32_t phys = 0;
  for (const port_map_record& record : std::span(records.record, records.count)) {
    if (record.bus == records.sata_raid.bus[group]) phys |= record.phy_mask;
  }
  return phys;
}

void hpm_print_records() {
  const port_map_records none = {};
  const port_map_records* records = hpm_records();
  print_records(records ? *records : none);
}

bool hpm_navigate_record(HAL_ADAPTER& adapter, const port_map_record& record) {
  if (!has_i2c_path(record)) return false;
  qvd_select(adapter, record.host.select_code);

  const uint32_t channel = record.host.mux_channels >> 4;
  if (!is_mux(record.host.second_mux) || channel < 1 || channel > 8) return true;
  i2c_device_entry mux = i2c_mux_entry(record.host.second_mux, record.bus, i2c_bus_numbered);
  if (!hal_i2c_mux_select(mux, static_cast<uint8_t>(1 << (channel - 1)))) return false;

  const uint8_t third_channels = record.host.mux_channels & 0xF;
  if (!is_mux(record.host.third_mux) || third_channels == 0) return true;
  mux = i2c_mux_entry(record.host.third_mux, record.bus, i2c_bus_numbered);
  return hal_i2c_mux_select(mux, third_channels);
}

namespace {

// The map's records of one path lie together, so a scan visits each path once.
bool leads_elsewhere(const port_map_record& record, const port_map_record* visited) {
  return has_i2c_path(record) && !(visited && same_i2c_path(*visited, record));
}

// A path with a dead multiplexer still shows what is in front of it.
void switch_to(const port_map_record& record) {
  if (!hpm_navigate_record(hal_adapter, record))
    debug_printf(0, "  Unable to discover MUX on HPM! Do we own the bus?\n");
}

// Looks for the address at the end of a path, then behind the multiplexers there.
uint32_t find_address(const port_map_record& record, uint8_t address) {
  i2c_device_entry entry = hal_i2c_scan_entry(record.bus, address);
  if (hal_i2c_answers(address)) {
    debug_printf(0, "  ");
    hal_i2c_probe_print(entry);
    return 1;
  }
  uint32_t found = 0;
  for (uint8_t mux = i2c_first_mux; mux < i2c_last_mux; mux += 2) {
    const bool on_path = mux == record.host.second_mux || mux == record.host.third_mux;
    if (!on_path && hal_i2c_answers(mux)) found += hal_i2c_scan_mux_for(mux, entry);
  }
  return found;
}

}  // namespace

void hpm_scan() {
  const port_map_records* records = hpm_records();
  if (!records) return;
  debug_printf(0, "\nScanning Bus with current state\n");
  hal_i2c_scan_bus(i2c_no_bus, 0, 0);
  OS_thread_sleep(1);
  debug_printf(0, "\nBegin HPM Scan...\n");
  const port_map_record* visited = nullptr;
  uint32_t devices = 0;
  for (uint32_t i = 0; i < records->count; i++) {
    const port_map_record& record = records->record[i];
    debug_printf(0, "REC[%02d]:", i);
    print_path(record);
    if (!leads_elsewhere(record, visited)) {
      debug_printf(0, "  [skipping this record due to duplicate or unused for i2c]\n\n");
      continue;
    }
    visited = &record;
    switch_to(record);
    const uint32_t found =
        hal_i2c_scan_bus(record.bus, record.host.second_mux, record.host.third_mux);
    if (found) debug_printf(0, "  --> %u total i2c devices on this hpm entry\n", found);
    debug_printf(0, "\n");
    devices += found;
  }
  debug_printf(0, "**%d total i2c devices were discovered on all hpm busses**\n\n", devices);
}

void hpm_scan_address(uint8_t address) {
  const port_map_records* records = hpm_records();
  if (!records) return;
  const port_map_record* visited = nullptr;
  uint32_t devices = 0;
  for (uint32_t i = 0; i < records->count; i++) {
    const port_map_record& record = records->record[i];
    if (!leads_elsewhere(record, visited)) continue;
    visited = &record;
    switch_to(record);
    devices += find_address(record, address);
  }
  debug_printf(0, "** %d total i2c devices were discovered with addr 0x%x **\n\n", devices,
               address);
}
