#include "src/pal/pal_root.h"

PAL_ROOT pal_roots[pal_root_limit];

void pal_shut_down_root(uint32_t root_index) {
  const PAL_ROOT& root = pal_roots[root_index];
  if (root.ShutdownAdapter) root.ShutdownAdapter(root_index);
}
