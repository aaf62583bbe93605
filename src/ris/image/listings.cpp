#include "src/ris/image/listings.h"

#include <iterator>

#include "project_ostrel/locks.h"
#include "src/bkgnd/transformation.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_text.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/commands/unit_status.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/load_config.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/spare_activation.h"
#include "src/ris/state/volume_state.h"

namespace {

constexpr const char* state_names[] = {"OK",
                                       "FAILED",
                                       "UNUSED",
                                       "DEGRADED",
                                       "NEEDS_REBUILD",
                                       "REBUILDING",
                                       "WRONG_REPLACE",
                                       "LOOSE_CABLE",
                                       "OVERHEATING",
                                       "OVERHEATED",
                                       "EXPANDING",
                                       "NOT_AVAILABLE",
                                       "NEEDS_EXPAND",
                                       "SCSI_ID_CONFLICT",
                                       "EJECTED",
                                       "ERASING",
                                       "RESERVED",
                                       "NEEDS_PS_REBUILD",
                                       "RPI_ONGOING",
                                       "RPI_PENDING",
                                       "NEED_CRYPTO_KEY",
                                       "PLAINTEXT_LOCKOUT",
                                       "PLAINTEXT_CONVERTING",
                                       "DEK_REKEYING",
                                       "CIPHERTEXT_LOCKOUT",
                                       "PLAINTEXT_CONVERSION_QUEUED",
                                       "DEK_REKEY_QUEUED",
                                       "UNSUPPORTED"};
static_assert(std::size(state_names) == volume_UNSUPPORTED + 1);

struct abnormal_reasons {
  uint32_t abnormal_volume_state_bitmap;
};
NAMED_FIELD_TABLE(abnormal_reasons_table, abnormal_reasons,
                  FIELD(abnormal_volume_state_bitmap).bits(abnormal_reason_names));

const char* enabled(bool on) { return on ? "en" : "dis"; }

void print_settings() {
  const ris_ctlr& ctlr = global_ris->ctlr;
  debug_printf(0, "\n***** Configured logical drives (count=%u) *****\n",
               global_ris->array.logical_drive_count);
  debug_printf(0, "ccf=0x%02X mccf=0x%08X mscf=0x%02X mocf=0x%08X dcf=0x%02X\n",
               ctlr.cache.cache_cfg_flags, ctlr.cache.more_cache_cfg_flags, ctlr.misc_cfg_flags,
               ctlr.more_cfg_flags, ctlr.drive_cfg_flags);
  debug_printf(0, "xp=%u rp=%u std=%u ris_ver=%u ctrl encrypt=%s\n", ctlr.expand_priority,
               ctlr.rebuild_priority, ctlr.surface_time_delay, global_ris->header.header.version,
               enabled(controller_encryption_enabled));
}

void print_member(const logical_cfg& layout, uint32_t member) {
  constexpr const char* marks[] = {"", "F", "R", "WR"};
  const uint8_t state = layout.drive_state[member];
  if (state == drive_good) {
    debug_printf(0, "D%03u%s", member,
                 drive_params[member].predictive_failure_logged ? "[PF]" : "");
  } else if (state < std::size(marks)) {
    debug_printf(0, " D%03u[%s]", member, marks[state]);
  }
  if (ris_drive_for(member) != member) debug_printf(0, "[S=D%03u]", ris_drive_for(member));
}

void print_members(uint32_t unit, const logical_cfg& layout) {
  const bool grouped = layout.num_parity_groups > 1 && layout.drives_per_parity_group;
  debug_printf(0, "  U%02u from %u drives:", unit, layout.physical_drive_count);
  for (uint32_t position = 0; position < layout.physical_drive_count; position++) {
    const bool opens_group = grouped && position % layout.drives_per_parity_group == 0;
    debug_printf(0, "%s", !opens_group ? " " : position ? "},{" : " {");
    print_member(layout, layout.drive_map[position]);
  }
  debug_printf(0, "%s\n", grouped ? "}" : "");
}

void print_spares(uint32_t unit, const logical_cfg& layout) {
  debug_printf(0, "  U%02u spare status = 0x%X; spare drives:", unit, layout.spare_status);
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!map_has(layout.spare_assignment_map, drive)) continue;
    const drive_params_entry& params = drive_params[drive];
    debug_printf(0, " D%03u%s", drive,
                 !params.drive_present              ? "[F]"
                 : params.predictive_failure_logged ? "[PF]"
                                                    : "");
  }
  debug_printf(0, "\n");
}

