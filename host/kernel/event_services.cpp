// Event groups and queues.
#include <cstring>
#include <deque>

#include "host/kernel/kernel.h"

namespace host {
namespace {

constexpr uint32_t event_count = 64;
constexpr uint32_t refused = 1;

struct event_record : kernel_object {
  std::string name;
  std::mutex guard;
  uint64_t latched = 0;
  wait_list waiting;
};

uint32_t event_flags_create(event_group* group, const char* name) {
  enter_service();
  if (the_kernel().creation_fails("event")) return refused;
  the_kernel().make<event_record>(group->host).name = name;
  return 0;
}

// An event is a number, latched until a wait consumes it. After a request to stop, waits are short,
// so that every thread soon asks whether it should go.
uint32_t event_flags_get(event_group* group, uint32_t event, uint32_t, uint32_t* seen,
                         int32_t ticks) {
  thread& self = ticks ? enter_waiting_service("waits for an event") : enter_service();
  auto& record = record_of<event_record>(group->host, "event group");
  if (event >= event_count) return refused;
  const uint64_t flag = uint64_t{1} << event;
  nanoseconds end = end_of_wait(ticks);
  while (true) {
    if (the_kernel().stopping) end = std::min(end, end_of_wait(1));
    record.guard.lock();
    const bool latched = record.latched & flag;
    record.latched &= ~flag;
    if (latched) {
      record.guard.unlock();
      break;
    }
    if (now() >= end) {
      record.guard.unlock();
      return host_timed_out;
    }
    const wait_reason reason{"event", record.name.c_str(), static_cast<int>(event)};
    const bool happened = wait_in(record.waiting, record.guard, end, reason);
    leave_if_power_is_cut(self);
    if (happened) break;
  }
  races::observe(&record, event);
  if (seen) *seen = event;
  return 0;
}

uint32_t event_flags_set(event_group* group, uint32_t event, uint32_t) {
  thread& self = enter_service();
  auto& record = record_of<event_record>(group->host, "event group");
  if (event >= event_count) return refused;
  races::publish(&record, event);
  {
    std::lock_guard hold(record.guard);
    if (thread* waiting = record.waiting.take(static_cast<int>(event)))
      let_go(*waiting);
    else
      record.latched |= uint64_t{1} << event;
  }
  let_others_go_on(self);
  return 0;
}

struct message {
  uint8_t bytes[24];
};

struct queue_record : kernel_object {
  std::string name;
  uint32_t message_size;
  std::mutex guard;
  std::deque<message> messages;
  wait_list waiting;
};

uint32_t queue_create(queue_object* queue, const char* name, uint32_t message_size, void*,
                      uint32_t) {
  enter_service();
  if (message_size > sizeof(message) || the_kernel().creation_fails("queue")) return refused;
  auto& record = the_kernel().make<queue_record>(queue->host);
  record.name = name;
  record.message_size = message_size;
  return 0;
}

uint32_t queue_receive(queue_object* queue, void* received, int32_t ticks) {
  thread& self = ticks ? enter_waiting_service("waits for a message") : enter_service();
  auto& record = record_of<queue_record>(queue->host, "queue");
  const nanoseconds end = end_of_wait(ticks);
  record.guard.lock();
  while (record.messages.empty()) {
    if (now() >= end) {
      record.guard.unlock();
      return host_timed_out;
    }
    wait_in(record.waiting, record.guard, end, {"a message in queue", record.name.c_str()});
    leave_if_power_is_cut(self);
    record.guard.lock();
  }
  std::memcpy(received, record.messages.front().bytes, record.message_size);
  record.messages.pop_front();
  races::observe(&record);
  record.guard.unlock();
  return 0;
}

// Never full: a task whose wake-up got lost would sleep on.
uint32_t queue_send(queue_object* queue, const void* sent, int32_t) {
  thread& self = enter_service();
  auto& record = record_of<queue_record>(queue->host, "queue");
  races::publish(&record);
  {
    std::lock_guard hold(record.guard);
    std::memcpy(record.messages.emplace_back().bytes, sent, record.message_size);
    if (thread* waiting = record.waiting.take()) let_go(*waiting);
  }
  let_others_go_on(self);
  return 0;
}

}  // namespace

void fill_event_services(os_services& table) {
  table.OS_event_flags_create = event_flags_create;
  table.OS_event_flags_get = event_flags_get;
  table.OS_event_flags_set = event_flags_set;
  table.OS_queue_create = queue_create;
  table.OS_queue_receive = queue_receive;
  table.OS_queue_send = queue_send;
}

}  // namespace host
