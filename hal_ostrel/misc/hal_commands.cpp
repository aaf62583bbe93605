#include "hal_ostrel/misc/hal_commands.h"

#include <cstring>
#include <string_view>

#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/i2c/i2c_commands.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "src/base/block.h"
#include "src/cache/cache_regions.h"
#include "src/cache/data_preservation.h"
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/resource/memory.h"

namespace {

uint32_t number(const char* text) { return static_cast<uint32_t>(cli_parse_number(text)); }

void cli_hal_gpio_show_handles(uint32_t, char**) {
  constexpr struct {
    uint32_t handle;
    const char* label;
  } handles[] = {
      {8, "cpld revision (parallel detection) (ro)"},
      {9, "batt_enable (wo)"},
      {10, "batt_enabled (ro)"},
      {11, "batt_pic_int (ro)"},
      {25, "Encryption LED"},
      {12, "Backplane_type (ro)"},
      {18, "Managed cable interrupt (ro)"},
      {24, "Managed cable CPLD data (ro)"},
      {17, "flash_mem_present (ro)"},
  };
  for (const auto& each : handles) debug_printf(0, "   [%i] %s\n", each.handle, each.label);
}

void cli_hal_gpio_read(uint32_t argc, char** argv) {
  if (argc != 1) {
    debug_printf(0, "   Usage:  hal gpio read <handle#>\n");
    return;
  }
  const int32_t level = hal_gpio_read(number(argv[0]));
  if (level < 0) {
    debug_printf(0, "   GPIO read error\n");
  } else {
    debug_printf(0, "   GPIO read: %c\n", level ? '1' : '0');
  }
}

void cli_hal_gpio_write(uint32_t argc, char** argv) {
  if (argc != 2 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage:  hal gpio write <handle#> <value>\n");
    return;
  }
  const bool written = hal_gpio_write(number(argv[0]), number(argv[1])) == 0;
  debug_printf(0, written ? "   OK\n" : "   Invalid device handle!\n");
}

void cli_hal_batt(uint32_t argc, char** argv) {
  const std::string_view wanted = argc == 1 ? argv[0] : "";
  const bool by_word = wanted == "on" || wanted == "off";
  if (argc != 1 || !(by_word || cli_are_numbers(argc, argv))) {
    debug_printf(0, "   Usage:  hal batt {on | off}\n");
    return;
  }
  const uint32_t state = by_word ? wanted == "on" : number(argv[0]);
  if (data_preservation_ops.dp_set_backup) data_preservation_ops.dp_set_backup(state);
  debug_printf(0, "   Battery state set to 0x%X\n\n", state);
}

void cli_hal_pswc_get_status(uint32_t, char**) {
  const auto get_status = data_preservation_ops.gb_get_flash_status;
  pswc_flash_status status = {};
  if (!get_status || get_status(&status) != 0) {
    debug_printf(0, "Error calling gb_get_flash_status.\n");
    return;
  }
  debug_printf(0, "Data returned from call to gb_get_flash_status:\n");
  debug_printf(0, "pswc_status    = 0x%X\n", status.pswc_status);
  debug_printf(0, "restore_time   = 0x%X\n", status.restore_time);
  debug_printf(0, "valid_status   = 0x%X\n", status.valid_status);
  debug_printf(0, "erase_status   = 0x%X\n", status.erase_status);
  debug_printf(0, "backup_status  = 0x%X\n", status.backup_status);
  debug_printf(0, "restore_status = 0x%X\n", status.restore_status);
}

void cli_hal_pswc_erase(uint32_t, char**) {
  const auto erase = data_preservation_ops.gb_start_flash_erase;
  if (const uint32_t status = erase ? erase(0) : 1) {
    debug_printf(0, "Error calling gb_start_flash_erase. status = 0x%X\n", status);
  } else {
    debug_printf(0, "Success calling gb_start_flash_erase.\n");
  }
}

bool lies_in(const void* region, uint64_t size, uint64_t address, uint64_t length) {
  const uint64_t offset = address - reinterpret_cast<uint64_t>(region);
  return region && offset <= size && length <= size - offset;
}

// A mistyped address must not reach anybody else's memory.
bool may_be_moved(uint64_t address, uint64_t length) {
  return mem_is_stack_memory(reinterpret_cast<const void*>(address), length) ||
         lies_in(rc_start, rc_size, address, length) ||
         lies_in(config_start, wcxc_size, address, length);
}

void cli_hal_dma(uint32_t argc, char** argv) {
  constexpr std::string_view modes[] = {"local", "to_host", "from_host"};
  uint32_t mode = 0;
  while (argc > 0 && mode < std::size(modes) && modes[mode] != argv[0]) mode++;
  if (argc == 6) {
    log_error("ENCRYPTION_SUPPORT is disabled\n");
    return;
  }
  const bool complete = argc == 4 && mode < std::size(modes);
  const uint64_t source = complete ? cli_parse_number(argv[1]) : 0;
  const uint64_t destination = complete ? cli_parse_number(argv[2]) : 0;
  const uint64_t count = complete ? cli_parse_number(argv[3]) : 0;
  if (!complete || count > UINT32_MAX || !may_be_moved(source, count) ||
      !may_be_moved(destination, count)) {
    debug_printf(0,
                 "   Usage:  hal dma <LOCAL|TO_HOST|FROM_HOST> <src> <dest> <count> [DEK_idx, "
                 "tweak]\n");
    return;
  }
  dma_xfer_status record = {.sequence_count = 1};
  HAL_API_DMA_SimpleMove(mode | dma_wait, source, destination, static_cast<uint32_t>(count),
                         &record);
  debug_printf(0, " (API return status ignored)  HAL_DMA_status=0x%X\n", record.status);
}

void reg_handler(uint32_t, char**) {}

void xor_handler(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "   Syntax:  hal xor <size> [<0/1 for sse>]\n");
    return;
  }
  const uint32_t size = number(argv[0]);
  debug_printf(0, "\nWill try to re-init XOR with size=%d, use_sse=%d\n", size,
               argc > 1 ? number(argv[1]) : 1);
  HAL_XOR_ReInit();
}

