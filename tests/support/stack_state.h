// Unit tests share one copy of the stack's globals.
#pragma once

// Puts back what a freshly loaded library finds, and marks its start as complete.
void reset_stack_state();
