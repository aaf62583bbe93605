// The device manager and its table of devices: drives, expanders, enclosure processors and the
// controller itself, named everywhere by their index.
#pragma once

#include <bit>
#include <cstdint>

#include "project_ostrel/locks.h"
#include "src/base/interlocked.h"
#include "src/base/set_bits.h"
#include "src/pal/device_info.h"
#include "src/pal/pal_root.h"

struct PAL_EXP_INFO;  // src/pal/devices/expanders.h
struct PALMGR_EVT;    // src/pal/event_task.h

enum device_flag : uint32_t {
  device_bidirectional_sg = 0x1,
  device_on_controller_phy = 0x2,
  device_on_board_expander_phy = 0x4,
  device_takes_scsi = 0x8,  // a SAS or SATA drive, or an enclosure processor
  device_in_assigned_position = 0x10,
  device_sata_48_bit = 0x20,
  device_on_board_expander = 0x40,
  device_path_hot_removed = 0x100,
  device_has_temporary_entry = 0x200,  // its successor waits at TempIndex for its removal
  device_sata_ncq = 0x400,
  device_sep_gives_logs = 0x800,
  device_sep_lacks_buffer_1 = 0x1000,
  device_smp_long_response = 0x2000,
  device_awaits_event_task = 0x4000,  // it was plugged in, and nobody has set it up yet
  device_no_routable_phys = 0x20000000,
  device_fan_out_expander = 0x40000000,
  device_unsupported_upstream = 0x80000000,
};

enum path_flag : uint8_t {
  path_through_on_board_expander = 0x1,
  path_parent_frozen = 0x2,  // the expander is in RF mode
};

struct PAL_DEVICE_PATH {
  interlocked<PAL_ROOT*> PALRootPtr;
  interlocked<uint64_t> Handle;
  uint16_t NumHops;
  interlocked<uint8_t> RootIndex;
  uint8_t connector_number;
  uint32_t CtlrPhyMap;
  uint64_t WWN;
  uint32_t ErrorPrintedMap[4];
  uint32_t InvalidDwordCount[4];
  uint32_t DisparityErrorCount[4];
  uint32_t LossOfDwordSync[4];
  uint32_t PhyResetProblem[4];
  uint32_t LastErrorCheckTime[4];
  uint32_t ErrorLimit[4];
  uint32_t LODS_ErrorLimit[4];
  uint32_t PRP_ErrorLimit[4];
  uint32_t DevPhyMap[4];
  uint32_t ParentPhyMap[4];
  uint64_t ParentHandle;
  PALMGR_EVT* EvtPtr;  // its arrival, while that waits in the event ring
  uint16_t ParentDevIndex;
  uint8_t ParentPath;
  uint8_t ParentPhyRouteAttr;
  uint8_t Flags;  // path_flag
  uint8_t ConnID;
  uint32_t PAL_Shim_resv1;
  uint32_t PAL_Shim_resv2;
};

struct PAL_DEVICE_INFO {
  uint32_t DevPresStatus;           // 1: present
  interlocked<uint8_t> DeviceType;  // device_type
  uint8_t ResetRetryCnt;
  uint16_t NumPhys;
  uint8_t PathsPresent;
  uint8_t PathPresentMap;
  uint8_t PathFailureMap;
  interlocked<uint8_t> ActivePath;
  uint32_t Flags;  // device_flag
  PAL_DEVICE_PATH Path[device_path_count];
  uint8_t SATA_Signature[20];
  uint8_t NegLinkRate[device_phy_limit];
  uint16_t PhytoIndex[device_phy_limit];
  uint16_t PersistentIndex;
  uint8_t PersistPosBusy;
  uint8_t External;
  uint32_t LF_LastErrTime;
  interlocked<uint32_t> LF_LastCmdTmOTime;  // the heartbeat second of the last reset for a time-out
  uint8_t LF_ErrCtr;
  interlocked<uint8_t> LF_ErrPersistCtr;  // such resets, each within a minute of the one before
  uint16_t TempIndex;
  uint32_t Time;
  uint32_t DevResetTime;  // the heartbeat second at which the current reset started, 0: none
  interlocked<uint32_t> DevState;  // bits of DevState
  uint32_t ioFreezeCountdown;
  uint8_t stored_path_for_action;
  uint32_t UpdateCntr;
};
static_assert(sizeof(PAL_DEVICE_INFO) == 1424);

constexpr uint32_t addnl_flag_device_reset = 1;  // a device reset is in progress
constexpr uint32_t addnl_flag_expander_seen = 2;

constexpr uint8_t host_software_shared_adapters = 4;  // HostSWType: another instance found them

