#include "src/resource/memory.h"

#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/base/block.h"
#include "src/bkgnd/work_list.h"
#include "src/cli/command_groups.h"
#include "src/cli/logs/malloc_log.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/resource/alloc_waiters.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/tasks/intake/host_transport.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

shared_segment shared_memory;
interlocked<uint32_t> alloc_mem_stall_cnt;

namespace {

constexpr uint64_t lpram_size = 0x3000000;
constexpr uint64_t transfer_offset = 4 << 20;
constexpr uint64_t fewest_sectors = 8;  // one descriptor's worth

byte_pool lpram;

void* lpram_allocate(uint64_t size) {
  void* block = nullptr;
  stack_lock_pause outside;
  if (OS_byte_allocate(&lpram, &block, size, 0) != 0) block = nullptr;
  if (!block) OS_atomic_increment(&alloc_mem_stall_cnt);
  return block;
}

void* lpram_wait(uint64_t size) {
  void* block;
  while (!(block = lpram_allocate(size))) {
    REQUIRE_IN_TESTS(may_wait_for_pools(current_task()), LOCKUP_ASSERTION_ERROR);
    stack_lock_pause outside;
    if (startup_complete) OS_thread_sleep(1);
  }
  return block;
}

// The log may only be on with a host that keeps each block's size in front of it.
void log_lpram(bool allocation, const void* block) {
  if (!malloc_log_flags) return;
  malloc_log_record(allocation, LPRAM, static_cast<const uint64_t*>(block)[-1], block);
}

}  // namespace

bool mem_use_segment(void* start, uint64_t size) {
  shared_memory = {};
  if (!start) return false;
  const uint64_t address = reinterpret_cast<uintptr_t>(start);
  const uint64_t first = (address + transfer_offset + block_size - 1) / block_size * block_size;
  const uint64_t end = (address + size) / block_size * block_size;
  if (size < transfer_offset || end < first + fewest_sectors * block_size) return false;
  // Sizes within the heap have 32 bits.
  const uint64_t sectors = (end - first) / block_size;
  const uint64_t most = UINT32_MAX / block_size;
  shared_memory = {static_cast<uint8_t*>(start), reinterpret_cast<uint8_t*>(first),
                   static_cast<uint32_t>(sectors < most ? sectors : most)};
  return true;
}

uint32_t MEM_Init() {
  debug_printf(0, "Initializing memory (FirstAvailMem=0x%08p)...\n", nullptr);
  const uint32_t result = OS_byte_pool_create(&lpram, "MEM_LPRAM", nullptr, lpram_size);
  if (result) return result;
  SHRAM_Init();
  if (preq_pool_init() < 0) {
    lock_up(LOCKUP_MEM_PHYSICAL_POOL_UNAVAILABLE);
  }
  if (lreq_pool_init() < 0) {
    lock_up(LOCKUP_MEM_LOGICAL_POOL_UNAVAILABLE);
  }
  return 0;
}

void* __mem_alloc(uint32_t pool, bool wait, uint64_t size) {
  if (size == 0) {
    log_pass_fail(1, "malloc(0) from 0x%X\n", 0);
    lock_up(LOCKUP_MEM_BAD_ADDR);
  }
  void* block = nullptr;
  switch (pool) {
    case LPRAM:
      block = wait ? lpram_wait(size) : lpram_allocate(size);
      break;
    case SHRAM:
      block = SHRAM_Alloc(size);
      break;
    default:
      log_pass_fail(1, "Invalid memory pool (%d) from 0x%X\n", pool, 0);
      lock_up(LOCKUP_MEM_BAD_ADDR);
  }
  if (block && pool == LPRAM) log_lpram(true, block);
  return block;
}

void __mem_free(uint32_t pool, void* block) {
  if (pool == 0 || pool == XRRAM) {
    lock_up(LOCKUP_MEM_BAD_ADDR);
  }
  if (pool == SHRAM) return SHRAM_Free(block);
  log_lpram(false, block);

  uint32_t result;
  {
    stack_lock_pause outside;
    result = OS_byte_release(block);
  }
  if (result) lock_up(LOCKUP_MEM_BAD_ADDR);
}

