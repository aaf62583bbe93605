/*
 * Reads the diagnostic pages of a SEP into a page set and works out from them what its box
 * consists of. get_ses_config_pages fills the set step by step, and each step relies on pointers
 * and sizes from the ones before. The set owns its buffers until encl_ses_free_pages. Once a set
 * belongs to the active module, encl_ses_take_configuration checks its configuration and writes
 * the counts into the box's record, which the other functions share. Later, ses_read_status_into
 * renews a single status buffer in place.
 */
#include "src/encl/ses/sep_pages.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/ses_buffer.h"

namespace {

// The allocations of a page set, as the log numbers them.
enum page_allocation : uint32_t {
  allocation_configuration = 1,
  allocation_status = 2,
  allocation_status_copies = 3,
  allocation_additional_status = 4,
};

uint32_t log_no_memory(page_allocation step, uint32_t sep) {
  log_error("%s[%u]: D%03u will not have full SEP management. Could not allocate memory.\n",
            "get_ses_config_pages", uint32_t{step}, sep);
  return FATAL_ERROR;
}

// The caller's page and size change only when the command has worked; release() then hands the
// buffer over to the page set. After a failure both are as before.
uint32_t read_page_of(uint32_t length, ses_page_code code, uint32_t sep, page_allocation step,
                      uint8_t*& page, uint32_t& size) {
  ses_buffer buffer(length);
  if (!buffer) return log_no_memory(step, sep);
  const uint32_t status = encl_ses_receive_diagnostic(code, sep, buffer.bytes(), length);
  if (command_failed(status)) return status;
  page = buffer.release();
  size = length;
  return status;
}

// Asks the SEP for the length first, so that the buffer has just the size the page has now.
uint32_t read_page(ses_page_code code, uint32_t sep, page_allocation step, uint8_t*& page,
                   uint32_t& size) {
  uint32_t length = 0;
  const uint32_t status = encl_ses_get_page_length(code, sep, &length);
  return command_failed(status) ? status : read_page_of(length, code, sep, step, page, size);
}

uint32_t refuse_configuration(uint32_t size, uint32_t expected, uint32_t box, uint32_t sep) {
  log_error("SES config page is not large enough, Got:%u, Expected:%u, E%03u, D%03u\n", size,
            expected, box, sep);
  return FATAL_ERROR;
}

// The fixed part is checked before the descriptor's length field is read, as that field lies
// within it. Both refusals log the largest size that is still too short, which is why the first
// one passes one less than the fixed part.
uint32_t read_configuration(uint32_t box, uint32_t sep, ses_page_set& pages) {
  constexpr uint32_t fixed_part = ses_header_size + sizeof(ses_enclosure_descriptor);
  const uint32_t status = read_page(ses_configuration_page, sep, allocation_configuration,
                                    pages.ses_config_page, pages.ses_config_page_size);
  if (command_failed(status)) return status;
  const uint32_t size = pages.ses_config_page_size;
  if (size < fixed_part) return refuse_configuration(size, fixed_part - 1, box, sep);
  // Points into the configuration page and has no memory of its own, so it is valid only as long
  // as that page and is never freed by itself.
  pages.ses_encl_desc = pages.ses_config_page + ses_header_size;
  // The type headers start after the descriptor's variable part, and at least one byte must follow
  // that start. If they start at 48, a page of 49 bytes passes and one of 48 is refused.
  const uint32_t types_at = fixed_part + ses_descriptor(pages)->length;
  return types_at < size ? status : refuse_configuration(size, types_at, box, sep);
}

uint32_t read_status(uint32_t sep, ses_page_set& pages) {
  const uint32_t status = read_page(ses_status_page, sep, allocation_status, pages.ses_status_page,
                                    pages.ses_status_page_size);
  if (command_failed(status)) return status;
  const uint32_t size = pages.ses_status_page_size;
  // All three buffers are made before any is handed over, so a shortage leaves the set with the
  // status page alone and not with some of the copies.
  ses_buffer current(size), hotplug(size), control(size);
  if (!current || !hotplug || !control) return log_no_memory(allocation_status_copies, sep);
  // The current and hotplug pages start equal to the status just read. The control page isn't
  // filled from it here; start_control_page does that for the SEP of the active module.
  memcpy(current.bytes(), pages.ses_status_page, size);
  memcpy(hotplug.bytes(), pages.ses_status_page, size);
  pages.ses_current_status_page = current.release();
  pages.ses_arraydevice_hotplug = hotplug.release();
  pages.ses_control_page = control.release();
  // All four pages share one size. start_control_page relies on it when it copies the status page
  // by the size of the control page.
  pages.ses_current_status_page_size = pages.ses_arraydevice_hotplug_size =
      pages.ses_control_page_size = size;
  return status;
}

// A SEP that has the page, but can't give it now, is used even so.
uint32_t read_additional_status(uint32_t box, uint32_t sep, ses_page_set& pages) {
  uint32_t length = 0;
  const uint32_t available = encl_ses_get_page_length(ses_additional_status_page, sep, &length);
  uint32_t status = available;
  if (!command_failed(available)) {
    status = read_page_of(length, ses_additional_status_page, sep, allocation_additional_status,
                          pages.ses_add_status_page, pages.ses_add_status_page_size);
  }
  if (!command_failed(status)) return status;
  log_error("%s: Error getting Additional Status page.  status=%u E%03u, D%03u\n",
            "get_ses_config_pages", status, box, sep);
  // A failed length query counts as a failure of the whole set. If the length was known and only
  // the read failed, or its memory was missing, the result is 0 and a set that began empty has no
  // additional status page.
  return command_failed(available) ? available : 0;
}

// Finds where the special elements lie in the control page, as the running number of the type
// times the element size. Vendor types count only in a branded box, since each maker gives those
// codes its own meaning. If a type occurs twice, the last one wins.
uint32_t find_special_elements(uint32_t box, uint32_t sep, ses_page_set& pages) {
  const bool of_maker = sas_enclosure[box].is_krv_branded;
  uint32_t& display = pages.non_standard_seven_segment_display_element_offset;
  uint32_t& temperatures = pages.drive_temperature_offset;
  for_each_ses_type(pages, [&](const ses_type_header& type, uint32_t number) {
    const uint32_t offset = number * ses_element_size;
    if (type.type == ses_display) pages.standard_seven_segment_display = 1;
    if (type.type == ses_vendor_display && of_maker) display = offset;
    if (type.type == ses_vendor_drive_temperature && of_maker) temperatures = offset;
  });
  const uint32_t size = pages.ses_control_page_size;
  // An offset that is still 0 means that the element wasn't found, and it passes at any size.
  if (size >= display && size >= temperatures) return 0;
  log_error(
      "SES control page is not large enough, Got:%u, Expected: seven_seg_dsply_element_offset:%u,, "
      "drive_temperature_offset:%u E%03u, D%03u\n",
      size, display, temperatures, box, sep);
  return FATAL_ERROR;
}

// Notes in the box's record what it has. What the configuration lists more than once must agree.
class configuration_check {
 public:
  // Binds to the active module's record, so the box must have an active module before this is
  // constructed. encl_ses_take_configuration makes sure of that.
  explicit configuration_check(uint32_t box)
      : number_(box), box_(sas_enclosure[box]), module_(box_.io_module[box_.active_io_module]) {}

