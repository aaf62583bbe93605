// The device manager and its table of devices: drives, expanders, enclosure processors and the
// controller itself, named everywhere by their index.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/pal/device_info.h"
#include "src/pal/pal_root.h"

constexpr uint32_t device_phy_limit = 128;

enum device_flag : uint32_t {
  device_on_controller_phy = 0x2,
  device_on_board_expander_phy = 0x4,
  device_takes_scsi = 0x8,  // a SAS or SATA drive, or an enclosure processor
};

struct PAL_DEVICE_PATH {
  PAL_ROOT* PALRootPtr;
  uint64_t Handle;
  uint16_t NumHops;
  uint8_t RootIndex;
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
  void* EvtPtr;
  uint16_t ParentDevIndex;
  uint8_t ParentPath;
  uint8_t ParentPhyRouteAttr;
  uint8_t Flags;
  uint8_t ConnID;
  uint32_t PAL_Shim_resv1;
  uint32_t PAL_Shim_resv2;
};

struct PAL_DEVICE_INFO {
  uint32_t DevPresStatus;  // 1: present
  uint8_t DeviceType;      // device_type
  uint8_t ResetRetryCnt;
  uint16_t NumPhys;
  uint8_t PathsPresent;
  uint8_t PathPresentMap;
  uint8_t PathFailureMap;
  uint8_t ActivePath;
  uint32_t Flags;  // device_flag
  PAL_DEVICE_PATH Path[device_path_count];
  uint8_t SATA_Signature[20];
  uint8_t NegLinkRate[device_phy_limit];
  uint16_t PhytoIndex[device_phy_limit];
  uint16_t PersistentIndex;
  uint8_t PersistPosBusy;
  uint8_t External;
  uint32_t LF_LastErrTime;
  uint32_t LF_LastCmdTmOTime;
  uint8_t LF_ErrCtr;
  uint8_t LF_ErrPersistCtr;
  uint16_t TempIndex;
  uint32_t Time;
  uint32_t DevResetTime;  // the heartbeat second at which the current reset started, 0: none
  uint32_t DevState;      // bits of DevState
  uint32_t ioFreezeCountdown;
  uint8_t stored_path_for_action;
  uint32_t UpdateCntr;
};
static_assert(sizeof(PAL_DEVICE_INFO) == 1424);

constexpr uint32_t addnl_flag_device_reset = 1;  // a device reset is in progress

struct PAL_EXP_INFO;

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
  uint32_t PALRootCount;
  uint32_t MaxDirectAttachDevices;
  uint32_t MaxDrivesOnCtlr;
  uint32_t MaxDriveIndex;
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
  uint8_t Flags;
  uint8_t NextBoxIndex;
  uint8_t DevPathSelMethod;
  uint8_t MgmtDevRatioNum;
  uint8_t MgmtDevRatioDen;
  uint8_t disable_hot_plug_flag;
};
extern pal_manager PALMGR;

struct pal_manager_configuration {
  uint32_t root_count;
  uint32_t drive_count;
  uint32_t direct_attached_count;
  uint8_t management_ratio_numerator;
  uint8_t management_ratio_denominator;
};
void PAL_MGR_Init(const pal_manager_configuration& configuration);

// The device that owns a handle on a root, or device_not_found.
uint32_t PAL_API_DevHandleToIndex(uint64_t handle, uint32_t root_index);

// Each starts a reset of some strength on one path of a device. The device layer sets and clears
// DevState; the result is a pal_status.
uint32_t PAL_API_AbortTaskSet(uint32_t device, uint32_t path, uint32_t tag);
uint32_t PAL_API_DeviceITNexusReset(uint32_t device, uint32_t path);
uint32_t PAL_API_ResetDevice(uint32_t device, uint32_t path);
uint32_t PAL_API_ResetAllPorts(uint32_t root_index);
uint32_t PAL_API_DeviceHandleSwap(uint32_t device, uint32_t path);
void PAL_API_PostDeviceFailEvent(uint32_t device);
