#include "host/kernel/agenda.h"

#include "host/kernel/kernel.h"

namespace host {

agenda::~agenda() {
  {
    std::lock_guard hold(guard_);
    if (thread_ == not_started) return;
    thread_ = ending;
    if (thread* idle = idle_.take()) let_go(*idle);
  }
  wait_until(changed_, [this] {
    std::lock_guard hold(guard_);
    return thread_ == ended;
  });
}

event_id agenda::add(nanoseconds due, std::function<void()> action) {
  std::lock_guard hold(guard_);
  const event_id id = ++last_id_;
  const auto added = actions_.emplace(std::pair(due, id), std::move(action)).first;
  if (thread_ == not_started) {
    thread_ = started;
    the_scheduler().start(
        name_, [this] { run(); }, nullptr);
  } else if (added == actions_.begin()) {
    if (thread* idle = idle_.take()) let_go(*idle);
  }
  return id;
}

bool agenda::cancel(event_id action) {
  std::lock_guard hold(guard_);
  return std::erase_if(actions_, [=](const auto& each) { return each.first.second == action; }) > 0;
}

void agenda::clear() {
  wait_until(changed_, [this] {
    std::lock_guard hold(guard_);
    actions_.clear();
    return !busy_;
  });
}

void agenda::run() {
  the_scheduler().current().runs_in = context::interrupt;  // but for timers and deferred calls
  guard_.lock();
  while (thread_ != ending) {
    if (actions_.empty() || actions_.begin()->first.first > now()) {
      const nanoseconds due = actions_.empty() ? for_ever : actions_.begin()->first.first;
      wait_in(idle_, guard_, due, {.what = "something to do"});
      guard_.lock();
      continue;
    }
    std::function<void()> action = std::move(actions_.begin()->second);
    actions_.erase(actions_.begin());
    busy_ = true;
    guard_.unlock();
    action();
    action = nullptr;
    guard_.lock();
    busy_ = false;
    changed_.notify_all();
  }
  thread_ = ended;
  changed_.notify_all();
  guard_.unlock();
}

}  // namespace host
