// Telling the stack which devices there are: in a scan, and when one is plugged in or pulled.
//
// One thread at a time tells it of a port, whoever finds the port's teller gone: so the stack hears
// of the devices in the order in which they came and went. The others only leave their news. A
// request that failed with its device waits for the news: the stack must know that the device has
// gone when it sees the request fail.
#pragma once

#include "src/pal/ahci/state.h"

// Reports every device that is there, also those that it has reported before. Waits for ports that
// haven't settled.
uint32_t PAL_AHCI_ScanDevice(PAL_ROOT* adapter);
// pal_failed when no port has this handle any more.
uint32_t AhciRemoveHandle(PAL_ROOT* adapter, uint64_t local_handle);
// Null when no port has this handle.
AhciPort* find_port_under_adapter_lock(AhciPalState& state, uint64_t local_handle);

// A bit for each port whose device the stack has failed, among those whose link is lost or that
// somebody waits for. Call it without the adapter lock.
uint32_t ports_of_failed_devices(AhciPalState& state);
// For a port whose link is lost: the link is back, or the device counts as pulled, or the link gets
// some more time. That of a failed device gets none: whoever puts the device back wants it to be
// taken in.
void look_for_lost_link(AhciPort& port, bool device_has_failed);
// Reports devices that are there, and ready, but that the stack doesn't know: they weren't ready in
// time for the scan, or there was no memory for them.
void look_for_unknown_devices(AhciPalState& state);

// For every change of the link, not only a removal, and for port_recovery::replace_device.
// `interrupts` is PxIS.
[[gnu::cold, gnu::noinline]] void AhciHotRemoveDevice(AhciPort& port, uint32_t interrupts);

// For the clean-up.
void release_stale_handles(AhciPalState& state);
