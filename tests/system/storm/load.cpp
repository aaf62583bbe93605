#include "tests/system/storm/load.h"

#include <algorithm>

#include "host/kernel/machine.h"
#include "src/base/management_codes.h"

using namespace host;

namespace {

std::string text_of(const unit_model& unit, block_span blocks) {
  return "unit " + std::to_string(unit.number) + " blocks " + std::to_string(blocks.first) + "+" +
         std::to_string(blocks.count);
}

}  // namespace

storm_load::storm_load(std::list<unit_model>& units, uint64_t seed)
    : units_(units),
      dice_(seed),
      depth_(dice_.of({1u, 4u, 16u, 48u})),
      largest_(dice_.of({16u, 128u, 700u})),
      threads_(dice_.one_in(3) ? static_cast<unsigned>(dice_.between(4, 8)) : 0),
      stays_in_zone_(dice_.one_in(2)) {}

// Some hosts leave most of a unit unused, and move on slowly.
uint64_t storm_load::within_zone(uint64_t block, uint64_t size) {
  if (!stays_in_zone_) return block;
  if (dice_.one_in(150)) enter_another_zone();
  const uint64_t zone_size = size / zones;
  return zone_ * zone_size + block % zone_size;
}

block_span storm_load::random_blocks(const unit_model& unit) {
  const uint64_t size = unit.layout.blocks;
  const uint64_t count = dice_.between(1, dice_.one_in(3) ? largest_ : 16);
  uint64_t first = within_zone(dice_.below(size), size);
  switch (dice_.below(8)) {
    case 0:
      return unit.rows_of({first, 1});
    case 1:
    case 2:  // a stream, which the cache reads ahead of
      first = next_in_sequence_ % size;
      next_in_sequence_ = first + count;
      first = within_zone(first, size);
      break;
    case 3:
    case 4:  // a hot spot, where commands meet in the same rows and cache lines
      first = (next_in_sequence_ + size - dice_.below(std::min<uint64_t>(size, 256))) % size;
      first = within_zone(first, size);
      break;
  }
  return {first, std::min(count, size - first)};
}

storm_load::crew::crew(storm_load& load) : load_(load) {
  {
    const std::lock_guard lock(load.guard_);
    load.crew_is_wanted_ = load.threads_ > 0;
    load.crew_size_ = load.threads_;
  }
  for (unsigned i = 0; i < load.threads_; i++) {
    current_machine().spawn("host", [&load] { load.submit_for_crew(); });
  }
}

storm_load::crew::~crew() {
  {
    const std::lock_guard lock(load_.guard_);
    load_.crew_is_wanted_ = false;
  }
  load_.changed_.notify_all();
  wait_until(load_.changed_, [this] {
    const std::lock_guard lock(load_.guard_);
    return load_.crew_size_ == 0;
  });
}

void storm_load::submit_for_crew() {
  std::function<void()> submit_next;
  const auto is_called = [&] {
    const std::lock_guard lock(guard_);
    if (to_submit_.empty()) return !crew_is_wanted_;
    submit_next = std::move(to_submit_.front());
    to_submit_.pop_front();
    return true;
  };
  while (wait_until(changed_, is_called) && submit_next) {
    std::exchange(submit_next, {})();
    changed_.notify_all();  // without power the command was lost, and nobody else tells
  }
  const std::lock_guard lock(guard_);
  crew_size_--;
  changed_.notify_all();
}

void storm_load::run(unsigned commands, bool with_writes) {
  const crew submitters(*this);
  for (; commands > 0 && controller_->running(); commands--) {
    unit_model& unit = dice_.among(units_);
    if (left_alone.contains(&unit)) continue;
    if (dice_.one_in(40)) {
      dice_.one_in(4) ? flush_controller() : synchronize(unit);
    } else if (with_writes && dice_.one_in(2)) {
      write(unit, random_blocks(unit));
    } else {
      read(unit, random_blocks(unit));
    }
  }
}

void storm_load::read(unit_model& unit, block_span blocks) {
  // The read must see every write that has been acknowledged by now.
  while (settle_completed()) continue;
  const buffer data(blocks.count * unit_block_size);
  send({kind::read, &unit, blocks, next_moment(), data},
       Unit(*controller_, unit.number).read_command(blocks.first, data));
}

void storm_load::write(unit_model& unit, block_span blocks) {
  const auto overlaps = [&](const request& other) {
    return other.what == kind::write && other.unit == &unit && other.blocks.overlaps(blocks);
  };
  while (std::ranges::any_of(in_flight_, overlaps)) settle_one();
  if (!controller_->running()) return;
  const moment serial = next_moment();
  const buffer data(blocks.count * unit_block_size);
  unit.fill({data.data(), data.size()}, blocks.first, serial);
  unit.write_began(blocks, serial);
  command write = Unit(*controller_, unit.number).write_command(blocks.first, data);
  constexpr uint8_t forced_unit_access = 0x08;  // promises nothing, but takes other roads
  if (dice_.one_in(8)) write.cdb[1] |= forced_unit_access;
  send({kind::write, &unit, blocks, serial, data}, write);
}

