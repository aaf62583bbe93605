#include "src/resource/rom_layout.h"

#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"

namespace {

constexpr uint32_t most_items = 240;

struct [[gnu::packed]] rom_item {
  uint8_t id;
  uint32_t offset;
  uint32_t size;
};

struct [[gnu::packed]] rom_layout_table {
  uint8_t count;
  rom_item items[most_items];
};

}  // namespace

FIELD_TABLE(rom_item, FIELD(id), FIELD(offset), FIELD(size));
// Empty items aren't shown.
FIELD_TABLE(rom_layout_table, FIELD_AS(count, "RLOT_num_items"), FIELD_AS(items, "RLOT_items"));

namespace {

rom_layout_table rom_layout;

}  // namespace

void cli_show_rlot(uint32_t, char**) { cli_print_record(rom_layout, 1); }

void cli_show_rom_table(uint32_t, char**) {
  debug_printf(0, "\nROM Layout Offset Table:\n");
  debug_printf(0, "   ID    Offset      Length\n");
  debug_printf(0, "  ---  ----------  ----------\n");
  for (uint32_t i = 0; i < rom_layout.count && rom_layout.items[i].id; i++) {
    const rom_item& item = rom_layout.items[i];
    debug_printf(0, "  %3u  0x%08X  0x%08X\n", item.id, item.offset, item.size);
  }
}
