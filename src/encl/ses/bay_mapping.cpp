// Which drive sits in which bay of an expander's box, and which element speaks for the bay.
// Declared in ses_boxes.h.
#include <algorithm>
#include <cstring>
#include <optional>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/sep_pages.h"
#include "src/encl/ses/sep_setup.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/encl/ses/ses_buffer.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/ris/state/drive_failure.h"

namespace {

// A phy of a box's expander, and the drive that belongs to it, whether it is there or not.
struct drive_phy {
  uint32_t module;
  uint32_t expander;
  uint32_t phy;
  uint32_t drive;

  uint8_t bay() const { return expander_info(expander).Conn_ID[phy].DeviceSlotNum; }
};

// `visit` returns whether to go on.
template <class Visit>
void for_each_drive_of_module(const SAS_ENCLOSURE_DATA& box, uint32_t module, Visit visit) {
  for (const uint16_t expander : box.io_module[module].module_exp_dev_index) {
    for (uint32_t phy = 0; expander && phy < device_phy_limit; phy++) {
      const uint32_t drive = expander_info(expander).AssignedPhytoIndex[phy];
      if (drive < drive_index_end() && !visit(drive_phy{module, expander, phy, drive})) return;
    }
  }
}
template <class Visit>
void for_each_drive_of_box(const SAS_ENCLOSURE_DATA& box, Visit visit) {
  bool goes_on = true;
  for (uint32_t module = 0; goes_on && module < io_modules_per_box; module++) {
    if (!(box.io_module_present_map >> module & 1)) continue;
    for_each_drive_of_module(box, module,
                             [&](const drive_phy& place) { return goes_on = visit(place); });
  }
}

bool note_if_present(uint32_t drive) {
  const bool present = pal_device(drive).DevPresStatus == 1;
  if (present) drive_params[drive].drive_installed = 1;
  return present;
}

bool has_element(uint32_t drive) {
  return drive_params[drive].ses_array_elem_index_1based != no_ses_element;
}

void encl_set_drive_box_bay(uint32_t drive, uint32_t box, uint8_t bay, uint8_t element) {
  drive_params_entry& entry = drive_params[drive];
  const bool is_in_no_box = drive < device_not_found && entry.non_disk_device_present &&
                            !is_drive_type(pal_device(drive).DeviceType) &&
                            entry.box_index == no_box;
  if (is_in_no_box) return;
  entry.box_index = static_cast<uint8_t>(box);
  entry.phys_bay_in_box = bay;
  entry.ses_array_elem_index_1based = element;
}

void encl_clear_box_drive_bays(uint32_t box) {
  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    drive_params_entry& entry = drive_params[drive];
    if (entry.box_index != box) continue;
    entry.phys_bay_in_box = no_bay;
    entry.ses_array_elem_index_1based = no_ses_element;
    if (!encl_is_drive_known(drive)) entry.box_index = box_not_yet_known;
  }
}

void map_unmanaged_box(uint32_t index) {
  uint32_t seen = 0;
  for_each_drive_of_box(sas_enclosure[index], [&](const drive_phy& place) {
    if (seen >> place.drive & 1) return true;
    seen |= 1u << place.drive;
    note_if_present(place.drive);
    encl_set_drive_box_bay(place.drive, index, place.bay(), no_ses_element);
    return true;
  });
}

// Finding bays by the additional element status page, which tells each slot's number and SAS
// address.

struct slot_descriptor {
  static constexpr uint8_t invalid = 0x80, has_element = 0x10, protocol_mask = 0x0F, sas = 6;
  static constexpr uint8_t counts_overall_elements = 0x01;
  uint8_t flags;
  uint8_t length;  // behind this byte
  uint8_t element_flags;
  uint8_t element_index;
  uint8_t phy_count;
  uint8_t type;
  uint8_t reserved;
  uint8_t slot;
  uint8_t device_type;
  uint8_t reserved_9;
  uint8_t initiator_flags;
  uint8_t target_flags;
  uint8_t attached_address[8];
  uint8_t address[8];

  bool names_slot() const { return length + 2u > offsetof(slot_descriptor, slot); }
  bool names_address() const { return length + 2u >= sizeof(slot_descriptor); }
};
static_assert(offsetof(slot_descriptor, address) == 20 && sizeof(slot_descriptor) == 28);

