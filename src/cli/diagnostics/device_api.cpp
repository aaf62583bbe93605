// The device table and the enclosures' elements, for a host's diagnostics program.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/diagnostics/drive_commands.h"
#include "src/cli/diagnostics/requests.h"
#include "src/cli/diagnostics/results.h"
#include "src/cli/print/debug_print.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/ses/ses_elements.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"
#include "src/resource/memory.h"
#include "src/resource/shram.h"

namespace {

enum device_operation : uint8_t {
  find_next_device = 0,
  read_inquiry = 1,
  read_address = 2,
  access_buffer = 16,
  count_elements = 17,
  read_elements = 18,
  set_elements = 19,
  read_present_bays = 20,
  list_expanders = 21,
  map_drives = 22,
  map_links = 23,
  map_links_of_rate = 24,
  read_io_modules = 32,
  read_revision = 255,
};

// What find_next_device looks for; the low byte is a device type, or any_type.
enum device_filter : uint16_t {
  filter_any_type = 0x00FF,
  filter_non_disk = 0x0200,
  filter_present = 0x0400,
  filter_drive = 0x0800,
  filter_managed_sep = 0x1000,
  filter_on_board = 0x2000,
  filter_not_on_board = 0x4000,
};

constexpr uint32_t no_sep_box = box_count;

// The box of an enclosure processor (SEP), or no_sep_box.
uint32_t diags_sep_box(uint32_t device) {
  stack_lock_guard lock;
  if (device >= device_count || pal_device(device).DeviceType != device_SES) return no_sep_box;
  const uint32_t box = drive_params[device].box_index;
  return box < box_count && sas_enclosure[box].present && sas_enclosure[box].protocol == box_SES
             ? box
             : no_sep_box;
}

bool is_on_board(uint32_t device) {
  const PAL_DEVICE_INFO& info = pal_device(device);
  const uint32_t expander = info.DeviceType == device_EXP ? device : info.Path[0].ParentDevIndex;
  return expander < device_count && pal_device(expander).Flags & device_on_board_expander;
}

bool passes(uint32_t device, uint16_t filter) {
  const PAL_DEVICE_INFO& info = pal_device(device);
  const uint8_t type = filter & 0xFF;
  if (filter & filter_managed_sep) {
    const uint32_t box = diags_sep_box(device);
    return box != no_sep_box && sas_enclosure[box].active_io_module < io_modules_per_box;
  }
  if (filter & (filter_on_board | filter_not_on_board)) {
    return info.DeviceType == type && is_on_board(device) == ((filter & filter_on_board) != 0);
  }
  return (type == filter_any_type || info.DeviceType == type) &&
         (!(filter & filter_present) || info.DevPresStatus == 1) &&
         (!(filter & filter_drive) || drive_params[device].drive_present) &&
         (!(filter & filter_non_disk) || drive_params[device].non_disk_device_present);
}

uint16_t diags_next_device(uint16_t after, uint16_t filter) {
  constexpr uint16_t from_the_start = 0xFFFF, none = 0xFFFF;
  stack_lock_guard lock;
  const uint32_t first = after == from_the_start ? 0 : after + 1u;
  if (first > device_count) return static_cast<uint16_t>(first);
  for (uint32_t device = first; device < device_count; device++) {
    if (passes(device, filter)) return static_cast<uint16_t>(device);
  }
  return none;
}

handler_result reply_inquiry(lreq_struct& request, uint32_t device) {
  drive_inquiry inquiry;
  {
    stack_lock_guard lock;
    inquiry = drive_params[device].inquiry;
  }
  return reply(request, inquiry);
}

handler_result reply_address(lreq_struct& request, uint32_t device) {
  const uint64_t address = device_path(device, 0).WWN;
  diags_hex_dump("Returning WWID", &address, sizeof address);
  return reply(request, &address, sizeof address);
}

// READ BUFFER and WRITE BUFFER, in pieces.

struct buffer_transfer {
  const diags_cdb& cdb;
  uint32_t device;
  uint8_t* data;
  uint32_t length;

