// The commands of the performance statistics.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/bmic/performance_counts.h"
#include "src/bmic/performance_statistics.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/direct_path.h"
#include "src/drive/common/drive_params.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr sense_code sense_wrong_state = {sense_medium_error, 0x44};

// What the host asks for, in byte 4 of the CDB.
struct read_options {
  uint8_t bits;
  bool clears() const { return bits & 0x01; }
  bool raw() const { return bits & 0x02; }
};

// Older applications read shorter records, of the same fields.
struct pms_format {
  uint32_t version;
  uint32_t fixed_length;
  uint32_t volume_length;
};
constexpr pms_format format_105 = {105, 88, 64};
constexpr pms_format format_109 = {109, 104, 96};
constexpr pms_format format_110 = {110, 104, sizeof(pms_volume_record)};

constexpr const pms_format& format_of(read_options options) {
  if (!(options.bits & 0x04)) return format_105;
  return options.bits & 0x08 ? format_110 : format_109;
}
constexpr uint32_t drives_at(const pms_format& format) {
  return format.fixed_length + unit_count * format.volume_length;
}
constexpr uint32_t length_of(const pms_format& format) {
  return drives_at(format) + MAX_BMIC_DRIVES * sizeof(pms_drive_record);
}
static_assert(length_of(format_105) == 5848 && length_of(format_109) == 7912);
static_assert(length_of(format_110) == sizeof(pms_record));

bool is_configured(uint32_t unit) {
  return global_ris && ris_unit(unit).volume_state != volume_UNUSED;
}

// Format 105 ends before fixed_fields_length; the other two share its value.
void describe_layout(pms_record& record, const pms_format& format) {
  record.fixed_fields_length = format_110.fixed_length;
  record.structure_version = format.version;
  record.total_structure_length = length_of(format);
  record.max_unit_counts = MAX_BMIC_DRIVES << 16 | unit_count;
  record.offset_to_volume_data = format.fixed_length;
  record.offset_to_physical_data = drives_at(format);
  record.struct_sizes = sizeof(pms_drive_record) << 16 | format.volume_length;
}

void describe_units_and_drives(pms_record& record) {
  constexpr uint32_t mask_bits = 32;
  stack_lock_guard lock;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    record.volumes[unit].vol_flags = is_configured(unit) ? pms_volume_flags(unit) | 1 : 0;
    if (is_configured(unit) && unit < mask_bits) record.volume_mask |= 1u << unit;
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    record.drives[drive].phys_flags = uint32_t{ris_drive_is_configured(drive)} |
                                      uint32_t{drive_params[drive].drive_present != 0} << 1;
  }
}

// Sums in place of averages; those of latencies in units of 128 timestamps.
void fill_raw(pms_counts& counts) {
  constexpr uint32_t shift = 7;
  const auto shortened = [](uint64_t sum) { return static_cast<uint32_t>(sum >> shift); };
  pms_record& record = counts.record;
  record.command_latency = shortened(counts.sums.command_latency);
  record.percent_active = static_cast<uint32_t>(counts.sums.busy_time);
  record.percent_waiting_for_dma = static_cast<uint32_t>(counts.sums.dma_wait);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    record.volumes[unit].read_latency = shortened(counts.sums.units[unit].read);
    record.volumes[unit].write_latency = shortened(counts.sums.units[unit].write);
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    record.drives[drive].avg_request_latency = shortened(counts.sums.drives[drive]);
  }
}

uint32_t average(uint64_t sum, uint64_t count) {
  return count ? static_cast<uint32_t>(sum / count) : 0;
}

// Without samples the present values stand in for their average.
void fill_sampled(pms_counts& counts) {
  pms_record& record = counts.record;
  if (!counts.sums.sample_count) {
    pms_take_sample(record);
    for (uint32_t unit = 0; unit < unit_count; unit++) {
      record.volumes[unit].ave_queue_depth = pms_active_requests(unit);
    }
    return;
  }
  for (uint32_t* const sum :
       {&record.free_physical_reqs, &record.free_logical_reqs, &record.free_total_xbuf_sectors,
        &record.free_largest_xbuf_sectors, &record.free_total_heap_space, &record.locked_stripes,
        &record.locked_stripe_waiting, &record.free_write_cache_sectors,
        &record.dirty_queue_length}) {
    *sum = average(*sum, counts.sums.sample_count);
  }
  for (pms_volume_record& volume : record.volumes) {
    volume.ave_queue_depth = average(volume.ave_queue_depth, counts.sums.sample_count);
  }
}

