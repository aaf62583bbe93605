// Identifying devices again without a discovery.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

struct device_management_parameters {
  le32 detail;  // bit 0: identify it again
  le32 device;
};
static_assert(sizeof(device_management_parameters) == 8);
FIELD_TABLE(device_management_parameters, FIELD(detail), FIELD(device));

constexpr uint32_t rescan_every_device = 0xFFFFFFFF;  // and every box

// Waits for the drives. A member that isn't the same usable disk any more is failed. False: a drive
// is busy, and nothing has changed.
bool perform_device_rescan(uint32_t device);

handler_result bmic_perform_device_management(lreq_struct& request);
