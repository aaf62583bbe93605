// The configuration image: which drives form which units, and the controller's settings.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h
struct ris_image;
extern ris_image* global_ris;  // null until a configuration is loaded

extern uint8_t ris_save_pending;  // 1: the image has changed and is to be written to the drives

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
// Of the array section; 0 without an image.
uint32_t ris_updates_since_set_config();

void ris_cli_init();
