#include "src/encl/ses/ses_elements.h"

#include <algorithm>

#include "project_ostrel/locks.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/sep_pages.h"

namespace {

// `visit` gets the number of each element of the type, but not those that stand for a whole group.
template <class Visit>
void for_each_part(const ses_page_set& pages, uint8_t wanted, Visit visit) {
  for_each_ses_type(pages, [&](const ses_type_header& type, uint32_t group) {
    for (uint32_t part = 1; type.type == wanted && part <= type.element_count; part++)
      visit(group + part);
  });
}

// `value_of` gets the element's place among those of its type. Null: it stays as it is.
template <class ValueOf>
bool set_controls(uint32_t index, uint8_t type, const ses_control& mask, ValueOf value_of) {
  stack_lock_guard lock;
  const ses_page_set* const pages = ses_active_pages(index);
  if (!pages) return false;
  uint32_t place = 0;
  for_each_part(*pages, type, [&](uint32_t number) {
    uint8_t* const element =
        ses_element(pages->ses_control_page, pages->ses_control_page_size, number);
    const ses_control* const value = value_of(place++);
    for (uint32_t i = 0; element && value && i < ses_element_size; i++)
      element[i] = static_cast<uint8_t>((element[i] & ~mask[i]) | ((*value)[i] & mask[i]));
  });
  return !command_failed(encl_ses_send_diagnostic(sas_enclosure[index].active_sep_index,
                                                  pages->ses_control_page,
                                                  pages->ses_control_page_size));
}

}  // namespace

uint32_t ses_count_elements(uint32_t index, uint8_t type) {
  stack_lock_guard lock;
  uint32_t count = 0;
  if (const ses_page_set* const pages = ses_active_pages(index))
    for_each_part(*pages, type, [&](uint32_t) { count++; });
  return count;
}

bool ses_read_statuses(uint32_t index, uint8_t type, std::span<ses_status> statuses) {
  stack_lock_guard lock;
  if (!ses_active_pages(index) ||
      command_failed(
          ses_read_status_into(index, sas_enclosure[index].active_io_module, held_hotplug_status)))
    return false;
  const ses_page_set* const pages = ses_active_pages(index);
  if (!pages) return false;
  size_t place = 0;
  for_each_part(*pages, type, [&](uint32_t number) {
    const uint8_t* const element =
        ses_element(pages->ses_arraydevice_hotplug, pages->ses_arraydevice_hotplug_size, number);
    if (element && place < statuses.size())
      std::copy_n(element, ses_element_size, statuses[place].begin());
    place++;
  });
  return true;
}

bool ses_set_controls(uint32_t box, uint8_t type, std::span<const ses_control> values,
                      const ses_control& mask) {
  return set_controls(box, type, mask, [&](size_t place) {
    return place < values.size() ? &values[place] : nullptr;
  });
}

bool ses_set_all_controls(uint32_t box, uint8_t type, const ses_control& value,
                          const ses_control& mask) {
  return set_controls(box, type, mask, [&](size_t) { return &value; });
}
