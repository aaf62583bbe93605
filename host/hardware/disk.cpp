#include "host/hardware/disk.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <stdexcept>
#include <utility>

#include "host/hardware/ata_pages.h"
#include "src/base/byte_order.h"

namespace host {

using namespace std::chrono_literals;

namespace {

enum log_address : uint8_t { directory_log = 0x00, statistics_log = 0x04 };

constexpr uint8_t not_queued = 0x80;
constexpr uint8_t forced_unit_access = 0x80;  // in the device byte of a queued write

struct microcode_header {
  char mark[8];
  char revision[8];
  le32 blocks;
};
constexpr std::string_view microcode_mark = "MICROCOD";

std::optional<microcode_header> read_header(const std::vector<uint8_t>& image) {
  microcode_header header;
  if (image.size() < sizeof header) return std::nullopt;
  std::memcpy(&header, image.data(), sizeof header);
  if (std::string_view(header.mark, sizeof header.mark) != microcode_mark) return std::nullopt;
  return header;
}

ata_outcome failed_at(uint64_t lba, uint8_t error) {
  return {.status = status_failed, .error = error, .lba = lba};
}

std::filesystem::path label_of(std::filesystem::path file) { return file += ".label"; }

}  // namespace

std::vector<uint8_t> disk_microcode(const std::string& revision, uint32_t blocks) {
  microcode_header header{.mark = {}, .revision = {}, .blocks = blocks};
  microcode_mark.copy(header.mark, sizeof header.mark);
  revision.copy(header.revision, sizeof header.revision);
  std::vector<uint8_t> image(blocks * 512);
  std::memcpy(image.data(), &header, sizeof header);
  return image;
}

disk::disk(ahci_port& bay, unsigned number, const disk_options& options,
           const std::filesystem::path& file)
    : sata_drive(bay), file_(file), serial_(number * 1000 + 1) {
  begin(options);
  load_label();
  if (options.plugged) plug();
}

disk::~disk() { unplug(); }

void disk::begin(const disk_options& options) {
  options_ = options;
  medium_.reset();
  medium_ = std::make_unique<disk_medium>(options.size, options.block_size, file_);
  rotating_timing_ = rotating_timing(medium_->blocks() * options.block_size, random_());
  marked_ = {};
  health_ = {};
  slow_ = {};
  logs_.clear();
}

// The label: a line for each thing that belongs to the disk, with its name and value.
void disk::load_label() {
  if (file_.empty()) return;
  std::ifstream label(label_of(file_));
  for (std::string name; label >> name;) {
    if (uint64_t number; name == "serial") {
      label >> serial_;
    } else if (name == "revision") {
      std::getline(label.ignore(), options_.revision);
    } else if (uint64_t count; name == "unreadable" && label >> number >> count) {
      medium_->unreadable().add(number, count);
    } else if (name == "marked" && label >> number >> count) {
      marked_.add(number, count);
    } else {
      throw std::runtime_error(label_of(file_).string() + ": unknown word: " + name);
    }
  }
  save_label();
}

void disk::save_label() {
  labelled_unreadable_ = medium_->unreadable();
  if (file_.empty()) return;
  std::ofstream label(label_of(file_));
  label << "serial " << serial_ << "\nrevision " << options_.revision << '\n';
  for (const auto& [first, end] : labelled_unreadable_.ends())
    label << "unreadable " << first << ' ' << end - first << '\n';
  for (const auto& [first, end] : marked_.ends())
    label << "marked " << first << ' ' << end - first << '\n';
  if (!label.flush()) throw std::runtime_error("can't write " + label_of(file_).string());
}

std::string disk::serial_number() const {
  const std::lock_guard hold(guard_);
  return identity().serial_number;
}

uint64_t disk::blocks() const {
  const std::lock_guard hold(guard_);
  return medium_->blocks();
}

void disk::replace() {
  disk_options same_kind = options_;
  same_kind.serial_number.clear();
  replace(same_kind);
}

void disk::replace(const disk_options& options) {
  unplug();
  {
    const std::lock_guard hold(guard_);
    serial_++;
    if (!file_.empty()) std::filesystem::remove(file_);
    begin(options);
    save_label();
  }
  if (on_replace) on_replace();
  plug(2s);
}

void disk::swap() {
  unplug();
  {
    const std::lock_guard hold(guard_);
    take_files_of_kept_disk();
    begin(options_);
    load_label();
  }
  if (on_replace) on_replace();
  plug(2s);
}

// At the first swap none is kept: a new disk begins without files. Its serial number must not be
// one that replace() will give the old disk's successors.
void disk::take_files_of_kept_disk() {
  constexpr uint32_t most_successors = 500;
  const std::filesystem::path kept = file_.string() + ".kept", moving = file_.string() + ".moving";
  const bool is_new = !exists(kept);
  for (const auto name_of : {+[](std::filesystem::path file) { return file; }, label_of}) {
    rename(name_of(file_), name_of(moving));
    if (!is_new) rename(name_of(kept), name_of(file_));
    rename(name_of(moving), name_of(kept));
  }
  if (is_new) serial_ += most_successors;
}

// What tests see and do

void disk::make_unreadable(block first, uint64_t count) {
  const std::lock_guard hold(guard_);
  spoil_physical_blocks(first.number, count);
  save_label();
}

void disk::make_slow(block first, uint64_t count, nanoseconds each) {
  const std::lock_guard hold(guard_);
  slow_ = {first.number, first.number + count, each};
}

uint64_t disk::blocks_of_physical() const {
  return std::max(options_.physical_block_size / options_.block_size, 1u);
}

void disk::spoil_physical_blocks(uint64_t first, uint64_t count) {
  if (count == 0) return;
  const uint64_t each = blocks_of_physical();
  const uint64_t before = std::min(first, (first + options_.alignment) % each);
  const uint64_t behind = (each - (first + count + options_.alignment) % each) % each;
  medium_->unreadable().add(first - before, before + count + behind);
  marked_.remove(first - before, before + count + behind);
}

// A physical block of which only some blocks are unreadable isn't damaged: the disk was told to
// report those as bad, and can still write it in parts.
bool disk::is_damaged(uint64_t physical_block) const {
  const uint64_t each = blocks_of_physical();
  const uint64_t end = (physical_block + 1) * each - options_.alignment;
  const uint64_t first = end - std::min(end, each);
  bool any = false;
  for (uint64_t number = first; number < end; number++) {
    if (medium_->unreadable().find(number, 1) != number) return false;
    any |= !knows_as_marked(number);
  }
  return any;
}

bool disk::knows_as_marked(uint64_t number) const {
  return !options_.tries_marked_blocks && marked_.find(number, 1) == number;
}

// The block that a write is refused for, since it covers only a part of a damaged physical one.
std::optional<uint64_t> disk::refused_block_of(uint64_t first, uint64_t count) const {
  if (!options_.refuses_partial_repair) return {};
  const uint64_t each = blocks_of_physical();
  const uint64_t end = first + count;
  const uint64_t head = (first + options_.alignment) % each;
  if (head && is_damaged((first + options_.alignment) / each)) return first;
  const uint64_t tail = (end + options_.alignment) % each;
  if (tail && is_damaged((end + options_.alignment) / each)) return std::max(first, end - tail);
  return {};
}

bool disk::readable(block first, uint64_t count) const {
  const std::lock_guard hold(guard_);
  return medium_->unreadable().find(first.number, count) == first.number + count;
}

void disk::heal() {
  const std::lock_guard hold(guard_);
  medium_->unreadable() = {};
  slow_ = {};
  save_label();
}

std::vector<uint8_t> disk::dump(block first, uint64_t count) const {
  const std::lock_guard hold(guard_);
  return medium_->look_at(first.number, count);
}

void disk::overwrite(block first, std::span<const uint8_t> data) {
  const std::lock_guard hold(guard_);
  medium_->overwrite(first.number, data);
}

void disk::set_health(const disk_health& health) {
  const std::lock_guard hold(guard_);
  health_ = health;
}

void disk::set_log(uint8_t address, std::vector<uint8_t> pages) {
  const std::lock_guard hold(guard_);
  logs_[address] = std::move(pages);
}

void disk::at_power_loss(unflushed fate) {
  const std::lock_guard hold(guard_);
  fate_ = fate;
}

// The drive

uint32_t disk::signature() const {
  return options_.zones == zone_model::host_managed ? 0xABCD0101 : 0x00000101;
}

void disk::reset_link() {
  sata_drive::reset_link();
  const std::lock_guard hold(guard_);
  options_.pace.finishes_before_reset ? forget_waiting_work() : forget_work();
  waiting_writes_ = {};
  queue_error_.reset();
  if (!options_.keeps_settings) write_cache_ = true;
}

void disk::lose_power() {
  const std::lock_guard hold(guard_);
  forget_work();
  waiting_writes_ = {};
  motor_stands_ = true;
  medium_->lose_power(fate_, random_);
  write_cache_ = true;
  activate_microcode();
  if (medium_->unreadable() != labelled_unreadable_) save_label();
}

// The disk has a write already that comes first. What that leaves of a damaged physical block is
// reported at once.
bool disk::is_written_first(uint64_t number) const {
  if (options_.refuses_partial_repair) return waiting_writes_.find(number, 1) == number;
  const uint64_t each = blocks_of_physical();
  const uint64_t end = ((number + options_.alignment) / each + 1) * each - options_.alignment;
  const uint64_t first = end - std::min(end, each);
  return waiting_writes_.find(first, end - first) != end;
}

nanoseconds disk::effort_for(const ata_command& command) const {
  const bool reads = command.reads_blocks() || command.opcode == ata_read_verify;
  if (!reads) return {};
  const uint64_t end = command.lba + command.blocks(), each = blocks_of_physical();
  const uint64_t slow = std::max(command.lba, slow_.first), slow_end = std::min(end, slow_.end);
  const uint64_t slow_ones = slow < slow_end ? (slow_end - 1) / each - slow / each + 1 : 0;
  const nanoseconds effort = slow_.each * static_cast<int>(slow_ones);
  if (options_.read_effort == nanoseconds{}) return effort;
  const uint64_t bad = medium_->unreadable().find(command.lba, command.blocks());
  const bool tries = bad < end && !is_written_first(bad) && !knows_as_marked(bad) &&
                     is_damaged((bad + options_.alignment) / each);
  return tries ? effort + options_.read_effort : effort;
}

// When a command ends for which a disk may take much longer than for a plain read or write; else 0.
nanoseconds disk::end_of_odd(const ata_command& command) {
  const drive_pace& pace = options_.pace;
  const auto part_of = [this](nanoseconds longest) {
    return longest / 1024 * static_cast<int>(random_() % 1024);
  };
  // While it tries, it does nothing else, as real disks do.
  if (const nanoseconds effort = effort_for(command); effort != nanoseconds{})
    return keep_busy(effort);
  // What comes during a pause waits for its end, and doesn't make it longer.
  if (pace.longest_pause > 0ns && random_() % pace.commands_per_pause == 0 && busy_until_ <= now())
    return keep_busy(1s + part_of(pace.longest_pause - 1s));
  if (command.opcode == ata_flush_cache && pace.longest_flush > 0ns &&
      random_() % pace.flushes_per_long_one == 0)
    return keep_busy(part_of(pace.longest_flush));
  const bool asks = command.opcode == ata_identify_device || command.opcode == ata_read_log ||
                    command.opcode == ata_read_log_dma || command.opcode == ata_smart;
  if (asks && pace.question > 0ns) return std::max(busy_until_, now()) + part_of(pace.question);
  const bool waits = busy_until_ != 0ns && now() < busy_until_;
  return waits ? busy_until_ + 1ms : 0ns;
}

nanoseconds disk::end_of(const ata_command& command) {
  const bool may_heal = options_.read_effort > 0ns && command.writes_blocks();
  if (may_heal) waiting_writes_.add(command.lba, command.blocks());
  if (const nanoseconds end = end_of_odd(command); end != nanoseconds{}) return end;
  if (!options_.takes_real_time) return sata_drive::end_of(command);
  return options_.solid_state ? solid_state_timing_.end_of(work_of(command, now())) : until_chosen;
}

chosen_command disk::choose(std::span<const waiting_command> waiting) {
  const std::lock_guard hold(guard_);
  std::vector<timed_command> work;
  for (const auto& [command, since] : waiting) work.push_back(work_of(*command, since));
  const chosen_command chosen = rotating_timing_.choose(work);
  const nanoseconds begin = now() < busy_until_ ? busy_until_ + 1ms : 0ns;  // see end_of_odd()
  return {chosen.index, delayed(std::max(chosen.end, begin))};
}

timed_command disk::work_of(const ata_command& command, nanoseconds since) const {
  if (command.opcode == ata_flush_cache) return {.kind = timed_command::flush, .since = since};
  if (!command.names_blocks() || !takes_blocks_of(command))
    return {.kind = timed_command::other, .since = since};
  const auto kind = !command.writes_blocks() ? timed_command::read
                    : caches(command)        ? timed_command::cached_write
                                             : timed_command::write;
  return {kind, command.lba * block_size(), uint64_t{command.blocks()} * block_size(), since};
}

ata_outcome disk::run(const ata_command& command, dma_buffer& data) {
  const std::lock_guard hold(guard_);
  if (options_.read_effort > 0ns && command.writes_blocks())
    waiting_writes_.remove(command.lba, command.blocks());
  if (queue_error_ && !command.asks_for_queue_error()) return aborted;
  if (command.among_queued) {
    queue_error_ = {not_queued, aborted};
    return aborted;
  }
  const dma_buffer from_start = data;
  const bool has_place = !command.queued || command.count >> 3 < options_.queue_places;
  const std::optional<ata_outcome> planned =
      has_place ? planned_failure(command) : std::optional(aborted);
  const ata_outcome outcome = planned ? *planned : carry_out(command, data);
  if (planned && command.writes_blocks())
    write_some(command, dma_buffer(from_start).take(size_t{command.blocks()} * block_size()));
  // The disk tells of each such block once. The next flush goes on behind it.
  if (command.opcode == ata_flush_cache && outcome.error == error_uncorrectable)
    medium_->lose_cached_block();
  if (!outcome.failed()) spoil_delivery(command, from_start, data.moved());
  if (outcome.failed() && command.queued) {
    queue_error_ = {static_cast<uint8_t>(command.count >> 3), outcome};
    forget_work();  // of the whole queue
  }
  if (medium_->unreadable() != labelled_unreadable_) save_label();
  return outcome;
}

void disk::run_until_power_fails(const ata_command& command, dma_buffer& data) {
  {
    const std::lock_guard hold(guard_);
    const bool scatters = fate_ == unflushed::scattered || fate_ == unflushed::scattered_and_torn;
    // This write shares the fate of those in the cache.
    if (scatters && command.writes_blocks() && takes_blocks_of(command))
      return medium_->write(command.lba, command.blocks(), data, true);
  }
  sata_drive::run_until_power_fails(command, data);
}

void disk::land_in_part(const ata_command& command, std::span<const uint8_t> data) {
  const std::lock_guard hold(guard_);
  write_some(command, data);
  if (medium_->unreadable() != labelled_unreadable_) save_label();
}

void disk::write_some(const ata_command& command, std::span<const uint8_t> data) {
  if (takes_blocks_of(command)) medium_->write_some(command.lba, data, caches(command), random_);
}

bool disk::takes_blocks_of(const ata_command& command) const {
  return !options_.locked && command.lba + command.blocks() <= medium_->blocks();
}

bool disk::caches(const ata_command& write) const {
  return write_cache_ && !(write.queued && write.device & forced_unit_access);
}

ata_outcome disk::carry_out(const ata_command& command, dma_buffer& data) {
  switch (command.opcode) {
    case ata_read_queued:
    case ata_write_queued:
      return command.queued ? access_blocks(command, data) : aborted;
    case ata_read_dma:
    case ata_write_dma:
    case ata_read_verify:
    case ata_write_uncorrectable:
      return access_blocks(command, data);
    case ata_flush_cache:
      medium_->flush();
      return {};
    case ata_set_features:
      return set_features(command.features);
    case ata_check_power_mode:
      return {.count = 0xFF};  // awake
    case ata_identify_device:
      data.put(identify_page(options_, identity()));
      return {.programmed_io = true};
    case ata_read_log_dma:
      if (!options_.logs_by_dma) return aborted;
      [[fallthrough]];
    case ata_read_log:
      return read_log(command, data);
    case ata_smart:
      return smart(command, data);
    case ata_download_microcode:
      return take_microcode(command, data);
  }
  return aborted;
}

ata_outcome disk::access_blocks(const ata_command& command, dma_buffer& data) {
  const uint64_t first = command.lba;
  const uint64_t count = command.blocks();
  if (options_.locked) return aborted;
  if (first + count > medium_->blocks()) return failed_at(first, error_no_such_block);

  uint64_t bad = first + count;
  switch (command.opcode) {
    case ata_read_queued:
    case ata_read_dma:
      bad = first + medium_->read(first, count, data);
      if (bad != medium_->unreadable().find(first, count)) return {};  // the port's problem
      break;
    case ata_write_queued:
    case ata_write_dma:
      if (const std::optional<uint64_t> refused = refused_block_of(first, count))
        return failed_at(*refused, error_uncorrectable);
      medium_->write(first, count, data, caches(command));
      break;
    case ata_read_verify:
      bad = medium_->unreadable().find(first, count);
      break;
    case ata_write_uncorrectable: {
      constexpr uint8_t to_be_reported = 0x55, silent = 0xAA;
      if (command.features != to_be_reported && command.features != silent) return aborted;
      if (command.features == to_be_reported) {
        spoil_physical_blocks(first, count);
      } else {
        medium_->unreadable().add(first, count);
        marked_.add(first, count);
      }
      break;
    }
  }
  if (bad == first + count) return {};
  if (options_.misnames_bad_blocks && command.reads_blocks() && random_() % 4 == 0)
    bad -= std::min<uint64_t>(bad - first, 1 + random_() % 4);
  return failed_at(bad, error_uncorrectable);
}

ata_outcome disk::set_features(uint16_t feature) {
  enum : uint8_t { write_cache_on = 0x02, write_cache_off = 0x82 };
  if (feature != write_cache_on && feature != write_cache_off) return aborted;
  write_cache_ = feature == write_cache_on || options_.keeps_cache_on;
  if (!write_cache_) medium_->flush();
  return {};
}

disk_identity disk::identity() const {
  return {.serial_number = options_.serial_number.empty()
                               ? "SIM" + std::to_string(100'000'000 + serial_)
                               : options_.serial_number,
          .revision = options_.revision,
          .world_wide_name = 0x5020'0000'0000'0000u + serial_,
          .blocks = medium_->blocks(),
          .write_cache = write_cache_};
}

// Firmware

ata_outcome disk::take_microcode(const ata_command& command, dma_buffer& data) {
  enum : uint8_t { in_parts = 0x03, whole = 0x07, in_parts_for_later = 0x0E, activate = 0x0F };
  const size_t length = ((command.count & 0xFF) | command.lba_byte(0) << 8) * size_t{512};
  const size_t offset = (command.lba_byte(1) | command.lba_byte(2) << 8) * size_t{512};
  const auto mode = static_cast<uint8_t>(command.features);
  if (mode == activate) return activate_microcode() ? ata_outcome{} : aborted;
  if (mode != in_parts && mode != whole && mode != in_parts_for_later) return aborted;

  if (mode == whole || offset == 0) microcode_.clear();
  if (mode != whole && offset != microcode_.size()) return aborted;
  for (size_t end = microcode_.size() + length; microcode_.size() < end;) {
    const std::span<uint8_t> piece = data.next(end - microcode_.size());
    if (piece.empty()) return {};  // the port's problem
    microcode_.insert(microcode_.end(), piece.begin(), piece.end());
  }
  const std::optional<microcode_header> header = read_header(microcode_);
  if (!header && options_.takes_any_firmware) return {};
  if (!header || microcode_.size() > header->blocks * 512 ||
      (mode == whole && microcode_.size() < header->blocks * 512)) {
    microcode_.clear();
    return aborted;
  }
  if (mode != in_parts_for_later) activate_microcode();
  return {};
}

// False when there is no complete image.
bool disk::activate_microcode() {
  const std::optional<microcode_header> header = read_header(microcode_);
  if (!header && options_.takes_any_firmware) return !std::exchange(microcode_, {}).empty();
  if (!header || microcode_.size() < header->blocks * 512) return false;
  options_.revision.assign(header->revision, strnlen(header->revision, sizeof header->revision));
  microcode_.clear();
  save_label();
  return true;
}

// Logs

ata_outcome disk::smart(const ata_command& command, dma_buffer& data) {
  enum : uint8_t {
    read_data = 0xD0,
    read_thresholds = 0xD1,
    self_test = 0xD4,
    read_log = 0xD5,
    status = 0xDA
  };
  constexpr uint64_t good = 0xC24F00, failing = 0x2CF400;
  constexpr uint8_t temperature_log = 0xE0;
  if ((command.lba & 0xFFFF00) != good) return aborted;
  switch (command.features) {
    case status:
      return {.lba = health_.failing ? failing : good};
    case self_test:
      return {};
    case read_data:
      data.put(smart_attributes(health_, options_.solid_state));
      break;
    case read_thresholds:
      data.put(smart_thresholds(options_.solid_state));
      break;
    case read_log:
      if (command.lba_byte(0) != temperature_log) return aborted;
      data.put(temperature_status(health_));
      break;
    default:
      return aborted;
  }
  return {.programmed_io = true};
}

ata_outcome disk::read_log(const ata_command& command, dma_buffer& data) {
  const uint8_t address = command.lba_byte(0);
  if (address == queue_error_log && !options_.queue_errors_logged) return aborted;
  const unsigned first = command.lba_byte(1) | command.lba_byte(4) << 8;
  for (unsigned i = 0; i < command.blocks(); i++) {
    const std::optional<ata_page> page = log_page(address, first + i);
    if (!page) return aborted;
    data.put(*page);
  }
  if (address == queue_error_log) queue_error_.reset();
  return {.programmed_io = command.opcode == ata_read_log};
}

std::optional<ata_page> disk::log_page(uint8_t address, unsigned number) const {
  if (const auto found = logs_.find(address); found != logs_.end()) {
    ata_page page{};
    if ((number + 1) * page.size() > found->second.size()) return std::nullopt;
    std::copy_n(&found->second[number * page.size()], page.size(), page.begin());
    return page;
  }
  switch (address) {
    case directory_log:
      return number == 0 ? std::optional(directory_page()) : std::nullopt;
    case statistics_log:
      return statistics_page(number, health_, options_.solid_state);
    case queue_error_log:
      return number == 0 ? std::optional(queue_error_page()) : std::nullopt;
  }
  return std::nullopt;
}

ata_page disk::directory_page() const {
  std::array<le16, 256> pages{};
  pages[directory_log] = 1;  // its version
  pages[statistics_log] = 8;
  pages[queue_error_log] = 1;
  for (const auto& [address, log] : logs_) pages[address] = static_cast<uint16_t>(log.size() / 512);
  return std::bit_cast<ata_page>(pages);
}

ata_page disk::queue_error_page() const {
  ata_page page{not_queued};
  if (queue_error_) {
    const ata_outcome& outcome = queue_error_->outcome;
    page[0] = queue_error_->tag;
    page[2] = outcome.status;
    page[3] = outcome.error;
    constexpr uint8_t places[] = {4, 5, 6, 8, 9, 10};
    for (unsigned i = 0; i < 6; i++) page[places[i]] = static_cast<uint8_t>(outcome.lba >> 8 * i);
  }
  close_with_sum(page);
  return page;
}

}  // namespace host
