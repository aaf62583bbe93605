#include "hal_ostrel/i2c/i2c_request.h"

#include <algorithm>
#include <optional>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/i2c/device_operations.h"
#include "hal_ostrel/i2c/i2c_block.h"
#include "hal_ostrel/i2c/i2c_engine.h"
#include "hal_ostrel/i2c/i2c_recovery.h"
#include "hal_ostrel/i2c/qvd.h"
#include "project_ostrel/halted.h"
#include "project_ostrel/locks.h"
#include "src/bmic/controller_features.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board_id.h"
#include "src/tasks/runtime/task_table.h"

namespace {

bool is_local_eeprom(uint8_t address) {
  return address == i2c_local_eeprom || address == i2c_boot_eeprom;
}

bool i2c_request_allowed(const nvram_device_descriptor& device) {
  if (hal_host_adapter_table.host_start_option_flags & start_option_vendor) return false;
  // A forced debug line. No command times out while the heartbeat waits, and a dead bus takes long.
  if (current_task() == task_HEARTBEAT && !is_halted()) return false;
  if (!i2c_hidden_by_local_eeprom(device.bus, device.address)) return true;
  static interlocked<uint32_t> refusals;
  if (OS_atomic_increment(&refusals) == 1) debug_printf(0, "Unsupported I2C request to Brenic!\n");
  return false;
}

i2c_device_entry i2c_entry_from_descriptor(const nvram_device_descriptor& device) {
  if (device.address == i2c_first_mux)
    return i2c_mux_entry(device.address, device.bus, i2c_bus_type_of(device.bus));
  return {.dev_kind = device.kind == nvram_device_eeprom ? i2c_paged_memory : i2c_unpaged,
          .address = device.address,
          .size = device.addressable_size,
          .page_size = device.page_size ? device.page_size : 256,
          .offset_width = device.offset_width == 2 ? i2c_two_offset_bytes : i2c_one_offset_byte,
          .bus_type = i2c_bus_type_of(device.bus),
          .bus = device.bus};
}

// While one exists, nobody sets the adapter up anew, as a resume does. A caller in the stack lock
// can't wait for that, and has no such protection.
struct set_up_hold {
  set_up_hold() {
    if (hal_i2c.made && OS_stack_lock_not_held()) mutex.emplace(hal_i2c.doz_i2c_mutex);
  }
  std::optional<mutex_guard> mutex;
};

bool is_initialised() {
  const set_up_hold hold;
  return hal_adapter.i2c_initialized;
}

const char* direction(uint32_t type) {
  return type == i2c_read ? "rd" : type == i2c_write ? "wr" : "Unknown";
}

void i2c_print_request(const char* message, const i2c_request* request) {
  if (!request || !request->entry) {
    debug_printf(0, "i2c_err: Bogus Request! pReq=%p, pInfo=%p\n", request,
                 request ? request->entry : nullptr);
    return;
  }
  const i2c_device_entry& entry = *request->entry;
  debug_printf(0, "%s B/T=%u/%u addr=%x %s len=%d\n", message, entry.bus, entry.bus_type,
               entry.address, direction(request->type), request->length);
}

void refuse_uninitialised(const i2c_request* request) {
  constexpr uint32_t reported = 10;
  static interlocked<uint32_t> refusals;
  if (OS_atomic_increment(&refusals) > reported) return;
  debug_printf(0, "i2c_err: I2C Has Not Been Initialized Yet!!!\n");
  if (request && request->buffer) i2c_print_request("Request info:", request);
}

bool answers(i2c_device_entry& entry) {
  entry.present = i2c_detect_device(entry.address);
  // The controller's own EEPROMs are tried even so.
  return entry.present || (entry.bus_type == i2c_bus_local && is_local_eeprom(entry.address));
}

// False: the device isn't there.
bool attempt(const i2c_request& request, uint32_t& moved) {
  i2c_device_entry& entry = *request.entry;
  const bool reached = i2c_select_path(entry) && answers(entry);
  if (reached) moved = i2c_transfer(request);
  // Also when the device isn't there: a bus left on would join in the next request's transfer.
  if (entry.bus_type != i2c_bus_numbered) i2c_deselect_path(entry);
  return reached;
}

void report_outcome(const i2c_request& request, uint32_t moved) {
  if (moved < request.length) {
    i2c_print_request("i2c_err: Incomplete txfer.", &request);
    debug_printf(0, "  --> Return cnt=%d.\n", moved);
    i2c_report_working(false);
  } else if (!(ctlr_feature_flags & feature_i2c_working)) {
    debug_printf(0, "Re-enabling i2c_working feature\n");
    i2c_report_working(true);
  }
}

uint32_t i2c_err(const i2c_request& request) {
  constexpr uint32_t attempts = 3;
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  if (!hold) return 0;
  if (request.type != i2c_read && request.type != i2c_write) {
    debug_printf(0, "Uknown i2c req type: %d\n", request.type);
    return 0;
  }
  // The device may have been stopped while this request waited for the mutex.
  if (!hal_adapter.engine_regs || !hal_adapter.i2c_initialized) {
    i2c_report_working(false);
    i2c_print_request("i2c_err: i2c not up yet.", &request);
    return 0;
  }
  hal_i2c.hangs = false;
  uint32_t moved = 0;
  for (uint32_t i = 0; i < attempts && i2c_engine_responds(); i++) {
    const bool reached = attempt(request, moved);
    if (!reached && i == 0) return 0;
    if (!reached || moved == request.length) break;
  }
  report_outcome(request, moved);
  return moved;
}

i2c_device_entry* find_known_device(const nvram_device_descriptor& device) {
  const set_up_hold hold;
  return i2c_find_device(device.bus, device.address);
}

uint32_t request_transfer(const nvram_device_descriptor& device, i2c_request_type type,
                          uint32_t offset, uint32_t length, uint8_t* buffer) {
  if (!i2c_request_allowed(device)) return 0;
  i2c_device_entry unknown;
  i2c_device_entry* entry = find_known_device(device);
  if (!entry) {
    unknown = i2c_entry_from_descriptor(device);
    entry = &unknown;
  } else if (type == i2c_write && uint64_t{offset} + length > entry->size) {
    return 0;  // the device would go on at its start
  }
  i2c_request request = {nullptr, entry, buffer, offset, length, type};
  return i2c_submit(&request);
}

uint32_t write_in_pages(const i2c_request& request) {
  const i2c_device_entry& entry = *request.entry;
  const bool by_block = hal_adapter.bte_regs && hal_adapter.bte_write_enabled;
  const uint32_t page = entry.page_size ? entry.page_size : 256;
  uint32_t moved = 0;
  while (moved < request.length) {
    const uint32_t offset = request.offset + moved;
    uint32_t chunk = request.length - moved;
    if (entry.dev_kind != i2c_unpaged) chunk = std::min(chunk, page - offset % page);
    const uint32_t written =
        (by_block ? i2c_bte_write : i2c_byte_write)(entry, offset, chunk, request.buffer + moved);
    // A device stores a page at its end: what it took of one that broke off may be lost.
    if (written < chunk) break;
    moved += chunk;
  }
  return moved;
}

}  // namespace

