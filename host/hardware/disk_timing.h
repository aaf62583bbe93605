// How long real disks take, for judging elevators, read-ahead and the pace of a rebuild. Only the
// time is modelled here: the data goes its way as on any other disk.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "host/kernel/clock.h"

namespace host {

struct timed_command {
  enum kind_of_work : uint8_t { read, write, cached_write, flush, other };

  kind_of_work kind;
  uint64_t offset;  // in bytes, as the next
  uint64_t bytes;
  nanoseconds since;  // it has been with the disk
};

// One serial link, and latencies that overlap: 94,000 reads or 65,000 writes of 4 KiB a second.
class solid_state_timing {
 public:
  nanoseconds end_of(const timed_command& command);

 private:
  nanoseconds link_free_{};
};

struct chosen_command {
  size_t index;
  nanoseconds end;
};

// One head, a look-ahead buffer and a write cache: about 80 random reads a second one by one, and
// 205 out of a queue of 32.
class rotating_timing {
 public:
  // Spindles aren't synchronised: the seed chooses the angle at which this one starts.
  explicit rotating_timing(uint64_t size, uint64_t seed = 0);

  // Which of the commands that wait now comes next. Ask again when it has ended.
  chosen_command choose(std::span<const timed_command> waiting);

 private:
  static nanoseconds end_of_idle_time(nanoseconds time, std::span<const timed_command> waiting);
  void use_idle_time(nanoseconds until);
  bool needs_no_head(const timed_command& command) const;
  void serve_from_memory(const timed_command& command);
  void note_buffered_read(const timed_command& command);
  bool begins_in_buffer(const timed_command& command) const;
  uint64_t first_from_medium(const timed_command& command) const;
  nanoseconds arrival_at(const timed_command& command) const;
  nanoseconds rank(const timed_command& command) const;
  std::vector<timed_command>::iterator next_dirty();
  void destage(std::vector<timed_command>::iterator write);
  void access(const timed_command& command);

  uint64_t size_;
  nanoseconds first_angle_;  // as a part of the time of a turn
  uint64_t head_ = 0;        // where it is at `head_free_`
  nanoseconds head_free_{};
  // The buffer keeps what was read last, and grows while the head reads on.
  bool looks_ahead_ = false;
  uint64_t buffer_begin_ = 0;
  uint64_t buffer_end_ = 0;
  uint64_t asked_for_ = 0;  // up to here
  std::vector<timed_command> dirty_;
  uint64_t dirty_bytes_ = 0;
};

}  // namespace host
