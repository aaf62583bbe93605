// The entries of a debug log. Its hooks write on several threads at once, while a task may start,
// show or free the log: the lock guards everything.
#pragma once

#include <utility>

#include "src/resource/display_guard.h"
#include "src/resource/memory.h"

constexpr uint32_t most_log_entries = 100000;

template <class Entry, class Options>
class log_ring {
 public:
  void initialise() { OS_spin_lock_init(&lock_); }

  // Replaces a log that exists. False without memory: there is no log then.
  bool start(uint32_t size, bool wraps, const Options& options) {
    free();
    auto* const entries =
        static_cast<Entry*>(__mem_alloc(LPRAM, false, uint64_t{size} * sizeof(Entry)));
    if (!entries) return false;
    spin_guard guard(lock_);
    entries_ = entries;
    size_ = size;
    wraps_ = wraps;
    options_ = options;
    return true;
  }
  void free() {
    Entry* old;
    {
      spin_guard guard(lock_);
      old = std::exchange(entries_, nullptr);
      size_ = next_ = 0;
      wrapped_ = false;
    }
    if (old) __mem_free(LPRAM, old);
  }

  // `fill(entry, options)` runs under the lock. False when there is no log, or a full one.
  template <class Fill>
  bool add(Fill fill) {
    spin_guard guard(lock_);
    if (next_ >= size_) return false;
    fill(entries_[next_++], options_);
    if (next_ == size_ && wraps_) {
      next_ = 0;
      wrapped_ = true;
    }
    return true;
  }

  // Copies the entry at this position, the oldest at 0. False behind the latest.
  bool read(uint32_t position, Entry& entry) {
    display_guard guard(lock_);
    if (position >= (wrapped_ ? size_ : next_)) return false;
    const uint32_t first = wrapped_ ? next_ : 0;
    entry = entries_[(first + position) % size_];
    return true;
  }

  struct state {
    uint32_t size;  // 0: there is no log
    bool wraps;
    Options options;
  };
  state look() {
    display_guard guard(lock_);
    return {size_, wraps_, options_};
  }

 private:
  spin_lock lock_ = {};
  Entry* entries_ = nullptr;
  uint32_t size_ = 0;
  uint32_t next_ = 0;
  bool wraps_ = false;
  bool wrapped_ = false;
  Options options_ = {};
};