void storm_load::synchronize(unit_model& unit) {
  while (settle_completed()) continue;
  send({kind::synchronize, &unit, {}, next_moment()},
       Unit(*controller_, unit.number).synchronize_command());
}

void storm_load::flush_controller() {
  while (settle_completed()) continue;
  send({kind::flush_controller, nullptr, {}, next_moment()},
       management_command(BMIC_FLUSH_CACHE, 0, buffer(4), true));
}

void storm_load::read_everything(unit_model& unit) {
  constexpr uint64_t piece = 512;
  for (uint64_t first = 0; first < unit.layout.blocks; first += piece) {
    const block_span blocks = {first, std::min(piece, unit.layout.blocks - first)};
    if (!unit.may_be_lost(blocks, now_)) {
      read(unit, blocks);
      continue;
    }
    // A read that fails tells nothing about the lost block's neighbours.
    for (uint64_t block = first; block < blocks.end();) {
      uint64_t count = 1;
      while (block + count < blocks.end() && !unit.may_be_lost({block + count - 1, 2}, now_))
        count++;
      read(unit, {block, count});
      block += count;
    }
  }
  drain();
}

void storm_load::read_here_and_there(unit_model& unit, unsigned count) {
  constexpr uint64_t longest = 8;
  for (; count > 0; count--) {
    const uint64_t first = dice_.below(unit.layout.blocks);
    read(unit, {first, std::min(dice_.between(1, longest), unit.layout.blocks - first)});
  }
  drain();
}

void storm_load::crowd(unit_model& unit) {
  const uint64_t start = within_zone(dice_.below(unit.layout.blocks), unit.layout.blocks);
  crowded_ = {start / unit.row_blocks(), dice_.below(unit.layout.strip)};
  crowd_again(unit);
}

void storm_load::crowd_again(unit_model& unit) {
  constexpr unsigned crowd_size = 48, rows = 8, longest = 8;
  const unsigned usual_depth = std::exchange(depth_, crowd_size);
  const auto [first_row, place_in_strip] = crowded_;
  for (unsigned i = 0; i < crowd_size && controller_->running(); i++) {
    const uint64_t row = first_row + dice_.below(rows);
    const uint64_t strip = dice_.below(unit.data_members());
    const uint64_t first = row * unit.row_blocks() + strip * unit.layout.strip + place_in_strip;
    if (first >= unit.layout.blocks) continue;
    const block_span blocks = {first,
                               std::min(dice_.between(1, longest), unit.layout.blocks - first)};
    dice_.one_in(2) ? write(unit, blocks) : read(unit, blocks);
  }
  depth_ = usual_depth;
}

void storm_load::flood(unit_model& unit) {
  constexpr unsigned flood_size = 250;
  const unsigned usual_depth = std::exchange(depth_, flood_size);
  const uint64_t distance = 1 + unit.layout.blocks / flood_size;
  for (uint64_t first = dice_.below(distance); first < unit.layout.blocks && controller_->running();
       first += distance) {
    write(unit, {first, 1});
  }
  depth_ = usual_depth;
}

void storm_load::write_into_zone(unit_model& unit, uint64_t zone) {
  const uint64_t zone_size = unit.layout.blocks / zones;
  write(unit, {zone * zone_size + dice_.below(zone_size), 1});
}

// Whoever trusts parity that was never made shows it by such writes.
void storm_load::write_into_every_zone(unit_model& unit) {
  for (uint64_t zone = 0; zone < zones; zone++) write_into_zone(unit, zone);
}

void storm_load::excuse_writes(const unit_model& unit, block_span blocks) {
  for (request& each : in_flight_) {
    if (each.what == kind::write && each.unit == &unit && each.blocks.overlaps(blocks))
      each.is_excused = true;
  }
}

void storm_load::fragment(command& command) {
  const size_t size = command.data->size();
  const size_t grain = dice_.of({8u, 512u, 4096u});
  const size_t pieces = dice_.between(2, 64);
  command.elements.emplace();
  for (size_t at = 0; at < size;) {
    size_t length = std::min(size - at, grain * dice_.between(1, 2 * size / pieces / grain + 1));
    if (command.elements->size() + 1 == pieces) length = size - at;
    command.elements->push_back({command.data->bus_address(at), static_cast<uint32_t>(length), 0});
    at += length;
  }
}

void storm_load::send(request sent, command command) {
  if (sent.data && dice_.one_in(4)) fragment(command);
  const auto place = in_flight_.insert(in_flight_.end(), std::move(sent));
  std::unique_lock lock(guard_);
  if (crew_is_wanted_) {
    to_submit_.push_back([=, this] { submit(place, command); });
    lock.unlock();
    changed_.notify_all();
  } else {
    lock.unlock();
    submit(place, command);
  }
  while (in_flight_.size() > depth_) settle_one();
}

