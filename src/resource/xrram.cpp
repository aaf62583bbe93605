#include "src/resource/xrram.h"

#include <cstring>

#include "src/base/block.h"
#include "src/cli/command_line.h"
#include "src/cli/logs/malloc_log.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/resource/display_guard.h"
#include "src/resource/memory.h"
#include "src/resource/own_heap.h"
#include "src/tasks/runtime/lockup.h"

uint32_t alloc_xrram_stall_cnt;

namespace {

constexpr uint32_t sectors_per_node = 8;

block_heap heap;
own_heaps<xrram_node> own;
xrram_node* nodes;

uint32_t node_count() { return shared_memory.transfer_sectors / sectors_per_node; }

void* hand_out(heap_block* block, uint32_t shares, xrram_node** node) {
  *node = static_cast<xrram_node*>(block);
  (*node)->free_count = shares;
  malloc_log_allocation(XRRAM, block->size, block->start);
  return block->start;
}

void refuse_empty(uint64_t sectors, const char* function) {
  if (sectors == 0) {
    lock_up(LOCKUP_XRRAM_INVALID_XFER_SIZE, {function, "xrram", __LINE__});
  }
}

}  // namespace

uint32_t XRRAM_Init() {
  const uint32_t count = node_count();
  const uint64_t size = uint64_t{count} * sizeof(xrram_node);
  nodes = static_cast<xrram_node*>(__mem_alloc(LPRAM, false, size));
  require(nodes, LOCKUP_REQ_EXCESS_COMPLETIONS);
  memset(nodes, 0, size);
  for (uint32_t i = 0; i + 1 < count; i++) nodes[i].next = &nodes[i + 1];
  own.forget();
  return heap.initialise(nodes, shared_memory.transfer_start,
                         shared_memory.transfer_sectors * block_size);
}

void XRRAM_Set_Aside(uint32_t task, uint32_t sectors) {
  own.take_from(heap, task, sectors * block_size);
}

void* XRRAM_Alloc(uint64_t sectors, xrram_node** node, uint32_t shares) {
  refuse_empty(sectors, __func__);
  if (sectors > shared_memory.transfer_sectors) {
    lock_up(LOCKUP_XRRAM_INVALID_XFER_SIZE);
  }
  const uint32_t size = static_cast<uint32_t>(sectors) * block_size;
  heap_block* const block = own.take(size);
  return hand_out(block ? block : heap.take_or_wait(size, &alloc_xrram_stall_cnt), shares, node);
}

void* XRRAM_Alloc_No_Wait(uint64_t sectors, xrram_node** node) {
  refuse_empty(sectors, __func__);
  if (!nodes || sectors > shared_memory.transfer_sectors) return nullptr;
  heap_block* const block = heap.take(static_cast<uint32_t>(sectors) * block_size);
  return block ? hand_out(block, 1, node) : nullptr;
}

void XRRAM_Free(xrram_node* node) {
  const uint32_t left = OS_atomic_decrement(node->free_count.word());
  require(left != UINT32_MAX, LOCKUP_XRRAM_ZERO_FREE_COUNT);
  if (left != 0) return;
  malloc_log_release(XRRAM, node->size, node->start);
  own.give_back(node, heap);
}

// The pool display asks before the heap is there.
uint32_t XRRAM_Free_Sectors() {
  return nodes ? static_cast<uint32_t>(heap.free_room().total / block_size) : 0;
}

uint32_t XRRAM_Largest_Free() { return nodes ? heap.free_room().largest / block_size : 0; }

