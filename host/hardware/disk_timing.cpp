#include "host/hardware/disk_timing.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace host {

using namespace std::chrono_literals;

namespace {

constexpr nanoseconds turn = 8330us;
constexpr nanoseconds byte_on_medium = 5ns;  // 200 MB/s
constexpr nanoseconds longest_wait = 900ms;  // then it is served within the second
constexpr uint64_t look_ahead_size = 2 << 20;
constexpr uint64_t look_back_size = 2 << 20;
constexpr uint64_t write_cache_size = 2 << 20;

nanoseconds at_rate(uint64_t bytes, uint64_t megabytes_per_second) {
  return nanoseconds(bytes * 1000 / megabytes_per_second);
}

nanoseconds on_medium(uint64_t bytes) { return static_cast<int64_t>(bytes) * byte_on_medium; }

// What a rotating disk's electronics and its link take.
nanoseconds without_medium(const timed_command& command) {
  return 20us + at_rate(command.bytes, 560);
}

}  // namespace

nanoseconds solid_state_timing::end_of(const timed_command& command) {
  const bool writes =
      command.kind == timed_command::write || command.kind == timed_command::cached_write;
  link_free_ =
      std::max(link_free_, command.since) +
      (writes ? 7700ns + at_rate(command.bytes, 530) : 3300ns + at_rate(command.bytes, 560));
  return link_free_ + (writes ? 30us : 100us);
}

rotating_timing::rotating_timing(uint64_t size, uint64_t seed)
    : size_(size), first_angle_(std::mt19937_64(seed)() % turn.count()) {}

chosen_command rotating_timing::choose(std::span<const timed_command> waiting) {
  nanoseconds time = now();
  use_idle_time(end_of_idle_time(time, waiting));
  while (true) {
    const auto quick =
        std::ranges::find_if(waiting, [this](const auto& each) { return needs_no_head(each); });
    if (quick != waiting.end()) {
      serve_from_memory(*quick);
      if (quick->kind == timed_command::flush) time = std::max(time, head_free_);
      return {static_cast<size_t>(quick - waiting.begin()), time + without_medium(*quick)};
    }
    const auto nearest =
        std::ranges::min_element(waiting, {}, [this](const auto& each) { return rank(each); });
    if (const auto dirty = next_dirty(); dirty != dirty_.end() && rank(*dirty) < rank(*nearest)) {
      destage(dirty);
      time = std::max(time, head_free_);
      continue;
    }
    access(*nearest);
    return {static_cast<size_t>(nearest - waiting.begin()), std::max(time, head_free_)};
  }
}

// With a command in the queue the head goes straight on, though the disk is only asked a little
// later what comes next. Otherwise it would lose a turn after each one. Whoever has waited for
// longer than a turn was held up by something else.
nanoseconds rotating_timing::end_of_idle_time(nanoseconds time,
                                              std::span<const timed_command> waiting) {
  const auto first = std::ranges::min_element(waiting, {}, &timed_command::since);
  return std::max(first->since, time - turn);
}

// What the disk has done by itself since it was last asked.
void rotating_timing::use_idle_time(nanoseconds until) {
  while (!dirty_.empty() && head_free_ < until) destage(next_dirty());
  if (head_free_ >= until) return;
  if (looks_ahead_) {
    const uint64_t room = std::min(asked_for_ + look_ahead_size, size_) - head_;
    const uint64_t passed = (until - head_free_) / byte_on_medium;
    buffer_end_ = head_ += std::min(passed, room);
    // Not rounded up to `until`: a head that reads on doesn't have to wait for a turn.
    if (passed <= room) return void(head_free_ += on_medium(passed));
  }
  head_free_ = until;
}

bool rotating_timing::needs_no_head(const timed_command& command) const {
  switch (command.kind) {
    case timed_command::read:
      return first_from_medium(command) >= command.offset + command.bytes;
    case timed_command::cached_write:
      return dirty_bytes_ + command.bytes <= write_cache_size;
    case timed_command::write:
      return false;
    case timed_command::flush:
      return dirty_.empty();
    case timed_command::other:
      break;
  }
  return true;
}

void rotating_timing::serve_from_memory(const timed_command& command) {
  if (command.kind == timed_command::read) note_buffered_read(command);
  if (command.kind != timed_command::cached_write) return;
  dirty_.push_back({timed_command::write, command.offset, command.bytes, command.since});
  dirty_bytes_ += command.bytes;
}

void rotating_timing::note_buffered_read(const timed_command& command) {
  asked_for_ = std::max(asked_for_, command.offset + command.bytes);
  buffer_begin_ = std::max(buffer_begin_, asked_for_ - std::min(asked_for_, look_back_size));
}

bool rotating_timing::begins_in_buffer(const timed_command& command) const {
  return command.kind == timed_command::read && command.offset >= buffer_begin_ &&
         command.offset <= buffer_end_;
}

uint64_t rotating_timing::first_from_medium(const timed_command& command) const {
  return begins_in_buffer(command) ? buffer_end_ : command.offset;
}

// The angle of the disk follows the clock: a block comes by once in a turn.
nanoseconds rotating_timing::arrival_at(const timed_command& command) const {
  const uint64_t target = first_from_medium(command);
  const uint64_t distance = std::max(target, head_) - std::min(target, head_);
  const bool same_track = on_medium(distance) < turn;
  const auto seek = 500us + 14500us * std::sqrt(static_cast<double>(distance) / size_);
  const nanoseconds on_track =
      head_free_ + (same_track ? 0ns : std::chrono::duration_cast<nanoseconds>(seek));
  return on_track + ((first_angle_ + on_medium(target) - on_track) % turn + turn) % turn;
}

// The lowest goes first: whoever has waited too long, else whom the head reaches first. A command
// that waits for the write cache goes behind all that is in it.
nanoseconds rotating_timing::rank(const timed_command& command) const {
  const bool waits_for_cache =
      command.kind == timed_command::flush ||
      (command.kind == timed_command::cached_write && command.bytes <= write_cache_size);
  if (waits_for_cache) return nanoseconds::max();
  return head_free_ - command.since > longest_wait ? command.since : arrival_at(command);
}

std::vector<timed_command>::iterator rotating_timing::next_dirty() {
  return std::ranges::min_element(dirty_, {}, [this](const auto& each) { return rank(each); });
}

void rotating_timing::destage(std::vector<timed_command>::iterator write) {
  access(*write);
  dirty_bytes_ -= write->bytes;
  dirty_.erase(write);
}

void rotating_timing::access(const timed_command& command) {
  const uint64_t end = command.offset + command.bytes;
  // What the head passes on its track is read, too.
  const bool reads_on = begins_in_buffer(command) || (looks_ahead_ && command.offset >= head_ &&
                                                      on_medium(command.offset - head_) < turn);
  head_free_ = arrival_at(command) + on_medium(end - first_from_medium(command));
  head_ = end;
  looks_ahead_ = command.kind == timed_command::read;
  if (!looks_ahead_) return;
  if (!reads_on) buffer_begin_ = asked_for_ = command.offset;
  buffer_end_ = end;
  note_buffered_read(command);
}

}  // namespace host
