#include "hal_ostrel/i2c/qvd.h"

#include <algorithm>
#include <atomic>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/registers.h"
#include "src/cli/debug_print.h"
#include "src/tasks/task_table.h"
