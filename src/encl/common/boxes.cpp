#include "src/encl/common/boxes.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/encl/common/locations.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/memory.h"
#include "src/resource/shram.h"

SAS_ENCLOSURE_DATA sas_enclosure[box_count + 1];

namespace {

constexpr const char* error_texts[] = {"has no active IO module", "invalid bay number",
                                       "Invalid page length", "Invalid array element number"};
bool encl_error_logged[box_count][std::size(error_texts)];  // guarded by the stack lock

template <class Element>
void release(Element*& block) {
  if (block) __mem_free(SHRAM, std::exchange(block, nullptr));
}

bool is_claimed(const SAS_ENCLOSURE_DATA& box, uint32_t module) {
  return module < io_modules_per_box && box.io_module_present_map >> module & 1;
}

void name_after_connector(uint32_t box, uint32_t first_phy) {
  auto& name = sas_enclosure[box].connector_name;
  if (const board_connector* const connector = board_get_int_connector_for_phy(first_phy)) {
    memcpy(name, connector->name, sizeof name);
  } else {
    debug_printf(0, "Unknown connector for box=%u signal_idx=%u is_external=%u\n", box, box, 0);
    memset(name, 0, sizeof name);
  }
}

uint32_t bays_that_are_wired(uint32_t box, uint32_t start, uint32_t bay_count) {
  const uint32_t limit = PALMGR.MaxDirectAttachDevices;
  if (start + bay_count <= limit) return bay_count;
  log_alert(
      "Reducing Bay Count due to unsupported PHY connectivity. Box=%u, start=%u, bay_count=%u. "
      "MaxDA=%u\n",
      box, start, bay_count, limit);
  return limit - std::min(start, limit);
}

uint8_t hex_digit(char digit) {
  if (digit >= '0' && digit <= '9') return static_cast<uint8_t>(digit - '0');
  if (digit >= 'a' && digit <= 'f') return static_cast<uint8_t>(digit - 'a' + 10);
  if (digit >= 'A' && digit <= 'F') return static_cast<uint8_t>(digit - 'A' + 10);
  return 0;
}

}  // namespace

const char* encl_protocol_name(const void* protocol, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {{"No Management", box_unmanaged},
                                       {"SGPIO", box_SGPIO},
                                       {"SMP SGPIO", box_SMP_SGPIO},
                                       {"SES", box_SES},
                                       {"I2C", box_I2C},
                                       {"I2C_TARVO", box_I2C_TARVO}};
  return cli_value_name(names, protocol, size, "Undefined");
}

const char* encl_ses_index_format_name(const void* format, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"Unassigned", ses_index_unassigned},
      {"Used additional status page", ses_index_by_additional_status},
      {"Used additional status page but for present drives only", ses_index_of_present_drives},
      {"Used bays and bays are 0 based", ses_index_bays_from_0},
      {"Used bays and bays are 1 based", ses_index_bays_from_1}};
  return cli_value_name(names, format, size, "Undefined");
}

expander_list SAS_ENCLOSURE_DATA::expanders() const {
  expander_list list;
  for (const uint16_t expander : exp_dev_index)
    if (expander) list.index[list.count++] = expander;
  return list;
}

uint32_t drive_index_end() {
  return std::min<uint32_t>(PALMGR.MaxDrivesOnCtlr, PALMGR.MgmtDevEndIndex);
}

void encl_reset_box(uint32_t index) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  encl_clear_box(index);
  for (io_module_record& module : box.io_module) encl_ses_free_pages(module.ses_pages);
  memset(&box, 0, sizeof box);
  box.active_io_module = no_io_module;
}

void encl_reset_boxes(boxes_to_reset which) {
  stack_lock_guard lock;
  for (uint32_t index = 0; index <= box_count; index++) {
    if (which == boxes_to_reset::all || !encl_is_sideband_box(index)) encl_reset_box(index);
  }
}

void encl_clear_box(uint32_t index) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box.present = 0;
  box.protocol = box_unmanaged;
  box.active_io_module = no_io_module;
  box.ghost_bandwidth = 0;
  box.ses_index_format = 0;
  release(box.drive_missing_map);
  release(box.bay_hotplug_cnt);
  encl_release_inventory(box);
}

void encl_release_inventory(SAS_ENCLOSURE_DATA& box) {
  backplane_inventory* inventory = std::exchange(box.dovrik_bp_inventory_head, nullptr);
  while (inventory) __mem_free(LPRAM, std::exchange(inventory, inventory->next));
}

