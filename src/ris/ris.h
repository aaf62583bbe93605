// The configuration image: which drives form which units, and the controller's settings.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h
struct ris_image;
extern ris_image* global_ris;  // null until a configuration is loaded

extern uint8_t ris_save_pending;  // 1: the image has changed and is to be written to the drives
extern uint8_t ris_save_in_progress;
extern uint32_t ris_last_save_time;  // in ticks; 0: never
// Writes the image to the drives that carry it. It may leave that to a later call.
void save_ris();

// At the start of the array stack, before the drives are searched for an image.
void ris_restart();
// Replaces failed drives by spares, if IoPathVars.spare_activation_state asks for it.
void run_spare_activation();

// The record of a unit below 64; needs an image.
logical_cfg& ris_unit(uint32_t unit);
// Its layout before the transformation that it waits for or goes through.
logical_cfg& ris_previous_unit(uint32_t unit);
// The state that hosts are told: the stored one, or one that follows from the encryption flags.
uint8_t ris_effective_volume_state(const logical_cfg& unit);

// Of the controller section; 0 without an image.
uint8_t ris_rebuild_priority();
uint8_t ris_expand_priority();
uint32_t ris_surface_time_delay();      // in tenths of a second; 0: no surface analysis
uint32_t ris_performance_time_delay();  // minutes between monitoring passes; 0: none
// Of the array section; 0 without an image.
uint32_t ris_updates_since_set_config();

// The image's events; null without an image.
struct event_log_section;  // src/event/event_log.h
event_log_section* ris_event_log();

// The part a drive plays in a unit, or in any (any_unit).
constexpr uint32_t any_unit = 64;
bool ris_drive_is_member(uint32_t drive, uint32_t unit);
bool ris_drive_is_old_member(uint32_t drive, uint32_t unit);  // of its layout before
bool ris_drive_is_spare(uint32_t drive, uint32_t unit);

// Looks whether every member still has two paths.
void ris_update_redundant_paths(uint32_t unit);
// A drive says that it will fail soon.
void predictive_fail_device(uint32_t drive);

void ris_cli_init();
