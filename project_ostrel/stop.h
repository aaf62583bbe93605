// The steps by which the host stops the stack. It names them in the reason byte of its FLUSH_CACHE
// command.
#pragma once

// Has the background park, flushes the cache and stops the I/O of root 0. Waits.
void stop_background_ios();
// Every task leaves; the last one shuts the adapters down.
void stop_all_threads();
void stop_hal_adapter();