void read_additional_status(uint32_t index, uint32_t module) {
  const io_module_record& record = sas_enclosure[index].io_module[module];
  const uint32_t sep = record.sep_index;
  if (!record.ses_pages.ses_config_page) return;
  uint32_t length = 0;
  encl_ses_get_page_length(ses_additional_status_page, sep, &length);
  ses_buffer fresh(length);
  const bool worked = !command_failed(
      encl_ses_receive_diagnostic(ses_additional_status_page, sep, fresh.bytes(), length));
  if (ses_module_of_sep(index, sep) != module) return;

  ses_page_set& pages = sas_enclosure[index].io_module[module].ses_pages;
  if (uint8_t* const old = std::exchange(pages.ses_add_status_page, nullptr)) SHRAM_Free(old);
  pages.ses_add_status_page_size = 0;
  const uint32_t announced = worked ? ses_announced_size(fresh.bytes()) : 0;
  if (worked && announced == length) {
    pages.ses_add_status_page = fresh.release();
    pages.ses_add_status_page_size = length;
    return;
  }
  if (worked) {
    debug_printf(0, "SES %s page size is unexpected. Expected:%u, Got:%u\n", "Add Status", length,
                 announced);
  }
  debug_printf(0, "%s: Error getting Additional Status page. E%03u IO module:%u\n",
               "ses_update_drive_bay_info_with_additional_status_page", index, module);
}

// The path on which the expander leads to the drive; device_path_count for none.
uint32_t path_through(uint32_t expander, uint32_t drive) {
  for (const uint32_t path : present_paths(pal_device(drive)))
    if (pal_device(drive).Path[path].ParentDevIndex == expander) return path;
  return device_path_count;
}

struct slot_match {
  const slot_descriptor* descriptor = nullptr;
  bool slots_agree = true;
};

// An empty bay is known by its number alone.
slot_match find_slot(const SAS_ENCLOSURE_DATA& box, const drive_phy& place, uint32_t path) {
  const ses_page_set& pages = box.io_module[place.module].ses_pages;
  const bool present = path != device_path_count;
  const bool by_address_only = box.ses_index_format == ses_index_of_present_drives;
  uint32_t at = ses_header_size;
  for (uint32_t i = 0; i < box.bay_count; i++) {
    if (at + 2 > pages.ses_add_status_page_size) break;
    const auto& descriptor =
        *reinterpret_cast<const slot_descriptor*>(pages.ses_add_status_page + at);
    at += descriptor.length + 2u;
    if (at > pages.ses_add_status_page_size) break;

    const bool is_slot = descriptor.names_slot() &&
                         (descriptor.flags & descriptor.protocol_mask) == descriptor.sas &&
                         descriptor.flags & descriptor.has_element && descriptor.type == 0 &&
                         !(present && descriptor.flags & descriptor.invalid);
    if (!is_slot) continue;
    const bool same_slot = descriptor.slot == place.bay();
    if (!present || !descriptor.names_address()) {
      if (same_slot && !by_address_only) return {&descriptor};
    } else if (memcmp(descriptor.address, &pal_device(place.drive).Path[path].WWN,
                      sizeof descriptor.address) == 0) {
      return {&descriptor, same_slot || by_address_only};
    }
  }
  return {};
}

uint8_t element_of(const SAS_ENCLOSURE_DATA& box, const slot_descriptor& slot) {
  const bool counts_from_1 = slot.element_flags & slot.counts_overall_elements ||
                             box.sep_mode == sep_mode_counts_from_1 ||
                             slot.element_index == no_ses_element;
  return static_cast<uint8_t>(slot.element_index + !counts_from_1);
}

void ses_update_drive_bay_info_with_additional_status_page(uint32_t index) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t module = 0; module < io_modules_per_box; module++)
    if (box.io_module_present_map >> module & 1) read_additional_status(index, module);

  bool page_serves = true;
  for_each_drive_of_box(box, [&](const drive_phy& place) {
    const uint32_t drive = place.drive;
    const bool present = note_if_present(drive);
    if (has_element(drive) || !box.io_module[place.module].ses_pages.ses_add_status_page)
      return true;
    const uint32_t path = present ? path_through(place.expander, drive) : device_path_count;
    if (present && path == device_path_count) return true;
    const slot_match match = find_slot(box, place, path);
    if (present) page_serves = match.descriptor;
    if (!match.descriptor) return true;

    const slot_descriptor& slot = *match.descriptor;
    if (!match.slots_agree) {
      box.ses_index_format = ses_index_of_present_drives;
      debug_printf(0,
                   "ERROR: Box=%u, D%03u, path=%u, bay=%u, ses_index=%u, slot=%u, SES bay didn't "
                   "match expected value when assigning SES index\n",
                   index, drive, path, place.bay(), slot.element_index, slot.slot);
      return false;
    }
    if (box.ses_index_format == ses_index_unassigned)
      box.ses_index_format = ses_index_by_additional_status;
    encl_set_drive_box_bay(drive, index, slot.slot, element_of(box, slot));
    return true;
  });
  if (page_serves) return;
  box.ses_index_format = ses_index_unassigned;
  encl_clear_box_drive_bays(index);
}

