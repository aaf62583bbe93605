// What the debug command line shows of the device table and of its roots.
#pragma once

#include "src/cli/print/field_desc.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"

FIELD_TABLE(PAL_DEVICE_PATH, FIELD(PALRootPtr), FIELD(Handle), FIELD(NumHops), FIELD(RootIndex),
            FIELD(connector_number), FIELD(WWN), FIELD(ErrorPrintedMap), FIELD(InvalidDwordCount),
            FIELD(DisparityErrorCount), FIELD(LossOfDwordSync), FIELD(PhyResetProblem),
            FIELD(LastErrorCheckTime), FIELD(ErrorLimit), FIELD(LODS_ErrorLimit),
            FIELD(PRP_ErrorLimit), FIELD(DevPhyMap), FIELD(ParentPhyMap), FIELD(CtlrPhyMap),
            FIELD(ParentHandle), FIELD(EvtPtr), FIELD(ParentDevIndex), FIELD(ParentPath),
            FIELD(ParentPhyRouteAttr).suffix(pal_route_attr_name), FIELD(Flags), FIELD(ConnID),
            FIELD(PAL_Shim_resv1), FIELD(PAL_Shim_resv2));

inline constexpr bit_name device_flag_names[] = {
    {"Device with bi-directional SG interface, applicable only for expanders",
     device_bidirectional_sg},
    {"Direct attached SAS or SATA drive on Ctlr PHY", device_on_controller_phy},
    {"Direct attached SAS or SATA drive on on-board expander PHY", device_on_board_expander_phy},
    {"Devices that can take SCSI commands: SAS or SATA drive or SEP", device_takes_scsi},
    {"Device is in a pre-assigned position in device table", device_in_assigned_position},
    {"Indicates 48bit capability for SATA device", device_sata_48_bit},
    {"Applicable for expanders on board", device_on_board_expander},
    {"A path to this device is hot-removed", device_path_hot_removed},
    {"Temporary index assigned to this device as prev hot-removal still pending",
     device_has_temporary_entry},
    {"SATA drive supports NCQ", device_sata_ncq},
    {"SEP does not support buffer index 1", device_sep_lacks_buffer_1},
    {"Supports SMP long response", device_smp_long_response},
    {"A type of expander that is in a box, but has no routable phys", device_no_routable_phys},
    {"Expander Only: Unsupported phy connection upstream, e.g. this expander's",
     device_unsupported_upstream},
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

inline constexpr bit_name manager_flag_names[] = {
    {"Persistent Drive Map for drives behind expander ready", manager_discovery_done},
    {"Device Table OverFlow Detected", manager_table_overflow},
    {"Device Path Array OverFlow Detected", manager_path_overflow},
    {"Storage boxes with and without I/O module redundancy cabled together",
     manager_mixed_redundancy},
    {"Redundant paths to devices exist due to controller port direct loopback",
     manager_port_loopback},
    {"At least one expander reported ZONING ENABLED", manager_zoning_reported},
    {"Unsupported cabling configuration check triggered", manager_check_cabling},
    {"Drive redundant path check triggered", manager_check_redundant_paths},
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

FIELD_TABLE(adapter_up_calls, FIELD(add_device), FIELD(complete_request), FIELD(post_event),
            FIELD(make_handle), FIELD(start_device_task), FIELD(device_index),
            FIELD(expander_phy_status), FIELD(complete_device_task_management),
            FIELD(set_register_window), FIELD(complete_task_management), FIELD(debug_print),
            FIELD(enter_stack_lock), FIELD(leave_stack_lock), FIELD(stack_lock_held),
            FIELD(host_print), FIELD(stall), FIELD(controller_phy_changed), FIELD(create_timer),
            FIELD(activate_timer), FIELD(map_request_buffer), FIELD(spare), FIELD(host_service_15),
            FIELD(current_task), FIELD(signal_task), FIELD(wait_for_signal), FIELD(delete_timer),
            FIELD(host_adapter_info));
FIELD_TABLE(adapter_call_ins, FIELD(clean_up), FIELD(disable), FIELD(enable), FIELD(reset_target),
            FIELD(interrupt), FIELD(devices_are_starting));
FIELD_TABLE(PAL_ROOT, FIELD(RootIndex), FIELD(AdapterState), FIELD(ChipRev), FIELD(NumMsixVectors),
            FIELD(MemBaseAddr), FIELD(WWN), FIELD(ProtocolRootPtr), FIELD(PLRev),
            FIELD(PLOptionRomRev), FIELD(PhyEnable), FIELD(PALMGR),
            FIELD(MinSupportedLinkRate).suffix(phy_rate_name),
            FIELD(MaxSupportedLinkRate).suffix(phy_rate_name), FIELD(DevIndex),
            FIELD(DiscoveryMissedDevices), FIELD(Flags), FIELD(Protocol), FIELD(PALDataBuffer),
            FIELD(InvalidDwordCount), FIELD(InvalidDwordTime), FIELD(RunningDisparityErrorCount),
            FIELD(LastErrorCheckTime), FIELD(ErrorLimit), FIELD(PhyStsChgdMap),
            FIELD(PhySettingPendingMap), FIELD(ErrorEventGeneratedMap), FIELD(vBoardID),
            FIELD(pParentRoot), FIELD(pPsaContext), FIELD(pNext), FIELD(vcallout), FIELD(vCallIn),
            FIELD(bVirtualRootFlag));
