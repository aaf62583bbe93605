#include "src/cache/lines/unit_parameters.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "hal_ostrel/hw/adapter_table.h"
#include "src/cache/cache.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/tasks/intake/cfg_table.h"

namespace {

enum drive_class : uint16_t { class_fastest = 0, class_fast = 1, class_slow = 4 };

drive_class class_of_first_member(const logical_cfg& unit) {
  constexpr uint32_t fast_rpm = 14000;
  if (unit.members().empty() || unit.drive_map[0] >= MAX_BMIC_DRIVES) return class_slow;
  const uint32_t drive = ris_drive_for(unit.drive_map[0]);
  if (drive >= MAX_BMIC_DRIVES) return class_slow;
  switch (pal_device(drive).DeviceType) {
    case device_SAS:
      if (drive_is_ssd(drive)) return class_fastest;
      return drive_params[drive].rpm >= fast_rpm ? class_fast : class_slow;
    case device_SATA:
      return drive_is_ssd(drive) ? class_fast : class_slow;
    case device_NVMe:
      return class_fastest;
    default:
      return class_slow;
  }
}

void classify_drives(cache_unit& cached, const logical_cfg& unit) {
  const uint8_t level = unit.fault_tolerance_mode;
  cached.drive_class = class_of_first_member(unit);
  cached.seq_bypass_ok =
      (level == raid_0 || is_mirror_level(level)) && cached.drive_class < unit.primary_drive_count;
}

// The fuller the write region, the more flushes the unit may have in flight.
void set_flush_thresholds(cache_unit& cached, const logical_cfg& unit) {
  const uint32_t top = cache.num_write_cache_lines >> cache.flush_threshold_shift_factor;
  const uint32_t drives = unit.primary_drive_count;
  const uint32_t groups = unit.num_parity_groups;
  const uint32_t limit = std::min(cached.parity_unit ? drives * groups * 75 / 4 : drives * 75,
                                  in_crash_mode() ? 48u : 792u);
  for (uint32_t level = 0; level <= top; level++) {
    const uint32_t full = top - level;
    uint32_t without_reads = 3 * full * drives;
    uint32_t with_reads = top ? full * full * drives / top : 0;
    if (cached.parity_unit) {
      without_reads = groups * (drives <= 5 ? 4 * full * full + 2 : 2 * full * drives + 2);
      with_reads = groups * (full * full / 3 + full * drives / 5);
    }
    cached.flush_threshold[level] = {static_cast<uint16_t>(std::min(without_reads, limit)),
                                     static_cast<uint16_t>(std::min(with_reads, limit))};
  }
}

// For parity, the fewest whole rows that are also whole lines.
uint32_t flush_span_of(const logical_cfg& unit) {
  const uint32_t row = unit.blocks_per_row;
  if (is_parity_level(unit.fault_tolerance_mode)) return row / std::gcd(row, blocks_per_line);
  const uint32_t drives = unit.primary_drive_count;
  uint32_t span = 32 * drives;
  if (row < max_flush_lines * blocks_per_line) span = std::max(span, row / blocks_per_line);
  const uint32_t host_elements = cfg_table ? cfg_table->max_sg_elements : 0;
  if (drives > 1 && unit.strip_size != 0 &&
      host_elements < blocks_per_line * span / drives / unit.strip_size) {
    span = unit.strip_size * drives;  // blocks taken as lines
  }
  return span;
}

void set_parameters(uint32_t number, cache_unit& cached, const logical_cfg& unit) {
  const bool exists = unit.volume_state != volume_UNUSED;
  cached.parity_unit = is_parity_level(unit.fault_tolerance_mode);
  cached.solid_state = exists && mix_is_solid_state(unit.drive_type_mix_allowance);
  cached.member_count = unit.primary_drive_count;
  const bool penalised = cached.parity_unit && !cached.solid_state && unit.physical_drive_count;
  cached.dpw_step = penalised ? 3000 / unit.physical_drive_count : 0;
  cached.disable_DPW = cached.dpw_step / 2;
  if (!exists) return;

  if (cache.num_write_cache_lines != 0 && !cached.cache_off) classify_drives(cached, unit);
  cache.last_pwrite_configured_unit = number;
  set_flush_thresholds(cached, unit);
  cached.flush_span = std::clamp(flush_span_of(unit), 1u, max_flush_lines);
  const bool whole_lines =
      std::has_single_bit(unit.strip_size) && unit.strip_size >= blocks_per_line;
  cached.strip_line_mask = whole_lines ? unit.strip_size / blocks_per_line - 1 : 0;
}

}  // namespace

void cache_set_unit_flush_params() {
  cache.vol_max_write_cache_lines = cache.num_write_cache_lines;
  for (uint32_t number = 0; number < unit_count; number++) {
    cache_unit& cached = cache.unit[number];
    cached.acc_flush_lat = 3200;
    cached.seq_w_trend = 127;
    cached.drive_class = class_slow;
    cached.seq_bypass_ok = 0;
    cached.flush_span = 1;
    if (global_ris) set_parameters(number, cached, ris_unit(number));
  }
}

void update_cache_unit_shares() {
  constexpr uint32_t fewest_shared_lines = 65;
  constexpr uint32_t many_members = 20;
  if (!cache_has(cache_write_configured)) return;
  stack_lock_guard lock;
  if (!cache.enabled || !global_ris || cache.num_write_cache_lines < fewest_shared_lines) return;
  uint32_t writers = 0;
  uint32_t members = 0;
  for (cache_unit& unit : cache.unit) {
    if (!std::exchange(unit.active, 0) && unit.write_retry_q.empty()) continue;
    writers++;
    members += unit.member_count;
  }
  cache.cache_active_volumes = writers;
  if (!(global_ris->ctlr.cache.more_cache_cfg_flags & cache_cfg_no_write_share_per_unit)) {
    cache.vol_max_write_cache_lines = cache.num_write_cache_lines / std::max(writers, 1u);
  }
  cache.Qboundry_override = members > many_members;
}
