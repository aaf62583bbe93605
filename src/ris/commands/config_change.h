// Steps that the changes of the configuration share. All but units_at_rest, which waits, need an
// image and the stack lock.
//
// Another task may save the image whenever the lock is left, and logging an event can leave it. So
// the image must be one that the load accepts at every such point.
//
// The commands on units accept nothing that the next load would reject.
#pragma once

#include <cstdint>

#include "src/base/set_bits.h"
#include "src/bkgnd/pause.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/intake/host_io_drain.h"

struct logical_cfg;

// For whoever changes what units consist of: while one exists that is reached, no host command but
// `own` is under way, the background rests, and the unit, or any_unit, has no direct path. In this
// order: a host's write may wait for a save, and the background's work for a write. Its end also
// saves the local NVRAM, which names the units to boot from.
class units_at_rest {
 public:
  units_at_rest(const lreq_struct* own, uint32_t unit);
  ~units_at_rest();
  // False: they don't come to rest, and nothing may be changed.
  bool is_reached() const { return drain_.is_at_rest() && background_.is_reached(); }
  bool cache_is_written() const { return drain_.is_complete(); }

 private:
  rest_limit limit_;
  host_io_drain drain_;
  background_rest background_;
};

// The units that are not UNUSED.
set_bits existing_units();
// A bit for each drive of the unit's map; substitutes are not among them.
uint32_t member_bitmap(const logical_cfg& unit);
uint32_t spare_bitmap(const logical_cfg& unit);
void set_spare_bitmap(logical_cfg& unit, uint32_t spares);

// ris_set_volume_state for a unit that may come into being or go: the image's count of units
// changes at the same moment as the state. True when the state changed.
bool set_volume_state_and_recount(uint32_t unit, uint8_t state);
void recount_configured_drives();
// The number means another unit than before, or none: a host that has the old one mounted must know
// before its next write. Logs an event, for hosts that don't ask for unit attentions.
void tell_of_other_unit_at(uint32_t unit, uint8_t state_before);
// Evaluates the unit and takes its data for good, whatever its drives have been through.
void evaluate_unit_without_checks(uint32_t unit, host_paths paths);

// The unit's layout changes: a rebuild of it that has begun, or has a checkpoint, starts over.
void forget_rebuild_of_unit(uint32_t unit);

// If the image has a cache configuration. May wait for the cache, outside the stack lock.
void configure_cache_from_image();
void stamp_config_change();
