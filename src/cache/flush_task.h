// The FLUSH task: writes dirty cache lines to the drives.
//
// It chooses a line (flush/selection.h) and gathers those that follow it (flush/gathering.h) within
// one hold of the stack lock. The gaps of a fragmented line are read first, and clean lines fill a
// stripe up, but never while a write is on its way past the cache. Every block that a flush writes
// stands in the line's status record until the flush has ended, so the next life writes it again,
// with new parity.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

extern event_group Flush_Events;

void Flush_Task(uintptr_t);
