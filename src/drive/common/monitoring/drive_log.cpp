// Every configured drive carries a log with the lifetime records of a group of 16 drives, its own
// among them.
#include "src/drive/common/monitoring/drive_log.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/crc32.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/core/spin_down.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/monitoring/counter_layout.h"
#include "src/drive/common/reserved_area.h"
#include "src/encl/common/hot_plug.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

interlocked<uint8_t> mp_log_busy;
interlocked<uint8_t> mp_command_busy;
interlocked<uint8_t> mp_drive_error_recorded;

namespace {

constexpr uint32_t group_size = 16;
constexpr char log_signature[8] = {'S', 'M', 'S', ' ', 'R', 'A', 'E', ' '};

// What the versions brought.
constexpr uint16_t oldest_version = 100;
constexpr uint16_t version_with_errors_and_crc = 101;
constexpr uint16_t version_with_predictive_count = 104;
constexpr uint16_t version_with_trailer = 115;  // which we write
constexpr uint16_t newest_version = 199;

struct stored_error {
  uint8_t bytes[8];
  be32 block;
  be32 reference_time;
  be16 additional_info;
  uint8_t reserved[2];
};
static_assert(sizeof(stored_error) == sizeof(drive_error_record));

struct log_entry {
  uint8_t counters[offsetof(monitoring_record, marked_bad_blocks)];  // numbers are big-endian
  uint8_t reserved_168;
  uint8_t error_param_offset;
  be16 reserved_170;
  be32 errors_logged;
  stored_error errors[64];
};
static_assert(sizeof(log_entry) == 1456);

struct log_image {
  be32 crc;  // of everything up to the next one
  char signature[8];
  be16 version;
  be16 sectors;
  be32 write_count;
  log_entry entries[group_size];
  be32 trailer_crc;
  struct {
    be32 log_word;
    uint8_t reserved[40];
  } trailer[group_size];
  uint8_t reserved[552];

  uint32_t computed_crc() const {
    return crc32_ieee(reinterpret_cast<const uint8_t*>(this) + sizeof crc,
                      offsetof(log_image, trailer_crc) - sizeof crc);
  }
  uint32_t computed_trailer_crc() const { return crc32_ieee(trailer, sizeof trailer); }
};
static_assert(offsetof(log_image, trailer_crc) == 23316 && sizeof(log_image) == 0x6000);

// A zeroed log in transfer memory, and a request to move it with.
class log_transfer {
 public:
  explicit log_transfer(lreq_struct& request)
      : request_(request),
        image(*static_cast<log_image*>(XRRAM_Alloc(sizeof(log_image) / block_size, &node_, 1))) {
    std::memset(static_cast<void*>(&image), 0, sizeof image);
  }
  ~log_transfer() { XRRAM_Free(node_); }
  log_transfer(const log_transfer&) = delete;

  bool read(uint32_t drive) {
    const uint8_t status =
        ris_read_drive_region(drive, reserved_monitoring_log, sizeof image, &image,
                              *lreq_take_embedded_preq(request_), request_, ris_read::plain);
    request_.lreq_flags &= ~lreq_physical_used;
    return !command_failed(status);
  }
  void write(uint32_t drive) {
    mp_drive_error_recorded = 0;
    drive_params[drive].errors_logged_since_last_mp_save = 0;
    ris_write_drive_region(drive, reserved_monitoring_log, sizeof image, &image, request_);
  }

 private:
  lreq_struct& request_;
  xrram_node* node_;

