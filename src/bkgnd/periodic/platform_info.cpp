// The part of the start that waits until the host knows its platform, but for a minute at most.
#include <cstring>
#include <span>

#include "hal_ostrel/hw/adapter_table.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/periodic/polling.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/display/device_display.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/hw/board/board.h"
#include "src/hw/board/board_id.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/paths.h"
#include "src/resource/memory.h"
#include "src/ris/state/drive_failure.h"

namespace {

// Only the BKGND task touches them.
bool platform_info_done;
uint32_t seconds_without_records;

// A formatted area, whose bytes name the strings that follow it; 0 names none.
struct platform_record {
  static constexpr uint32_t room = 100;
  char bytes[room + 1];  // the last one stays 0, and ends every string

  uint8_t type() const { return static_cast<uint8_t>(bytes[0]); }
  uint8_t formatted_length() const { return static_cast<uint8_t>(bytes[1]); }
};

struct platform_field {
  uint8_t offset;
  const char* name;
};
constexpr platform_field firmware_fields[] = {
    {4, "Vendor"}, {5, "BiosVersion"}, {8, "BiosReleaseDate"}};
constexpr platform_field system_fields[] = {
    {4, "MFG"}, {5, "ProductName"}, {6, "Version"}, {7, "SN"}};

void host_platform_record_print(std::span<const platform_field> fields,
                                const platform_record& record) {
  constexpr size_t longest_line = 56, punctuation = sizeof "  : ." - 1;
  size_t line_length = 0;
  size_t next = record.formatted_length();
  for (const platform_field& field : fields) {
    if (next >= record.room) break;
    if (field.offset >= record.formatted_length() || record.bytes[field.offset] == 0) continue;
    const char* const text = &record.bytes[next];
    next += strlen(text) + 1;
    const size_t length = strlen(field.name) + strlen(text) + punctuation;
    if (line_length != 0 && line_length + length > longest_line) {
      debug_printf(0, "\n");
      line_length = 0;
    }
    debug_printf(0, "  %s: %s.", field.name, text);
    line_length += length;
  }
  debug_printf(0, "\n");
}

void show_platform_record(uint8_t type, std::span<const platform_field> fields) {
  constexpr uint8_t shortest_formatted_area = 8;
  platform_record record = {};
  uint32_t length = record.room;
  if (!HOST_get_platform_record(type, record.bytes, &length)) return;
  if (record.type() != type || record.formatted_length() < shortest_formatted_area) return;
  debug_printf(0, "Type %u:\n", type);
  host_platform_record_print(fields, record);
}

// Others read the table without a lock, so it is written only when the host has news.
void refresh_adapter_table() {
  auto* const table =
      static_cast<host_adapter_table*>(__mem_alloc(LPRAM, true, sizeof(host_adapter_table)));
  memcpy(table, &hal_host_adapter_table, sizeof *table);
  HOST_get_adapter_table(table);
  if (memcmp(table, &hal_host_adapter_table, sizeof *table) != 0) {
    stack_lock_guard lock;
    memcpy(&hal_host_adapter_table, table, sizeof *table);
  }
  __mem_free(LPRAM, table);
}

void refresh_connectors() {
  stack_lock_guard lock;
  if (board_architecture == architecture_8_6_split || board_architecture == architecture_amd) {
    board_init_from_hpm();
  }
  for (uint32_t device = 0; device < PALMGR.MaxDrivesOnCtlr; device++) {
    if (!pal_device(device).DevPresStatus) continue;
    for (const uint32_t path : present_paths(pal_device(device))) {
      PAL_MGR_UpdatePathConnector(device, path);
    }
  }
}

void find_boxes() {
  debug_printf(0, "initialize_sas_enclosures from bkgnd\n");
  i2c_backplane_api_init();
  discover_i2c_backplanes();
  encl_init();
  if (!encl_boxes_are_known) log_failures_of_start();
  show_devices();
  drive_led_request_update(every_drive);
}

void finish_start() {
  refresh_adapter_table();
  show_secondary_adapters();
  show_uefi_version();
  update_kivo_shared_memory();
  refresh_connectors();
  find_boxes();
  kivo_channel_setup();
  init_cache_controller(1);
}

}  // namespace

// Some hosts never have the records. Drives that fail there have to be reported all the same, which
// waits for the boxes.
void bkgnd_host_platform_info() {
  constexpr uint32_t longest_wait = 60;
  if (platform_info_done) return;
  if (HOST_platform_info_ready()) {
    HOST_platform_info_prepare();
    show_platform_record(0, firmware_fields);
    show_platform_record(1, system_fields);
    debug_printf(0, "\n");
    platform_info_done = true;
  } else if (++seconds_without_records != longest_wait) {
    return;
  }
  finish_start();
}