uint32_t HAL_API_I2C_Read(const nvram_device_descriptor& device, uint32_t offset, uint32_t length,
                          void* buffer) {
  return request_transfer(device, i2c_read, offset, length, static_cast<uint8_t*>(buffer));
}

uint32_t HAL_API_I2C_Write(const nvram_device_descriptor& device, uint32_t offset, uint32_t length,
                           const void* data) {
  return request_transfer(device, i2c_write, offset, length,
                          static_cast<uint8_t*>(const_cast<void*>(data)));
}

void HAL_API_I2C_ResetBus(uint32_t bus, uint32_t ms) {
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  if (hold) call_operation("hal_i2c_reset_bus", hal_adapter.operations.reset_bus, bus, ms);
}

void HAL_API_I2C_UpdateTopology() {
  const auto update = [] {
    if (hal_adapter.operations.update_topology) hal_adapter.operations.update_topology(hal_adapter);
  };
  if (!hal_i2c.mutex_nests) return update();
  const mutex_guard hold(hal_i2c.doz_i2c_mutex);
  update();
}

void i2c_report_working(bool working) {
  if (working)
    ctlr_feature_flags |= feature_i2c_working;
  else
    ctlr_feature_flags &= ~feature_i2c_working;
}

uint32_t i2c_submit(i2c_request* request) {
  const bool holds_stack_lock = !OS_stack_lock_not_held();
  if (!is_initialised()) {
    refuse_uninitialised(request);
    return 0;
  }
  if (!request || !request->entry) {
    debug_printf(0, "i2c_err: bad pointer\n");
    return 0;
  }
  if (holds_stack_lock) {
    if (stack_lock_enabled) {
      debug_printf(0, "DONT CALL I2C WITH INTS DISABLED! Addr=0x%x. %s\n", request->entry->address,
                   direction(request->type));
      return 0;
    }
    // After a lock-up its caller keeps the lock for good, and nothing may wake it any more.
    qvd_switch_to_polling(hal_adapter);
  }
  return i2c_err(*request);
}

