// What the cache has to know when the configuration is loaded or changed.
#pragma once

#include <cstdint>

// Forgets every line of the unit, dirty or not, and its withheld data. Waits for its flushes and
// for all fills and transfers, outside the stack lock.
void invalidate_unit_cache(uint32_t unit);
// The drives of the unit, or of any_unit, may have other data now. What the host wrote and they
// lack is kept.
void drop_clean_lines_of_unit(uint32_t unit);
// Sizes in MiB; the map has a bit for each unit that the cache must not serve.
// Empties the cache. When it fails, as it does while a failed unit's data waits there, the cache
// keeps its configuration.
bool configure_cache(uint32_t read_memory, uint32_t write_memory, const uint32_t (&disabled)[8]);
// Configures the cache with the sizes and the map that the image has.
bool configure_cache_as_stored();
// True when some unit keeps its cache.
bool cache_set_unit_disable_map(const uint32_t (&disabled)[8]);
// After a transformation has given the memory back.
void reapply_cache_config();
// Before the hardware is initialised again.
void release_cache_tables();

// The header of the preserved data takes the image's signature, unless the data is known to be
// another configuration's. Records that no start has loaded are cleared, unless they are withheld.
void cache_store_config_signature();
// The header takes the count of the image's saves.
void cache_store_update_count(uint32_t count);
// A bit for each unit whose posted data the module holds but can't give back, since a part of its
// memory is missing. These units aren't available.
uint64_t cache_units_with_withheld_data();
// The unit goes on without that data.
void cache_give_up_withheld_data(uint32_t unit);
// A unit may serve I/O again: what could not be flushed to it is tried anew.
void release_stuck_cache_lines();
// A suspended cache may go on. Preserved data of another configuration is dropped.
void cache_last_unit_deleted();
// At the end of the load: decides whether preserved dirty data is older than the image.
void cache_check_preserved_data_age();

// What an interrupted transformation kept in the cache's memory may still be there.
bool cache_may_hold_expansion_data();
// Backup power and the preserved records would carry a transformation over a power loss.
bool cache_ready_for_transformation();
// Blocks that one iteration of a transformation may have.
uint32_t cache_expansion_buffer_blocks();
