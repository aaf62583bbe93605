#include "src/hw/oob_msg/kivo_status.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/transformation.h"
#include "src/core/scatter_gather.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring.h"
#include "src/drive/common/temperature.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/health_log.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/xrram.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/ris/state/arrays.h"
#include "src/ris/state/volume_state.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t no_temperature = 0xFF;
constexpr uint32_t stub_length = 4;  // a section that holds nothing but its length

// Lists in format 10 can be had in parts.
struct paging {
  uint32_t start;
  uint32_t limit;  // 0: none
};

// Fills the buffer from front to back. Only records are kept from passing the host's room: the few
// stubs behind them have room of their own.
class status_writer {
 public:
  status_writer(uint8_t* buffer, uint32_t room, uint32_t options)
      : buffer_(buffer), room_(room), options_(options) {}

  uint32_t length() const { return length_; }
  uint32_t room_left() const { return length_ < room_ ? room_ - length_ : 0; }
  uint8_t* position() const { return buffer_ + length_; }
  bool cut() const { return cut_; }
  bool wants(uint32_t options) const { return options_ & options; }
  bool compact() const { return wants(kivo_compact); }

  template <class Record>
  void add(const Record& record, uint32_t length = sizeof(Record)) {
    memcpy(position(), &record, length);
    length_ += length;
  }
  void add_stub() { add(le32(stub_length)); }
  void skip(uint32_t length) { length_ += length; }
  // If there is none, the buffer counts as cut, and all further sections are stubs.
  bool has_room(uint32_t length) {
    const bool fits = length_ + length <= room_;
    if (!fits) cut_ = true;
    return fits;
  }

 private:
  uint8_t* const buffer_;
  const uint32_t room_;
  const uint32_t options_;
  uint32_t length_ = 0;
  bool cut_ = false;
};
constexpr uint32_t room_for_stubs = 4 * sizeof(kivo_list_header) + 2 * stub_length;

// One list: the records of the elements that belong to it, from the start of the page on.
template <class Belongs, class Add>
void add_list(status_writer& out, const paging& page, uint32_t count, uint32_t record_size,
              Belongs belongs, Add add) {
  const uint32_t header_size =
      out.compact() ? sizeof(kivo_list_header) : offsetof(kivo_list_header, next_element_index);
  uint8_t* const header_at = out.position();
  out.skip(header_size);
  kivo_list_header header = {};
  uint32_t records = 0;
  for (uint32_t i = page.start; i < count; i++) {
    if (!belongs(i)) continue;
    if ((page.limit && records == page.limit) || !out.has_room(record_size)) {
      header.next_element_index = static_cast<uint16_t>(i);
      break;
    }
    add(i);
    records++;
  }
  header.total_length = header_size + records * record_size;
  header.num_structs = static_cast<uint16_t>(records);
  header.struct_len = static_cast<uint16_t>(record_size);
  memcpy(header_at, &header, header_size);
}

kivo_controller_facts controller_facts(uint32_t length) {
  const local_nvram_pci& pci = local_nvram_image.pci;
  kivo_controller_facts facts = {
      .length = length,
      .slot = static_cast<uint8_t>(std::min<uint32_t>(local_nvram_image.extented_pci_slot, 255)),
      .bus = pci.bus,
      .device = pci.device,
      .function = pci.function,
      .ssid = hal_get_board_id(),
      .product_id = {},
      .serial_number = {},
      .firmware_version = {},
      .max_drives = MAX_BMIC_DRIVES,
      .max_units = unit_count,
      .last_lockup = last_lockup_code() ? uint8_t{0xFF} : uint8_t{0}};
  std::ranges::copy(hw_board.product_id, facts.product_id);
  std::ranges::copy(ctlr_identity.serial_number, facts.serial_number);
  std::copy_n(ctlr_identity.firmware_revision, sizeof facts.firmware_version,
              facts.firmware_version);
  return facts;
}

void add_controller(status_writer& out) {
  // The shorter record is tested for the longer one's room, too.
  if (!out.wants(kivo_controller) || !out.has_room(sizeof(kivo_controller_record))) {
    return out.add_stub();
  }
  if (out.compact()) {
    out.add(kivo_controller_record{.facts = controller_facts(sizeof(kivo_controller_record)),
                                   .marketing_revision = controller_marketing_revision,
                                   .flags = 0,
                                   .survival_mode = 0,
                                   .extended_last_lockup = last_lockup_code(),
                                   .sensors = {},
                                   .reserved = {}});
  } else {
    out.add(kivo_legacy_controller_record{
        .facts = controller_facts(sizeof(kivo_legacy_controller_record)),
        .unknown = {0xFF, 0xFF},
        .reserved_55 = 0,
        .marketing_revision = controller_marketing_revision,
        .reserved_57 = 0,
        .extended_last_lockup = last_lockup_code(),
        .reserved_62 = {}});
  }
}

