#include "src/cli/logs/malloc_log.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "src/cli/command_line.h"
#include "src/cli/logs/request_log.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/display_guard.h"
#include "src/resource/memory.h"
#include "src/tasks/runtime/task_table.h"

interlocked<uint8_t> malloc_log_flags;

namespace {

enum malloc_log_flag : uint8_t {
  log_is_on = 0x01,
  only_shram = 0x04,
  only_lpram = 0x08,
  only_xrram = 0x10,
};

struct malloc_log_entry {
  uint32_t pool;
  const void* block;
  uint32_t time;
  uint32_t caller;  // unknown
  uint32_t size;
  uint8_t is_allocation;
  uint8_t task;
  uint8_t flags;
};
static_assert(sizeof(malloc_log_entry) == 32);
constexpr uint8_t still_out = 1;  // of an allocation, while such blocks are watched

struct pool_use {
  uint32_t bytes;
  uint32_t most;
};

spin_lock malloc_log_lock;  // guards all that follows
malloc_log_entry* entries;
uint32_t size;
uint32_t next_entry;
bool wrapped;
bool watches_unfreed;
pool_use uses[XRRAM + 1];  // by pool

bool leaves_out(uint32_t pool) {
  const uint8_t flags = malloc_log_flags;
  return (flags & only_shram && pool != SHRAM) || (flags & only_lpram && pool != LPRAM) ||
         (flags & only_xrram && pool != XRRAM);
}

malloc_log_entry& claim_entry() {
  malloc_log_entry& entry = entries[next_entry++];
  if (next_entry == size) {
    next_entry = 0;
    wrapped = true;
  }
  return entry;
}

// The next entry that tells of no block that is still out; any when there is none, with `is_full`.
malloc_log_entry& claim_free_entry(bool& is_full) {
  malloc_log_entry* entry = &claim_entry();
  for (uint32_t tries = 1; entry->flags & still_out; tries++) {
    if (tries == size) {
      is_full = true;
      break;
    }
    entry = &claim_entry();
  }
  return *entry;
}

void count(bool allocation, uint32_t pool, uint32_t bytes) {
  pool_use& use = uses[pool];
  if (allocation) {
    use.bytes += bytes;
    use.most = std::max(use.most, use.bytes);
  } else {
    use.bytes -= std::min(use.bytes, bytes);  // it may be older than the log
  }
}

// Finds the latest allocation of the block, from the entry of its release backwards.
void mark_freed(const malloc_log_entry& release) {
  auto at = static_cast<uint32_t>(&release - entries);
  for (uint32_t i = 1; i < size; i++) {
    at = (at == 0 ? size : at) - 1;
    malloc_log_entry& entry = entries[at];
    if (!entry.is_allocation || entry.block != release.block) continue;
    entry.flags = 0;
    return;
  }
}

// The entry at this position, the oldest at 0. False behind the latest.
bool read_entry(uint32_t position, malloc_log_entry& entry) {
  display_guard guard(malloc_log_lock);
  if (position >= (wrapped ? size : next_entry)) return false;
  entry = entries[((wrapped ? next_entry : 0) + position) % size];
  return true;
}

void print_header() {
  debug_printf(0, "Time       Alloc? Pool BufAddr    Size     TID Caller     Flags LPtime\n");
}

void print_entry(const malloc_log_entry& entry) {
  const uint32_t seconds = entry.time / timestamps_per_second;
  debug_printf(0, "[%02u:%02u:%02u] ", seconds / 3600, seconds / 60 % 60, seconds % 60);
  debug_printf(0, "%s  %1d    0x%08p %8X %2u  0x%08X 0x%02x  0x%08X\n",
               entry.is_allocation ? "Alloc" : "Free ", entry.pool, entry.block, entry.size,
               entry.task, entry.caller, entry.flags, entry.time);
}

}  // namespace

void malloc_log_init() { OS_spin_lock_init(&malloc_log_lock); }

void malloc_log_record(bool allocation, uint32_t pool, uint64_t block_size, const void* block) {
  if (leaves_out(pool)) return;
  const uint32_t now = OS_timestamp();
  const auto task = static_cast<uint8_t>(current_task());
  const auto bytes = static_cast<uint32_t>(block_size);
  bool is_full = false;
  {
    spin_guard guard(malloc_log_lock);
    if (!(malloc_log_flags & log_is_on) || next_entry >= size) return;
    malloc_log_entry& entry = watches_unfreed ? claim_free_entry(is_full) : claim_entry();
    entry = {.pool = pool,
             .block = block,
             .time = now,
             .caller = 0,
             .size = bytes,
             .is_allocation = allocation,
             .task = task,
             .flags = allocation && watches_unfreed ? still_out : uint8_t{0}};
    count(allocation, pool, bytes);
    if (!allocation && watches_unfreed) mark_freed(entry);
    if (is_full) malloc_log_flags &= ~log_is_on;
  }
  if (!is_full) return;
  debug_printf(0,
               "%s: Log is full of leaked memory. All further malloc logging is disabled until the "
               "log is cleared (using 'log malloc')\n",
               "log_malloc_find_next_overwrite_location");
}

