// The state of a unit, and how it follows from the states of its drives.
#pragma once

#include <cstdint>

struct logical_cfg;

// The stack lock guards these. While the first is set, changes of a unit's state log no event, and
// an evaluation is only a trial: it doesn't note which drives hold the unit's data.
extern uint8_t ris_state_event_suppressed;
extern uint8_t controller_encryption_enabled;

// The state that hosts are told: the stored one, or one that follows from the encryption flags.
uint8_t ris_effective_volume_state(const logical_cfg& unit);
// The unit serves host I/O.
bool ris_volume_is_online(const logical_cfg& unit);

// An evaluation would fail the unit now. Neither of these two changes it.
bool ris_volume_would_fail(logical_cfg& unit);
// The same, or the unit would serve other data than what was written.
bool ris_volume_lacks_data(logical_cfg& unit);

// Logs what the operator has to do for a failed unit: accept it, or look for a disk first.
void ris_say_how_to_bring_back(uint32_t unit);

// True when it logged an event, and so may have left the stack lock: the state changed, and events
// are not suppressed.
bool ris_set_volume_state(uint32_t unit, uint8_t state);

// After any change of the unit's drives: refreshes their states, releases substitutes that are no
// longer needed and stores the state that follows. May leave the stack lock; the caller saves.
enum class host_paths : uint8_t { leave, reevaluate };
void ris_evaluate_unit(uint32_t unit, host_paths paths);
// Every unit for which the drive is configured, unless it waits for a loose cable.
void ris_evaluate_units_of_drive(uint32_t drive, host_paths paths);
void ris_update_global_drive_state();
// A discovery empties the drives' table, and every member would seem to be missing. So the
// evaluations that are asked for meanwhile wait for its end, which calls this.
void ris_evaluate_units_after_discovery();
