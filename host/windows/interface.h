// The interface record and the service tables of a library that was compiled for Windows.
#pragma once

#include "project_ostrel/interface.h"

namespace host::windows {

// Turns the record that the library has filled into one that the host can use. Only the entries of
// the library that was loaded last work.
void make_usable_by_host(ts_interface& entries);

}  // namespace host::windows
