// The device manager and its table of devices: drives, expanders, enclosure processors and the
// controller itself, named everywhere by their index.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/drive/common/phy_settings.h"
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
FIELD_TABLE(PAL_DEVICE_PATH, FIELD(PALRootPtr), FIELD(Handle), FIELD(NumHops), FIELD(RootIndex),
            FIELD(connector_number), FIELD(WWN), FIELD(ErrorPrintedMap), FIELD(InvalidDwordCount),
            FIELD(DisparityErrorCount), FIELD(LossOfDwordSync), FIELD(PhyResetProblem),
            FIELD(LastErrorCheckTime), FIELD(ErrorLimit), FIELD(LODS_ErrorLimit),
            FIELD(PRP_ErrorLimit), FIELD(DevPhyMap), FIELD(ParentPhyMap), FIELD(CtlrPhyMap),
            FIELD(ParentHandle), FIELD(EvtPtr), FIELD(ParentDevIndex), FIELD(ParentPath),
            FIELD(ParentPhyRouteAttr).suffix(pal_route_attr_name), FIELD(Flags), FIELD(ConnID),
            FIELD(PAL_Shim_resv1), FIELD(PAL_Shim_resv2));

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

inline constexpr bit_name device_flag_names[] = {
    {"Device with bi-directional SG interface, applicable only for expanders", 0x1},
    {"Direct attached SAS or SATA drive on Ctlr PHY", device_on_controller_phy},
    {"Direct attached SAS or SATA drive on on-board expander PHY", device_on_board_expander_phy},
    {"Devices that can take SCSI commands: SAS or SATA drive or SEP", device_takes_scsi},
    {"Device is in a pre-assigned position in device table", 0x10},
    {"Indicates 48bit capability for SATA device", 0x20},
    {"Applicable for expanders on board", 0x40},
    {"A path to this device is hot-removed", 0x100},
    {"Temporary index assigned to this device as prev hot-removal still pending", 0x200},
    {"SATA drive supports NCQ", 0x400},
    {"SEP does not support buffer index 1", 0x1000},
    {"Supports SMP long response", 0x2000},
    {"A type of expander that is in a box, but has no routable phys", 0x20000000},
    {"Expander Only: Unsupported phy connection upstream, e.g. this expander's", 0x80000000},
};
FIELD_TABLE(PAL_DEVICE_INFO, FIELD(DevPresStatus), FIELD(DeviceType).suffix(pal_device_type_name),
            FIELD(ResetRetryCnt), FIELD(NumPhys), FIELD(PathsPresent), FIELD(PathPresentMap),
            FIELD(PathFailureMap), FIELD(ActivePath), FIELD(Flags).bits(device_flag_names),
            FIELD(Path), FIELD(SATA_Signature).as_block(), FIELD(NegLinkRate).suffix(phy_rate_name),
            FIELD(PhytoIndex).except(0xFFFF), FIELD(PersistentIndex), FIELD(PersistPosBusy),
            FIELD(External), FIELD(LF_LastErrTime), FIELD(LF_LastCmdTmOTime), FIELD(LF_ErrCtr),
            FIELD(LF_ErrPersistCtr), FIELD(TempIndex), FIELD(Time), FIELD(DevResetTime),
            FIELD(DevState), FIELD(ioFreezeCountdown), FIELD(stored_path_for_action),
            FIELD(UpdateCntr));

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
inline constexpr bit_name manager_flag_names[] = {
    {"Persistent Drive Map for drives behind expander ready", 0x01},
    {"Device Table OverFlow Detected", 0x02},
    {"Device Path Array OverFlow Detected", 0x04},
    {"Storage boxes with and without I/O module redundancy cabled together", 0x08},
    {"Redundant paths to devices exist due to controller port direct loopback", 0x10},
    {"At least one expander reported ZONING ENABLED", 0x20},
    {"Unsupported cabling configuration check triggered", 0x40},
    {"Drive redundant path check triggered", 0x80},
};
FIELD_TABLE(decltype(pal_manager::OECfg), FIELD(DevIndex), FIELD(ExtPhyMap), FIELD(IntPhyMap));
FIELD_TABLE(pal_manager, FIELD(PALRootPtr), FIELD(PALDeviceInfo), FIELD(ExpInfo),
            FIELD(CtlrExtPhyMap), FIELD(CtlrPhyActiveMap),
            FIELD(PhyMaxAllowedLinkRate).suffix(phy_rate_name),
            FIELD(PhyNegLinkRate).suffix(phy_rate_name), FIELD(SplEventFilter), FIELD(HostSWType),
            FIELD(PALRootCount), FIELD(MaxDirectAttachDevices), FIELD(MaxDrivesOnCtlr),
            FIELD(MaxDriveIndex), FIELD(NumDevDropped), FIELD(DevCount), FIELD(MgmtDevEndIndex),
            FIELD(ExpInfoStartIndex), FIELD(OE_RsvdIntIndexMap), FIELD(AddnlFlags),
            FIELD(IoFreezeOutstanding), FIELD(PersistentEntries), FIELD(POSTCompletedDevIndices),
            FIELD(InitCount), FIELD(NumExpStructs), FIELD(OECfg),
            FIELD(Flags).bits(manager_flag_names), FIELD(NextBoxIndex), FIELD(DevPathSelMethod),
            FIELD(MgmtDevRatioNum), FIELD(MgmtDevRatioDen), FIELD(disable_hot_plug_flag));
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