// Beyond what the unit itself knows: the whole stack may hold it back, or it waits to be expanded.
uint8_t reported_state(uint32_t number, const logical_cfg& unit) {
  const uint8_t state = ris_effective_volume_state(unit);
  switch (state) {
    case volume_FAILED:
    case volume_WRONG_REPLACE:
    case volume_LOOSE_CABLE:
      return state;
  }
  if (IoPathVars.abnormal_volume_state) return volume_NOT_AVAILABLE;
  if (unit.miscellaneous_unit_flags & unit_not_served) return volume_UNSUPPORTED;
  if (!expand_unit_is_queued(number)) return state;
  switch (state) {
    case volume_PLAINTEXT_CONVERTING:
    case volume_DEK_REKEYING:
    case volume_PLAINTEXT_CONVERSION_QUEUED:
    case volume_DEK_REKEY_QUEUED:
      return state;
  }
  return IoPathVars.expand_running && xp.unit == number ? volume_EXPANDING : volume_NEEDS_EXPAND;
}

kivo_unit_record unit_record_of(uint32_t number) {
  const logical_cfg& unit = ris_unit(number);
  const bool encrypted = unit.unit_encryption_flags & unit_encrypted;
  const uint32_t flags = (expand_unit_is_queued(number) ? kivo_unit_waits_for_expansion : 0) |
                         (encrypted ? kivo_unit_encrypted : 0);
  kivo_unit_record record = {.unit = static_cast<uint16_t>(number),
                             .flags = static_cast<uint16_t>(flags),
                             .identifier = {},
                             .array = unit_array_map[number],
                             .fault_tolerance = unit.fault_tolerance_mode,
                             .data_distribution_mode = unit.data_distribution_mode,
                             .logical_unit_status = reported_state(number, unit),
                             .reserved = {},
                             .block_size_in_bytes = 512,
                             .blocks = unit.blocks_on_volume};
  std::ranges::copy(unit.page_83_data, record.identifier);
  return record;
}

void add_units(status_writer& out, const paging& page) {
  if (!out.wants(kivo_units) || !global_ris || out.cut()) return out.add_stub();
  add_list(
      out, page, unit_count, sizeof(kivo_unit_record),
      [](uint32_t unit) { return ris_unit(unit).volume_state != volume_UNUSED; },
      [&](uint32_t unit) { out.add(unit_record_of(unit)); });
}

bool is_hot(uint32_t drive) {
  const uint32_t status = drive_params[drive].temp_status;
  return status == temperature_over || status == temperature_over_reported;
}

void add_temperatures(uint32_t index, kivo_box_record& record) {
  record.temperature_threshold = no_temperature;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const drive_params_entry& entry = drive_params[drive];
    if (entry.box_index != index || !drive_counts_as_present(drive)) continue;
    record.temperature_current = std::max(record.temperature_current, entry.current_temp);
    if (entry.threshold_temp) {
      record.temperature_threshold = std::min(record.temperature_threshold, entry.threshold_temp);
    }
  }
}

kivo_box_record box_record_of(uint32_t index) {
  constexpr uint8_t hot_bits = 0x03;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const auto& alarm = box.alarm_data;
  uint32_t flags = box.external ? kivo_box_external : 0;
  if (alarm.temp_status & hot_bits) flags |= kivo_box_is_hot;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (is_hot(drive)) flags |= kivo_some_drive_is_hot;
  }
  kivo_box_record record = {.box = static_cast<uint16_t>(index),
                            .flags = static_cast<uint16_t>(flags),
                            .bay_count = box.bay_count,
                            .connector_name_kr = {'?', '?'},
                            .phys_box_on_port = box.box_on_port,
                            .valid_alarm_bits = alarm.valid_alarm_bits,
                            .alarm_status = alarm.alarm_status,
                            .temp_status = alarm.temp_status,
                            .fan_status = fan_status_of(alarm.alarm_status)};
  add_temperatures(index, record);
  if (box.connector_name[0]) std::copy_n(box.connector_name, 2, record.connector_name_kr);
  if (!box.external) std::ranges::copy(box.i2c_drive_bp_id, record.yc_backplane_id);
  if (box.protocol == box_SES && box.active_sep_index < MAX_BMIC_DRIVES) {
    const drive_params_entry& processor = drive_params[box.active_sep_index];
    std::ranges::copy(processor.inquiry.product_id, record.product_id);
    std::ranges::copy(processor.serial_number, record.serial_number);
    std::ranges::copy(processor.inquiry.product_revision, record.firmware_version);
  }
  return record;
}

