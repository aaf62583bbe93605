// What the host tells the stack about its adapters, its shared memory and the logic device.
#pragma once

#include <cstddef>
#include <cstdint>

// The host's copy of a PCI function's configuration space.
struct [[gnu::packed]] pci_header {
  uint16_t vendor_id;
  uint16_t device_id;
  uint16_t command;
  uint16_t status;
  uint8_t revision;
  uint8_t programming_interface;
  uint8_t subclass;
  uint8_t base_class;
  uint8_t reserved_12[32];
  uint16_t subsystem_vendor_id;
  uint16_t subsystem_id;
  uint8_t reserved_48[4];
  uint8_t capabilities;  // offset of the first capability
  uint8_t rest[203];
};
static_assert(offsetof(pci_header, subsystem_vendor_id) == 0x2C);
static_assert(offsetof(pci_header, capabilities) == 0x34);
static_assert(sizeof(pci_header) == 256);

constexpr uint16_t pci_status_capabilities = 0x10;  // the capability list is there

constexpr uint32_t host_region_limit = 6;

struct [[gnu::packed]] host_adapter_record {
  uint64_t context;      // what HOST_complete_command brings back
  uint64_t memory_base;  // handed to the device layer's root
  uint64_t region_address[host_region_limit];
  uint64_t region_size[host_region_limit];
  uint32_t region_count;
  uint32_t board_id;
  uint8_t interrupt_vectors;
  uint8_t reserved[3];
  pci_header pci;
  uint8_t rest[4];
};
static_assert(offsetof(host_adapter_record, pci) == 0x7C);
static_assert(sizeof(host_adapter_record) == 384);

enum memory_segment_type : uint32_t {
  segment_shared = 0,
  segment_read_cache = 1,
  segment_management_processor = 2,
  segment_type_3 = 3,
};

// Memory that the stack shares with its devices. It has to lie in one piece for them, too: a drive
// gets only the bus address of a buffer's first byte. Otherwise commands end with good status and
// wrong data.
//
// The first segment is of type segment_shared. It has at least 24 MiB, in crash mode 16, else the
// start locks up, and begins with a host_shared_info_block (hal_ostrel/hw/shared_info.h) or zeros.
struct [[gnu::packed]] host_memory_segment {
  uint64_t virtual_address;  // for the stack
  uint32_t size;             // bytes
  uint32_t reserved;
  uint64_t second_address;  // for devices: the bus address of the same memory
  uint32_t type;            // memory_segment_type
  uint32_t extra;
};
static_assert(sizeof(host_memory_segment) == 32);

constexpr uint32_t host_segment_limit = 4;

// A PCI function beside the controller's own: an AHCI controller, say. If the table has none, the
// start waits 5 seconds for some to come.
struct [[gnu::packed]] secondary_adapter {
  uint8_t adapter_id;
  uint16_t reserved_1;
  uint32_t board_id;  // its PCI subsystem ID
  uint32_t flags;
  uint8_t reserved_11;
};
static_assert(offsetof(secondary_adapter, board_id) == 3);
static_assert(sizeof(secondary_adapter) == 12);

constexpr uint32_t secondary_adapter_limit = 10;
constexpr uint32_t secondary_present = 1;  // in the flags

enum host_start_option : uint32_t {
  start_option_feature = 0x01,  // reported as a controller feature
  start_option_crash = 0x04,    // small pools, no interrupts
  start_option_vendor = 0x08,   // no I2C traffic but the discovery
};

struct [[gnu::packed]] host_adapter_table {
  uint8_t adapter_count;
  uint8_t segment_count;
  uint8_t reserved_2[6];
  host_adapter_record adapter;  // only one fits
  host_memory_segment segment[host_segment_limit];
  uint32_t extra_region_offered;
  uint32_t reserved_20c;
  uint64_t extra_region_second_address;
  uint32_t extra_region_a;
  uint32_t extra_region_b;
  uint64_t extra_region_address;
  uint32_t host_start_option_flags;  // host_start_option
  uint32_t host_software_type;       // 1 to 4; 0 when the host names none
  uint64_t logic_device_registers;
  uint32_t driver_interface_version;
  uint32_t reserved_23c;
  uint32_t board_value;  // the logic device's ID (src/hw/board/board_id.h)
  uint32_t reserved_244;
  pci_header second_pci;
  uint8_t secondary_count;
  uint8_t reserved_349[3];
  secondary_adapter secondary[secondary_adapter_limit];
  uint8_t rest[0xC3C];
};
static_assert(offsetof(host_adapter_table, adapter) == 8);
static_assert(offsetof(host_adapter_table, segment) == 0x188);
static_assert(offsetof(host_adapter_table, extra_region_offered) == 0x208);
static_assert(offsetof(host_adapter_table, extra_region_address) == 0x220);
static_assert(offsetof(host_adapter_table, host_start_option_flags) == 0x228);
static_assert(offsetof(host_adapter_table, logic_device_registers) == 0x230);
static_assert(offsetof(host_adapter_table, board_value) == 0x240);
static_assert(offsetof(host_adapter_table, second_pci) == 0x248);
static_assert(offsetof(host_adapter_table, secondary_count) == 0x348);
static_assert(sizeof(host_adapter_table) == 4096);

// The driver version whose extra region the stack understands.
constexpr uint32_t extra_region_version = 0x20000000;

// The table as HOST_get_adapter_table last filled it.
extern host_adapter_table hal_host_adapter_table;

void show_secondary_adapters();

inline bool in_crash_mode() {
  return hal_host_adapter_table.host_start_option_flags & start_option_crash;
}
inline bool in_crash_or_vendor_mode() {
  return hal_host_adapter_table.host_start_option_flags &
         (start_option_crash | start_option_vendor);
}