void* mem_alloc_aligned(uint32_t pool, bool wait, uint64_t size, uint64_t alignment) {
  if (alignment < 8 || (alignment & (alignment - 1))) {
    log_info("mem_alloc_aligned: Wrong alignment requested size=0x%x, align=0x%x, pool=%d\n", size,
             alignment, pool);
    alignment = 8;
  }
  void* const raw = __mem_alloc(pool, wait, size + alignment + sizeof raw);
  if (!raw) return nullptr;
  const uintptr_t first = reinterpret_cast<uintptr_t>(raw) + sizeof raw;
  const auto aligned = reinterpret_cast<void**>(first + alignment - first % alignment);
  aligned[-1] = raw;
  return aligned;
}

void mem_free_sg_list(void* list) {
  if (list == host_sg_buffer.list) {
    OS_atomic_decrement(&host_sg_buffer.users);
  } else {
    __mem_free(LPRAM, list);
  }
}

void* mem_alloc_any_pool(uint64_t size, any_pool_buffer* buffer) {
  if (!buffer) return nullptr;
  *buffer = {};
  const auto from_xrram = [&] {
    void* const block = XRRAM_Alloc_No_Wait((size + block_size - 1) / block_size, &buffer->node);
    if (block) buffer->pool = XRRAM;
    return block;
  };
  void* block = lockup_code ? from_xrram() : nullptr;
  for (const uint32_t pool : {LPRAM, SHRAM}) {
    if (block) return block;
    block = __mem_alloc(pool, false, size);
    if (block) buffer->pool = pool;
  }
  return block ? block : from_xrram();
}

namespace {

// Amounts in units of the row.
void show_row(const char* name, uint32_t size, uint32_t available, uint32_t unit) {
  const uint32_t used = size - available;
  const uint32_t percent = size ? static_cast<uint32_t>(uint64_t{used} * 100 / size) : 0;
  debug_printf(0, "%s  %8u %8u %8u  %3u%%, ", name, size / unit, used / unit, available / unit,
               percent);
}

}  // namespace

void mem_show_pool_info() {
  debug_printf(0, "***** Memory Pool Information *****\n");
  debug_printf(0, "Pool  Size(KiB)     Used    Avail Used%%\n");
  debug_printf(0, "----- --------- -------- -------- -----\n");
  show_row("LPRAM", 0, 0, 1024);  // the host keeps its own accounts
  debug_printf(0, "frags=%u\n", 0);
  show_row("SHRAM", shram_size, SHRAM_Avail(), 1024);
  debug_printf(0, "frags=%u\n", 0);
  show_row("XRRAM", shared_memory.transfer_sectors, XRRAM_Free_Sectors(), 2);
  debug_printf(0, "large=%uKiB\n", XRRAM_Largest_Free() / 2);
  show_row("LREQS", static_cast<uint32_t>(lreq_pool_records().size()), lreq_free_count(), 1);
  debug_printf(0, "frags=%u\n", 0);
  show_row("PREQS", static_cast<uint32_t>(preq_pool_records().size()), preq_free_count(), 1);
  debug_printf(0, "frags=%u\n", 0);
  debug_printf(0, "deferred_free_lpram_head = 0x%p\n", IoPathVars.deferred_free_lpram);
  mem_pool_print(cli_cmd_list);
  mem_pool_print(bkgnd_task_pool);
  debug_printf(0, "\n");
}

// LPRAM is left out: its free parts belong to the host.
bool mem_is_stack_memory(const void* start, uint64_t length) {
  const auto first = static_cast<const uint8_t*>(start);
  const auto holds = [&](const void* memory, uint64_t size) {
    const auto offset = static_cast<uint64_t>(first - static_cast<const uint8_t*>(memory));
    return memory && offset <= size && length <= size - offset;
  };
  const auto holds_records = [&](const auto records) {
    return holds(records.data(), records.size_bytes());
  };
  const uint8_t* const transfer_end =
      shared_memory.transfer_start + uint64_t{shared_memory.transfer_sectors} * block_size;
  return holds_records(lreq_pool_records()) || holds_records(preq_pool_records()) ||
         holds_records(preq_bypass_records()) ||
         holds(shared_memory.start, static_cast<uint64_t>(transfer_end - shared_memory.start));
}
