#include "src/scsi_targets/controller/unit_attention.h"

#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/debug_print.h"
#include "src/parse/command_handler.h"
#include "src/resource/lreq.h"
#include "src/tasks/io_path.h"

namespace {

uint8_t unit_attention_bits[unit_count];  // guarded by the stack lock

struct attention_sense {
  uint8_t attentions;
  uint8_t asc;
  uint8_t ascq;
};

// The first that applies is told.
constexpr attention_sense attention_senses[] = {
    {0x01, 0x29, 0x04},
    {attention_reset, 0x29, 0x03},
    {attention_unit_changed | attention_drives_changed, 0x28, 0x00},
    {0x10, 0x3F, 0x03},
    {attention_mode_page_changed, 0x2A, 0x01},
    {0xFF, 0x00, 0x00},
};

// Returns what was pending before.
uint8_t change_attention(uint32_t unit, uint8_t kept, uint8_t added) {
  stack_lock_guard lock;
  uint8_t& bits = unit_attention_bits[unit];
  const uint8_t before = bits;
  bits = static_cast<uint8_t>((before & kept) | added);
  if (!before && bits) OS_atomic_increment(&IoPathVars.PendingUA_Actions);
  if (before && !bits) OS_atomic_decrement(&IoPathVars.PendingUA_Actions);
  return before;
}

bool passes_attention(const uint8_t (&cdb)[16]) {
  return cdb[0] == SCSI_INQUIRY ||
         (cdb[0] == SCSI_CISS_DATA_IN && cdb[1] == BMIC_GET_RAID_LAYOUT_MAP);
}

void log_attention(const lreq_struct& request, uint8_t attentions) {
  if (IoPathVars.transport.identifier != transport_ciss) return;
  const uint64_t tag = request.host_object.transport.data->command_list->tag;
  debug_printf(0, "Returning Unit Attention, U%02u uabm=0x%02X tag=0x%X%08X cmds=%u\n",
               request.unit, attentions, static_cast<uint32_t>(tag >> 32),
               static_cast<uint32_t>(tag), IoPathVars.cmds + IoPathVars.oob_cmds);
}

}  // namespace

uint32_t set_unit_attention(uint32_t unit, uint8_t attentions) {
  if (unit >= unit_count) return 4;
  change_attention(unit, 0xFF, attentions);
  return 0;
}

uint32_t clear_unit_attention(uint32_t unit) {
  if (unit >= unit_count) return 4;
  change_attention(unit, 0, 0);
  return 0;
}

bool report_unit_attention(lreq_struct& request) {
  if (passes_attention(request.CmdCdb)) return false;
  if (request.unit >= unit_count) {
    refuse(request, {sense_not_ready, 0x04});
    return true;
  }
  const uint8_t attentions = change_attention(request.unit, 0, 0);
  if (!attentions) return false;

  const attention_sense* told = attention_senses;
  while (!(told->attentions & attentions)) told++;
  refuse(request, {sense_unit_attention, told->asc, told->ascq});
  uint8_t* sense =
      host_get_sense_buffer(request.host_object, scsi_check_condition, fixed_sense_length);
  if (sense) sense[3] = attentions;
  log_attention(request, attentions);
  return true;
}