  bool run() {
    // Starts from zero, because the headers only add alarm bits and a header that is now absent
    // must not leave an old count behind.
    box_.bay_count = box_.num_seps = box_.alarm_data.valid_alarm_bits = 0;
    for (const ses_type_header& type : ses_types(module_.ses_pages)) take(type);
    // Done after the loop, as the partner's header may come before or after that of the local
    // controllers. The sum replaces the count from take_seps: 1 local and 1 partner give 2. A
    // larger sum is logged and cut to the number of modules in a box.
    if (has_partner_) {
      const uint32_t all = local_seps_ + partner_seps_;
      box_.num_seps = static_cast<uint8_t>(std::min(all, io_modules_per_box));
      if (all > io_modules_per_box) {
        log_warning(
            "Num of SEPS reported = %u > MAX_IO_MODULE_PER_BOX =%u box=%d IO module:%u (local=%u, "
            "partner=%u)\n ",
            all, io_modules_per_box, number_, active(), local_seps_, partner_seps_);
        log_warning("Limiting Num of SEPS to %u\n", io_modules_per_box);
      }
    }
    return agrees_;
  }

 private:
  uint32_t active() const { return box_.active_io_module; }

  // Alarm bits say which kinds of sensor the box has, and they add up: power supplies and fans
  // give 0x09. Repeated headers of these kinds are normal and do no harm, unlike those that carry
  // a count.
  void take(const ses_type_header& type) {
    enum : uint8_t { fans = 0x01, temperatures = 0x02, power_supplies = 0x08 };
    uint8_t& alarms = box_.alarm_data.valid_alarm_bits;
    switch (type.type) {
      case ses_power_supply:
        alarms |= power_supplies;
        break;
      case ses_cooling:
        alarms |= fans;
        break;
      case ses_temperature_sensor:
        alarms |= temperatures;
        break;
      case ses_services_controller:
        return take_seps(type.element_count);
      case ses_array_device:
        return take_bays(type.element_count);
      case ses_vendor_partner_module:
        if (box_.is_krv_branded) take_partner(type.element_count);
        break;
      case ses_vendor_drive_temperature:
        if (box_.is_krv_branded) check_temperatures(type.element_count);
    }
  }