void encl_init_i2c_box(uint32_t index, uint32_t bay_count) {
  if (index >= std::min<uint32_t>(hw_board.internal_signal_group_count, box_count)) return;
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint32_t start = encl_signal_group_first_phy(index, connector_side::internal);
  name_after_connector(index, start);
  box.external = 0;
  box.starting_drive_index = static_cast<uint8_t>(start);
  box.num_drive_entries = box.bay_count =
      static_cast<uint8_t>(bays_that_are_wired(index, start, bay_count));
  const uint32_t phy = start < hw_board.number_of_phys ? hw_board.phy_map[start] : start;
  if (phy < controller_phy_limit) box.i2c_box_phy_rate = PALMGR.PhyMaxAllowedLinkRate[phy];

  if (const uint32_t module = get_io_module(index, no_io_module); module != no_io_module) {
    box.io_module[module].sep_index = sgpio_device;
    encl_select_active_io_module(index, module);
  }
  box.num_seps = 1;
  box.alarm_data = {};
  alloc_bay_hotplug_count(box, box.bay_count);
}

void encl_init_expander_box(uint32_t device) {
  stack_lock_guard lock;
  const uint32_t index = expander_info(device).DefaultBoxIndex;
  if (index >= box_count) return;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (const uint32_t module = get_io_module(index, no_io_module); module != no_io_module) {
    box.io_module[module].state = 0;
    box.io_module[module].parent_dev_index = static_cast<uint16_t>(device);
    box.io_module[module].sep_index = device_not_found;
  }
  box.is_krv_branded = drive_params[device].krv_vendor_id;
  box.present = 1;
  box.external = pal_device(device).External;
  box.protocol = box_unmanaged;
  box.num_seps = 0;
  box.bay_count = 0;
  if (pal_device(device).Flags & device_unsupported_upstream) {
    box.flags |= box_unsupported_upstream_phy;
    return;
  }
  uint32_t bays = 0;
  for (const uint16_t expander : box.expanders()) bays += expander_info(expander).NumPersistEntries;
  box.bay_count = static_cast<uint8_t>(std::min<uint32_t>(bays, UINT8_MAX));
  encl_compute_box_drive_range(index);
  if (box.bay_count) alloc_bay_hotplug_count(box, box.bay_count);
  box.alarm_data = {};
}

void alloc_bay_hotplug_count(SAS_ENCLOSURE_DATA& box, uint32_t bay_count) {
  stack_lock_guard lock;
  release(box.bay_hotplug_cnt);
  if (bay_count == 0) return;
  const size_t size = bay_count * sizeof *box.bay_hotplug_cnt;
  void* const counters = SHRAM_Alloc_No_Wait(size);
  if (!counters) {
    log_error("%s[%u]: Could not allocate memory for hotplug count.\n", "alloc_bay_hotplug_count",
              __LINE__);
    return;
  }
  box.bay_hotplug_cnt = static_cast<uint16_t*>(memset(counters, 0, size));
}

bool add_expander_to_enclosure_list(uint32_t expander, expander_set check) {
  stack_lock_guard lock;
  const PAL_EXP_INFO& info = expander_info(expander);
  drive_params[expander].box_index = info.DefaultBoxIndex;
  if (info.DefaultBoxIndex >= box_count) {
    log_error("%s: box=%u is out of bounds for D%03u\n", "add_expander_to_enclosure_list",
              info.DefaultBoxIndex, expander);
    return false;
  }
  SAS_ENCLOSURE_DATA& box = sas_enclosure[info.DefaultBoxIndex];
  if (std::ranges::count(box.exp_dev_index, expander)) return true;  // another task has added it
  if (box.num_expanders >= expanders_per_box) return false;
  box.num_expanders++;
  const uint32_t per_module = std::max<uint32_t>(info.expanders_per_io_module, 1);
  if (check == expander_set::check_complete && box.num_expanders % per_module == 0) {
    box.flags |= box_expanders_complete;
  }
  uint16_t* const end = box.exp_dev_index + box.num_expanders;
  uint16_t* const entry = std::find(box.exp_dev_index, end, 0);
  if (entry != end) *entry = static_cast<uint16_t>(expander);
  return entry != end;
}