void add_boxes(status_writer& out, const paging& page) {
  if (!out.wants(kivo_internal_boxes | kivo_external_boxes) || out.cut()) return out.add_stub();
  add_list(
      out, page, box_count, sizeof(kivo_box_record),
      [&](uint32_t index) {
        const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
        return box.present && out.wants(box.external ? kivo_external_boxes : kivo_internal_boxes);
      },
      [&](uint32_t index) { out.add(box_record_of(index)); });
}

bool is_expanding(uint32_t drive) {
  if (!IoPathVars.expand_running || expand_suspend_code || xp.unit >= unit_count || !global_ris) {
    return false;
  }
  return ris_unit(xp.unit).volume_state != volume_FAILED &&
         ris_drive_is_new_or_old_member(drive, xp.unit);
}

uint16_t kivo_drive_flags(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const bool present = drive_counts_as_present(drive);
  const bool rebuilding = IoPathVars.rebuild_running &&
                          rebuild_state.big_blocks_left_to_rebuild != 0 &&
                          rebuild_state.drive_rebuilding == drive;
  const bool needs_rebuild =
      global_ris && global_ris->array.global_drive_state[drive] == drive_state::drive_rebuilding;
  const struct {
    bool set;
    kivo_drive_flag flag;
  } facts[] = {
      {present, kivo_drive_present},
      {!present && entry.non_disk_device_present, kivo_drive_non_disk},
      {ris_drive_is_configured(drive), kivo_drive_configured},
      {ris_drive_is_spare(drive, any_unit), kivo_drive_spare},
      {is_expanding(drive), kivo_drive_expanding},
      {rebuilding, kivo_drive_rebuilding},
      {needs_rebuild, kivo_drive_needs_rebuild},
      {is_hot(drive), kivo_drive_hot},
      {!present || entry.drive_spin_state == drive_spun_down, kivo_drive_at_rest},
      {entry.predictive_failure_logged != 0, kivo_drive_predicts_failure},
      {pal_device(drive).External != 0, kivo_drive_external},
  };
  uint32_t flags = 0;
  for (const auto& fact : facts) {
    if (fact.set) flags |= fact.flag;
  }
  return static_cast<uint16_t>(flags);
}

uint8_t temperature_of(uint32_t drive) {
  return drive_counts_as_present(drive) ? drive_params[drive].current_temp : no_temperature;
}

kivo_drive_record drive_record_of(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const monitoring_record& counted = entry.factory_monitor_data;
  return {.drive = static_cast<uint16_t>(drive),
          .flags = kivo_drive_flags(drive),
          .array = drive_array_map[drive],
          .box = entry.box_index,
          .temperature_current = temperature_of(drive),
          .temperature_threshold = entry.threshold_temp,
          .temperature_maximum = entry.max_temp,
          .yc_box = entry.i2c_box_number,
          .read_errors_hard = counted.read_errors_hard,
          .write_errors_hard = counted.write_errors_hard,
          .service_time = counted.service_time,
          .erase_state = 0,
          .reserved = {}};
}

kivo_legacy_drive_record kivo_legacy_drive_record_of(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  const PAL_DEVICE_INFO& device = pal_device(drive);
  const monitoring_record& counted = entry.factory_monitor_data;
  const uint8_t shift = entry.logical_block_size_shift_factor;
  const uint8_t reason =
      global_ris ? global_ris->array.last_failure_reason[drive] : entry.init_failure_reason;
  kivo_legacy_drive_record record = {
      .drive = static_cast<uint16_t>(drive),
      .flags = kivo_drive_flags(drive),
      .array = drive_array_map[drive],
      .box = entry.box_index,
      .bay = entry.phys_bay_in_box,
      .device_type = device.DeviceType,
      .temperature_current = temperature_of(drive),
      .temperature_threshold = entry.threshold_temp,
      .temperature_maximum = entry.max_temp,
      .failure_reason = reason,
      .yc_box = entry.i2c_box_number,
      .read_errors_hard = counted.read_errors_hard,
      .write_errors_hard = counted.write_errors_hard,
      .service_time = counted.service_time,
      .blocks = entry.blocks,
      .block_size_in_bytes = shift ? 1u << shift : 0,
      .link_rate = {static_cast<uint8_t>(device.NegLinkRate[0] & link_rate_mask),
                    static_cast<uint8_t>(device.NegLinkRate[1] & link_rate_mask)}};
  std::ranges::copy(entry.inquiry.vendor_id, record.vendor_id);
  std::ranges::copy(entry.inquiry.product_id, record.product_id);
  std::ranges::copy(entry.serial_number, record.serial_number);
  std::ranges::copy(entry.i2c_drive_bp_id, record.yc_backplane_id);
  kivo_drive_firmware(drive, record.firmware_version);
  return record;
}

