// Threads that wait for the same thing, oldest first.
#pragma once

namespace host {

struct thread;

// Guarded by the mutex of the object that it belongs to.
class wait_list {
 public:
  bool empty() const { return !first_; }
  thread* first() const { return first_; }
  void add(thread& waiting);
  void add_first(thread& waiting);
  void remove(thread& waiting);
  // Takes the oldest waiter out, or the oldest whose reason has this number; null when there is
  // none. Call let_go() with it before you leave the mutex: a waiter whose time runs out looks for
  // itself in the list.
  thread* take();
  thread* take(int number);

 private:
  thread* first_ = nullptr;
  thread* last_ = nullptr;
};

// Ends the wait of a thread that was taken out of its list, before the list's mutex is left.
void let_go(thread& taken);

}  // namespace host