void print_state(uint32_t unit, const logical_cfg& layout) {
  const uint8_t displayed = bmic_sense_unit_status_code(unit, layout).status;
  const uint8_t stored = ris_effective_volume_state(layout);
  const char* differs = displayed != stored ? "**" : "";
  debug_printf(0, "  strip=%u(%uKiB) vol=%s%s%s%s dd=%u pg=%u cache=%s AIO=%s/%s coal=%s\n",
               layout.strip_size, layout.strip_size / 2, volume_state_name(displayed),
               expand_unit_is_queued(unit) ? "(EXP)" : "",
               unit_pending_flags[unit].media_exchanged ? "(MEx)" : "", differs,
               layout.primary_drive_count * layout.num_parity_groups, layout.num_parity_groups,
               enabled(ris_unit_cache_enabled(unit)),
               layout.more_unit_flags & unit_direct_path_allowed ? "all" : "dis",
               enabled(aio_unit_enabled[unit]), "dis");
  debug_printf(0, "  offset=0x%llX logical_blks=0x%llX(%uGiB) blksize=%u\n", layout.offset_to_data,
               layout.blocks_on_volume, layout.blocks_on_volume >> 21, 512);
  debug_printf(0, "  uf=0x%X srf=0x%X dt=%u pdm=%u psf=%u bd=0x%X naz/wz=0x%X/%X muf=0x%X\n",
               layout.unit_flags, layout.surface.status, layout.drive_type_mix_allowance,
               layout.parity_distribution_mode, layout.parity_shift_factor, layout.bios_disable,
               layout.no_access_yet_zones, layout.no_write_yet_zones, layout.more_unit_flags);

  const bool encrypted = layout.unit_encryption_flags & unit_encrypted;
  if (!controller_encryption_enabled && displayed == stored && !encrypted) return;
  debug_printf(0, "  %s unit, iee=%u, uef=0x%X auef=0x%X %s%s\n",
               encrypted ? "encryption-enabled" : "plaintext", controller_encryption_enabled,
               layout.unit_encryption_flags, layout.additional_unit_encryption_flags, differs,
               displayed != stored ? volume_state_name(stored) : "");
}

void print_layout(uint32_t unit, const logical_cfg& layout, const char* mark) {
  if (layout.volume_state == volume_UNUSED) return;
  debug_printf(0, "Array %c Unit U%02u%s: RAID %s\n", 'A' + unit_array_map[unit], unit, mark,
               get_raid_level_name(layout.fault_tolerance_mode, layout.data_distribution_mode));
  print_members(unit, layout);
  if (layout.spare_status) print_spares(unit, layout);
  print_state(unit, layout);
  constexpr uint32_t volume_addressing = 0x40000000;
  debug_printf(0, "  lunaddr=%08X %08X\n", volume_addressing | unit, 0);
}

void print_event(const event_log_entry& entry) {
  const uint32_t date = entry.date;
  const uint32_t seconds = entry.time_of_day;
  debug_printf(0, "T=0x%08X %04u-%02u-%02u %02u:%02u:%02u C-S-D=0x%02X-0x%02X-0x%02X\n",
               +entry.time, date >> 16, date >> 8 & 0xFF, date & 0xFF, seconds / 3600,
               seconds / 60 % 60, seconds % 60, +entry.event_class, +entry.subclass, +entry.detail);
  event_record record = {
      .event_class = entry.event_class, .subclass = entry.subclass, .detail = entry.detail};
  const le32(&data)[5] = entry.data;
  event_build_text(record, {data[0], data[1], data[2], data[3], data[4]}, event_mode::replay);
  debug_printf(0, "   %s\n", record.text);
  debug_printf(0, "   Data: 0x%08X 0x%08X 0x%08X 0x%08X 0x%08X\n", +data[0], +data[1], +data[2],
               +data[3], +data[4]);
}

}  // namespace

const char* volume_state_name(uint32_t state) {
  return state < std::size(state_names) ? state_names[state] : "INVALID";
}

void ris_print_units(uint32_t unit) {
  stack_lock_guard lock;
  if (!global_ris) {
    debug_printf(0, "global_ris=NULL\n\n");
    return;
  }
  if (unit == print_all_units) print_settings();
  for (uint32_t each = 0; each < unit_count && !cli_abort_output; each++) {
    if (unit != each && unit != print_all_units) continue;
    print_layout(each, ris_unit(each), "");
    if (expand_unit_is_queued(each)) print_layout(each, ris_previous_unit(each), "(OLD)");
  }
  if (IoPathVars.abnormal_volume_state) {
    debug_printf(0, "abnormal_volume_state=TRUE\n");
    const abnormal_reasons reasons = {abnormal_volume_state_bitmap};
    cli_print_record(&reasons, sizeof reasons, abnormal_reasons_table::rows, 0, false);
  }
  debug_printf(0, "\n");
}

void ris_print_logicals(const ris_metadata& image) {
  for (uint32_t unit = 0; unit < ris_logical_entries && !cli_abort_output; unit++) {
    if (image.array.logical[unit].cfg.volume_state == volume_UNUSED) continue;
    debug_printf(0, "ris->array.logical[U%03u]:\n", unit);
    cli_print_record(image.array.logical[unit]);
  }
}

void ris_print_old_cfgs(const ris_metadata& image) {
  for (uint32_t slot = 0; slot < ris_unit_slots && !cli_abort_output; slot++) {
    if (image.array.logical_old_cfg[slot].volume_state == volume_UNUSED) continue;
    debug_printf(0, "ris->array.logical_old_cfg[index=%03u]:\n", slot);
    cli_print_record(image.array.logical_old_cfg[slot]);
  }
}

void ris_print_structure(const ris_metadata& image) {
  cli_print_record(image);
  ris_print_logicals(image);
  ris_print_old_cfgs(image);
}

void ris_print_event_log() {
  stack_lock_guard lock;
  const event_log_section* log = ris_event_log();
  if (!log || log->count == 0) {
    debug_printf(0, "No events in RIS event log\n");
    return;
  }
  const uint32_t count = log->count;
  debug_printf(0, "RIS Event Log (oldest to newest):\n");
  debug_printf(0, " (Total events = %u, next index = %u)\n", count, +log->write_index);
  debug_printf(0, "TimeStamp    YYYY-MM-DD HH:MM:SS Class-Subclass-Detail\n");
  const uint32_t oldest = count == event_log_length ? +log->write_index : 0;
  for (uint32_t i = 0; i < count && !cli_abort_output; i++) {
    print_event(log->entries[(oldest + i) % event_log_length]);
  }
}