  bool run() const {
    constexpr uint32_t longest_piece = 8192;
    for (uint32_t done = 0; done < length; done += longest_piece) {
      const uint32_t offset = cdb.param3 + done;
      if (diags_scsi_command({.opcode = cdb.writes() ? SCSI_WR_BUFFER : SCSI_RD_BUFFER,
                              .drive = device,
                              .options = 1,
                              .buffer = data + done,
                              .lba = uint32_t{cdb.param2} << 24 | offset,  // the buffer's ID
                              .length = std::min(length - done, longest_piece)})) {
        return false;
      }
    }
    return true;
  }
};

handler_result transfer_buffer_of(lreq_struct& request, const buffer_transfer& transfer) {
  if (transfer.cdb.writes() && !fetch(request, transfer.data, transfer.length)) {
    return handler_result::done;
  }
  if (!transfer.run()) return refuse_parameter(request);
  return transfer.cdb.writes() ? good(request) : reply(request, transfer.data, transfer.length);
}

// Offsets have 16 bits, and only an enclosure processor is told any but 0.
handler_result diags_buffer_passthrough(lreq_struct& request, const diags_cdb& cdb,
                                        uint32_t device) {
  constexpr uint32_t limit = 0x10000;
  const uint64_t length = sg_data_length(request);
  if (length == 0) return good(request);
  const bool needs_offsets = cdb.param3 != 0 || length > 8192;
  if (cdb.param3 + length > limit ||
      (needs_offsets && pal_device(device).DeviceType != device_SES)) {
    return refuse_field(request);
  }
  auto* const data = static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(length));
  if (!data) return refuse(request, sense_no_resources);
  memset(data, 0, length);
  const handler_result result =
      transfer_buffer_of(request, {cdb, device, data, static_cast<uint32_t>(length)});
  SHRAM_Free(data);
  return result;
}

// Elements

handler_result reply_element_count(lreq_struct& request, uint32_t box, uint8_t type) {
  if (box == no_sep_box) {
    debug_printf(0, "BAD ENCLOSURE HANDLE\n");
    return good(request);
  }
  const auto count = static_cast<uint8_t>(ses_count_elements(box, type));
  const handler_result result = reply(request, count);
  debug_printf(0, "Number of elements of type 0x%02X is %u\n", type, count);
  return result;
}

// The host expects a byte behind the four that an element has.
struct element_reply {
  ses_status status;
  uint8_t reserved;
};
static_assert(sizeof(element_reply) == 5);

handler_result reply_elements(lreq_struct& request, uint32_t box, uint8_t type) {
  debug_printf(0, "Get page status of ElementType 0x%04X\n", type);
  const uint32_t count = box == no_sep_box ? 0 : ses_count_elements(box, type);
  if (count == 0) return good(request);
  const uint32_t size = count * (sizeof(ses_status) + sizeof(element_reply));
  auto* const memory = static_cast<uint8_t*>(__mem_alloc(LPRAM, true, size));
  memset(memory, 0, size);
  const std::span statuses(reinterpret_cast<ses_status*>(memory), count);
  const std::span answers(reinterpret_cast<element_reply*>(memory + count * sizeof(ses_status)),
                          count);
  if (!ses_read_statuses(box, type, statuses)) debug_printf(0, "STATUS NOT OK\n");
  for (uint32_t i = 0; i < count; i++) answers[i].status = statuses[i];
  const handler_result result =
      reply(request, answers.data(), static_cast<uint32_t>(answers.size_bytes()));
  __mem_free(LPRAM, memory);
  return result;
}

// A word for each element, and perhaps a mask for all of them.
handler_result change_elements(lreq_struct& request, uint32_t box, uint8_t type) {
  const uint32_t count = box == no_sep_box ? 0 : ses_count_elements(box, type);
  if (count == 0) return good(request);
  const uint32_t size = (count + 1) * static_cast<uint32_t>(sizeof(ses_control));
  if (sg_data_length(request) < size - sizeof(ses_control)) return refuse_parameter(request);
  auto* const words = static_cast<ses_control*>(__mem_alloc(LPRAM, true, size));
  words[count].fill(0xFF);
  const auto length = static_cast<uint32_t>(std::min<uint64_t>(size, sg_data_length(request)));
  const bool has_mask = length == size;
  if (fetch(request, words, has_mask ? size : size - static_cast<uint32_t>(sizeof(ses_control)))) {
    debug_printf(0, "Setting Element type 0x%02X\n", type);
    ses_set_controls(box, type, {words, count}, words[count]);
    good(request);
  }
  __mem_free(LPRAM, words);
  return handler_result::done;
}

// Boxes and expanders

handler_result reply_present_bays(lreq_struct& request, uint32_t device, uint32_t length) {
  constexpr uint32_t usual_length = 8;
  uint8_t map[256] = {};
  const uint32_t size = std::min<uint32_t>(length ? length : usual_length, sizeof map);
  const uint32_t box = drive_params[device].box_index;
  if (device < device_not_found && pal_device(device).DeviceType == device_SES && box < box_count) {
    get_enclosure_drive_present_map(box, {map, size});
  }
  return reply(request, map, size);
}

