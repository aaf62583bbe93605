// The host's port map as the stack uses it: which connector owns which phys, and how the I2C path
// to the connector's backplane is switched.
#pragma once

#include <cstdint>

#include "hal_ostrel/hw/shared_info.h"

struct HAL_ADAPTER;
struct phy_to_connector_map;  // src/hw/board/board.h

constexpr uint32_t port_map_bus_limit = 12;

struct port_map_record {
  host_port_map_record host;
  uint8_t processed;
  uint8_t phy_number;  // of RAID NVMe records that share a connector
  uint8_t bus;         // SATA 5 to 8, NVMe 20 to 39; 0 or 0xFF: none
  uint8_t lane;        // of NVMe records that share a connector
  uint32_t phy_mask;   // of SATA records
};

// Bit i of the map belongs to bus[i].
struct port_map_buses {
  uint32_t map;
  uint8_t bus[port_map_bus_limit];
};

struct port_map_records {
  uint32_t count;
  port_map_record record[port_map_record_limit];
  port_map_buses sata_raid;
  port_map_buses nvme_raid;
  port_map_buses nvme_all;
  uint32_t nvme_phys;
  uint32_t raid_drives;                    // by phy number
  uint8_t raid_lanes[port_map_bus_limit];  // by NVMe connector; bit 0 lane a, bit 1 lane b
};

// Null until a port map was good; from then on it never changes.
const port_map_records* hpm_records();

// 0: the map is good, or an earlier one was; `connectors` is filled by the first good one.
// 1: `connectors` may hold anything.
uint32_t hpm_parse(const host_port_map* map, phy_to_connector_map& connectors);
// What hpm_parse does with a map's records. False when they aren't all good.
bool hpm_convert(const host_port_map& map, uint8_t& next_nvme_bus, port_map_records& records,
                 phy_to_connector_map& connectors);

// The phys of all connectors that lead to the group's backplane, a bit for each; 0 without one.
uint32_t hpm_phys_of_signal_group(const port_map_records& records, uint32_t group);

void hpm_print_records();

// The following want the DOZ_I2C mutex held.

// Switches the bus to the record's I2C path.
bool hpm_navigate_record(HAL_ADAPTER& adapter, const port_map_record& record);
void hpm_scan();
void hpm_scan_address(uint8_t address);
