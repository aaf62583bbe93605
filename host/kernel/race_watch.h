// What the services tell the race watch (host/races), in the build that has one.
#pragma once

#include <cstddef>
#include <cstdint>

namespace host {

struct thread;

namespace races {

#ifdef WATCH_RACES
void begin_machine(uint64_t seed);
void end_life();
// Null: the simulated clock has ended.
void now_running(thread* running);
void thread_starts(thread& started);
void leaves_stack();
void at_service();
// What a thread did before it publishes an object comes before what another does after it has
// observed that object. Nothing else orders two threads.
void publish(const void* object, uint32_t part = 0);
void observe(const void* object, uint32_t part = 0);
void locked(const void* lock);
void unlocked(const void* lock);
// An interlocked service changes the word.
void exchanged(const volatile uint32_t* word);
void allocated(const void* block, size_t size);
void released(const void* block, size_t size);
#else
inline void begin_machine(uint64_t) {}
inline void end_life() {}
inline void now_running(thread*) {}
inline void thread_starts(thread&) {}
inline void leaves_stack() {}
inline void at_service() {}
inline void publish(const void*, uint32_t = 0) {}
inline void observe(const void*, uint32_t = 0) {}
inline void locked(const void*) {}
inline void unlocked(const void*) {}
inline void exchanged(const volatile uint32_t*) {}
inline void allocated(const void*, size_t) {}
inline void released(const void*, size_t) {}
#endif

// Stands for the host's own locks between a completion and its next call into the stack.
inline constexpr char the_host = 0;

}  // namespace races
}  // namespace host
