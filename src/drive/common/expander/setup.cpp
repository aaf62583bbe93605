// What a new expander is asked. Declared in expanders.h.
#include <algorithm>

#include "src/cli/print/debug_print.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/expander/smp.h"
#include "src/drive/common/setup/identify.h"
#include "src/encl/common/locations.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/event_buffers.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/resource/transfer_buffer.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint8_t no_slot = 0xFF;  // also as a slot group or a connector's element index

// The PAL_EVENT task must not wait for memory, and has its own. The others use their reserved
// request: during a rescan the host's waiting commands may hold all of the pool.
class smp_storage {
 public:
  lreq_struct* request() const { return request_; }
  std::span<uint8_t> buffer() const { return buffer_.bytes(); }

 private:
  const bool is_event_task_ = current_task() == task_PAL_EVENT;
  lreq_struct* const request_ = is_event_task_ ? pal_event_lreq : get_thread_logical();
  const transfer_buffer buffer_{{pal_event_buffer.transfer, is_event_task_ ? smp_buffer_size : 0},
                                smp_buffer_size};
};

enum class slot_numbers : uint8_t {
  as_reported,
  derived,  // from the connector, where the expander reports none
};

uint8_t slot_of_bay(const PAL_EXP_INFO& block, const smp_discover_response& phy) {
  constexpr uint32_t bay_adjustment = 30;
  if (phy.header.length != 0 && phy.device_slot_number != no_slot) return phy.device_slot_number;
  const uint32_t adjustment = block.Flags & expander_adjust_bays_by_30 ? bay_adjustment : 0;
  return static_cast<uint8_t>(
      std::min<uint32_t>(phy.connector_element_index + adjustment, no_slot));
}

// Tells whether a slot number could be derived.
bool note_slot(uint32_t expander, uint32_t number, const smp_discover_response& phy,
               slot_numbers wanted) {
  PAL_EXP_INFO& block = expander_info(expander);
  uint8_t& slot = block.Conn_ID[number].DeviceSlotNum;
  slot = phy.device_slot_number;
  if (pal_device(expander).Flags & device_fan_out_expander) {
    encl_set_phy_connector_name(expander, number, phy.vendor_specific);
    if (block.group_number == no_slot) block.group_number = phy.device_slot_group_number;
    return false;
  }
  if (wanted == slot_numbers::as_reported || (phy.connector_type == 0 && slot == no_slot)) {
    return false;
  }
  if (phy.connector_type == 0 || is_drive_connector(phy.connector_type)) {
    slot = slot_of_bay(block, phy);
    return true;
  }
  slot = phy.connector_element_index;
  return slot != no_slot;
}

// Tells whether a slot number could be derived for any phy.
bool smp_discover_all_phys(uint32_t expander, const smp_storage& storage, slot_numbers wanted) {
  PAL_DEVICE_INFO& device = pal_device(expander);
  PAL_EXP_INFO& block = expander_info(expander);
  block.group_number = no_slot;
  drive_allocate_max_rates(expander, device.NumPhys);
  bool has_slots = false;
  for (uint32_t phy = 0; phy < device.NumPhys; phy++) {
    if (command_failed(get_smp_discover(expander, phy, storage.request(), storage.buffer()))) {
      continue;
    }
    const auto& response = smp_response_in<smp_discover_response>(expander, storage.buffer());
    if (response.header.result == smp_phy_vacant) {
      block.PhyRouteAttr[phy] = route_vacant;
      device.NegLinkRate[phy] = 0;
    }
    if (response.header.result != smp_accepted) continue;
    block.Conn_ID[phy].PhyConnType = response.connector_type;
    block.Conn_ID[phy].PhyConnElemIndex = response.connector_element_index;
    drive_set_phy_rate_limit(expander, phy, response.maximum_rates);
    has_slots |= note_slot(expander, phy, response, wanted);
  }
  return has_slots;
}