 public:
  log_image& image;
};

void swap_numbers(monitoring_record& record) {
  for (uint32_t counter = mp_service_time; counter < mp_marked_bad_blocks; counter++) {
    std::ranges::reverse(counter_bytes(record, counter));
  }
}

void store_entry(const drive_params_entry& params, log_entry& entry) {
  monitoring_record record = params.factory_monitor_data;
  swap_numbers(record);
  std::memcpy(entry.counters, &record, sizeof entry.counters);
  entry.error_param_offset = params.drive_error_log.header.error_param_offset;
  entry.errors_logged = params.drive_error_log.header.errors_logged;
  for (uint32_t i = 0; i < std::size(entry.errors); i++) {
    const drive_error_record& error = params.drive_error_log.log[i];
    stored_error& stored = entry.errors[i] = std::bit_cast<stored_error>(error);
    stored.block = error.block;
    stored.reference_time = error.reference_time;
    stored.additional_info = error.additional_info;
  }
}

monitoring_record counters_of(const log_entry& entry) {
  monitoring_record record = {};
  std::memcpy(&record, entry.counters, sizeof entry.counters);
  swap_numbers(record);
  return record;
}

void load_errors(const log_entry& entry, drive_error_log_record& errors) {
  errors.header.error_param_offset = entry.error_param_offset % std::size(errors.log);
  errors.header.errors_logged = entry.errors_logged;
  for (uint32_t i = 0; i < std::size(entry.errors); i++) {
    const stored_error& stored = entry.errors[i];
    drive_error_record& error = errors.log[i] = std::bit_cast<drive_error_record>(stored);
    error.block = stored.block;
    error.reference_time = stored.reference_time;
    error.additional_info = stored.additional_info;
  }
}

void compose(uint32_t drive, log_image& image) {
  const drive_params_entry* group = &drive_params[drive / group_size * group_size];
  for (uint32_t i = 0; i < group_size; i++) {
    store_entry(group[i], image.entries[i]);
    image.trailer[i].log_word = group[i].mp_log_word;
  }
  std::memcpy(image.signature, log_signature, sizeof log_signature);
  image.version = version_with_trailer;
  image.sectors = sizeof image / block_size;
  image.write_count = ++drive_params[drive].monitor_saves;
  image.crc = image.computed_crc();
  image.trailer_crc = image.computed_trailer_crc();
}

bool is_usable(const log_image& image) {
  const uint16_t version = image.version;
  return std::memcmp(image.signature, log_signature, sizeof log_signature) == 0 &&
         version >= oldest_version && version <= newest_version &&
         (version < version_with_errors_and_crc || image.crc == image.computed_crc()) &&
         (version < version_with_trailer || image.trailer_crc == image.computed_trailer_crc());
}

// A present drive finds its entry by its serial number, an absent one by its place.
bool is_news_for(uint32_t drive, uint32_t slot, const monitoring_record& logged) {
  const drive_params_entry& params = drive_params[drive];
  const bool is_its_own = params.drive_present
                              ? same_serial(logged.drive_serial_number, params.serial_number)
                              : slot == drive && logged.service_time != 0;
  const monitoring_record& known = params.factory_monitor_data;
  return is_its_own && !(same_serial(known.drive_serial_number, logged.drive_serial_number) &&
                         known.service_time >= logged.service_time);
}

uint32_t predicted_failures(uint32_t drive, mp_copy copy) {
  const uint32_t count = mp_get_counter(drive, mp_predictive_failure_errors, copy);
  return count == UINT32_MAX ? 0 : count;  // not available
}

enum class merge_into : uint8_t { one_drive, all_drives };

// What was counted since the start must survive the log's older count.
void merge_predicted_failures(uint32_t drive, uint16_t version, merge_into scope) {
  constexpr uint32_t counter = mp_predictive_failure_errors;
  if (drive_params[drive].mp_control_data[counter] & mp_control_not_maintained) return;
  const uint32_t current = predicted_failures(drive, mp_copy::current);
  uint32_t lifetime = predicted_failures(drive, mp_copy::lifetime);
  if (version < version_with_predictive_count && current == 0) lifetime = 0;
  lifetime = scope == merge_into::all_drives ? lifetime + current : std::max(lifetime, current);
  mp_set_counter(drive, counter, mp_copy::lifetime, lifetime);
  mp_set_counter(drive, counter, mp_copy::current, current);
}

void load_entry(uint32_t drive, const log_image& image, uint32_t index, merge_into scope) {
  drive_params_entry& params = drive_params[drive];
  const uint16_t version = image.version;
  monitoring_record logged = counters_of(image.entries[index]);
  logged.marked_bad_blocks = params.factory_monitor_data.marked_bad_blocks;
  params.factory_monitor_data = logged;
  params.mp_log_word = version >= version_with_trailer ? +image.trailer[index].log_word : 0;
  if (version >= version_with_errors_and_crc)
    load_errors(image.entries[index], params.drive_error_log);

  mp_reset_control_words(drive);
  std::ranges::copy(logged.drive_serial_number, params.power_monitor_data.drive_serial_number);
  std::ranges::copy(logged.drive_identification, params.power_monitor_data.drive_identification);
  params.monitor_saves = image.write_count;
  merge_predicted_failures(drive, version, scope);
}

// A drive that has moved leaves a record behind at its old place.
void drop_other_records_of(uint32_t drive) {
  constexpr char no_serial[sizeof(monitoring_record::drive_serial_number)] = {};
  const bool present = drive_params[drive].drive_present;
  monitoring_record& own = drive_params[drive].factory_monitor_data;
  for (uint32_t place = 0; place < MAX_BMIC_DRIVES; place++) {
    monitoring_record& other = drive_params[place].factory_monitor_data;
    if (same_serial(own.drive_serial_number, no_serial)) return;
    if (place == drive || !same_serial(other.drive_serial_number, own.drive_serial_number))
      continue;
    if (!present && drive_params[place].drive_present) continue;

    const bool other_is_later = own.service_time < other.service_time;
    if (present && other_is_later) own = other;
    std::ranges::fill((!present && other_is_later ? own : other).drive_serial_number, 0);
  }
}

void report_predicted_failures() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    drive_params_entry& params = drive_params[drive];
    if (!params.drive_present || !drive_has_predicted_failure(drive)) continue;
    params.predictive_failure_detected = 1;
    params.predictive_failure_save_tray_data = 1;
    drive_attention_flag = 1;
  }
}

