// Actions with their times, run one after the other in due order on a thread of their own.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "host/kernel/clock.h"

namespace host {

class agenda {
 public:
  explicit agenda(const char* name) : name_(name) {}
  ~agenda();

  event_id add(nanoseconds due, std::function<void()> action);
  // True when the action will not run any more; false when it has run or is running.
  bool cancel(event_id action);
  // Drops all actions and waits for the running one to end.
  void clear();

 private:
  void run();

  const char* name_;
  std::mutex guard_;
  std::map<std::pair<nanoseconds, event_id>, std::function<void()>> actions_;
  event_id last_id_ = 0;
  wait_list idle_;
  bool busy_ = false;
  enum { not_started, started, ending, ended } thread_ = not_started;
  signal changed_;
};

}  // namespace host
