// The two passes of a discovery over all devices that the device layer has found.
#pragma once

void identify_present_devices();
// Starts the drives that stand still, waits for them, and reads every drive's parameters.
void discovery_spin_up_drives();
