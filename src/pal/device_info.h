// Devices as the stack names them: indexes of the device table, their types and states.
#pragma once

#include <cstdint>

constexpr uint32_t MAX_BMIC_DRIVES = 32;
constexpr uint32_t device_count = 32;  // entries of the device table
constexpr uint32_t last_management_device = 26;
constexpr uint32_t controller_lun_index = 27;  // how the host addresses the controller
constexpr uint32_t sgpio_device = 28;
constexpr uint32_t device_not_found = 29;
constexpr uint32_t controller_device = 31;
// A set of drives is a word with a bit for each index, `1u << drive`. The controller is no drive:
// its bit never stands for one, and the ERROR tasks use it for "any SCSI drive".
static_assert(MAX_BMIC_DRIVES == 32 && controller_device == MAX_BMIC_DRIVES - 1);
constexpr uint32_t device_path_count = 4;  // also "no path"
// In place of a path number.
constexpr uint32_t the_active_path = device_path_count;
constexpr uint32_t every_path = device_path_count;

constexpr uint64_t no_handle = 0xFFFFFFFF;
// In place of a device index, as a parent or in a map of phys.
constexpr uint16_t attached_controller = 0xFFFE;
constexpr uint16_t attached_nothing = 0xFFFF;

constexpr uint32_t device_phy_limit = 128;
// Bit `phy` of a map of all of a device's phys.
constexpr bool has_phy(const uint32_t (&map)[device_phy_limit / 32], uint32_t phy) {
  return map[phy / 32] >> phy % 32 & 1;
}
constexpr void add_phy(uint32_t (&map)[device_phy_limit / 32], uint32_t phy) {
  map[phy / 32] |= 1u << phy % 32;
}
constexpr void remove_phy(uint32_t (&map)[device_phy_limit / 32], uint32_t phy) {
  map[phy / 32] &= ~(1u << phy % 32);
}

enum phy_route_attribute : uint8_t {
  route_direct = 0,
  route_subtractive = 1,
  route_table = 2,
  route_invalid = 0x0F,
  route_virtual = 0x80,
  route_vacant = 0xFE,
  route_disabled = 0xFF,
};

enum device_type : uint8_t {
  device_PSCSI = 0,
  device_SATA = 1,
  device_SAS = 2,
  device_SATA_LOGICAL = 3,
  device_SAS_LOGICAL = 4,
  device_EXP = 5,  // an expander
  device_SES = 6,  // an enclosure processor
  device_CNTRL = 7,
  device_SGPIO = 8,
  device_NVMe = 9,
  device_UNSUPPORTED = 15,
  device_CNCT = 253,
  device_PROTOCOL_ADAPTER = 254,
  device_NOT_ATTACHED = 255,
};

constexpr bool is_management_type(uint8_t type) { return type == device_EXP || type == device_SES; }

constexpr bool is_drive_type(uint8_t type) {
  return type == device_SATA || type == device_SAS || type == device_NVMe;
}

// Names of a device_type and of a phy's routing attribute; also formatters of field tables.
const char* pal_device_type_name(const void* type, uint32_t size, uint32_t depth = 0);
const char* pal_route_attr_name(const void* attribute, uint32_t size, uint32_t depth = 0);

// Bits of `DevState`.
namespace DevState {
enum bits : uint32_t {
  TO_RESET = 0x1,
  UNDER_RESET = 0x2,
  UNDER_ABORT_TASK_SET = 0x4,
  HOT_REMOVED = 0x8,
  IO_FREEZE = 0x10,
  RESET_FAILED = 0x20,
  ABORT_TS_FAILED = 0x40,
  FAILED = 0x80,
  QUERY_TASK_PENDING = 0x100,
  QUERY_TASK_FAILED = 0x200,
  QUERY_TS_PENDING = 0x400,
  QUERY_TS_FAILED = 0x800,
  QUERY_ASYNC_EVENT_PENDING = 0x1000,
  QUERY_ASYNC_EVENT_FAILED = 0x2000,
  I_T_NEXUS_RESET_FAILED = 0x4000,
  IO_FREEZE_BY_PALMGR = 0x8000,   // its parent is lost
  IO_FREEZE_BY_PL_REQ = 0x10000,  // the adapter asked for it
  IO_FREEZE_RETRY_REQ = 0x20000,  // until the device answers again after a reset
  IO_FREEZE_EXP_RF_MODE = 0x40000,
  IO_FREEZE_EXP_RF_CMPLT = 0x80000,
  TO_ABORT_TASK_SET = 0x100000,
  TO_IT_NEXUS_RESET = 0x200000,
  TO_HANDLE_SWAP = 0x400000,
  UNDER_HANDLE_SWAP = 0x800000,
};
// While any of these is set the device takes no new requests.
constexpr uint32_t blocked = 0xFF | TO_HANDLE_SWAP | UNDER_HANDLE_SWAP;

// An adapter reports a failure as the bit above, a success as the complement of the bit that ends.
enum completions : uint32_t {
  RESET_COMPLETED = ~UNDER_RESET,
  ABORT_TS_COMPLETED = ~UNDER_ABORT_TASK_SET,
  IO_UNFREEZE = ~IO_FREEZE,
  QUERY_TASK_COMPLETED = ~QUERY_TASK_PENDING,
  QUERY_TS_COMPLETED = ~QUERY_TS_PENDING,
  QUERY_ASYNC_EVENT_COMPLETED = ~QUERY_ASYNC_EVENT_PENDING,
  IO_UNFREEZE_BY_PALMGR = ~IO_FREEZE_BY_PALMGR,
  IO_UNFREEZE_BY_PL_REQ = ~IO_FREEZE_BY_PL_REQ,
  IO_UNFREEZE_BY_RETRY_REQ = ~IO_FREEZE_RETRY_REQ,
  IO_UNFREEZE_EXP_RF_MODE = ~IO_FREEZE_EXP_RF_MODE,
};
}  // namespace DevState

// Of one bit or one completion.
const char* PAL_API_DevStateName(uint32_t state);
