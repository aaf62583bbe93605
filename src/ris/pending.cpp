// Answers for what isn't built yet.
#include "src/ris/ris.h"

ris_image* global_ris;
uint8_t ris_rebuild_priority() { return 0; }
uint32_t ris_updates_since_set_config() { return 0; }
