// What an adapter tells the device manager about a device that it has found.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"

struct PAL_ROOT;  // src/pal/pal_root.h

struct PAL_DEVICE_DESCRIPTOR {
  uint8_t DeviceType;  // device_type
  uint8_t ConnElemIndex;
  uint16_t NumHops;  // 1: on a phy of the controller
  uint16_t NumPhys;
  uint64_t WWN;
  uint32_t Flags;        // of device_flag only the two highest bits count
  PAL_ROOT* PALRootPtr;  // the reporting adapter; the root once the handle is made
  uint32_t DevPhyMap[4];
  uint32_t ParentPhyMap[4];
  uint8_t SATA_Signature[20];
  uint64_t ParentHandle;
  uint16_t ParentDevIndex;  // found by the manager, as ParentPath is
  uint8_t ParentPath;
  uint8_t ParentPhyRouteAttr;
  uint8_t PhyRouteAttr[device_phy_limit];
  uint8_t NegLinkRate[device_phy_limit];
  uint8_t ConnType[device_phy_limit];
  uint8_t DeviceSlotNum[device_phy_limit];
  uint64_t BoxID;
  uint64_t Handle;  // the stack's
  uint8_t Bus;
  uint8_t TargetID;
  uint8_t PortIndex;
  uint32_t PAL_Shim_resv1;
  uint32_t PAL_Shim_resv2;
};
FIELD_TABLE(PAL_DEVICE_DESCRIPTOR, FIELD(DeviceType).suffix(pal_device_type_name),
            FIELD(ConnElemIndex), FIELD(NumHops), FIELD(NumPhys), FIELD(WWN), FIELD(Flags),
            FIELD(PALRootPtr), FIELD(DevPhyMap), FIELD(ParentPhyMap),
            FIELD(SATA_Signature).as_block(), FIELD(ParentHandle), FIELD(ParentDevIndex),
            FIELD(ParentPath), FIELD(ParentPhyRouteAttr).suffix(pal_route_attr_name),
            FIELD(PhyRouteAttr).suffix(pal_route_attr_name), FIELD(NegLinkRate), FIELD(ConnType),
            FIELD(DeviceSlotNum), FIELD(BoxID), FIELD(Handle), FIELD(Bus), FIELD(TargetID),
            FIELD(PortIndex), FIELD(PAL_Shim_resv1), FIELD(PAL_Shim_resv2));
