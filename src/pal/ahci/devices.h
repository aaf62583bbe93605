// Telling the stack which devices there are: in a scan, and when one is plugged in or pulled.
#pragma once

#include "src/pal/ahci/state.h"

// Reports every device that is there, also those that it has reported before.
uint32_t PAL_AHCI_ScanDevice(PAL_ROOT* adapter);
// 0, or 1 when no port has this handle any more.
uint32_t AhciRemoveHandle(PAL_ROOT* adapter, uint64_t local_handle);
// Null when no port has this handle.
AhciPort* find_port_locked(AhciPalState& state, uint64_t local_handle);

// What the stack must be told of a port once the adapter lock is released.
struct plug_news {
  bool link_changed;
  bool arrived;
  uint64_t removed;  // the stack's handle of a device that has gone
};

// True if the stack has failed the device whose link is lost. Call it without the adapter lock.
bool has_lost_failed_device(AhciPort& port);
// Of a port whose link was lost, half a second later: it is back, or the device counts as pulled,
// or has some more time. A failed device has none: whoever puts it back wants it to be taken in.
plug_news look_for_lost_link(AhciPort& port, bool device_has_failed);
// Some device isn't ready yet. The timers end that for each port.
bool any_is_starting(AhciPalState& state);
// It is there, and ready, but the stack doesn't know.
bool is_unknown_device(AhciPort& port);

// For every change of the link, not only a removal, and for a device that has turned out to be
// another. `interrupts` is PxIS.
[[gnu::cold, gnu::noinline]] plug_news AhciHotRemoveDevice(AhciPort& port, uint32_t interrupts);
// Of a device that was reported: its requests fail.
plug_news remove_device(AhciPort& port);
// Without the adapter lock, and before the requests that have ended are completed: the stack must
// know that a device has gone when it sees them fail.
[[gnu::cold, gnu::noinline]] void report_plug_news(AhciPort& port, const plug_news& news);
