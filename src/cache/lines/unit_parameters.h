// Tunes the caching of each unit to its RAID level, geometry and drives.
#pragma once

// After every change of the cache or of the units, under the stack lock.
void cache_set_unit_flush_params();
