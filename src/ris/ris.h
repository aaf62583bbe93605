// The live configuration image: which drives form which units, and the controller's settings.
// It changes under the stack lock. The questions below only read; without an image they answer no.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"

struct logical_cfg;   // src/ris/logical_cfg.h
struct ris_metadata;  // src/ris/image/ris_metadata.h

extern interlocked<ris_metadata*> global_ris;                 // null without a configuration
extern interlocked<interlocked<uint16_t>*> global_spare_map;  // the image's; null without one
extern ris_metadata* ris_metadata_buffer;  // the memory for an image, until ris_free_metadata

// At the start of the array stack, before the drives are searched for an image.
void ris_restart();
// Gives ris_metadata_buffer, zeroed: a live image in it is lost. Null when there is no memory.
ris_metadata* ris_alloc_metadata();
// Sets global_ris and global_spare_map; null: there is no configuration.
void ris_set_live_image(ris_metadata* image);
void ris_free_metadata();

// The record of a unit below 64; needs an image.
logical_cfg& ris_unit(uint32_t unit);
// Its layout before the transformation that it waits for or goes through; else the current one.
logical_cfg& ris_previous_unit(uint32_t unit);
// The drive that does a member's work: its substitute, or the member itself. Needs an image.
inline uint32_t ris_drive_for(uint32_t member) { return global_spare_map[member]; }

// The controller section. Without an image, what that of the first unit will begin with.
struct ris_ctlr;
ris_ctlr& ris_settings();
// Settings of the controller section; 0 without an image.
uint8_t ris_rebuild_priority();
uint8_t ris_expand_priority();
uint8_t ris_drive_cfg_flags();
uint32_t ris_surface_time_delay();      // in tenths of a second; 0: no surface analysis
uint32_t ris_performance_time_delay();  // minutes between monitoring passes; 0: none
// Of the array section; 0 without an image.
uint32_t ris_updates_since_set_config();

// The image's events; null without an image.
struct event_log_section;  // src/event/event_log.h
event_log_section* ris_event_log();

// The part a drive plays in a unit, or in any (any_unit). A substitute counts as a member, and so
// does the member it stands in for. A present drive on a connector in HBA mode plays none.
constexpr uint32_t any_unit = 64;
bool ris_drive_is_member(uint32_t drive, uint32_t unit);
bool ris_drive_is_old_member(uint32_t drive, uint32_t unit);  // of its layout before
bool ris_drive_is_new_or_old_member(uint32_t drive, uint32_t unit);
bool ris_drive_is_spare(uint32_t drive, uint32_t unit);
bool ris_drive_is_configured(uint32_t drive, uint32_t unit = any_unit);  // any of these
// It stands in for a member that another unit shares with this one, and has none of this one's
// data.
bool ris_drive_serves_only_others(uint32_t drive, uint32_t unit);
bool ris_drive_in_cfg(uint32_t drive, const logical_cfg* unit);
// No unit relies on the data of this drive. True without an image.
bool ris_drive_has_no_good_role(uint32_t drive);
// A bit for each drive that is configured for the unit.
uint32_t ris_unit_drive_bitmap(uint32_t unit);

bool ris_unit_cache_enabled(uint32_t unit);
// A member of the unit is attached to the connector that the server boots from.
bool ris_unit_on_flagged_connector(uint32_t unit);
// The stack has an engine for this RAID level and distribution, and may use it.
bool ris_raid_layout_supported(uint32_t fault_tolerance_mode, uint32_t data_distribution_mode);

void ris_update_last_unit_in_use();
// Recomputes IoPathVars.fua_write_through.
void ris_update_honor_fua();
