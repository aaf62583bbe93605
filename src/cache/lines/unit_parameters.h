// Tunes the caching of each unit to its RAID level, geometry and drives.
#pragma once

// At the end of every configuration of the cache, under the stack lock.
void cache_set_unit_flush_params();
