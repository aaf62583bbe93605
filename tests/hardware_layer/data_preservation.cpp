// The module keeps its memory over a power loss only while the header carries the signature: a
// stack that forgets to arm, or disarms too early, loses its data.
#include "src/cache/data_preservation.h"

#include <cstring>

#include "hal_ostrel/misc/nvram/nvram.h"
#include "src/cache/cache_regions.h"
#include "src/cache/preserved/header.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/command_groups.h"
#include "src/hw/board/board.h"
#include "src/tasks/io_path.h"
#include "tests/hardware_layer/module_description.h"

data_preservation_hooks data_preservation_ops;
uint8_t data_preservation_armed;
char* expected_cache_signature;

namespace {

char signature[] = "This is the signature for a cache board!";
const nvram_device_descriptor* (*board_devices)(uint32_t handle);

constexpr nvram_device_descriptor module_eeprom(uint32_t handle, uint8_t address) {
  return {.kind = nvram_device_eeprom,
          .bus = 1,
          .address = address,
          .offset_width = 1,
          .reserved_7 = 1,
          .timeout = 1000,
          .addressable_size = 256,
          .page_size = 16,
          .present = 1,
          .valid = 1,
          .handle = handle};
}

const nvram_device_descriptor* find_device(uint32_t handle) {
  static constexpr nvram_device_descriptor nvram = module_eeprom(nvram_cache, 0xAE);
  static constexpr nvram_device_descriptor spd = module_eeprom(nvram_spd_info, 0xAA);
  if (handle == nvram_cache) return &nvram;
  return handle == nvram_spd_info ? &spd : board_devices(handle);
}

void cli_memory_error(uint32_t, char**) { dma_ecc_error_flag = uncorrectable_ecc_error; }

void describe_board() {
  if (hw_board.get_nv_params == find_device) return;
  cli_register_command("cache", nullptr, "memory_error", cli_memory_error,
                       "Let the next transfer meet an uncorrectable error");
  board_devices = hw_board.get_nv_params;
  hw_board.get_nv_params = find_device;
  if (!module_has(module_power_source)) return;
  hw_board.data_preservation_type = 1;
  required_backup_count = 1;
  // Nothing else makes the stack count a source.
  IoPathVars.diags_options |= diags_cache_without_backup_power;
}

void set_backup(uint32_t on) {
  if (!on) memset(config_start + offsetof(preserved_header, signature), 0, sizeof(uint32_t));
}

bool answer_query(uint32_t code) {
  constexpr uint32_t is_charging = 17;
  return code == is_charging && module_has(module_charging);
}

}  // namespace

void data_preservation_initialise() {
  data_preservation_ops = {.dp_set_backup = set_backup,
                           .dp_query = answer_query,
                           .dp_ready = [](uint32_t code) { return code == dp_memory_held; },
                           .dp_power_ok = [] { return module_has(module_power_restored); }};
  data_preservation_armed = 0;
  expected_cache_signature = signature;
  describe_board();
  preserved_data_found = cache_signature_matches();
  if (!preserved_data_found) memset(config_start, 0xA5, wcxc_size);
}
