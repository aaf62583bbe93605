#include "host/races/shadow.h"

#include <algorithm>
#include <array>
#include <unordered_map>

namespace host::races {
namespace {

constexpr size_t word = 8;
constexpr size_t page_size = 512;
// Data moves in whole blocks, so one word of each stands for the rest.
constexpr size_t block = 512;
constexpr size_t longest_exact_range = 1024;
constexpr uint32_t longest_exact_loop = 128;  // accesses
constexpr size_t longest_recorded_range = 1 << 20;

struct record {
  access made;
  uint32_t moment;
  uint32_t next;
  uint8_t bytes;  // of the word, a bit each
};
std::vector<record> records(1);  // all but the latest of each word
uint32_t free_records;

using page = std::array<record, page_size / word>;  // each word's latest one
std::unordered_map<uintptr_t, page> pages;
std::array<std::pair<uintptr_t, page*>, 8192> recent_pages;

struct loop {
  uintptr_t last_address;
  uint32_t length;
};
std::array<loop, 256> loops;  // by the place of the access

page* page_of(uintptr_t address, bool make) {
  const uintptr_t number = address / page_size;
  auto& recent = recent_pages[number % recent_pages.size()];
  if (recent.first == number) return recent.second;
  if (!make && !pages.contains(number)) return nullptr;
  recent = {number, &pages[number]};
  return recent.second;
}

void drop(uint32_t& link) {
  const uint32_t dropped = link;
  link = records[dropped].next;
  records[dropped].next = free_records;
  free_records = dropped;
}

bool conflict(uint8_t a, uint8_t b) { return (a | b) & writes && !(a & b & in_one_step); }

// Whatever would race with the earlier access also races with the later one.
bool stands_for(uint8_t later, uint8_t earlier) {
  return (later & writes || !(earlier & writes)) &&
         (earlier & in_one_step || !(later & in_one_step));
}

// The bytes that the earlier access still stands for.
uint8_t check_against(const record& earlier, uintptr_t address, uint8_t bytes, const access& made,
                      const vector_clock& clock) {
  if (!(earlier.bytes & bytes)) return earlier.bytes;
  const uint16_t who = earlier.made.who;
  if (earlier.made.kind & frees || who >= clock.size() || earlier.moment > clock[who]) {
    if (conflict(earlier.made.kind, made.kind)) report_race(address, earlier.made, made);
    return earlier.bytes;
  }
  return stands_for(made.kind, earlier.made.kind) ? earlier.bytes & ~bytes : earlier.bytes;
}

uint32_t keep(const record& kept) {
  if (!free_records) {
    free_records = records.size();
    records.emplace_back();
  }
  const uint32_t taken = free_records;
  free_records = records[taken].next;
  records[taken] = kept;
  return taken;
}

void check_word(record& latest, uintptr_t address, uint8_t bytes, const access& made,
                const vector_clock& clock) {
  latest.bytes = check_against(latest, address, bytes, made, clock);
  for (uint32_t* link = &latest.next; *link;) {
    record& earlier = records[*link];
    earlier.bytes = check_against(earlier, address, bytes, made, clock);
    if (earlier.bytes) {
      link = &earlier.next;
    } else {
      drop(*link);
    }
  }
  latest = {made, clock[made.who], latest.bytes ? keep(latest) : latest.next, bytes};
}

bool is_inside_long_loop(uintptr_t address, const access& made) {
  loop& its = loops[made.offset % loops.size()];
  its.length = address - its.last_address - 1 < 64 ? its.length + 1 : 0;
  its.last_address = address;
  return its.length > longest_exact_loop && address % block >= word;
}

}  // namespace

void check_access(uintptr_t address, size_t size, const access& made, const vector_clock& clock) {
  if (size <= 2 * word && is_inside_long_loop(address, made)) return;
  const bool adds_words = !(made.kind & frees) && size <= longest_recorded_range;
  for (const uintptr_t end = address + size; address < end;) {
    page* const found = page_of(address, adds_words);
    if (!found) {
      address += page_size - address % page_size;
      continue;
    }
    const size_t count = std::min(end - address, word - address % word);
    record& latest = (*found)[address % page_size / word];
    if (latest.bytes || (adds_words && (size <= longest_exact_range || address % block == 0)))
      check_word(latest, address, ((1u << count) - 1) << address % word, made, clock);
    address += count;
  }
}

void forget_accesses(uintptr_t address, size_t size) {
  for (const uintptr_t end = address + size; address < end;) {
    page* const found = page_of(address, false);
    if (!found) {
      address += page_size - address % page_size;
      continue;
    }
    record& latest = (*found)[address % page_size / word];
    while (latest.next) drop(latest.next);
    latest.bytes = 0;
    address += word;
  }
}

void forget_all_accesses() {
  pages.clear();
  recent_pages = {};
  loops = {};
  records.resize(1);
  free_records = 0;
}

}  // namespace host::races
