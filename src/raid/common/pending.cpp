// Answers for what isn't built yet.
#include "src/parse/command_handler.h"
#include "src/raid/common/raid5.h"
#include "src/raid/common/raid_methods.h"
#include "src/tasks/completion/logical_completion.h"

std::array<raid_methods, 9> raid_method_table;
void raid_linear_submit(lreq_struct& request, logical_cfg&) {
  refuse(request, sense_no_configuration);
  logical_request_complete(&request);
}
uint16_t raid_region_mask(const logical_cfg&, uint64_t, uint32_t) { return 0; }

uint32_t parity_mapper_requests;
uint32_t parity_degraded_row_reads;
void raid_methods_init() {}
