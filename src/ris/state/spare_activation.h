// Spares take the place of members in three steps: whoever notices the need requests it, the
// background spins the spares up, and the PARSE task puts them in. The stack lock guards it all.
#pragma once

#include <cstdint>

#include "src/ris/state/data_holders.h"
#include "src/tasks/io_path.h"

struct logical_cfg;

struct unit_pending {
  uint8_t media_exchanged;                // the unit fails until the host accepts its disks
  data_outlook reported_outlook;          // what the log has last said of the failed unit
  data_outlook accepted_outlook;          // what was reported when the host's latest accept came
  interlocked<uint8_t> spare_activation;  // its spares turn: the PARSE task may put one in
  interlocked<uint8_t> spare_activation_requested;  // the background spins its spares up first
};
extern unit_pending unit_pending_flags[unit_count];

// IoPathVars.spare_activation_state.
enum spare_activation : uint8_t {
  spare_activation_idle = 0,
  spare_activation_wanted = 1,
  spare_activation_ready = 2,
};

// For one unit or any_unit. Never blocks.
void request_spare_activation(uint32_t unit);
// The PARSE task's step, while the state is spare_activation_ready. The host's pause of the
// background holds it up, too.
void run_spare_activation();

// The spare becomes the member, and the member a spare. Outside the PARSE task it is left to that.
void activate_spares_by_exchange(uint32_t unit);
// The spare stands in for the member, which stays in the unit's drive map.
void activate_spares_by_substitution(uint32_t unit);

// May a spare be taken that predicts its own failure?
enum class ailing_spares : uint8_t { refused, allowed };
// The spare that stands in for the member, or else a free one; or no_such_drive. `member` may be
// no_such_drive: is any free?
uint32_t select_spare_for_member(uint32_t unit, uint32_t member, ailing_spares ailing);
enum class rebuild_source : uint8_t { redundancy, old_member };
// False: there is no spare.
bool exchange_spare_into_unit(uint32_t unit, uint32_t member, ailing_spares ailing,
                              rebuild_source source);
// In every unit that has both. False: there is no such unit.
bool substitute_spare_for_member(uint32_t member, uint32_t spare);

// The member of the unit for which the drive stands in, or no_such_drive.
uint32_t ris_find_member_for_spare(const logical_cfg& unit, uint32_t drive);
// An assigned spare that has no other part yet.
bool ris_drive_is_idle_spare(uint32_t drive);
// Recomputes spare_status of one unit or any_unit.
void ris_update_spare_status(uint32_t unit);
