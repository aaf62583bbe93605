// "show cache_table": counters, and a row for each selected line.
#include <cstring>
#include <optional>

#include "src/base/set_bits.h"
#include "src/cache/cache.h"
#include "src/cache/cli_cache.h"
#include "src/cache/debug/displays.h"
#include "src/cache/flush/dirty_queue.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"

namespace {

// With none of them, the lines in use.
struct line_selection {
  std::optional<uint64_t> number;
  std::optional<uint64_t> unit;
  std::optional<uint64_t> usage_mask;
  bool all = false;

  bool counts(uint32_t line) const {
    return !unit || tag_unit(cache.line_table[line].tag) == *unit;
  }
  bool lists(uint32_t line) const {
    const cache_line_entry& entry = cache.line_table[line];
    if (number) return tag_number(entry.tag) == *number;
    if (unit) return counts(line);
    if (usage_mask) return cache.line_usage[line] & *usage_mask;
    return all || cache.line_usage[line] || entry.V_bits;
  }
};

line_selection parse_selection(uint32_t argc, char** argv) {
  line_selection selection;
  if (argc == 0) return selection;
  if (const auto block = cli_named_number(1, argv, "lba=")) {
    selection.number = *block / blocks_per_line;
    debug_printf(0, "BLOCK 0x%llX SPECIFIED (tag 0x%llX)\n", *block, *selection.number);
  } else if ((selection.unit = cli_named_number(1, argv, "unit="))) {
    debug_printf(0, "UNIT SPECIFIED; 'USAGE' AND 'TABLE' DATA BELOW IS FOR VOLUME U%02u ONLY\n",
                 *selection.unit);
  } else if ((selection.usage_mask = cli_named_number(1, argv, "lock="))) {
    return selection;
  } else if ((selection.all = strcmp(argv[0], "all") == 0)) {
    debug_printf(0, "ALL SPECIFIED\n");
  } else {
    debug_printf(0, "[all | LBA=# | UNIT=# | Lock=#] not specified\n");
  }
  return selection;
}

struct bit_counts {
  uint32_t total[shown_line_bits];
  uint32_t read_lines[shown_line_bits];
  uint32_t write_lines[shown_line_bits];

  void count(uint32_t line, uint32_t bits) {
    for (const uint32_t bit : set_bits(bits & 0xFF)) {
      total[bit]++;
      read_lines[bit] += is_read_line(line);
      write_lines[bit] += is_write_line(line);
    }
  }
  void print(const char* format, const bit_name* names) const {
    for (uint32_t bit = 0; bit < shown_line_bits; bit++) {
      if (total[bit] == 0) continue;
      debug_printf(0, format, names[bit].name, total[bit], read_lines[bit], write_lines[bit]);
    }
  }
};

void print_counters(const line_selection& selection) {
  bit_counts usage = {}, flags = {};
  uint32_t used = 0, with_dirty_blocks = 0, dirty = 0, stuck = 0;
  for (uint32_t line = 0; line < cache.total_cache_lines; line++) {
    if (!selection.counts(line)) continue;
    const uint8_t bits = cache.line_usage[line];
    usage.count(line, bits);
    flags.count(line, cache.line_table[line].flags);
    used += bits != 0;
    dirty += (bits & Dirty_) != 0;
    stuck += (bits & Stuck_) != 0;
    with_dirty_blocks += cache.line_table[line].D_bits != 0;
  }
  debug_printf(0, " total_cache_lines          = %u\n", cache.total_cache_lines);
  debug_printf(0, " usage!=0 lines             = %u\n", used);
  debug_printf(0, " dirty lines, tbl/usage/DQ  = %u vs %u vs %u\n", with_dirty_blocks, dirty,
               dirtyq_length());
  debug_printf(0, " stuck lines, global/usage  = %u vs %u\n", cache.lines_perm_locked, stuck);
  usage.print(" usage bit count[%6s]    = %-6u (rl=%-6u, wl=%-6u)\n", line_usage_names);
  flags.print(" flags bit count[%8s]  = %-6u (rl=%-6u, wl=%-6u)\n", line_flag_names);
}

void print_layout() {
  debug_printf(0, " available(cln)_read_lines  = %-6u (of %u)\n", cache.available_read_lines,
               cache.num_read_cache_lines);
  debug_printf(0, " available(cln)_write_lines = %-6u (of %u)\n", cache.available_write_lines,
               cache.num_write_cache_lines);
  debug_printf(0, " read_cache_line indices    = 0x%X - 0x%X, MRU=0x%X, LRU=0x%X\n",
               cache.read_cache_begin, cache.read_cache_end, cache.read_cache_mru,
               cache.read_cache_lru);
  debug_printf(0, " write_cache_line indices   = 0x%X - 0x%X\n", cache.write_cache_begin,
               cache.write_cache_end);
  debug_printf(0, " virtual_cache_line indices = 0x%X - 0x%X, MRU=0x%X, LRU=0x%X\n",
               cache.virtual_cache_begin, cache.virtual_cache_end, cache.virtual_cache_mru,
               cache.virtual_cache_lru);
  const auto table = std::as_bytes(std::span(cache.line_table, cache.total_cache_lines));
  debug_printf(0, " cache_table mem alloc'd    = 0x%p - 0x%p\n",
               static_cast<const void*>(table.data()),
               static_cast<const void*>(table.empty() ? nullptr : &table.back()));
}

void print_row(uint32_t line) {
  const cache_line_entry& entry = cache.line_table[line];
  const uint32_t transfers =
      (entry.dma_reads_pending & 0xFF) << 8 | (entry.dma_writes_pending & 0xFF);
  const uint32_t queues = (entry.dq_prev != line ? 2 : 0) | (entry.dq_node ? 1 : 0);
  debug_printf(0, "%05X U%02u %16llX %08X %08X %08X %08X %04X %02X %02X %02X %2u %2u %04X %8X\n",
               line, tag_unit(entry.tag), tag_number(entry.tag) * blocks_per_line, entry.V_bits,
               entry.D_bits, entry.ND_bits, entry.I_bits, transfers, entry.seq_write,
               cache.line_usage[line], entry.flags, entry.LC, queues, entry.Set, entry.NextInSet);
}

}  // namespace

void cli_show_cache_table(uint32_t argc, char** argv) {
  const line_selection selection = parse_selection(argc, argv);
  stack_lock_guard lock;
  print_counters(selection);
  print_layout();
  debug_printf(0,
               "Idx   Vol Start_LBA (hex)  V_bits   D_bits   ND_bits  I_bits   DRWL FW CU FL LC DQ "
               "Set NextInSet\n");
  debug_printf(0,
               "----- --- ---------------- -------- -------- -------- -------- ---- -- -- -- -- -- "
               "---- --------\n");
  for (uint32_t line = 0; line < cache.total_cache_lines; line++) {
    if (cli_abort_output) return;
    if (selection.lists(line)) print_row(line);
  }
  if (!selection.number && !selection.unit && !selection.usage_mask) cache_integrity_check(true);
}