handler_result reply_expanders(lreq_struct& request, uint32_t sep) {
  struct {
    le16 count;
    le16 index[device_count];
  } list = {};
  uint16_t count = 0;
  if (diags_sep_box(sep) != no_sep_box) {
    stack_lock_guard lock;
    for (uint16_t device = 0; device < device_count; device++) {
      if (is_expander(device) && drive_params[device].box_index == drive_params[sep].box_index) {
        list.index[count++] = device;
      }
    }
  }
  list.count = count;
  debug_printf(0, "NUMBER OF EXPANDERS for SEP %u = %u\n", sep, count);
  return reply(request, &list, static_cast<uint32_t>((count + 1) * sizeof(le16)));
}

struct phy_maps {
  le64 links;
  le64 drives;
};

constexpr uint8_t any_rate = 0xFF;

// The maps of an expander's first 64 phys; any other device has none.
phy_maps diags_expander_phy_maps(uint32_t expander, uint8_t rate) {
  uint64_t links = 0, drives = 0;
  if (is_expander(expander)) {
    stack_lock_guard lock;
    const PAL_DEVICE_INFO& device = pal_device(expander);
    const PAL_ROOT& root = *PALMGR.PALRootPtr[device_path(expander).RootIndex];
    debug_printf(0, "Expander %u PHY RATE (%u phys)\n", expander, device.NumPhys);
    for (uint32_t phy = 0; phy < std::min<uint32_t>(device.NumPhys, 64); phy++) {
      const uint32_t attached = device.PhytoIndex[phy];
      if (attached == attached_nothing) continue;
      const bool known = attached < device_count;
      const uint8_t type = known ? pal_device(attached).DeviceType : uint8_t{device_CNTRL};
      const uint8_t found = device.NegLinkRate[phy] & link_rate_mask;
      if (type != device_SES && found >= root.MinSupportedLinkRate &&
          found <= root.MaxSupportedLinkRate && (rate == any_rate || found == rate)) {
        links |= uint64_t{1} << phy;
      }
      if (known && (type == device_SATA || type == device_SAS)) drives |= uint64_t{1} << phy;
    }
  }
  debug_printf(0, "RATE MAP  = 0x%016llX\n", links);
  debug_printf(0, "DRIVE MAP = 0x%016llX\n", drives);
  return {links, drives};
}

handler_result diags_io_module_info(lreq_struct& request, uint32_t sep) {
  struct {
    uint8_t modules;
    uint8_t present_map;
    char connector[io_modules_per_box][2];
  } info = {0, 0, {{' ', ' '}, {' ', ' '}}};
  if (const uint32_t number = diags_sep_box(sep); number != no_sep_box) {
    stack_lock_guard lock;
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
    info.modules = box.num_io_module;
    info.present_map = box.io_module_present_map;
    for (uint32_t i = 0; i < std::min<uint32_t>(box.num_io_module, io_modules_per_box); i++) {
      const uint32_t other = diags_sep_box(box.io_module[i].sep_index);
      if (other == no_sep_box) continue;
      std::copy_n(sas_enclosure[other].connector_name, 2, info.connector[i]);
    }
  }
  return reply(request, info);
}

}  // namespace

handler_result diags_device_api(lreq_struct& request) {
  const diags_cdb cdb = diags_cdb_of(request);
  const uint32_t device = cdb.param1;  // its handle
  const auto type = static_cast<uint8_t>(cdb.param2);
  if (cdb.function == find_next_device) {
    const le16 next =
        diags_next_device(cdb.param1, static_cast<uint16_t>(cdb.param2 | filter_present));
    return reply(request, next);
  }
  if (device >= device_count) {
    debug_printf(0, "BAD device number\n");
    return refuse_field(request);
  }
  switch (cdb.function) {
    case read_inquiry:
      return reply_inquiry(request, device);
    case read_address:
      return reply_address(request, device);
    case access_buffer:
      return diags_buffer_passthrough(request, cdb, device);
    case count_elements:
      return reply_element_count(request, diags_sep_box(device), type);
    case read_elements:
      return reply_elements(request, diags_sep_box(device), type);
    case set_elements:
      return change_elements(request, diags_sep_box(device), type);
    case read_present_bays:
      return reply_present_bays(request, device, cdb.param2);
    case list_expanders:
      return reply_expanders(request, device);
    case map_drives:
      return reply(request, diags_expander_phy_maps(device, any_rate).drives);
    case map_links:
      return reply(request, diags_expander_phy_maps(device, any_rate).links);
    case map_links_of_rate: {
      constexpr uint8_t slowest = link_rate_1_5;
      return reply(request,
                   diags_expander_phy_maps(device, static_cast<uint8_t>(type + slowest)).links);
    }
    case read_io_modules:
      return diags_io_module_info(request, device);
    case read_revision: {
      constexpr uint16_t revision = 2;
      return reply(request, le16(revision));
    }
    default:
      return refuse_field(request);
  }
}