  // The low three bits of the descriptor's process byte hold the count, but it is believed only
  // from a SEP of the maker that says it counts processes. With 0x12 such a SEP reports 2; any
  // other SEP, or a count of 0 or 1, gives 1.
  uint32_t reported_seps() const {
    constexpr uint8_t process_count = 0x07;
    constexpr uint8_t counts_processes = 0x02;  // among the maker's features
    const drive_params_entry& sep = drive_params[module_.sep_index];
    const uint32_t count = ses_descriptor(module_.ses_pages)->processes & process_count;
    const bool counts = sep.krv_vendor_id && sep.inquiry.sep_features() & counts_processes;
    return counts && count >= 2 ? count : 1;
  }

  void take_seps(uint32_t elements) {
    const uint32_t count = reported_seps();
    if (has_seps_) {
      log_warning(
          "SES page has duplicate Encl Serv Ctrlr elements which is unexpected. E%03u, IO "
          "module:%u. num_seps was=%u, now=%u. local_sep_count was=%u, now=%u\n",
          number_, active(), box_.num_seps, count, local_seps_, elements);
      // A repeated header contradicts the first only if the count and the number of elements both
      // differ. One difference alone is logged and the newer values are kept.
      if (box_.num_seps != count && local_seps_ != elements) agrees_ = false;
    }
    if (count > io_modules_per_box) {
      log_warning("Num of SEPS reported = %u > MAX_IO_MODULE_PER_BOX =%u box=%u IO module:%u\n ",
                  count, io_modules_per_box, number_, active());
      log_warning("Limiting Num of SEPS to %u\n", io_modules_per_box);
    }
    has_seps_ = true;
    box_.num_seps = static_cast<uint8_t>(std::min(count, io_modules_per_box));
    local_seps_ = elements;
  }

  void take_bays(uint8_t elements) {
    if (has_bays_) {
      log_warning(
          "SES page has duplicate Array elements which is unexpected. E%03u, IO module:%u. "
          "bay_count was=%u, now=%u\n",
          number_, active(), box_.bay_count, elements);
      // Any difference refuses the configuration, because the bay count sizes the arrays for the
      // box. The newer count is stored all the same.
      if (box_.bay_count != elements) agrees_ = false;
    }
    has_bays_ = true;
    box_.bay_count = elements;
  }

