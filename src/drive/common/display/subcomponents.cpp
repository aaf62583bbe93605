#include "src/drive/common/display/subcomponents.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/identify.h"
#include "src/encl/ses/ses_pages.h"
#include "src/pal/device_table.h"
#include "src/pal/event_buffers.h"
#include "src/resource/memory.h"
#include "src/resource/transfer_buffer.h"
#include "src/tasks/runtime/task_table.h"

namespace {

sub_component_info_message* lists[device_count];  // guarded by the stack lock

constexpr std::string_view models_with_buffer[] = {"VX600", "VX700", "VX710"};
constexpr std::string_view models_with_descriptors[] = {"VD3600", "VD3700", "VD6020 A", "VD6020 B"};

struct component_list {
  uint8_t reserved[2];
  be16 length;  // with these four bytes
  uint8_t entries[508];
};

struct component_entry {
  static constexpr uint8_t component = 0x10;
  enum : uint8_t { outdated = 0x01, unreadable = 0x02 };
  uint8_t type;
  uint8_t last_byte;
  uint8_t kind;
  uint8_t flags;
  char version[4];
};

void add_component(uint32_t device, const component_entry& entry) {
  static constexpr const char* kinds[] = {"",      "BPM", "FCM", "HMM", "7SEG",
                                          "ISMIC", "PWR", "PSM", "IOM", "FAN"};
  if (entry.kind >= std::size(kinds)) return add_sub_component_info_message(device, "Unkn", "");
  char text[sizeof(sub_component_info_message::text)] = " FW ver could not be read!";
  if (!(entry.flags & entry.unreadable)) {
    bounded_snprintf(text, sizeof text, "%s%s", entry.version,
                     entry.flags & entry.outdated ? ",FW not current " : "");
  }
  add_sub_component_info_message(device, kinds[entry.kind], text);
}

void encl_read_buffer_subcomponents(uint32_t device) {
  constexpr uint8_t vendor_mode = 0x01;
  constexpr uint32_t buffer_d0_from_start = 0xD0000000;
  const bool in_event_task = current_task() == task_PAL_EVENT;
  const transfer_buffer buffer(
      {pal_event_buffer.transfer, in_event_task ? sizeof(component_list) : 0},
      sizeof(component_list));
  auto& list = page_in<component_list>(buffer.bytes());
  list = {};
  if (command_failed(run_internal_command({.opcode = SCSI_RD_BUFFER,
                                           .drive = device,
                                           .options = vendor_mode,
                                           .buffer = &list,
                                           .lba = buffer_d0_from_start,
                                           .length = sizeof list}))) {
    return;
  }
  constexpr size_t header = offsetof(component_list, entries);
  std::span rest(list.entries, std::clamp<size_t>(list.length, header, sizeof list) - header);
  while (rest.size() >= sizeof(component_entry)) {
    const auto& entry = page_in<component_entry>(rest);
    if (entry.type == entry.component) add_component(device, entry);
    rest = rest.subspan(std::min<size_t>(entry.last_byte + 1, rest.size()));
  }
}

bool is_among(std::span<const std::string_view> models, const drive_inquiry& inquiry) {
  return std::ranges::any_of(
      models, [&](std::string_view model) { return text_starts_with(inquiry.product_id, model); });
}

}  // namespace

bool describes_its_components(const drive_inquiry& inquiry) {
  return is_among(models_with_descriptors, inquiry);
}

void encl_read_subcomponent_info(uint32_t device) {
  if (!OS_stack_lock_not_held()) return;
  drive_inquiry inquiry;
  {
    stack_lock_guard lock;
    if (device >= device_count || pal_device(device).DeviceType != device_SES ||
        !drive_params[device].non_disk_device_present ||
        pal_device(device).DevState & DevState::IO_FREEZE) {
      return;
    }
    inquiry = drive_params[device].inquiry;
  }
  if (is_among(models_with_buffer, inquiry)) {
    encl_read_buffer_subcomponents(device);
  } else if (describes_its_components(inquiry)) {
    encl_ses_collect_component_versions(device);
  }
}

void add_sub_component_info_message(uint32_t device, const char* name, const char* text) {
  if (!name[0]) return;
  auto* const message = static_cast<sub_component_info_message*>(
      __mem_alloc(LPRAM, false, sizeof(sub_component_info_message)));
  if (!message) {
    log_error("Insufficient memory to allocate for sub_component_info_message for device:%u\n",
              device);
    return;
  }
  message->next = nullptr;
  bounded_snprintf(message->name, sizeof message->name, "%s", name);
  bounded_snprintf(message->text, sizeof message->text, "%s", text);

  stack_lock_guard lock;
  sub_component_info_message** end = &lists[device];
  while (*end) end = &(*end)->next;
  *end = message;
}

void show_sub_component_info(uint32_t device) {
  stack_lock_guard lock;
  for (const sub_component_info_message* message = lists[device]; message;
       message = message->next) {
    debug_printf(0, "                          %-5s                         %s\n", message->name,
                 message->text);
  }
}

void free_sub_component_info(uint32_t device) {
  stack_lock_guard lock;
  sub_component_info_message* message = std::exchange(lists[device], nullptr);
  while (message) __mem_free(LPRAM, std::exchange(message, message->next));
}
