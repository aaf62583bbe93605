// The start of the array stack: drives, configuration, and the tasks that work on them.
#pragma once

void controller_stack_start();