uint32_t ram_scan_pattern = 0x01010101;

constexpr uint32_t margin = 16 << 10;  // at both ends of the cache's memory

// Looks for blocks of the cache's memory that don't hold the pattern.
void scan_cache_memory() {
  constexpr uint32_t pattern_word = 4;
  constexpr uint32_t most_reports = 10;
  uint32_t checks = 0;
  uint32_t runs = 0;
  uint32_t misses = 0;
  uint32_t successes = 0;
  for (uint64_t at = margin; at + margin < wcxc_size && !cli_abort_output; at += block_size) {
    const uint8_t* const block = config_start + at;
    uint32_t word[8];
    memcpy(word, block, sizeof word);
    checks++;
    if (word[pattern_word] == ram_scan_pattern) {
      if (misses) debug_printf(0, "Found good data after %d consecutive misses\n", misses);
      misses = 0;
      successes++;
      continue;
    }
    if (misses++ == 0 && ++runs <= most_reports) {
      debug_printf(0, "\nDiscontinuity %d at %p after %d consecutive successes\n", runs, block,
                   successes);
      debug_printf(0, "+0x%08lx: [%08x %08x %x %x] %08x %08x %08x %08x\n", at, word[0], word[1],
                   word[2], word[3], word[4], word[5], word[6], word[7]);
    }
    successes = 0;
  }
  debug_printf(0, "\nDone.  Completed %d checks of RAC.\n", checks);
  debug_printf(0, "Leaving with %d consec. misses and %d consec. success\n\n", misses, successes);
}

void ram_handler(uint32_t argc, char** argv) {
  if (argc == 0 || strncmp(argv[0], "rac", 3) != 0) {
    debug_printf(0, "   Syntax:  hal ram rac [<pattern>]\n");
    return;
  }
  if (argc > 1) ram_scan_pattern = number(argv[1]);
  if (wcxc_size == 0) {
    debug_printf(0, "No cache found!\n");
    return;
  }
  debug_printf(0, "\nRAC: Start= %p. End= %p. Size=%dMiB=0x%x\n", config_start,
               config_start + wcxc_size, wcxc_size >> 20, wcxc_size);
  debug_printf(0, "Scanning ddr starting at %p, looking for pattern 0x%x...\n\n",
               config_start + margin, ram_scan_pattern);
  scan_cache_memory();
}

void cpu_handler(uint32_t argc, char** argv) {
  if (argc > 0 && strcmp(argv[0], "matrix") == 0) {
    debug_printf(0, "Matrix support not enabled!\n");
    return;
  }
  debug_printf(0, "CPU Stats not enabled!\n");
  debug_printf(0, "   Syntax:  hal cpu matrix\n");
}

constexpr cli_cmd_entry commands[] = {
    {"hal", "gpio", "show_handles", cli_hal_gpio_show_handles, "Show the handles"},
    {"hal", "gpio", "read", cli_hal_gpio_read, "Read from the handle"},
    {"hal", "gpio", "write", cli_hal_gpio_write, "Write to the handle"},
    {"hal", nullptr, "batt", cli_hal_batt, "Turn the battery on or off"},
    {"hal", "pswc", "get_status", cli_hal_pswc_get_status, "Show the status of the PSWC"},
    {"hal", "pswc", "erase", cli_hal_pswc_erase, "Erases the PSWC's back-up flash memory"},
    {"hal", nullptr, "dma", cli_hal_dma, "Do a DMA"},
    {"hal", nullptr, "reg", reg_handler, "reg_handler"},
    {"hal", nullptr, "xor", xor_handler, "xor_handler"},
    {"hal", nullptr, "ram", ram_handler, "ram_handler"},
    {"hal", nullptr, "cpu", cpu_handler, "cpu_handler"},
};

}  // namespace

void cli_hal_register() {
  cli_hal_i2c_register();
  cli_register_commands(commands);
}
