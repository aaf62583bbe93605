// A mutex for sections so short that waiting awake costs less than going to sleep.
#pragma once

#include <mutex>

namespace host {

class short_mutex {
 public:
  void lock() {
    for (int tries = 0; tries < 200; tries++) {
      if (mutex_.try_lock()) return;
      __builtin_ia32_pause();
    }
    mutex_.lock();
  }
  void unlock() { mutex_.unlock(); }

 private:
  std::mutex mutex_;
};

}  // namespace host