uint32_t i2c_transfer(const i2c_request& request) {
  const i2c_device_entry& entry = *request.entry;
  const bool is_left_alone = entry.address == i2c_mctp_endpoint || entry.address == 0xC2;
  if (is_left_alone && entry.bus_type == i2c_bus_numbered) return request.length;
  if (request.type == i2c_write) return write_in_pages(request);
  const bool by_block = hal_adapter.bte_regs && hal_adapter.bte_read_enabled;
  return (by_block ? i2c_bte_read : i2c_byte_read)(entry, request.offset, request.length,
                                                   request.buffer);
}

bool i2c_select_path(const i2c_device_entry& entry) {
  const bool navigated = call_operation("hal_i2c_navigate_to_device",
                                        hal_adapter.operations.navigate_to_device, &entry);
  if (!entry.behind_mux) return navigated;
  return hal_i2c_mux_select(i2c_mux_entry(entry.mux_address, entry.bus, entry.bus_type),
                            entry.mux_select);
}

void i2c_deselect_path(const i2c_device_entry& entry) {
  if (entry.behind_mux)
    hal_i2c_mux_select(i2c_mux_entry(entry.mux_address, entry.bus, entry.bus_type),
                       entry.mux_revert);
  call_operation("hal_i2c_revert_bus_selection", hal_adapter.operations.revert_bus_selection,
                 &entry);
}

bool hal_i2c_mux_select(const i2c_device_entry& mux, uint8_t channel_mask) {
  constexpr uint32_t attempts = 3;
  if (!i2c_detect_device(mux.address)) return false;
  for (uint32_t i = 0; i < attempts; i++)
    if (i2c_byte_write(mux, 0, 1, &channel_mask) == 1) return true;
  return false;
}

i2c_device_entry* i2c_find_device(uint8_t bus, uint8_t address) {
  i2c_device_entry* table = nullptr;
  const uint32_t count = call_operation("hal_i2c_get_table_of_devices",
                                        hal_adapter.operations.get_table_of_devices, &table);
  i2c_device_entry* found = nullptr;
  for (uint32_t i = 0; i < count; i++) {
    if (table[i].bus != bus || table[i].address != address) continue;
    if (found) return nullptr;
    found = &table[i];
  }
  return found;
}

i2c_bus_type i2c_bus_type_of(uint8_t bus) {
  if (bus == i2c_local_bus) return i2c_bus_local;
  if (bus >= i2c_first_switched_bus && bus <= i2c_last_switched_bus) return i2c_bus_switched;
  if (bus >= i2c_first_port_map_bus && bus <= i2c_last_port_map_bus) return i2c_bus_port_map;
  return i2c_bus_unspecified;
}

bool i2c_hidden_by_local_eeprom(uint8_t bus, uint8_t address) {
  const bool shares_the_bus =
      board_architecture == architecture_6_4_split || board_architecture == architecture_8_0_split;
  return shares_the_bus && bus != i2c_local_bus && is_local_eeprom(address);
}
