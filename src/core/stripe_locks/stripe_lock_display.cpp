#include <algorithm>

#include "src/bkgnd/transformation.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/core/debug/request_commands.h"
#include "src/core/stripe_locks/stripe_lock_table.h"
#include "src/resource/display_guard.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

// Stops after more locks than there are, should a list be a ring. Returns how many it has visited.
template <class Visit>
uint32_t walk(const stripe_lock_entry* lock, Visit visit) {
  uint32_t count = 0;
  for (; lock && count <= stripe_lock_count && !cli_abort_output; lock = lock->next, count++) {
    visit(*lock);
  }
  return count;
}

void print_lock(const stripe_lock_entry& lock) {
  debug_printf(0, "  0x%p idx=0x%03X U=%02u ST=0x%09llX L=%04X u_c=%02u lreq=0x%p ", &lock,
               lock.index, lock.unit, lock.start, lock.length, lock.unlock_count, lock.owner);
  if (lock.in_use && lock.owner) {
    debug_printf(0, "(blk=0x%09llX, L=0x%04X)", lock.owner->block, lock.owner->block_count);
  }
  debug_printf(0, "\n");
}

// Blocks that a transformation has yet to reach lie in the unit's previous layout.
const logical_cfg& layout_of(uint32_t unit, const stripe_lock_entry& lock) {
  const bool untouched = xp.direction_up ? lock.start >= xp.current_block
                                         : lock.start + lock.length - 1 <= xp.current_ending_block;
  return IoPathVars.expand_running && xp.unit == unit && untouched ? ris_previous_unit(unit)
                                                                   : ris_unit(unit);
}

void check_row(uint32_t unit, uint32_t chain, const stripe_lock_entry& lock) {
  const uint32_t row_blocks = std::max(layout_of(unit, lock).blocks_per_row, 1u);
  if (lock.start / row_blocks % row_chain_count != chain) {
    debug_printf(
        0, " *** Lock in a wrong hash table entry (U%02u, idx=%08X, ST=0x%09llX, bpr=0x%04X)\n",
        unit, chain, lock.start, row_blocks);
  }
  if (lock.start % row_blocks + lock.length > row_blocks) {
    debug_printf(0,
                 " *** Lock stripe length across a row boundary (U%02u, ST=0x%09llX, L=0x%04X, "
                 "bpr=0x%04X)\n",
                 unit, lock.start, lock.length, row_blocks);
  }
}

uint32_t show_chain(uint32_t unit, uint32_t chain) {
  const stripe_lock_chain& locks = stripe_locks_of_unit[unit].STLHashTbl[chain];
  return walk(locks.head, [&](const stripe_lock_entry& lock) {
    if (lock.unit != unit) {
      debug_printf(0, " *** Bad unit# in following stripe lock! (on chain for U%02u):\n", unit);
    }
    if ((locks.tail == &lock) != (lock.next == nullptr)) {
      debug_printf(0, " *** Lock_tail not pointing to end of list (U%02u, lt=0x%p)\n", unit,
                   locks.tail);
    }
    if (global_ris && chain != cross_row_chain) check_row(unit, chain, lock);
    print_lock(lock);
  });
}

uint32_t show_unit(uint32_t unit) {
  const auto& chains = stripe_locks_of_unit[unit].STLHashTbl;
  if (std::ranges::all_of(chains, &stripe_lock_chain::empty)) return 0;
  debug_printf(0, "\nU%02u locked stripes:\n", unit);
  uint32_t count = 0;
  for (uint32_t chain = 0; chain <= cross_row_chain; chain++) count += show_chain(unit, chain);
  return count;
}

uint32_t show_free_locks() {
  debug_printf(0, "\nFREE lock structures:\n");
  return walk(free_lock_list, [](const stripe_lock_entry& lock) {
    if (lock.unlock_count != 0) debug_printf(0, " *** Unlock_count!=0 on free stripe lock!:\n");
    print_lock(lock);
  });
}

bool is_listed(const stripe_lock_entry& lock) {
  bool found = false;
  const auto look = [&](const stripe_lock_entry& listed) { found |= &listed == &lock; };
  walk(free_lock_list, look);
  for (const stripe_lock_chain& chain : stripe_locks_of_unit[lock.unit % unit_count].STLHashTbl) {
    walk(chain.head, look);
  }
  return found;
}

void show_pool() {
  debug_printf(0, "\nStripe locks pool:\n");
  for (uint32_t index = 0; index < stripe_lock_count && !cli_abort_output; index++) {
    const stripe_lock_entry& lock = stripe_lock_pool[index];
    if (lock.index != index) {
      debug_printf(0, "Unexpected index value at offset %u, presume end of initial list\n", index);
      return;
    }
    if (!is_listed(lock)) debug_printf(0, " *** Lock not in pool!:\n");
    debug_printf(0, "  %08p idx=0x%03X U=%02u ST=0x%09llX L=%04X u_c=%02u lreq=0x%08p\n", &lock,
                 lock.index, lock.unit, lock.start, lock.length, lock.unlock_count, lock.owner);
  }
}

}  // namespace

void cli_show_stripe_locks(uint32_t, char**) {
  {
    display_guard guard(stripe_lock_spin_lock);
    uint32_t active = 0;
    for (uint32_t unit = 0; unit < unit_count; unit++) active += show_unit(unit);
    const uint32_t total = active + show_free_locks();
    if (!cli_abort_output && (total != stripe_lock_structures || active != locked_stripes)) {
      debug_printf(
          0, "*** Lost stripe locks! EXPECTING total=%u active=%u; FOUND total=%u active=%u\n",
          stripe_lock_structures, locked_stripes, total, active);
      show_pool();
    }
  }
  debug_printf(0, "Done\n");
}
