#include "src/tasks/intake/cfg_table.h"

#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/cli/print/debug_print.h"
#include "src/core/direct_path.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/tasks/io_path.h"

ciss_cfg_table* cfg_table;
uint8_t performant_mode;

namespace {

constexpr uint32_t active_performant = 0x4;
constexpr uint32_t host_direct_path = 0x100;
constexpr uint32_t host_handles_unit_attention = 0x1;

ciss_cfg_table table;

void follow_direct_path(bool supported) {
  const bool was_supported = table.active_transport & active_direct_path;
  if (supported == was_supported) return;
  table.active_transport ^= active_direct_path;
  debug_printf(0, "OS driver AIO PATH support %s\n", supported ? "enabled" : "disabled");
  aio_reevaluate_paths();
}

}  // namespace

void ciss_fill_cfg_table() {
  table = {};
  memcpy(table.signature, "CISS", sizeof table.signature);
  table.version = 3;
  table.transports_supported = 0x86000142;
  if (local_nvram_image.hal.more_nvram_flags & more_nvram_flag_tseer) {
    table.transports_supported |= 0x20;
  }
  table.host_request = host_direct_path;
  table.max_commands = 1024;
  table.word_36 = 0x200000;
  table.driver_support = 0x20;
  table.max_sg_elements = 32;
  table.max_units = 14;
  table.max_physical_devices = 32;
  table.max_devices_per_unit = 32;
  table.word_92 = 9;
  table.task_management_support = 0x383DF;
  table.kivo_status = 0x077F0000;
  table.word_120 = 0x3BF;
  table.word_156 = 2048;
  table.word_176 = 0x110;
}

void ciss_setup_cfg_table() {
  cfg_table = &table;
  IoPathVars.ua_support = table.driver_support & host_handles_unit_attention;
  performant_mode = (table.active_transport & active_performant) != 0;
  follow_direct_path(table.host_request & host_direct_path);
  kivo_polling_setting(table.kivo_polling & 0xFFFF);
}
