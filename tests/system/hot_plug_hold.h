// BKGND_DISABLE with block 1, and BKGND_ENABLE, which rescans if an event was missed in between.
#pragma once

#include "host/driver/controller.h"

inline host::command hold_hot_plug_events() {
  return {.cdb = {0x27, 0, 0, 0, 0, 1, 0x98, 0, 0, 0}};
}
inline host::command release_hot_plug_events() {
  return {.cdb = {0x27, 0, 0, 0, 0, 0, 0x99, 0, 0, 0}};
}