uint32_t get_io_module(uint32_t index, uint32_t wanted) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    if (is_claimed(box, module) || (wanted < io_modules_per_box && module != wanted)) continue;
    box.io_module_present_map |= static_cast<uint8_t>(1 << module);
    box.num_io_module++;
    return module;
  }
  debug_printf(0, "%s: Failed. Box %u io_module_present_map 0x%X module_index %u\n",
               "get_io_module", index, box.io_module_present_map, wanted);
  return no_io_module;
}

void free_io_module(uint32_t index, uint32_t module) {
  stack_lock_guard lock;
  if (index >= box_count || !is_claimed(sas_enclosure[index], module)) {
    debug_printf(0, "free_io_module: Invalid box %u, module %u\n", index, module);
    return;
  }
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.active_io_module == module) {
    // That may wait for the other module. Nobody else gets this one meanwhile.
    const uint16_t sep = box.io_module[module].sep_index;
    set_new_active_iomodule(index, module);
    if (!is_claimed(box, module) || box.io_module[module].sep_index != sep) return;
  }
  box.num_io_module--;
  box.io_module_present_map &= static_cast<uint8_t>(~(1 << module));
  box.io_module_err_map &= ~(1u << module);
  std::ranges::fill(box.io_module[module].exp_err_info, io_module_record::error_info{});
  if (!box.io_module_err_map) box.flags &= static_cast<uint16_t>(~box_io_module_errors);
  encl_ses_free_pages(box.io_module[module].ses_pages);
}

void encl_select_active_io_module(uint32_t index, uint32_t module) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!is_claimed(box, module) || box.active_io_module == module) return;
  box.active_sep_index = box.io_module[module].sep_index;
  box.active_io_module = static_cast<uint8_t>(module);
}

uint32_t encl_get_io_module_of_expander(uint32_t box, uint32_t expander) {
  stack_lock_guard lock;
  for (uint32_t module = 0; box < box_count && module < io_modules_per_box; module++) {
    if (std::ranges::count(sas_enclosure[box].io_module[module].module_exp_dev_index, expander))
      return module;
  }
  return no_io_module;
}

bool encl_is_sideband_box(uint32_t box) {
  if (box >= box_count) return false;
  const uint32_t protocol = sas_enclosure[box].protocol;
  return protocol == box_SGPIO || protocol == box_I2C || protocol == box_I2C_TARVO;
}

uint32_t encl_sep_offering(uint32_t index, sep_feature feature) {
  stack_lock_guard lock;
  if (index >= box_count) return device_not_found;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const bool managed = box.present && box.is_krv_branded &&
                       box.active_io_module < io_modules_per_box &&
                       box.active_sep_index < device_not_found;
  return managed && drive_params[box.active_sep_index].inquiry.sep_features() & feature
             ? box.active_sep_index
             : device_not_found;
}

uint32_t get_backplane_presence_map() {
  if (!hw_board.internal_connector_count || !hw_board.get_int_backplane_map) return 0;
  return hw_board.get_int_backplane_map() & ((1u << box_count) - 1);
}

uint32_t encl_count_boxes(box_summary* summary) {
  stack_lock_guard lock;
  box_summary found = {};
  uint32_t present = 0;
  for (const SAS_ENCLOSURE_DATA& box : std::span(sas_enclosure, box_count)) {
    if (!box.present) continue;
    present++;
    box_summary::counts& counts = box.external ? found.external : found.internal;
    if (box.num_io_module >= 2) {
      counts.two_modules++;
      std::ranges::copy(box.connector_name,
                        box.external ? found.external_name : found.internal_name);
    } else if (box.num_io_module == 1) {
      (box.flags & box_has_io_modules ? counts.one_io_module : counts.one_module)++;
    } else {
      counts.no_module++;
    }
  }
  if (summary) *summary = found;
  return present;
}

void encl_log_error(std::source_location place, uint32_t box, uint32_t type, const char* text) {
  const uint32_t kind = type & ~uint32_t{encl_error_once};
  if (box >= box_count || kind >= std::size(error_texts)) {
    log_alert("SetEnclError() called with box = %u and ErrorType = %u\n", box, type);
    return;
  }
  stack_lock_guard lock;
  if (type & encl_error_once && std::exchange(encl_error_logged[box][kind], true)) return;
  log_alert("ENCLOSURE ERROR: Box %u %s %s...", box, error_texts[kind], text);
  debug_printf(0, " - See %s LINE %u\n", place.file_name(), place.line());
}

uint8_t encl_hex_pair_to_byte(const char* digits) {
  return static_cast<uint8_t>(hex_digit(digits[0]) << 4 | hex_digit(digits[1]));
}
