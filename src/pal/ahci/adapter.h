// The AHCI driver: it runs one host bus adapter as a virtual adapter, and shows the SATA devices
// behind it to the stack as SCSI devices.
#pragma once

struct PAL_ROOT;  // src/pal/pal_root.h

// Fills the adapter's operations and call-ins and starts its ports. `context` is the host's. When
// the set-up fails, the adapter has no devices.
void AhciInitAdapter(PAL_ROOT* adapter, void* context);
