// Some commands have all units rest: they wait until the drives, the cache and the background have
// ended what they do, and everybody waits with them. Whoever waits for so long that this limit is
// over gives up, leaves everything as it was, and says so. That is a net: whatever hasn't ended by
// then never would, which is a fault, and the log tells of it.
#pragma once

#include <cstdint>

#include "src/tasks/intake/deferred_work.h"

class rest_limit {
 public:
  rest_limit();
  bool is_over() const;
  // False: the limit was over first.
  template <class Condition>
  [[nodiscard]] bool wait_until(Condition reached) const {
    while (!reached()) {
      if (is_over()) return false;
      sleep_serving_deferred_work();
    }
    return true;
  }

 private:
  uint32_t began_;
};
