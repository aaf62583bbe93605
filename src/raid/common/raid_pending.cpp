// Answers for what isn't built yet.
#include "src/parse/command_handler.h"
#include "src/raid/common/layout_map.h"
#include "src/raid/common/members.h"
#include "src/raid/common/raid1.h"
#include "src/raid/common/raid5.h"
#include "src/raid/common/raid_methods.h"
#include "src/raid/common/reverse_lookup.h"
#include "src/raid/common/row_copy.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/io_path.h"

std::array<raid_methods, 9> raid_method_table;
const raid_methods& raid_methods_of(const logical_cfg&) { return raid_method_table[1]; }
void raid_linear_submit(lreq_struct& request, logical_cfg&) {
  refuse(request, sense_no_configuration);
  logical_request_complete(&request);
}
const char* get_raid_level_name(uint32_t, uint32_t) { return "??"; }
void raid_methods_init() {
  IoPathVars.raid_feature_flags = 5;
  IoPathVars.max_parity_row_blocks = 8192;
}

uint16_t raid_substitute(uint32_t member) { return static_cast<uint16_t>(member); }
uint16_t raid_effective_drive(const logical_cfg&, uint32_t member) {
  return raid_substitute(member);
}
bool raid_member_usable(const logical_cfg&, uint32_t) { return true; }
uint32_t raid_member_position(const logical_cfg&, uint32_t) { return no_position; }
uint8_t raid_parity_group_of_drive(uint32_t, const logical_cfg&) { return 0; }
void reorder_drive_map(logical_cfg&) {}
drive_block_owner find_volume_by_drive_lba(uint32_t, uint64_t) { return {}; }
void raid_reverse_lookup_print(uint32_t, uint64_t) {}

uint16_t raid1_select_read_drive(uint32_t column, uint64_t, uint32_t, const logical_cfg& unit) {
  return unit.drive_map[column];
}
preq_struct* raid1_clone_write_request(preq_struct& write, bool, const logical_cfg&, uint32_t) {
  return &write;
}

uint32_t parity_mapper_requests;
uint32_t parity_degraded_row_reads;
void raid5_regenerate_parity_range(preq_struct&) {}
void zero_check_dma_done(void*) {}
handler_result get_raid_layout_map(lreq_struct& request) {
  return refuse(request, sense_no_configuration);
}