// Finding elements by the bays' numbers.

void set_elements_of_box(uint32_t index, std::optional<uint8_t> distance) {
  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    drive_params_entry& entry = drive_params[drive];
    if (entry.box_index != index) continue;
    const bool has_one = distance && entry.phys_bay_in_box != no_bay;
    entry.ses_array_elem_index_1based =
        has_one ? static_cast<uint8_t>(entry.phys_bay_in_box + *distance) : no_ses_element;
  }
}

void ses_update_drive_bay_info_with_no_additional_status_page(uint32_t index) {
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint8_t format = box.ses_index_format;
  const bool known = format == ses_index_bays_from_0 || format == ses_index_bays_from_1;
  bool has_bay_0 = false, has_last_bay = false;
  for_each_drive_of_box(box, [&](const drive_phy& place) {
    note_if_present(place.drive);
    if (has_element(place.drive)) return true;
    const uint8_t bay = place.bay();
    has_bay_0 |= bay == 0;
    has_last_bay |= bay == box.bay_count;
    const bool has_one = known && bay != no_bay;
    const auto element = static_cast<uint8_t>(bay + (format == ses_index_bays_from_0));
    encl_set_drive_box_bay(place.drive, index, bay, has_one ? element : no_ses_element);
    return true;
  });
  if (format != ses_index_unassigned) return;
  if (has_bay_0 == has_last_bay) {
    debug_printf(0, "%s: Box=%u: Could not determine if box is 1 or 0 based\n",
                 "ses_update_drive_bay_info_with_no_additional_status_page", index);
    return set_elements_of_box(index, {});
  }
  box.ses_index_format = has_bay_0 ? ses_index_bays_from_0 : ses_index_bays_from_1;
  set_elements_of_box(index, has_bay_0);
}

void map_ses_box(uint32_t index) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint8_t before = box.ses_index_format;
  if (before != ses_index_bays_from_0 && before != ses_index_bays_from_1) {
    ses_update_drive_bay_info_with_additional_status_page(index);
    if (before == ses_index_of_present_drives ||
        box.ses_index_format == ses_index_by_additional_status)
      return;
    if (box.ses_index_format == ses_index_of_present_drives) {
      encl_clear_box_drive_bays(index);
      return ses_update_drive_bay_info_with_additional_status_page(index);
    }
  }
  ses_update_drive_bay_info_with_no_additional_status_page(index);
}

}  // namespace

bool encl_is_drive_known(uint32_t drive) {
  if (drive >= device_not_found) return false;
  const uint8_t reason = drive_params[drive].init_failure_reason;
  return drive_or_non_disk_present(drive) || (reason && reason != failure_removed);
}

void encl_update_drive_bay_info(uint32_t index) {
  if (index >= box_count) return;
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (!box.present) return;
  if (box.protocol == box_unmanaged) map_unmanaged_box(index);
  if (box.protocol == box_SES) map_ses_box(index);
}

void encl_ses_select_present_slots(uint32_t index) {
  stack_lock_guard lock;
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  if (box.active_io_module >= no_io_module) {
    return SetEnclError(std::source_location::current(), index, encl_error_no_active_module, "");
  }
  const ses_page_set& pages = box.io_module[box.active_io_module].ses_pages;
  const auto select = [&](uint32_t slot, bool on) {
    uint8_t* const element = ses_element(pages.ses_control_page, pages.ses_control_page_size, slot);
    if (element) slot_selected.set(element, on);
  };
  for (uint32_t slot = 1; slot <= box.bay_count; slot++) select(slot, false);
  for_each_drive_of_module(box, box.active_io_module, [&](const drive_phy& place) {
    const uint8_t slot = drive_params[place.drive].ses_array_elem_index_1based;
    if (is_drive_phy(expander_info(place.expander), place.phy) && slot >= 1 &&
        slot <= box.bay_count)
      select(slot, true);
    return true;
  });
}