void add_drives(status_writer& out, const paging& page) {
  if (!out.wants(kivo_internal_drives | kivo_external_drives) || out.cut()) return out.add_stub();
  const auto belongs = [&](uint32_t drive) {
    const bool known = ris_drive_is_configured(drive) || drive_counts_as_present(drive) ||
                       drive_params[drive].non_disk_device_present;
    return known &&
           out.wants(pal_device(drive).External ? kivo_external_drives : kivo_internal_drives);
  };
  const uint32_t size =
      out.compact() ? sizeof(kivo_drive_record) : sizeof(kivo_legacy_drive_record);
  add_list(out, page, PALMGR.MaxDrivesOnCtlr, size, belongs, [&](uint32_t drive) {
    out.compact() ? out.add(drive_record_of(drive)) : out.add(kivo_legacy_drive_record_of(drive));
  });
}

void kivo_build_status_buffer(status_writer& out, const paging& page) {
  add_controller(out);
  add_units(out, page);
  add_boxes(out, page);
  add_drives(out, page);
}

// A length, and as much of the health log as fits behind it.
void add_health_log(status_writer& out) {
  constexpr uint32_t most = 2048;
  if (out.room_left() < stub_length) return;
  uint8_t* const length_at = out.position();
  out.add_stub();
  const uint32_t room = std::min(out.room_left(), most);
  const uint32_t filled = quorm_collect_step({out.position(), room});
  out.skip(filled);
  const le32 length = stub_length + filled;
  memcpy(length_at, &length, sizeof length);
}

paging page_of(const lreq_struct& request, uint32_t options) {
  if (!(options & kivo_compact)) return {};
  return {.start = from_bytes<le16>(&request.CmdCdb[10]),
          .limit = from_bytes<le16>(&request.CmdCdb[8])};
}

}  // namespace

void kivo_drive_firmware(uint32_t drive, char (&revision)[4]) {
  const drive_params_entry& entry = drive_params[drive];
  if (pal_device(drive).DeviceType != device_SATA) {
    return (void)std::ranges::copy(entry.inquiry.product_revision, revision);
  }
  constexpr size_t length = sizeof revision;
  const char* const last = entry.firmware_version + length;
  const bool padding = (*last == ' ' || *last == 0) &&
                       std::all_of(last, last + length, [&](char c) { return c == *last; });
  std::copy_n(padding ? entry.firmware_version : last, length, revision);
}

handler_result bmic_kivo_init(lreq_struct& request) {
  const uint32_t options = static_cast<uint32_t>(request.block) & kivo_options;
  const bool sets_channel = !(options & kivo_leave_channel);
  if (sets_channel) kivo_set_polling(options, request);
  const uint64_t wanted = sg_data_length(request);
  if (!wanted) return good(request);

  any_pool_buffer pool;
  constexpr uint32_t size = kivo_buffer_size + room_for_stubs;
  auto* buffer = static_cast<uint8_t*>(mem_alloc_any_pool(size, &pool));
  if (!buffer) {
    pool = {.node = nullptr, .pool = LPRAM};
    buffer = static_cast<uint8_t*>(__mem_alloc(LPRAM, true, size));
  }
  memset(buffer, 0, size);
  const auto room = static_cast<uint32_t>(std::min<uint64_t>(wanted, kivo_buffer_size));
  status_writer out(buffer, room, options);
  out.skip(sizeof(kivo_header));
  {
    stack_lock_guard lock;
    kivo_build_status_buffer(out, page_of(request, options));
    if (options & kivo_health_log) add_health_log(out);
  }
  const bool paused = background_paused_by_host;
  const uint32_t flags =
      (out.cut() || out.length() > room ? kivo_cut : 0) | (paused ? kivo_background_paused : 0);
  const kivo_header header = {
      .structure_version = options & kivo_compact ? uint16_t{10} : uint16_t{9},
      .flags = static_cast<uint16_t>(flags),
      .periodic_sampling_control = options,
      .total_structure_length = out.length(),
      .reserved = 0};
  memcpy(buffer, &header, sizeof header);
  const handler_result result = reply(request, buffer, std::min(out.length(), room));
  if (sets_channel) kivo_note_request();
  pool.node ? XRRAM_Free(pool.node) : __mem_free(pool.pool, buffer);
  return result;
}