manufacturer_format read_identity(uint32_t expander, const smp_storage& storage) {
  get_smp_report_general(expander, storage.request(), storage.buffer());
  return get_smp_report_manufacturer(expander, storage.request(), storage.buffer());
}

void identify(uint32_t expander, const smp_storage& storage) {
  constexpr uint32_t registered_name = 5;  // in the first four bits of an identifier
  const manufacturer_format format = read_identity(expander, storage);
  drive_params_entry& entry = drive_params[expander];
  entry.krv_vendor_id = names_server_maker(entry.inquiry);
  uint32_t& flags = pal_device(expander).Flags;
  if (text_starts_with(entry.inquiry.product_id, "SWITCH")) {
    flags |= device_fan_out_expander;
    debug_printf(0, "D%03u is a switch expander\n", expander);
  }
  PAL_EXP_INFO& block = expander_info(expander);
  if (flags & (device_fan_out_expander | device_on_board_expander)) {
    block.BoxID = 0;
  } else if (format == manufacturer_format::sas_1_1 && block.BoxID >> 60 == registered_name) {
    block.Flags |= expander_reported_box_id_valid;
  }
}

void take_error_baselines(uint32_t expander, const smp_storage& storage) {
  PAL_EXP_INFO& block = expander_info(expander);
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    block.InvalidDwordCount[phy] = block.RunningDisparityErrorCount[phy] = 0;
    const uint32_t status =
        get_smp_report_phy_error_log(expander, phy, storage.request(), storage.buffer());
    const auto& log = smp_response_in<smp_phy_error_log>(expander, storage.buffer());
    if (command_failed(status) || log.header.result != smp_accepted) continue;
    block.InvalidDwordCount[phy] = log.invalid_dwords;
    block.RunningDisparityErrorCount[phy] = log.disparity_errors;
    block.InvalidDwordTime[phy] = block.DisparityErrorTime[phy] = OS_time_get();
  }
}

void assign_default_slots(uint32_t expander) {
  debug_printf(0, "Expander D%03u assigning default device slot numbers\n", expander);
  for (uint32_t phy = 0; phy < pal_device(expander).NumPhys; phy++) {
    expander_info(expander).Conn_ID[phy].DeviceSlotNum = static_cast<uint8_t>(phy + 1);
  }
}

void set_up(uint32_t expander, const smp_storage& storage) {
  if (!is_expander(expander)) return;
  identify(expander, storage);
  PAL_EXP_INFO& block = expander_info(expander);
  block.expanders_per_io_module = 0;
  if (!smp_discover_all_phys(expander, storage, slot_numbers::derived)) {
    block.Flags |= expander_no_end_devices;
  }
  take_error_baselines(expander, storage);
  expander_apply_board_flags(expander);
  if (pal_device(expander).Flags & device_fan_out_expander) block.Flags &= ~expander_no_end_devices;
  if (block.Flags & expander_no_end_devices) assign_default_slots(expander);
}

}  // namespace

void smp_expander_setup(uint32_t expander) {
  stack_lock_guard lock;
  const smp_storage storage;
  if (expander < every_expander) return set_up(expander, storage);
  for (uint32_t index = last_management_device + 1; index-- > PALMGR.MgmtDevEndIndex;) {
    set_up(index, storage);
  }
}

void smp_expander_discover_phys(uint32_t expander) {
  stack_lock_guard lock;
  if (expander > last_management_device || expander < PALMGR.MgmtDevEndIndex ||
      !is_expander(expander)) {
    return;
  }
  smp_discover_all_phys(expander, smp_storage(), slot_numbers::as_reported);
}

void smp_expander_reread_identity(uint32_t expander) {
  // An adapter's own thread can't wait; the set-up that follows its report reads the same.
  if (current_task() == task_external) return;
  stack_lock_guard lock;
  if (!(expander_info(expander).Flags & expander_box_id_recorded)) return;
  read_identity(expander, smp_storage());
  expander_apply_board_flags(expander);
}