enum manager_flag : uint8_t {
  manager_discovery_done = 0x01,  // from then on arrivals are events
  manager_table_overflow = 0x02,
  manager_path_overflow = 0x04,
  manager_mixed_redundancy = 0x08,
  manager_port_loopback = 0x10,
  manager_zoning_reported = 0x20,
  manager_check_cabling = 0x40,
  manager_check_redundant_paths = 0x80,
};

struct pal_manager {
  PAL_ROOT* PALRootPtr[pal_root_limit];
  PAL_DEVICE_INFO* PALDeviceInfo;  // device_count entries
  PAL_EXP_INFO* ExpInfo[device_count];
  uint64_t CtlrExtPhyMap;
  uint32_t CtlrPhyActiveMap;
  uint8_t PhyMaxAllowedLinkRate[controller_phy_limit];
  uint8_t PhyNegLinkRate[controller_phy_limit];
  uint32_t SplEventFilter;
  uint8_t HostSWType;
  interlocked<uint32_t> PALRootCount;  // each rescan stores it anew, as the next three
  interlocked<uint32_t> MaxDirectAttachDevices;
  interlocked<uint32_t> MaxDrivesOnCtlr;
  interlocked<uint32_t> MaxDriveIndex;
  uint32_t NumDevDropped;
  uint32_t DevCount;
  uint32_t MgmtDevEndIndex;
  uint32_t ExpInfoStartIndex;
  uint32_t OE_RsvdIntIndexMap;
  uint32_t AddnlFlags;
  uint32_t IoFreezeOutstanding;  // devices with an I/O freeze in progress
  uint16_t PersistentEntries;
  uint16_t POSTCompletedDevIndices;
  uint16_t InitCount;
  uint16_t NumExpStructs;
  struct {
    uint16_t DevIndex;
    uint32_t ExtPhyMap;
    uint32_t IntPhyMap;
  } OECfg;
  interlocked<uint8_t> Flags;  // manager_flag
  uint8_t NextBoxIndex;
  uint8_t DevPathSelMethod;
  uint8_t MgmtDevRatioNum;
  uint8_t MgmtDevRatioDen;
  uint8_t disable_hot_plug_flag;
};
// Guarded by the stack lock, as the device table and the expanders' blocks are.
extern pal_manager PALMGR;

inline PAL_DEVICE_INFO& pal_device(uint32_t index) { return PALMGR.PALDeviceInfo[index]; }
inline bool has_path(const PAL_DEVICE_INFO& device, uint32_t path) {
  return path < device_path_count && device.PathPresentMap >> path & 1;
}
// As they are now: a loop over them may remove paths.
inline auto present_paths(const PAL_DEVICE_INFO& device) { return set_bits(device.PathPresentMap); }
inline uint32_t path_number(const PAL_DEVICE_INFO& device, uint32_t path) {
  return path < device_path_count ? path : device.ActivePath;
}
inline PAL_DEVICE_PATH& device_path(uint32_t index, uint32_t path = the_active_path) {
  PAL_DEVICE_INFO& device = pal_device(index);
  return device.Path[path_number(device, path)];
}
// Any of the bits; needs no lock.
inline bool device_is(uint32_t index, uint32_t state_bits) {
  return pal_device(index).DevState & state_bits;
}
inline bool is_expander(uint32_t index) {
  return index < device_count && pal_device(index).DeviceType == device_EXP;
}
inline bool pal_discovery_done() { return PALMGR.Flags & manager_discovery_done; }

struct pal_manager_configuration {
  uint32_t root_count;
  uint32_t drive_count;
  uint32_t direct_attached_count;
  uint8_t management_ratio_numerator;
  uint8_t management_ratio_denominator;
};
// At start, and before every full rediscovery: then it empties the table but for the controller
// and the drives' addresses.
void PAL_MGR_Init(const pal_manager_configuration& configuration);

// The device that owns a handle on a root, or device_not_found.
uint32_t PAL_API_DevHandleToIndex(uint64_t handle, uint32_t root_index);
// The same with its path as the result, or device_path_count.
uint32_t PAL_API_DevHandleToPath(uint64_t handle, uint32_t root_index, uint32_t* device);

// Bits of DevState. Indexes above sgpio_device are ignored.
void PAL_API_SetDeviceState(uint32_t device, uint32_t bits);
void PAL_API_ClearDeviceState(uint32_t device, uint32_t bits);

// Lets every root scan and enter its devices in the table. pal_failed when a root failed.
uint32_t PAL_API_DiscoverDevices();

void pal_cli_init();
