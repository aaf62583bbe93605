#include "host/races/watch.h"

#include <algorithm>
#include <deque>
#include <fstream>
#include <map>
#include <set>
#include <unordered_map>

#include "host/kernel/kernel.h"
#include "host/races/shadow.h"
#include "host/races/stalls.h"

namespace host::races {
namespace {

// A thread, for one life of the stack.
struct actor {
  std::string name;
  uint16_t number;
  vector_clock clock;
  place caller = 0;
  uint32_t offset = 0;      // of its latest access
  uint32_t torn_reads = 0;  // scopes in which its reads may race
  std::vector<const void*> locks;
  stall_allowance allowance;

  place here() const { return place_within(caller, offset); }
};

thread* running;
actor* self;  // null on the wall clock
std::deque<actor> actors;
std::unordered_map<thread*, actor*> actor_of;
std::unordered_map<uintptr_t, vector_clock> published;
std::map<std::pair<const void*, const void*>, place> nested_locks;
std::vector<std::pair<uintptr_t, size_t>> unwatched;
std::set<uint64_t> reported;

actor& make_actor(thread& of) {
  const auto number = static_cast<uint16_t>(actors.size());
  actor& made = actors.emplace_back(actor{of.name, number, vector_clock(number + 1)});
  made.clock.back() = 1;
  return *(actor_of[&of] = &made);
}

void join(vector_clock& clock, const vector_clock& other) {
  clock.resize(std::max(clock.size(), other.size()));
  for (size_t i = 0; i < other.size(); i++) clock[i] = std::max(clock[i], other[i]);
}

void pass_on(vector_clock& to) {
  join(to, self->clock);
  self->clock[self->number]++;
}

uintptr_t number_of(const volatile void* address) { return reinterpret_cast<uintptr_t>(address); }
uintptr_t key_of(const void* object, uint32_t part) {
  return number_of(object) + (uintptr_t{part} << 48);
}

void check(const volatile void* address, size_t size, uint8_t kind) {
  check_access(number_of(address), size, {self->caller, self->offset, self->number, kind},
               self->clock);
}

void forget_everything() {
  forget_all_accesses();
  actors.clear();
  actor_of.clear();
  published.clear();
  nested_locks.clear();
  unwatched.clear();
}

bool is_known(const std::string& report) {
  std::ifstream list(KNOWN_RACES);
  for (std::string line; std::getline(list, line);)
    if (!line.empty() && line[0] != '#' && report.find(line) != report.npos) return true;
  return false;
}

// Once in a process for each pair of places.
void report(const std::string& what, place here, const std::string& other, place there) {
  if (!reported.insert(hash_of_end(here) + hash_of_end(there)).second) return;
  const std::string text =
      what + " in\n" + describe(here) + "  " + other + " in\n" + describe(there);
  if (!is_known(text)) complain_of_thread(text);
}

std::string verb_of(const access& made) {
  return made.kind & frees ? "frees" : made.kind & writes ? "writes" : "reads";
}

}  // namespace

void report_race(uintptr_t address, const access& earlier, const access& later) {
  for (const auto& [start, size] : unwatched)
    if (address - start < size) return;
  report("races: it " + verb_of(later), place_within(later.caller, later.offset),
         "what \"" + actors[earlier.who].name + "\" " + verb_of(earlier),
         place_within(earlier.caller, earlier.offset));
}

// What the library tells.

void function_begins(const void* code) {
  if (self) self->caller = place_within(self->caller, offset_in_library(code));
}

void function_ends() {
  if (self) self->caller = caller_of(self->caller);
}

void plain_access(const volatile void* address, size_t size, uint8_t kind, const void* code) {
  if (!self || (self->torn_reads && !(kind & writes))) return;
  self->offset = offset_in_library(code);
  check(address, size, kind);
}

void atomic_access(const volatile void* address, size_t size, atomic_step step, int order,
                   const void* code) {
  if (!self) return;
  self->offset = offset_in_library(code);
  at_service();
  vector_clock& of_word = published[number_of(address)];
  const bool orders = order != __ATOMIC_RELAXED;
  if (orders && step != atomic_step::store) join(self->clock, of_word);
  check(address, size, in_one_step | (step == atomic_step::load ? reads : writes));
  if (step == atomic_step::store) of_word.clear();
  if (orders && step != atomic_step::load) pass_on(of_word);
}

void torn_reads_begin() {
  if (self) self->torn_reads++;
}

void torn_reads_end() {
  if (self) self->torn_reads--;
}

void allow_races(const volatile void* address, size_t size) {
  unwatched.emplace_back(number_of(address), size);
}

// What the services tell.

void begin_machine(uint64_t seed) {
  forget_everything();
  choose_stalls(seed);
}

void end_life() {
  if (!self) return;
  forget_everything();
  now_running(running);
}

void now_running(thread* next) {
  running = next;
  if (!next) return void(self = nullptr);
  const auto found = actor_of.find(next);
  self = found != actor_of.end() ? found->second : &make_actor(*next);
}

void thread_starts(thread& started) {
  pass_on(make_actor(started).clock);
  forget_accesses(number_of(started.stack.bottom), started.stack.size);
}

void leaves_stack() {
  if (self) self->caller = 0;
}

void at_service() { maybe_stall(*running, self->allowance, self->here()); }

void publish(const void* object, uint32_t part) {
  if (self) pass_on(published[key_of(object, part)]);
}

void observe(const void* object, uint32_t part) {
  if (self) join(self->clock, published[key_of(object, part)]);
}

void locked(const void* lock) {
  if (!self) return;
  observe(lock);
  for (const void* held : self->locks) {
    nested_locks.try_emplace({held, lock}, self->here());
    if (const auto other = nested_locks.find({lock, held}); other != nested_locks.end())
      report("nests two locks", self->here(), "that were nested the other way", other->second);
  }
  self->locks.push_back(lock);
}

void unlocked(const void* lock) {
  if (!self) return;
  std::erase(self->locks, lock);
  publish(lock);
}

void exchanged(const volatile uint32_t* word) {
  if (!self) return;
  vector_clock& of_word = published[number_of(word)];
  join(self->clock, of_word);
  check(word, sizeof *word, in_one_step | writes);
  pass_on(of_word);
}

void allocated(const void* block, size_t size) {
  if (self) forget_accesses(number_of(block), size);
}

void released(const void* block, size_t size) {
  if (self) check(block, size, writes | frees);
}

}  // namespace host::races
