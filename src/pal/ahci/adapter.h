// The AHCI driver as the virtual root sees it.
#pragma once

struct PAL_ROOT;  // src/pal/pal_root.h

// Binds the driver to a virtual adapter and starts its controller.
void AhciInitAdapter(PAL_ROOT* adapter, void* context);
