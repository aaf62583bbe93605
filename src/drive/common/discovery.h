// How the stack finds its drives.
#pragma once

// The sweep at start; it loads the configuration, too.
void startup_device_discovery();
