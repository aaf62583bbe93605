// Firmware updates that wait on the drives themselves.
#pragma once

void ddff_scan_drives();