  void take_partner(uint32_t elements) {
    if (has_partner_) {
      log_warning(
          "SES page has duplicate Partner IO elements which is unexpected. E%03u, IO module:%u. "
          "partner_sep_count was=%u, now=%u\n",
          number_, active(), partner_seps_, elements);
      if (partner_seps_ != elements) agrees_ = false;
    }
    has_partner_ = true;
    partner_seps_ = elements;
  }

  // Compares only when the bays are already known, that is, when their header came earlier in the
  // page. With 24 bays and 12 temperature elements the offset goes back to 0, which means none,
  // and the rest of the configuration stays valid.
  void check_temperatures(uint32_t elements) {
    if (!box_.bay_count || box_.bay_count == elements) return;
    log_warning(
        "Number of drive temperature elements does not match number array device elements, which "
        "is unexpected.\nE%03u, IO module:%u. bay_count=%u, drive_temp_num_elem=%u\n",
        number_, active(), box_.bay_count, elements);
    module_.ses_pages.drive_temperature_offset = 0;
  }

  const uint32_t number_;
  SAS_ENCLOSURE_DATA& box_;
  io_module_record& module_;
  bool agrees_ = true;
  // Flags of their own, since a first header may have 0 elements and couldn't be told from none by
  // its count.
  bool has_seps_ = false, has_bays_ = false, has_partner_ = false;
  uint32_t local_seps_ = 0, partner_seps_ = 0;
};

}  // namespace

const ses_enclosure_descriptor* ses_descriptor(const ses_page_set& pages) {
  return reinterpret_cast<const ses_enclosure_descriptor*>(pages.ses_encl_desc);
}

// Empty without a configuration page, or when the headers would start beyond its end. The SEP's
// own type count is limited by the space in the page: 10 announced types with room for 7 headers
// give 7. The span points into the page and must not outlive it.
std::span<const ses_type_header> ses_types(const ses_page_set& pages) {
  const ses_enclosure_descriptor* const descriptor = ses_descriptor(pages);
  if (!descriptor) return {};
  const uint32_t start = ses_header_size + sizeof *descriptor + descriptor->length;
  if (start >= pages.ses_config_page_size) return {};
  const size_t room = (pages.ses_config_page_size - start) / sizeof(ses_type_header);
  return {reinterpret_cast<const ses_type_header*>(pages.ses_config_page + start),
          std::min<size_t>(descriptor->type_count, room)};
}

void encl_ses_free_pages(ses_page_set& pages) {
  for (uint8_t* const page :
       {pages.ses_config_page, pages.ses_status_page, pages.ses_current_status_page,
        pages.ses_arraydevice_hotplug, pages.ses_add_status_page, pages.ses_control_page}) {
    if (page) SHRAM_Free(page);
  }
  // Clears the pointers, sizes and offsets together, so a second call frees nothing and no offset
  // of the old pages survives.
  pages = {};
}

// The record is cleared first, so after a failure it lists no pages. Whether the box is branded
// must be known before this call.
void get_ses_supported_diagnostic_pages(uint32_t index, uint32_t sep) {
  constexpr const char* name = "get_ses_supported_diagnostic_pages";
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box.supported_pages_info = {};
  uint32_t length = 0;
  uint32_t status = encl_ses_get_page_length(ses_supported_pages, sep, &length);
  if (command_failed(status)) {
    log_error("%s: SES Page length failed, status = %u\n", name, status);
    return;
  }
  constexpr uint32_t room = sizeof box.supported_pages_info;
  const ses_buffer page(room);
  // The smaller of the two lengths keeps a long list from running over the buffer, which is as
  // large as the record's field.
  status =
      encl_ses_receive_diagnostic(ses_supported_pages, sep, page.bytes(), std::min(length, room));
  if (command_failed(status)) {
    log_error("%s: SES receive diags page failed, status = %u\n", name, status);
    return;
  }
  memcpy(&box.supported_pages_info, page.bytes(), room);
  // Takes both a branded box and the host mode page in the list. tell_host_mode sends that page
  // only when this is set.
  box.kr_ses_2_sep_supported =
      box.is_krv_branded &&
      std::ranges::count(box.supported_pages_info.supported_pages, ses_host_mode_page);
}