void fill_computed(pms_counts& counts) {
  pms_record& record = counts.record;
  // A tenth of a second has ten thousand units of time, and the result is in thousandths.
  const uint64_t interval = uint64_t{record.sample_interval} * 10;
  const auto share = [interval](uint64_t time) {
    return std::min<uint32_t>(average(time, interval), 1000);
  };
  record.percent_active = share(counts.sums.busy_time);
  record.percent_waiting_for_dma = share(counts.sums.dma_wait);
  record.command_latency = average(counts.sums.command_latency, record.command_count);
  fill_sampled(counts);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    pms_volume_record& volume = record.volumes[unit];
    volume.read_latency = average(counts.sums.units[unit].read, volume.logical_reads);
    volume.write_latency = average(counts.sums.units[unit].write, volume.logical_writes);
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    pms_drive_record& of_drive = record.drives[drive];
    of_drive.avg_request_latency = average(
        counts.sums.drives[drive], uint64_t{of_drive.read_requests} + of_drive.write_requests);
  }
}

// The bypass doesn't count what it serves, so a unit that may use it has no sound figures.
void blank_unseen_units(pms_record& record) {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (is_configured(unit) && !aio_unit_enabled[unit]) continue;
    memset(&record.volumes[unit], 0xFF, sizeof record.volumes[unit]);
  }
}

// In place: nothing moves to a higher address. The reply has room for the longest format.
void pack(pms_record& record, const pms_format& format) {
  auto* const bytes = reinterpret_cast<uint8_t*>(&record);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    memmove(bytes + format.fixed_length + unit * format.volume_length, &record.volumes[unit],
            format.volume_length);
  }
  memmove(bytes + drives_at(format), record.drives, sizeof record.drives);
  memset(bytes + length_of(format), 0, sizeof record - length_of(format));
}

void pms_fill_read_buffer(pms_counts& counts, read_options options) {
  const pms_format& format = format_of(options);
  counts.record.percent_busy = UINT32_MAX;  // not measured
  describe_layout(counts.record, format);
  describe_units_and_drives(counts.record);
  options.raw() ? fill_raw(counts) : fill_computed(counts);
  blank_unseen_units(counts.record);
  pack(counts.record, format);
}

pms_counts shown_counts;  // guarded by the stack lock

void print_record(const void* record, uint32_t length) {
  cli_print_record(record, length, field_table<pms_record>::rows, 0, false);
  if (!cli_abort_output) debug_printf(0, "**End of buffer**\n");
}

}  // namespace

handler_result bmic_pms_start(lreq_struct& request) {
  if (IoPathVars.pms_running) return refuse(request, sense_wrong_state, command_invalid);
  pms_clear();
  IoPathVars.pms_running = 1;
  return good(request);
}

handler_result bmic_pms_stop(lreq_struct& request) {
  IoPathVars.pms_running = 0;
  pms_clear();
  return good(request);
}

handler_result bmic_pms_read(lreq_struct& request) {
  if (!IoPathVars.pms_running) return refuse(request, sense_wrong_state, command_invalid);
  const read_options options = {static_cast<uint8_t>(request.block >> 8)};
  pms_advance_interval();
  const lpram_record<pms_counts> counted;
  pms_copy_counts(*counted);
  const lpram_record<pms_counts> reported;
  *reported = *counted;
  pms_fill_read_buffer(*reported, options);
  const handler_result result = reply(request, reported->record);
  if (options.clears() && request.status == SMGR_OK) pms_forget(*counted);
  return result;
}

void pms_show(uint32_t, char**) {
  debug_printf(0, "pms_running = %u\n", IoPathVars.pms_running);
  debug_printf(0, "PMS dump (INTERNAL DATA STRUCTURE FORMAT):\n");
  stack_lock_guard lock;
  pms_copy_counts(shown_counts);
  pms_record& record = shown_counts.record;
  const pms_sums& sums = shown_counts.sums;
  record.percent_busy = UINT32_MAX;  // not measured
  record.command_latency = static_cast<uint32_t>(sums.command_latency);
  record.percent_active = static_cast<uint32_t>(sums.busy_time);
  record.percent_waiting_for_dma = static_cast<uint32_t>(sums.dma_wait);
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    record.volumes[unit].vol_flags = pms_volume_flags(unit);
    record.volumes[unit].read_latency = static_cast<uint32_t>(sums.units[unit].read);
    record.volumes[unit].write_latency = static_cast<uint32_t>(sums.units[unit].write);
  }
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    record.drives[drive].avg_request_latency = static_cast<uint32_t>(sums.drives[drive]);
  }
  print_record(&record, sizeof record);
  debug_printf(0, "percent_busy percentage = %u%%\n", record.percent_busy);
}

void pms_record_show_entry(const lreq_struct& request, const void* data, uint32_t size) {
  const read_options options = {static_cast<uint8_t>(request.block >> 8)};
  const pms_format& format = format_of(options);
  const uint32_t length = std::min(size, length_of(format));
  if (!data) {
    debug_printf(0, "PMS record is NULL\n");
  } else if (format.version == format_110.version) {
    print_record(data, length);
  } else {
    cli_hex_dump(data, length, 0);
  }
}
