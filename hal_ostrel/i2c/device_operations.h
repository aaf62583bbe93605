// Calls an operation of the logic device's generation.
#pragma once

#include "hal_ostrel/hw/hal_adapter.h"
#include "src/cli/print/debug_print.h"

// An empty slot is reported and counts as done without effect.
template <class Result, class... Parameters, class... Arguments>
Result call_operation(const char* name, Result (*operation)(HAL_ADAPTER&, Parameters...),
                      Arguments... arguments) {
  if (operation) return operation(hal_adapter, arguments...);
  debug_printf(0, "%s: not initialized!\n", name);
  return Result();
}
