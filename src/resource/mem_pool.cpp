// Pools of equal elements.
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/resource/memory.h"

namespace {

struct tracker {
  void* element;
  tracker* next;
};

}  // namespace

struct mem_pool {
  uint8_t* storage;
  tracker* trackers;
  tracker* in_use;  // the latest first
  tracker* free;
  tracker* cursor;  // where the last walk of the elements in use stopped
  uint32_t stalls;
  uint32_t nulls;  // gets from the empty pool
  uint32_t slots_used;
  uint32_t owns_storage;
  uint32_t element_size;
  uint32_t region;
  char name[20];
};

namespace {

// The link that leads to the element's tracker, or to the end.
tracker** find(tracker** list, const void* element) {
  while (*list && (*list)->element != element) list = &(*list)->next;
  return list;
}

void move_to(tracker*& list, tracker** link) {
  tracker* const moved = *link;
  *link = moved->next;
  moved->next = list;
  list = moved;
}

bool listed_twice(const mem_pool& pool) {
  const auto has = [](const tracker* list, const tracker* wanted) {
    while (list && list != wanted) list = list->next;
    return list != nullptr;
  };
  for (const tracker* t = pool.free; t; t = t->next) {
    if (has(t->next, t) || has(pool.in_use, t)) return true;
  }
  for (const tracker* t = pool.in_use; t; t = t->next) {
    if (has(t->next, t)) return true;
  }
  return false;
}

}  // namespace

mem_pool* mem_pool_create(const char* name, uint32_t, uint32_t element_size, uint32_t count) {
  const auto pool = static_cast<mem_pool*>(__mem_alloc(LPRAM, false, sizeof(mem_pool)));
  if (!pool) {
    debug_printf(0, "Unable to allocate %d bytes in LP RAM for pool tracking\n", sizeof(mem_pool));
    return nullptr;
  }
  *pool = {};
  const uint64_t tracker_bytes = uint64_t{count} * sizeof(tracker);
  pool->trackers = static_cast<tracker*>(__mem_alloc(LPRAM, false, tracker_bytes));
  if (!pool->trackers) {
    debug_printf(0, "Unable to allocate trackers in LP RAM (%u %u %u)\n", sizeof(tracker), count,
                 tracker_bytes);
    mem_pool_destroy(pool);
    return nullptr;
  }
  pool->storage = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, uint64_t{count} * element_size));
  if (!pool->storage) {
    mem_pool_destroy(pool);
    debug_printf(0, "Failed allocating memory pool in region %u\n", LPRAM);
    return nullptr;
  }
  for (uint32_t i = 0; i < count; i++) {
    pool->trackers[i] = {pool->storage + uint64_t{i} * element_size, pool->free};
    pool->free = &pool->trackers[i];
  }
  pool->owns_storage = 1;
  pool->element_size = element_size;
  pool->region = LPRAM;
  bounded_snprintf(pool->name, sizeof pool->name, "%s", name);
  return pool;
}

void* mem_pool_get(mem_pool* pool) {
  if (!pool) return nullptr;
  stack_lock_guard guard;
  if (!pool->free) {
    pool->nulls++;
    return nullptr;
  }
  move_to(pool->in_use, &pool->free);
  pool->slots_used++;
  return pool->in_use->element;
}

void mem_pool_put(mem_pool* pool, void* element) {
  if (!pool || !element) {
    log_alert("Attempted to free from a NULL memory pool or element\n");
    return;
  }
  stack_lock_guard guard;
  tracker** const link = find(&pool->in_use, element);
  if (!*link) {
    if (listed_twice(*pool)) debug_printf(0, "Memory pool is corrupt\n");
    return;
  }
  if (pool->cursor == *link) pool->cursor = nullptr;
  move_to(pool->free, link);
  pool->slots_used--;
}

void mem_pool_destroy(mem_pool* pool) {
  if (!pool) return;
  if (pool->owns_storage) __mem_free(LPRAM, pool->storage);
  if (pool->trackers) __mem_free(LPRAM, pool->trackers);
  __mem_free(LPRAM, pool);
}

void mem_pool_print(mem_pool* pool) {
  if (!pool) return;
  uint32_t available = 0;
  stack_lock_guard guard;
  for (const tracker* t = pool->free; t; t = t->next) available++;
  debug_printf(0, "%s element_size=%u available=%u slots_used=%u stalls=%u nulls=%u\n", pool->name,
               pool->element_size, available, pool->slots_used, pool->stalls, pool->nulls);
}

void* mem_pool_next_in_use(mem_pool* pool, void* element) {
  if (!pool) return nullptr;
  stack_lock_guard guard;
  if (!element) return pool->in_use ? pool->in_use->element : nullptr;
  tracker* const from =
      pool->cursor && pool->cursor->element == element ? pool->cursor : pool->in_use;
  const tracker* at = from;
  while (at && at->element != element) at = at->next;
  if (!at || !at->next) return nullptr;
  pool->cursor = at->next;
  return pool->cursor->element;
}
