// The start of host memory segment 0: what the host driver and the server's option ROM tell the
// stack about themselves, and how the server's drive connectors are wired.
#pragma once

#include <cstddef>
#include <cstdint>

enum port_map_record_type : uint8_t { port_map_nvme = 1, port_map_sata = 2 };

// The record's 16 bytes sum to 0.
struct [[gnu::packed]] host_port_map_record {
  uint8_t start;            // port_map_record_start
  uint8_t type_and_letter;  // bits 7-4 port_map_record_type; bits 3-0 port letter, for NVMe the CPU
  uint8_t select_code;      // bus-select code of the I2C path, 1 to 15; 0: no I2C path
  uint8_t second_mux;       // address of the path's next multiplexer, when it is one
  uint8_t third_mux;
  uint8_t mux_channels;  // bits 7-4 number of the second's channel, 3-0 mask of the third's
  uint8_t connector;     // port_map_no_connector: none
  uint8_t raid;          // SATA: bit 1 not RAID; NVMe: bit 0 RAID
  uint8_t reserved_8[2];
  uint8_t first;  // SATA: bits 5-0 first phy; NVMe: bits 7-4 port, bits 3-0 lane
  uint8_t last;   // SATA: bits 5-0 last phy; NVMe: bit 7 hot-plug, bits 3-0 VPP, bit 0 swaps a pair
  uint8_t reserved_12[3];
  uint8_t checksum;
};
static_assert(sizeof(host_port_map_record) == 16);

constexpr uint8_t port_map_record_start = 0xFE;
constexpr uint8_t port_map_no_connector = 0xFF;
constexpr uint32_t port_map_signature = 0x50414D50;  // "PMAP"
constexpr uint32_t port_map_last_version = 10;
constexpr uint32_t port_map_record_limit = 58;

struct [[gnu::packed]] host_port_map {
  uint32_t signature;
  uint32_t version;
  uint32_t record_count;
  uint32_t reserved;
  host_port_map_record record[port_map_record_limit];
};

constexpr uint32_t shared_info_signature = 0xBAD1CAFE;
constexpr uint32_t shared_info_header_size = 1024;  // cleared when the host left no signature

struct [[gnu::packed]] host_shared_info_block {
  uint32_t signature;
  uint8_t reserved_4[2];
  uint8_t options;  // bit 2: a host option
  uint8_t reserved_7;
  char component_info[28];
  char adapter_instance[28];
  uint8_t adapter_information[16];
  uint64_t pal_root;  // written by the stack
  char firmware_version[4];
  uint16_t firmware_build;
  uint8_t reserved_94[2];
  host_port_map port_map;
  char driver_description[20];
  uint16_t driver_version;
  uint8_t rest[4096 - 0x426];
};
static_assert(offsetof(host_shared_info_block, adapter_information) == 64);
static_assert(offsetof(host_shared_info_block, firmware_version) == 0x58);
static_assert(offsetof(host_shared_info_block, port_map) == 96);
static_assert(offsetof(host_shared_info_block, driver_description) == 0x410);
static_assert(offsetof(host_shared_info_block, driver_version) == 0x424);
static_assert(sizeof(host_shared_info_block) == 4096);

// Null until start-up has found segment 0.
extern host_shared_info_block* host_shared_info;

// The option ROM may fill the block after start-up first looked.
inline bool host_shared_info_present() {
  return host_shared_info && host_shared_info->signature == shared_info_signature;
}