uint32_t get_ses_config_pages(uint32_t box, uint32_t sep, ses_page_set& pages) {
  stack_lock_guard lock;
  uint32_t status = read_configuration(box, sep, pages);
  if (!command_failed(status)) status = read_status(sep, pages);
  if (!command_failed(status)) status = read_additional_status(box, sep, pages);
  if (!command_failed(status)) status = find_special_elements(box, sep, pages);
  return status;
}

bool encl_ses_take_configuration(uint32_t index) {
  stack_lock_guard lock;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  // True here means only that nothing was refused. The record of the box keeps its values.
  if (box.active_io_module >= no_io_module) {
    SetEnclError(std::source_location::current(), index, encl_error_no_active_module, "");
    return true;
  }
  // Kept because the check overwrites the bay count, and the comparison below decides whether the
  // arrays still fit.
  const uint8_t old_bay_count = box.bay_count;
  const bool agrees = configuration_check(index).run();
  // Also for a page that is refused: the arrays always have room for `bay_count`.
  if (box.bay_count != old_bay_count && box.drive_missing_map)
    SHRAM_Free(std::exchange(box.drive_missing_map, nullptr));
  // Also makes the array when there is none yet, even if the number of bays is the same.
  if (box.bay_count != old_bay_count || !box.bay_hotplug_cnt)
    alloc_bay_hotplug_count(box, box.bay_count);
  if (!agrees) {
    log_error("Unexpected SES page so not using SEP\n");
    return false;
  }
  const uint32_t size = box.io_module[box.active_io_module].ses_pages.ses_control_page_size;
  // One element more than there are bays, for the overall element in front of them: 24 bays need
  // the header and 25 elements.
  const uint32_t needed = ses_header_size + (box.bay_count + 1u) * ses_element_size;
  if (size < needed) {
    SetEnclError(std::source_location::current(), index, encl_error_page_length | encl_error_once,
                 "of %u < %u for %u bays", size, needed, box.bay_count);
    return false;
  }
  return true;
}

// Accepts any index, so callers need no range check. The result points into the box's record, and
// its buffers go when the module is released.
ses_page_set* ses_active_pages(uint32_t index) {
  if (index >= box_count) return nullptr;
  SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const bool managed =
      box.present && box.protocol == box_SES && box.active_io_module < no_io_module;
  return managed ? &box.io_module[box.active_io_module].ses_pages : nullptr;
}

uint32_t ses_module_of_sep(uint32_t index, uint32_t sep) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  for (uint32_t module = 0; module < io_modules_per_box; module++) {
    // The bit is tested along with the SEP, so a record that nobody has claimed is passed over
    // whatever SEP index it holds. Searching for device_not_found finds a claimed module that has
    // no SEP yet.
    if (box.io_module_present_map >> module & 1 && box.io_module[module].sep_index == sep)
      return module;
  }
  return no_io_module;
}

uint32_t ses_read_status_into(uint32_t index, uint32_t number, held_page page) {
  stack_lock_guard lock;
  const io_module_record& module = sas_enclosure[index].io_module[number];
  const uint32_t sep = module.sep_index, size = module.ses_pages.*page.size;
  // Reads into a buffer of its own, so a command that fails halfway can't spoil the page that the
  // module holds.
  const ses_buffer fresh(size);
  const uint32_t status = encl_ses_receive_diagnostic(ses_status_page, sep, fresh.bytes(), size);
  if (command_failed(status)) return status;
  const ses_page_set& pages = module.ses_pages;
  // The module may have been released or set up anew while the command ran. The SEP must still
  // have the same module, and the page must exist with the size that was read; otherwise the copy
  // could write past a smaller page.
  const bool is_still_there =
      ses_module_of_sep(index, sep) == number && pages.*page.bytes && pages.*page.size == size;
  if (!is_still_there) return FATAL_ERROR;
  memcpy(pages.*page.bytes, fresh.bytes(), size);
  return status;
}
