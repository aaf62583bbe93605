// Answers for what isn't built yet.
#include "src/raid/common/raid_methods.h"

std::array<raid_methods, 9> raid_method_table;
void (*const raid_linear_submit)(lreq_struct&, logical_cfg&) = nullptr;
uint16_t raid_region_mask(const logical_cfg&, uint64_t, uint32_t) { return 0; }
