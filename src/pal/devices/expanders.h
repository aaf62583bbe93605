// What the device manager keeps of expanders: the drive index of each phy, the box, and both of
// those that have gone. Guarded by the stack lock.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/cli/print/field_printer.h"
#include "src/pal/device_table.h"

enum expander_flag : uint32_t {
  EIF_INT_SPLIT_BP_CAPABLE = 0x1,
  EIF_CHK_NOTIFY_ENABLE_SPINUP = 0x2,
  EIF_SAS_PROG_PHY_CAPABLE = 0x4,
  EIF_PREV_FAILED_EXP_FOUND = 0x8,
  expander_no_drive_phys = 0x10,
  expander_in_fan_out_box = 0x20,
  expander_wrong_box_id = 0x40,
  expander_reported_box_id_valid = 0x80,
  expander_check_child_box_id = 0x100,
  expander_just_added = 0x200,  // since the event task last rested
  expander_box_id_recorded = 0x400,
  expander_x8_wide_port = 0x800,  // upstream
  expander_box_id_generated = 0x1000,
  expander_no_end_devices = 0x2000,
  expander_adjust_bays_by_30 = 0x4000,
  expander_adjust_child_box_id = 0x8000,
};

constexpr uint8_t expander_without_box = 16;  // as DefaultBoxIndex; also the number of boxes

struct expander_phy_connector {
  uint8_t PhyConnType;
  uint8_t PhyConnElemIndex;
  uint8_t DeviceSlotNum;
  uint8_t spare;
};
FIELD_TABLE(expander_phy_connector, FIELD(PhyConnType).suffix(cli_fmt_connector_type),
            FIELD(PhyConnElemIndex), FIELD(DeviceSlotNum));

struct PAL_EXP_INFO {
  uint8_t PhyRouteAttr[device_phy_limit];
  uint16_t AssignedPhytoIndex[device_phy_limit];  // the index of a drive that comes to this phy
  uint32_t InvalidDwordCount[device_phy_limit];
  uint32_t InvalidDwordTime[device_phy_limit];
  uint32_t RunningDisparityErrorCount[device_phy_limit];
  uint32_t DisparityErrorTime[device_phy_limit];
  uint32_t PhyStsChgdMap[4];
  uint32_t ErrorEventGeneratedMap[4];
  uint32_t ErrorPrintedMap[4];
  uint32_t PhyDisableEvents[4];
  expander_phy_connector Conn_ID[device_phy_limit];
  char connector_name[device_phy_limit][8];
  uint64_t BoxID;
  uint8_t NumPersistEntries;
  uint8_t DefaultBoxIndex;
  uint32_t Flags;  // expander_flag
  uint8_t PhyDisableEventsOccurred;
  uint8_t expanders_per_io_module;
  uint8_t group_number;
  uint8_t PersistentEntries_not_updated;
};
inline constexpr bit_name expander_flag_names[] = {
    {"EIF_INT_SPLIT_BP_CAPABLE", EIF_INT_SPLIT_BP_CAPABLE},
    {"EIF_CHK_NOTIFY_ENABLE_SPINUP", EIF_CHK_NOTIFY_ENABLE_SPINUP},
    {"EIF_SAS_PROG_PHY_CAPABLE", EIF_SAS_PROG_PHY_CAPABLE},
    {"EIF_PREV_FAILED_EXP_FOUND", EIF_PREV_FAILED_EXP_FOUND},
    {"Expander has no drive phys", expander_no_drive_phys},
    {"Expander is in a fan-out enclosure", expander_in_fan_out_box},
    {"Expander not following the Spec and BoxID was not reported correctly", expander_wrong_box_id},
    {"Indicates BoxID child check is needed", expander_check_child_box_id},
    {"Indicates that the expander was added in current iteration of event task",
     expander_just_added},
    {"Expander does not have end devices", expander_no_end_devices},
    {"Adjust expander bays by 30", expander_adjust_bays_by_30},
    {"Adjust BoxID of Sub-Expanders", expander_adjust_child_box_id},
};
FIELD_TABLE(PAL_EXP_INFO, FIELD(PhyRouteAttr).suffix(pal_route_attr_name),
            FIELD(AssignedPhytoIndex).except(attached_nothing), FIELD(InvalidDwordCount),
            FIELD(InvalidDwordTime), FIELD(RunningDisparityErrorCount), FIELD(DisparityErrorTime),
            FIELD(PhyStsChgdMap), FIELD(ErrorEventGeneratedMap), FIELD(ErrorPrintedMap),
            FIELD(PhyDisableEvents), FIELD(Conn_ID), FIELD(connector_name), FIELD(BoxID),
            FIELD(NumPersistEntries), FIELD(DefaultBoxIndex),
            FIELD(Flags).bits(expander_flag_names), FIELD(PhyDisableEventsOccurred),
            FIELD(expanders_per_io_module), FIELD(group_number),
            FIELD(PersistentEntries_not_updated));

// Indexes below ExpInfoStartIndex share one spare block.
inline PAL_EXP_INFO& expander_info(uint32_t index) { return *PALMGR.ExpInfo[index]; }

// The connector type of a phy that leads to a drive bay.
constexpr bool is_drive_connector(uint8_t type) { return type >= 0x20 && type <= 0x2E; }
// The phy leads to a drive bay, as far as the expander tells.
bool is_drive_phy(const PAL_EXP_INFO& expander, uint32_t phy);
// On the mezzanine board a phy's connector type counts whatever its routing.
bool is_mezzanine_drive_phy(const PAL_EXP_INFO& expander, uint32_t phy);

// The present device behind a phy, or device_not_found.
uint32_t device_behind(uint32_t expander, uint32_t phy);

enum failed_expander_flag : uint8_t {
  failed_expander_valid = 0x1,
  failed_expander_indexes_in_order = 0x2,  // of the persistent phys, not by phy number
  failed_expander_wrong_box_id = 0x4,
  failed_expander_in_fan_out_box = 0x8,
};

struct failed_expander {
  uint64_t WWN;
  uint64_t BoxID;
  uint16_t AssignedPhytoIndex[device_phy_limit];
  uint32_t UpdateCntr;
  uint8_t DefaultBoxIndex;
  uint8_t Flags;  // failed_expander_flag
};
FIELD_TABLE(failed_expander, FIELD(WWN), FIELD(BoxID),
            FIELD(AssignedPhytoIndex).except(attached_nothing), FIELD(UpdateCntr),
            FIELD(DefaultBoxIndex), FIELD(Flags));
extern failed_expander PAL_FEI[64];

// For the entry that has just been filled from the descriptor.
void fill_expander_block(uint32_t expander, const PAL_DEVICE_DESCRIPTOR& descriptor);
void assign_expander_box_id(uint32_t expander, const PAL_DEVICE_DESCRIPTOR& descriptor);

// Gives each phy that may lead to a drive its index: those of the other expander in its box, those
// it had before it failed, or new ones.
void PAL_MGR_AssignPersistentMap(uint32_t expander);
// Takes the stack lock.
void PAL_API_SaveFailedExpanderInfo(uint32_t expander);

void PAL_API_AssignExpanderBoxIndex(uint32_t expander);
// Stands in for a missing BoxID.
uint64_t PAL_API_SasAddressBase(uint64_t address, uint32_t phy_count);