namespace {

enum shown_slots : uint32_t { show_free = 1, show_allocated = 2 };

// What is known about the whole heap at one moment.
struct heap_account {
  uint64_t free_bytes;
  uint64_t busy_bytes;
  uint32_t spare_nodes;
  const heap_block* unsorted;  // comes before its successor, but lies behind it
  bool endless;                // a list doesn't end
};

heap_account take_account() {
  heap_account account = {};
  const uint32_t most = node_count() + 1;
  uint32_t listed = 0;
  display_guard guard(heap.lock);
  for (const heap_block* block = heap.spare; block && listed <= most; block = block->next) listed++;
  account.spare_nodes = listed;
  account.endless = listed > most;
  listed = 0;
  for (const heap_block* block = heap.free; block && listed <= most; block = block->next) {
    listed++;
    account.free_bytes += block->size;
    if (block->next && block->next->start < block->start) account.unsorted = block;
  }
  account.endless |= listed > most;
  for (uint32_t i = 0; i < node_count(); i++) {
    if (nodes[i].state == heap_block_state::held) account.busy_bytes += nodes[i].size;
  }
  return account;
}

// A copy of the node and, for a block that is held, a free block that overlaps it.
struct node_state {
  xrram_node node;
  const heap_block* overlapped;
};

node_state examine(const xrram_node& node) {
  display_guard guard(heap.lock);
  node_state found = {node, nullptr};
  if (node.state != heap_block_state::held) return found;
  for (const heap_block* block = heap.free; block && !found.overlapped; block = block->next) {
    if (block->start < node.end && node.start < block->end) found.overlapped = block;
  }
  return found;
}

void check(const xrram_node* address, const node_state& found) {
  const xrram_node& node = found.node;
  const bool spare = node.state == heap_block_state::spare;
  if (!spare && (node.end < node.start || node.end != node.start + node.size)) {
    log_error("***XRRAM desc 0x%p inconsistent end_addr!\n", address);
  }
  if (found.overlapped) {
    log_error("***XRRAM free buf (desc 0x%p) overlaps busy buf (desc 0x%p)\n", found.overlapped,
              address);
  }
  if (node.free_count == 0 || node.state == heap_block_state::held) return;
  log_error(spare ? "***XRRAM desc 0x%p is unused but free_count!=0\n"
                  : "***XRRAM desc 0x%p on Free Buffer pool but free_count!=0\n",
            address);
}

void show_total(const char* format, uint64_t bytes, uint32_t descriptors) {
  debug_printf(0, format, bytes, bytes / block_size, descriptors);
}

}  // namespace

void cli_show_xrram_pool(uint32_t argc, char** argv) {
  const uint64_t flags = argc ? cli_parse_number(argv[0]) : show_free | show_allocated;
  if (flags & show_free) debug_printf(0, "Show free slots\n");
  if (flags & show_allocated) debug_printf(0, "Show allocated slots\n");
  if (!heap.free) {
    debug_printf(0, "XRRAM pool not allocated\n");
    return;
  }
  debug_printf(0, "XRRAM_Owner=0x%p\n", static_cast<void*>(nullptr));
  debug_printf(0, "XRRAM_FreeDesc=0x%p\n", heap.spare);
  debug_printf(0, "XRRAM_FreeBuf=0x%p\n", heap.free);

  const heap_account account = take_account();
  if (const heap_block* block = account.unsorted) {
    const heap_block* const next = block->next;
    log_error(
        "***XRRAM free bufs desc1 (0x%p - 0x%p/0x%p) and desc2 (0x%p - 0x%p/0x%p) are not sorted "
        "properly\n",
        block, block->start, block->end, next, next->start, next->end);
  }
  if (account.unsorted || account.endless) {
    log_error("***XRRAM pool error; circular list or not properly sorted\n");
  }

  debug_printf(0, "XRRAM Pool\n");
  debug_printf(0,
               " Index   Desc_Ptr   Start_Addr End_Addr   Size(Bytes) Next_Free  Free_Count "
               "Free_Desc? Free_Buf?\n");
  for (uint32_t i = 0; i < node_count(); i++) {
    if (cli_abort_output) {
      debug_printf(0, "Output stopped at desc index %u (desc=0x%p)\n", i, &nodes[i]);
      return;
    }
    const node_state found = examine(nodes[i]);
    const xrram_node& node = found.node;
    if (flags & (node.free_count ? show_allocated : show_free)) {
      debug_printf(0, "%8u 0x%08p 0x%08p 0x%08p 0x%08X  0x%08p %10u %10u %9u\n", i, &nodes[i],
                   node.start, node.end, node.size, node.next, node.free_count,
                   node.state == heap_block_state::spare, node.state == heap_block_state::free);
    }
    check(&nodes[i], found);
  }
  const uint64_t total = account.free_bytes + account.busy_bytes;
  show_total("Total free XRRAM: %10u bytes, %8u sect, %u desc\n", account.free_bytes,
             account.spare_nodes);
  show_total("Total busy XRRAM: %10u bytes, %8u sect, %u desc\n", account.busy_bytes,
             node_count() - account.spare_nodes);
  show_total("Total XRRAM pool: %10u bytes, %8u sect, %u desc\n", total, node_count());
  if (total != uint64_t{shared_memory.transfer_sectors} * block_size) {
    log_error("***XRRAM pool error; original size was %u bytes (%u sectors)\n",
              shared_memory.transfer_sectors * block_size, shared_memory.transfer_sectors);
  }
}
