// The configuration image: which drives form which units, and the controller's settings.
#pragma once

#include <cstdint>

struct ris_image;
extern ris_image* global_ris;  // null until a configuration is loaded

// Of the controller section; 0 without an image.
uint8_t ris_rebuild_priority();
// Of the array section; 0 without an image.
uint32_t ris_updates_since_set_config();
