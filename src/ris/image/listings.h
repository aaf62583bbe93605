// The image in the debug log.
#pragma once

#include <cstdint>

struct ris_metadata;

constexpr uint32_t print_all_units = 255;
void ris_print_units(uint32_t unit);
void ris_print_logicals(const ris_metadata& image);
void ris_print_old_cfgs(const ris_metadata& image);
void ris_print_structure(const ris_metadata& image);
void ris_print_event_log();

const char* volume_state_name(uint32_t state);