bool storm_load::takes_mailbox(const command& command) {
  const std::lock_guard lock(guard_);
  if (!mailbox || mailbox_is_taken_) return false;
  if (command.data && command.data->size() > mailbox->data_room()) return false;
  sent_by_mailbox++;
  return mailbox_is_taken_ = true;
}

void storm_load::submit(std::list<request>::iterator place, const command& command) {
  const auto complete = [this, place](const reply& answer) {
    const std::lock_guard lock(guard_);
    place->answer = answer;
    completed_.push_back(place);
    changed_.notify_all();
  };
  if (!takes_mailbox(command)) return controller_->submit(command, complete);
  current_machine().spawn("management processor", [=, this, &processor = *mailbox] {
    const std::optional<reply> answer = processor.run(command, longest_command);
    {
      const std::lock_guard lock(guard_);
      mailbox_is_taken_ = false;
    }
    // Without an answer from a controller that runs, the command never ends.
    if (answer || !controller_->running()) complete(answer.value_or(reply{.lost = true}));
  });
}

// Disks that refuse all writes may need a reset of their link, and so a second, for each.
std::chrono::seconds storm_load::longest_answer() const {
  return std::ranges::any_of(units_, &unit_model::may_fail) ? 6 * longest_command : longest_command;
}

// Disks that don't tell which queued command has failed are reset after each error. Beside them,
// commands for lost blocks wait for one after the other, up to a minute for each.
std::chrono::minutes storm_load::time_for_lost_blocks() const {
  return std::chrono::minutes(std::ranges::count_if(in_flight_, [](const request& each) {
    return each.unit && each.unit->may_be_lost(each.blocks, each.began);
  }));
}

void storm_load::drain() {
  while (!in_flight_.empty()) settle_one();
}

// False when no command has completed.
bool storm_load::settle_completed() {
  std::unique_lock lock(guard_);
  if (completed_.empty()) return false;
  const std::list<request>::iterator place = completed_.front();
  completed_.pop_front();
  lock.unlock();
  const request done = std::move(*place);
  in_flight_.erase(place);
  settle(done);
  return true;
}

void storm_load::settle_one() {
  const auto settled = [this] {
    if (!controller_->running()) controller_->cut_power();  // fails what is in flight
    return settle_completed();
  };
  if (wait_until(changed_, settled, longest_answer())) return;
  if (wait_until(changed_, settled, time_for_lost_blocks())) return;
  const request& oldest = in_flight_.front();
  throw broken_promise{"the command of moment " + std::to_string(oldest.began) + " for " +
                       (oldest.unit ? text_of(*oldest.unit, oldest.blocks) : "the controller") +
                       " doesn't end"};
}

void storm_load::require_lost(const request& failed, block_span blocks) {
  const bool unrecovered = failed.answer.sense_key() == 3 && failed.answer.asc() == 0x11;
  if (unrecovered && (failed.is_excused || failed.unit->may_be_lost(blocks, failed.began))) return;
  throw broken_promise{std::string(failed.what == kind::read ? "the read" : "the write") +
                       " of moment " + std::to_string(failed.began) + " for " +
                       text_of(*failed.unit, failed.blocks) + " failed: " + failed.answer.text()};
}

void storm_load::settle(const request& done) {
  if (done.what == kind::read) return settle_read(done);
  if (done.what == kind::write) return settle_write(done);
  if (done.answer.lost) return;
  for (unit_model& unit : units_) {
    if (done.unit && done.unit != &unit) continue;
    // A flush may fail with a disk that is just leaving: then it promises nothing.
    if (!done.answer.good()) {
      on_failed_flush(unit);
    } else if (done.what == kind::flush_controller) {
      unit.drained(done.began);
    } else {
      unit.flushed(done.began);
    }
  }
}

void storm_load::settle_read(const request& done) {
  if (done.answer.lost) return;
  if (!done.answer.good()) {
    if (done.unit->may_fail) return;
    reads_of_lost_blocks++;
    require_lost(done, done.blocks);
    return on_lost_read(done.blocks);
  }
  const std::string wrong =
      done.unit->check_read(done.blocks.first, {done.data->data(), done.data->size()}, done.began);
  require(wrong.empty(), wrong);
  blocks_checked += done.blocks.count;
}

void storm_load::settle_write(const request& done) {
  unit_model& unit = *done.unit;
  const bool good = done.answer.good();
  // A good answer may have been on its way here while a disk lost its cache, and this write.
  if (good && !unit.has_lost_caches_since(done.began)) {
    unit.write_succeeded(done.blocks, done.began, next_moment());
    return on_write(unit, done.blocks);
  }
  if (!good && !done.answer.lost && !unit.may_fail)
    require_lost(done, unit.whole_rows_of(done.blocks));
  unit.write_broke_off(done.blocks, next_moment());
  on_broken_write();
}
