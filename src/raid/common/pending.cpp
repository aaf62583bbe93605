// Answers for what isn't built yet.
#include "src/raid/common/raid5.h"

uint32_t parity_mapper_requests;
uint32_t parity_degraded_row_reads;
