// Stopping and starting the drives' motors.
#pragma once

void spin_down_internal_drives_for_host();