uint32_t malloc_log_size() {
  display_guard guard(malloc_log_lock);
  return size;
}

int32_t cli_log_malloc_start(const malloc_log_params& params) {
  cli_log_malloc_free();
  const uint32_t entry_count = capped_log_size(params.log_size);
  if (entry_count == 0) {
    debug_printf(0, "   Zero log size specified.\n");
    return 0;
  }
  const uint32_t bytes = entry_count * sizeof(malloc_log_entry);
  debug_printf(0, "   Logging %u malloc/free functions in circular list (%u bytes LPRAM needed).\n",
               entry_count, bytes);
  if (params.unfreed_memory) {
    debug_printf(0, "   Logging unfreed memory using log malloc flags\n");
  }
  uint8_t flags = log_is_on;
  if (params.shram_only) {
    debug_printf(0, "Only logging SHRAM\n");
    flags |= only_shram;
  } else if (params.lpram_only) {
    debug_printf(0, "Only logging LPRAM\n");
    flags |= only_lpram;
  } else if (params.xrram_only) {
    debug_printf(0, "Only logging XRRAM\n");
    flags |= only_xrram;
  }
  void* const memory = __mem_alloc(LPRAM, false, bytes);
  if (!memory) {
    debug_printf(0, "  MEMORY ALLOCATION FAILED\n");
    return -1;
  }
  memset(memory, 0, bytes);
  {
    spin_guard guard(malloc_log_lock);
    entries = static_cast<malloc_log_entry*>(memory);
    size = entry_count;
    next_entry = 0;
    wrapped = false;
    watches_unfreed = params.unfreed_memory;
    std::ranges::fill(uses, pool_use{});
    malloc_log_flags = flags;
  }
  debug_printf(0, "   Use 'show malloc' to view malloc log.\n");
  if (params.unfreed_memory) {
    debug_printf(
        0,
        "   Use 'show malloc unfreed_memory' to see allocations that don't have associated "
        "deallocations.\n");
  }
  debug_printf(0, "   Log will remain allocated until erased via 'log malloc log_size=0'\n");
  return 0;
}

int32_t cli_log_malloc_stop() {
  if (malloc_log_size() == 0) {
    debug_printf(0, "   Malloc log wasn't enabled.\n");
    return -1;
  }
  if (!(malloc_log_flags & log_is_on)) {
    debug_printf(0, "   Malloc logging ALREADY stopped.\n");
    return 0;
  }
  {
    display_guard guard(malloc_log_lock);
    malloc_log_flags &= ~log_is_on;
  }
  debug_printf(0, "   Malloc logging stopped.\n");
  return 0;
}

void cli_log_malloc_free() {
  if (malloc_log_size() == 0) return;
  debug_printf(0, "   Deallocating old malloc log.\n");
  malloc_log_entry* old;
  {
    spin_guard guard(malloc_log_lock);
    malloc_log_flags = 0;
    old = std::exchange(entries, nullptr);
    size = next_entry = 0;
    wrapped = false;
  }
  if (old) __mem_free(LPRAM, old);
}

void show_malloc() {
  debug_printf(0, "%s: Printing all logged allocations and deallocations\n", __func__);
  print_header();
  malloc_log_entry entry;
  for (uint32_t i = 0; !cli_abort_output && read_entry(i, entry); i++) print_entry(entry);
  debug_printf(0, "%s: Printing log complete\n", __func__);
  const auto print_use = [](uint32_t pool, const char* name) {
    pool_use use;
    {
      display_guard guard(malloc_log_lock);
      use = uses[pool];
    }
    debug_printf(0, "    Logged %s Allocated =%6u KiB\n", name, use.bytes / 1024);
    debug_printf(0, "Max Logged %s Allocated =%6u KiB\n", name, use.most / 1024);
  };
  print_use(SHRAM, "shram");
  print_use(LPRAM, "lpram");
  print_use(XRRAM, "xrram");
}

void show_malloc_unfreed_memory(uint32_t argc, char** argv) {
  if (cli_log_malloc_stop() != 0) return;
  if (argc == 0) return show_malloc();
  if (strcmp(argv[0], "unfreed_memory") != 0) {
    debug_printf(0, "   Usage:  show malloc\n");
    debug_printf(0, "   Usage:  show malloc unfreed_memory\n");
    return;
  }
  debug_printf(0, "%s: Printing logged allocations without deallocations\n", __func__);
  bool watched;
  {
    display_guard guard(malloc_log_lock);
    watched = watches_unfreed;
  }
  if (!watched) {
    debug_printf(0,
                 "%s: unfreed memory logging is not enabled. Use log malloc with "
                 "'unfreed_memory=1'\n",
                 __func__);
  }
  print_header();
  malloc_log_entry entry;
  for (uint32_t i = 0; !cli_abort_output && read_entry(i, entry); i++) {
    if (entry.flags & still_out) print_entry(entry);
  }
  debug_printf(0, "%s: Printing log complete\n", __func__);
}
