// How the health log is collected: first its schema, then what there is, then what happens.
#include "src/hw/oob_msg/health_log.h"

#include <algorithm>
#include <iterator>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/text_ring.h"
#include "src/hw/oob_msg/health_producers.h"
#include "src/hw/oob_msg/health_schema.h"

namespace {

enum class collection_stage : uint8_t { record_schema, field_schema, start_records, running };

// Only the PARSE task collects. The stage is never reset while the stack runs.
collection_stage stage;
schema_position schema;

struct periodic_row {
  health_producer produce;
  uint32_t seconds;
  uint32_t record_type;  // 0: an event's record, which is not announced
};
constexpr periodic_row periodic_rows[] = {
    {fill_drive_error_log_info, 28800, 0},        {quorm_periodic_drive_records, 3600, 1},
    {quorm_periodic_unit_records, 3600, 2},       {quorm_periodic_cache_record, 3600, 4},
    {quorm_periodic_temperature_record, 3600, 6}, {quorm_periodic_ecc_record, 3600, 5},
    {quorm_periodic_cpu_record, 300, 3},
};
struct periodic_progress {
  uint32_t last_run;  // in ticks
  uint32_t index;     // where the producer goes on
};
periodic_progress progress[std::size(periodic_rows)];
uint32_t announced_rows;

struct schedule_record {
  uint8_t one;
  uint8_t kind;
  le16 length;
  le32 number_3;
  le32 reserved;
  le32 number_8;
  le32 length_8;
  le32 record_type;
  le32 seconds;
};
static_assert(sizeof(schedule_record) == 28);

// Announces the periods, and makes each announced row due. False: the area is full.
bool announce_periods(health_area& area, uint32_t now) {
  for (; announced_rows < std::size(periodic_rows); announced_rows++) {
    const periodic_row& row = periodic_rows[announced_rows];
    if (!row.record_type) continue;
    const schedule_record record = {.one = 1,
                                    .kind = static_cast<uint8_t>(health_kind::periodic),
                                    .length = sizeof record - 4,
                                    .number_3 = 3,
                                    .reserved = 0,
                                    .number_8 = 8,
                                    .length_8 = 8,
                                    .record_type = row.record_type,
                                    .seconds = row.seconds};
    if (!quorm_append(area, record)) return false;
    progress[announced_rows].last_run = now - row.seconds * ticks_per_second;
  }
  return true;
}

void fill_periodic_data(health_area& area, uint32_t now) {
  if (!announce_periods(area, now)) return;
  for (uint32_t i = 0; i < std::size(periodic_rows); i++) {
    const periodic_row& row = periodic_rows[i];
    auto& [last_run, index] = progress[i];
    if (now - last_run < row.seconds * ticks_per_second) continue;
    if (!row.produce(area, index)) continue;  // it goes on in the next area
    last_run = now;
    index = 0;
  }
}

void quorm_text_log_record(health_area& area) {
  constexpr uint32_t least_room_for_a_line = 81;
  // The terminator counts, and no record takes an area's last byte.
  constexpr uint32_t frame = sizeof(health_record_header) + 2;
  constexpr health_record_id id = {health_kind::once, health_log_lines, health_while_running};
  if (area.room() <= frame) return;
  // The lines go where the record will have them.
  char* const text = reinterpret_cast<char*>(area.next()) + sizeof(health_record_header);
  const uint32_t room = area.room() - frame;
  uint32_t length = 0;
  while (room - length >= least_room_for_a_line) {
    const uint32_t line = text_ring_read(health_log_ring, 0, text + length, room - length);
    if (!line) break;
    length += line;
  }
  if (!length) return;
  text[length] = 0;
  quorm_append_record(area, id, text, length + 1);
}

void collect_while_running(health_area& area) {
  quorm_drain_text_events(area);
  if (!area.used()) fill_periodic_data(area, OS_time_get());
  if (!area.used()) quorm_text_log_record(area);
}

// True when the stage has nothing left.
bool run_stage(health_area& area) {
  switch (stage) {
    case collection_stage::record_schema:
      return quorm_append_item_list(area, schema_list::records, schema);
    case collection_stage::field_schema:
      return quorm_append_item_list(area, schema_list::fields, schema);
    case collection_stage::start_records:
      return quorm_start_records(area);
    case collection_stage::running:
      collect_while_running(area);
      return false;
  }
  return false;
}

}  // namespace

uint32_t health_controller() { return local_nvram_image.extented_pci_slot; }
uint8_t health_controller_byte() {
  return static_cast<uint8_t>(std::min<uint32_t>(health_controller(), 255));
}

bool quorm_append(health_area& area, const void* data, uint32_t length) {
  if (length >= area.room()) return false;
  memcpy(area.next(), data, length);
  area.advance(length);
  return true;
}

bool quorm_append_record(health_area& area, const health_record_id& id, const void* payload,
                         uint32_t length) {
  const bool is_lockup = id.kind == health_kind::once && id.type == health_last_lockup;
  const health_record_header header = {.one = 1,
                                       .kind = static_cast<uint8_t>(id.kind),
                                       .length = static_cast<uint16_t>(length + 64),
                                       .reserved_4 = 0x12,
                                       .reserved_8 = 0,
                                       .number_12 = is_lockup ? 5u : 8u,
                                       .payload_length = length,
                                       .record_class = id.record_class,
                                       .record_type = id.type,
                                       .controller = health_controller()};
  if (length + sizeof header >= area.room()) return false;
  memmove(area.next() + sizeof header, payload, length);
  return quorm_append(area, header) && (area.advance(length), true);
}

uint32_t quorm_collect_step(std::span<uint8_t> memory) {
  if (memory.empty()) return 0;
  stack_lock_guard lock;
  health_area area(memory);
  // A stage that has nothing to tell makes room for the next one at once.
  while (!area.used() && run_stage(area)) {
    stage = static_cast<collection_stage>(static_cast<uint8_t>(stage) + 1);
    schema = {};
  }
  return area.used();
}
