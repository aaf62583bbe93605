#include "src/pal/pal_root.h"

PAL_ROOT pal_roots[pal_root_limit];

const char* pal_status_name(uint32_t status) {
  constexpr const char* names[] = {"Success",     "Failed",     "Resource Busy", "No Device",
                                   "Bad Task ID", "Queue Full", "Reset Busy",    "Invalid"};
  return status <= pal_invalid ? names[status] : "Undefined";
}
