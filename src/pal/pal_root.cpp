#include "src/pal/pal_root.h"

PAL_ROOT pal_roots[pal_root_limit];
