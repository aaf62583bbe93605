#include "src/tasks/io_path.h"

io_path_vars IoPathVars;
