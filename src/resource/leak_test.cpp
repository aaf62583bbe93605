#include "src/resource/leak_test.h"

#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/bkgnd/pause.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/phy_settings.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"

struct leak_parameters {
  uint8_t lpram;
  uint8_t shram;
  uint8_t xrram;
  uint8_t logicals;
  uint8_t physicals;
  uint8_t lockup;
  uint8_t grab_lockup_locks;
  uint8_t wait_forever;
  uint8_t toggle_phys;
  uint32_t length;  // seconds
  uint32_t lockup_code;
};
FIELD_TABLE(leak_parameters, FIELD(lpram), FIELD(shram), FIELD(xrram), FIELD(logicals),
            FIELD(physicals), FIELD(lockup), FIELD(grab_lockup_locks), FIELD(wait_forever),
            FIELD(toggle_phys), FIELD(length), FIELD(lockup_code));

namespace {

constexpr uint64_t largest_chunk = 1 << 20;
constexpr uint64_t smallest_chunk = 16;
constexpr uint32_t phys_off_time = 15;  // seconds

constexpr uint64_t sectors(uint64_t size) { return (size + block_size - 1) / block_size; }

// `take` and `wait` give what `release` gets; `take` never waits.
struct tested_pool {
  const char* name;
  uint8_t leak_parameters::*selected;
  void* (*take)(uint64_t size);
  void* (*wait)(uint64_t size);
  void (*release)(void* item);
};

// In the order in which they are emptied. LPRAM comes last: it holds the notes on what was taken.
constexpr tested_pool tested_pools[] = {
    {"LREQS", &leak_parameters::logicals, [](uint64_t) -> void* { return lreq_alloc_no_wait(); },
     [](uint64_t) -> void* { return lreq_alloc(); },
     [](void* item) { lreq_free(static_cast<lreq_struct*>(item)); }},
    {"PREQS", &leak_parameters::physicals, [](uint64_t) -> void* { return preq_alloc_no_wait(); },
     [](uint64_t) -> void* { return preq_alloc(); },
     [](void* item) { preq_free(static_cast<preq_struct*>(item)); }},
    {"SHRAM", &leak_parameters::shram, SHRAM_Alloc_No_Wait, SHRAM_Alloc, SHRAM_Free},
    {"XRRAM", &leak_parameters::xrram,
     [](uint64_t size) -> void* {
       xrram_node* node;
       return XRRAM_Alloc_No_Wait(sectors(size), &node) ? node : nullptr;
     },
     [](uint64_t size) -> void* {
       xrram_node* node;
       XRRAM_Alloc(sectors(size), &node, 1);
       return node;
     },
     [](void* item) { XRRAM_Free(static_cast<xrram_node*>(item)); }},
    {"LPRAM", &leak_parameters::lpram,
     [](uint64_t size) { return __mem_alloc(LPRAM, false, size); },
     [](uint64_t size) { return __mem_alloc(LPRAM, true, size); },
     [](void* item) { __mem_free(LPRAM, item); }},
};

struct grabbed {
  grabbed* next;
  void* item;
  const tested_pool* from;
};
static_assert(sizeof(grabbed) == 24);

bool grab(grabbed*& list, const tested_pool& from, uint64_t size) {
  void* const item = from.take(size);
  if (!item) return false;
  const auto note = static_cast<grabbed*>(__mem_alloc(LPRAM, false, sizeof(grabbed)));
  if (!note) {
    from.release(item);
    return false;
  }
  *note = {list, item, &from};
  list = note;
  return true;
}

void drain(grabbed*& list, const tested_pool& from) {
  for (uint64_t size = largest_chunk;; size /= 4) {
    while (grab(list, from, size)) {
    }
    if (size < smallest_chunk) return;
  }
}

void release_all(grabbed* list) {
  while (grabbed* const note = list) {
    list = note->next;
    note->from->release(note->item);
    __mem_free(LPRAM, note);
  }
}

void show_pools(const char* heading, uint32_t line) {
  debug_printf(0, heading, "cli_test_leak_memory", line);
  mem_show_pool_info();
}

uint32_t board_sas_phys() {
  uint32_t phys = 0;
  for (uint32_t i = 0; i < hw_board.number_of_phys; i++) phys |= 1u << hw_board.phy_map[i] % 32;
  return phys;
}

bool phys_can_toggle() {
  const PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  return root && root->PhyEnable;
}

// Empties the pools again and again while others give back what they hold.
void keep_drained(const leak_parameters& parameters, grabbed*& list) {
  const uint32_t start = OS_timestamp();
  const auto seconds = [start] { return (OS_timestamp() - start) / timestamps_per_second; };
  bool first = true;
  bool phys_off = false;
  while (seconds() < parameters.length) {
    for (const tested_pool& from : tested_pools) {
      if (parameters.*from.selected) drain(list, from);
    }
    if (first) {
      show_pools("%s(%u): Mem info after first allocations:\n", __LINE__);
      phys_off = parameters.toggle_phys;
      if (phys_off) phy_enable_sas_phys(0);
    }
    first = false;
    if (phys_off && seconds() >= phys_off_time) {
      phys_off = false;
      phy_enable_sas_phys(board_sas_phys());
    }
    sleep_ticks(1);
    if (bkgnd_is_asked_to_pause()) break;  // by somebody who may need memory, too
  }
  if (phys_off) phy_enable_sas_phys(board_sas_phys());
}

void lock_up_as_asked(const leak_parameters& parameters) {
  const auto fail = [&] {
    lock_up_or_dump(parameters.lockup_code, {"cli_test_leak_memory", "leak_test", __LINE__});
  };
  if (!parameters.grab_lockup_locks) return fail();
  stack_lock_guard guard;
  fail();
}

void wait_for_each(const leak_parameters& parameters) {
  debug_printf(0, "Testing waiting for memory when all memory has been allocated\n");
  for (const tested_pool& from : tested_pools) {
    if (!(parameters.*from.selected)) continue;
    void* const item = from.wait(largest_chunk);
    debug_printf(0, "Didn't wait forever, pointer=%p, memory segment=%s\n", item, from.name);
    from.release(item);
  }
}

}  // namespace

void cli_test_leak_memory(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  leak_parameters parameters = {};
  parameters.length = 10;
  if (argc && strcmp(argv[0], "all") == 0) {
    parameters.lpram = parameters.shram = parameters.xrram = 1;
    parameters.logicals = parameters.physicals = parameters.grab_lockup_locks = 1;
    argc--;
    argv++;
  }
  constexpr const char* usage = "test leak_memory [all (all pools/locks)]";
  if (cli_parse_params_usage(argc, argv, parameters, usage, false) != 0) return;
  parameters.toggle_phys = parameters.toggle_phys && phys_can_toggle();
  if (parameters.toggle_phys && parameters.length < phys_off_time) {
    debug_printf(0, "%s: Not enough time to disable phys, extending length by %d.\n", __func__,
                 phys_off_time);
    parameters.length += phys_off_time;
  }

  if (parameters.logicals) set_elevate_background(true);
  grabbed* list = nullptr;
  keep_drained(parameters, list);
  show_pools("%s(%u): Mem info prior to freeing/lockup:\n", __LINE__);
  if (parameters.lockup) lock_up_as_asked(parameters);
  if (parameters.wait_forever) wait_for_each(parameters);
  release_all(list);
  show_pools("%s(%u): Memory freed:\n", __LINE__);
  if (parameters.logicals) set_elevate_background(false);
}