void mp_merge_drive_log(uint32_t source, merge_into scope, const log_image& image) {
  const uint32_t first = scope == merge_into::all_drives ? 0 : source;
  const uint32_t end = scope == merge_into::all_drives ? MAX_BMIC_DRIVES : source + 1;
  const uint32_t group = source / group_size * group_size;
  for (uint32_t drive = first; drive < end; drive++) {
    for (uint32_t i = 0; i < group_size; i++) {
      if (is_news_for(drive, group + i, counters_of(image.entries[i])))
        load_entry(drive, image, i, scope);
    }
  }
  for (uint32_t drive = first; drive < end; drive++) drop_other_records_of(drive);
  report_predicted_failures();
}

void mp_read_drive_log(uint32_t drive, merge_into scope, lreq_struct& request) {
  if (!mp_drive_log_allowed(drive)) return;
  log_transfer log(request);
  if (log.read(drive) && is_usable(log.image)) mp_merge_drive_log(drive, scope, log.image);
}

bool has_own_record(uint32_t drive) {
  const drive_params_entry& params = drive_params[drive];
  return same_serial(params.serial_number, params.factory_monitor_data.drive_serial_number);
}

bool is_configured_and_spinning(uint32_t drive) {
  return drive_params[drive].drive_spin_state == drive_spinning && ris_drive_is_configured(drive);
}

}  // namespace

bool same_serial(const char* a, const char* b) {
  return std::memcmp(a, b, sizeof(monitoring_record::drive_serial_number)) == 0;
}

bool mp_drive_log_allowed(uint32_t drive) {
  return drive < MAX_BMIC_DRIVES && drive_params[drive].drive_present &&
         !IoPathVars.connectors_all_hba && !drive_is_host_side(drive);
}

void mp_write_drive_log(uint32_t drive) {
  stack_lock_guard lock;
  lreq_struct* request = lreq_alloc();
  for (uint32_t each = 0; each < MAX_BMIC_DRIVES; each++) {
    const bool wanted = drive == MAX_BMIC_DRIVES ? is_configured_and_spinning(each) : drive == each;
    // The log of a drive that is being taken in has yet to be read.
    if (!wanted || !mp_drive_log_allowed(each) || each == hot_plug_drive) continue;
    log_transfer log(*request);
    compose(each, log.image);
    log.write(each);
  }
  lreq_free(request);
}

void mp_erase_drive_log(uint32_t drive) {
  stack_lock_guard lock;
  if (mp_drive_log_allowed(drive)) log_transfer(*get_thread_logical()).write(drive);
}

void mp_save_drive_log(uint32_t drive) {
  stack_lock_guard lock;
  const mp_busy_guard busy(mp_log_busy);
  mp_write_drive_log(drive);
}

void mp_read_raid_drive_logs() {
  stack_lock_guard lock;
  lreq_struct* request = lreq_alloc();
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    mp_read_drive_log(drive, merge_into::all_drives, *request);
  }
  lreq_free(request);
}

bool mp_take_spin_up_time(uint32_t drive) {
  constexpr uint16_t longest_unremarkable_start = 50;  // seconds
  const uint16_t time = drive_params[drive].global_spin_up_time;
  if (time > longest_unremarkable_start)
    mp_set_counter(drive, mp_spin_up_time, mp_copy::current, time);
  return time > longest_unremarkable_start;
}

void mp_drive_inserted(uint32_t drive, lreq_struct* request) {
  if (!request) return;
  stack_lock_guard lock;
  if (!has_own_record(drive)) mp_reset_drive(drive, mp_reset::full);
  mp_read_drive_log(drive, merge_into::one_drive, *request);
  if (!has_own_record(drive)) mp_reset_drive(drive, mp_reset::full);
  if (mp_take_spin_up_time(drive)) {
    mp_increment_counter(drive, mp_spin_cycles);
    drive_params[drive].global_spin_up_time = 0;
  }
  constexpr uint8_t seconds_until_monitoring_pass = 6;
  monitor_insert_countdown = seconds_until_monitoring_pass;
}

mp_busy_guard::mp_busy_guard(interlocked<uint8_t>& flag) : flag_(flag) {
  stack_lock_guard lock;
  while (mp_log_busy || mp_command_busy) sleep_ticks(1);
  flag_ = 1;
}

mp_busy_guard::~mp_busy_guard() { flag_ = 0; }
