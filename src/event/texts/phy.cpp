// Errors and changes of SAS links.
#include <algorithm>

#include "src/cli/print/debug_print.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/locations.h"
#include "src/event/texts/builders.h"
#include "src/event/texts/places.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/pal/devices/phys.h"

namespace {

// Turns an event about a SAS phy into the packed detail bytes and the text of its record.
// event_text_phy chooses by record.detail, whose values are listed here, and not by the subclass.
// Events of an expander phy start from detail_of_expander_phy, which looks up the expander and,
// through fill_attached_phy_error_info, the device at the other end of the link. Errors on a
// controller phy towards a switch expander use mostly fixed bytes, and the generic errors have a
// smaller detail of their own that also covers drives and controllers.
enum phy_event : uint16_t {
  phy_too_many_errors = 0,
  phy_switch_errors = 8,  // on a controller phy that leads to a switch expander
  phy_went_down = phy_link_down,
  phy_came_up = phy_link_up,
  phy_was_disabled = 12,
  phy_generic_errors = 13,
};

// What a phy of an expander, or a whole device, is for.
enum link_kind : uint8_t { kind_unknown = 0, kind_drive = 1, kind_connector = 2 };

// Judges a single phy of an expander. The connector type decides first, and the routing attribute
// counts only if that type is not a drive connector. A directly routed phy is taken for a drive's
// only if its type is 0; subtractive and table routing mean a connector.
uint8_t event_device_kind_a(uint32_t expander, uint32_t phy) {
  if (!is_expander(expander) || phy >= device_phy_limit) return kind_unknown;
  const PAL_EXP_INFO& info = expander_info(expander);
  const uint8_t type = info.Conn_ID[phy].PhyConnType;
  if (is_drive_connector(type)) return kind_drive;
  const uint8_t route = info.PhyRouteAttr[phy];
  if (route == route_direct) return type ? kind_unknown : kind_drive;
  return route == route_subtractive || route == route_table ? kind_connector : kind_unknown;
}

// Judges a whole device by its type alone. Types other than drives, expanders and controllers are
// unknown.
uint8_t event_device_kind_b(uint8_t type) {
  if (is_drive_type(type)) return kind_drive;
  return type == device_EXP || type == device_CNTRL ? kind_connector : kind_unknown;
}

// Numbers in the field names are hexadecimal positions counted from 0x0A: reserved_12 starts 8
// bytes into the struct, and 8 + 0x0A is 0x12. The assertions below use the same count, so
// inserting a field moves every later position.
struct phy_detail {
  uint8_t box_index;
  uint8_t box;
  connector_id connector;
  uint8_t position;  // of the expander among the box's
  uint8_t phy;
  le16 attached_device;
  uint8_t reserved_12[14];
  uint8_t io_module;  // from 1
  uint8_t reserved_21;
  uint8_t expander;
  uint8_t phy_kind;
  uint8_t reserved_24;
  uint8_t device_kind;
  uint8_t no_bay_26;
  uint8_t reserved_27[3];
  uint8_t attached_address[7];  // without its highest byte, where the phy stands
  uint8_t attached_phy;
  uint8_t attached_type;
  uint8_t attached_module;
  uint8_t attached_box_index;
  uint8_t attached_box;
  uint8_t attached_box_unknown;
  uint8_t attached_kind;
  uint8_t attached_bay;
};
static_assert(offsetof(phy_detail, io_module) == 0x20 - 0x0A);
static_assert(offsetof(phy_detail, attached_address) == 0x2A - 0x0A);
static_assert(sizeof(phy_detail) == 0x39 - 0x0A);

// The map has one bit for each phy, in words of 32. An empty map gives 0, which cannot be told
// from phy 0.
uint8_t lowest_phy(const uint32_t (&map)[device_phy_limit / 32]) {
  // The loop ends only if device_phy_limit fits into a byte.
  uint8_t phy = 0;
  while (phy < device_phy_limit && !has_phy(map, phy)) phy++;
  return phy < device_phy_limit ? phy : uint8_t{0};
}

void fill_attached_phy_error_info(phy_detail& detail, uint32_t device, uint32_t phy) {
  constexpr uint8_t no_module = 0xFF;
  const uint64_t handle = PAL_API_GetAttachedDeviceHandle(device, phy, 0);
  // Set before the first return, so that a phy without a handle is reported as attached to nothing
  // and the other attached fields stay zero.
  detail.attached_device = attached_nothing;
  if (handle == no_handle) return;
  // The controller is recognized by its handle and gets fixed values, without a search in the
  // device table.
  if (handle == handle_of_controller) {
    detail.attached_device = attached_controller;
    detail.attached_type = device_CNTRL;
    detail.attached_module = no_module;
    detail.attached_box_unknown = 0xFF;
    detail.attached_kind = kind_connector;
    return;
  }
  uint32_t attached;
  const uint32_t path = PAL_API_DevHandleToPath(handle, 0, &attached);
  // Both numbers are checked before they index the tables. On failure attached_device still says
  // nothing is attached.
  if (attached >= device_count || path >= device_path_count) {
    debug_printf(0, "fill_attached_phy_error_info: attached device path invalid (%03u, %03u)\n",
                 attached, path);
    return;
  }
  const PAL_DEVICE_INFO& info = pal_device(attached);
  const PAL_DEVICE_PATH& way = info.Path[path];
  detail.attached_device = static_cast<uint16_t>(attached);
  // When the attached device is the parent, its end of the link is recorded in this device's
  // ParentPhyMap; otherwise it is in the attached device's own DevPhyMap. Either way the phy
  // stored belongs to the attached device.
  const bool is_upstream = device_path(device).ParentDevIndex == attached;
  // le64 puts the lowest byte first, so copying seven bytes drops the highest one: of
  // 0x0807060504030201 the bytes 01 to 07 remain.
  const le64 address = way.WWN;
  memcpy(detail.attached_address, &address, sizeof detail.attached_address);
  detail.attached_phy = lowest_phy(is_upstream ? device_path(device).ParentPhyMap : way.DevPhyMap);
  detail.attached_type = info.DeviceType;
  // The comparison gives 1 for an expander and 0 for other devices; the controller has 0xFF
  // instead.
  detail.attached_module = info.DeviceType == device_EXP;
  detail.attached_box_index = drive_params[attached].box_index;
  if (detail.attached_box_index < box_count) {
    detail.attached_box = static_cast<uint8_t>(get_box_on_port(attached, path));
  } else {
    // attached_box stays 0 here, and this byte marks that the box is not known.
    detail.attached_box_unknown = 0xFF;
  }
  detail.attached_kind = event_device_kind_b(info.DeviceType);
  detail.attached_bay = drive_params[attached].phys_bay_in_box;
}

// The expander is data2, its phy data3, its box data1.
phy_detail detail_of_expander_phy(const event_data& data) {
  const auto expander = static_cast<uint32_t>(data.data2);
  phy_detail detail = {
      .box_index = data.data1 <= box_count ? static_cast<uint8_t>(data.data1) : uint8_t{0xFF},
      .phy = static_cast<uint8_t>(data.data3)};
  // The early return leaves the connector, the box and io_module at zero. build_expander_errors
  // relies on the zero io_module to stay away from the expander tables.
  if (data.data2 >= device_count || !is_expander(expander)) return detail;
  detail.box = static_cast<uint8_t>(get_box_on_port(expander, the_active_path));
  detail.connector = connector_of_device(expander);
  if (detail.box_index < box_count) {
    const auto& expanders = sas_enclosure[detail.box_index].exp_dev_index;
    // If the expander is not in the list, find returns the end and the position equals the length
    // of the list.
    detail.position =
        static_cast<uint8_t>(std::ranges::find(expanders, expander) - std::begin(expanders));
    const uint32_t module = encl_get_io_module_of_expander(detail.box_index, expander);
    // Modules are counted from 0, so the first is stored as 1 and 0 is left to mean that none was
    // found.
    if (module != no_io_module) detail.io_module = static_cast<uint8_t>(module + 1);
  }
  // The expander's number is given only together with a module.
  if (detail.io_module) detail.expander = static_cast<uint8_t>(expander);
  detail.phy_kind = event_device_kind_a(expander, data.data3);
  detail.device_kind = event_device_kind_b(pal_device(expander).DeviceType);
  detail.no_bay_26 = 0xFF;
  fill_attached_phy_error_info(detail, expander, data.data3);
  return detail;
}

void build_expander_errors(event_record& record, const event_data& data) {
  const phy_detail detail = detail_of_expander_phy(data);
  set_event_detail(record, detail);
  set_event_text(record, "Expander Phy Err Thresh Exceeded, Port=%c%c Box=%u",
                 detail.connector.shown(0), detail.connector.shown(1), detail.box);
  // Without a module the message names the expander's position and the phy. A module is found only
  // after data2 has passed the range and expander checks, so expander_info below can use it
  // directly.
  if (!detail.io_module) {
    return add_event_text(record, " Exp=%u Phy=%u", detail.position, detail.phy);
  }
  add_event_text(record, " IO Mod=%u", detail.io_module);
  const PAL_EXP_INFO& info = expander_info(static_cast<uint32_t>(data.data2));
  // The remainder keeps the index within the arrays of expander_info, as the phy in the detail is
  // just a byte of the event data.
  const uint32_t phy = detail.phy % device_phy_limit;
  // A drive's phy is named by its bay. Other kinds, the unknown one included, are named as a
  // connector: IN for subtractive routing, OUT for the rest.
  if (detail.phy_kind == kind_drive) {
    add_event_text(record, " Bay=%u", info.Conn_ID[phy].DeviceSlotNum);
  } else {
    add_event_text(record, " %s Connector",
                   info.PhyRouteAttr[phy] == route_subtractive ? "IN" : "OUT");
  }
}

void build_switch_errors(event_record& record, const event_data& data) {
  constexpr uint8_t expander_type = device_EXP;
  // No expander is looked up here. The phy is one of the controller's, and the board names the
  // connector it leads to.
  phy_detail detail = {.phy = static_cast<uint8_t>(data.data3)};
  board_get_connector_name(detail.connector.character, board_get_int_connector_for_phy(data.data3));
  // Fixed bytes that tools expect. The last two look swapped by their names, but must stay so.
  detail.expander = 0xFE;  // with the next byte 0xFFFE: the controller
  detail.phy_kind = 0xFF;
  detail.device_kind = kind_connector;
  detail.no_bay_26 = 0xFF;
  detail.attached_type = expander_type;
  detail.attached_module = 1;
  detail.attached_box_unknown = kind_connector;
  detail.attached_kind = 0xFF;
  set_event_detail(record, detail);
  set_event_text(record, "Controller to Switch Expander Phy Err Thresh Exceeded; Port=%c%c Phy=%u",
                 detail.connector.shown(0), detail.connector.shown(1), data.data3);
}

// One builder for both directions, with record.detail choosing the wording.
void build_link_change(event_record& record, const event_data& data) {
  const phy_detail detail = detail_of_expander_phy(data);
  const bool known = is_expander(static_cast<uint32_t>(data.data2)) && data.data2 < device_count;
  // detail_of_expander_phy does not tell whether it found the expander, so this is decided again
  // here. For an unknown expander the port on the module prints as 0.
  const uint8_t port = known ? expander_info(static_cast<uint32_t>(data.data2))
                                   .Conn_ID[detail.phy % device_phy_limit]
                                   .PhyConnElemIndex
                             : uint8_t{0};
  set_event_detail(record, detail);
  set_event_text(record, "%s, Port=%c%c Box=%u Exp=%u Phy=%u Port on module=%u",
                 record.detail == phy_went_down ? "Expander Link Down" : "Expander Link Up",
                 detail.connector.shown(0), detail.connector.shown(1), detail.box, detail.position,
                 detail.phy, port);
}

// data4 is the box on its port and data5 the connector, as they were.
void build_disabled_phy(event_record& record, const event_data& data) {
  phy_detail detail = detail_of_expander_phy(data);
  // Box and connector from the lookup are replaced by those in the event, and this has to happen
  // before the detail is stored.
  detail.box = static_cast<uint8_t>(data.data4);
  // The two bytes are taken over as characters. On a little-endian machine 0x4931 becomes 0x31 and
  // 0x49, which reads 1I.
  detail.connector = std::bit_cast<connector_id>(static_cast<uint16_t>(data.data5));
  set_event_detail(record, detail);
  set_event_text(record, "%s, Port=%c%c Box=%u Device=%u Phy=%u",
                 "Expander Phy Disabled: Excessive Link Errors", detail.connector.shown(0),
                 detail.connector.shown(1), detail.box, data.data2, detail.phy);
}

// Eight bytes for the device and whatever is attached to it. It has no field for the phy, which
// serves only to find the connector of a controller and the attached device.
struct generic_phy_detail {
  uint8_t type;
  connector_id connector;
  uint8_t box;
  uint8_t bay;
  uint8_t attached_type;
  uint8_t attached_box;
  uint8_t attached_bay;
};

constexpr uint8_t on_board_expander_type = 16;
// Stays in the detail when the attached device cannot be determined or is of a type without phys.
constexpr uint8_t vacant_type = 0x11;
// Marks an attached controller recognized by its handle. A controller that reports its own errors
// keeps device_CNTRL as its type.
constexpr uint8_t controller_type = 0xFE;

// Gate for both ends of the link: a reporting device of another type yields no event text, an
// attached one counts as vacant.
constexpr bool has_phys(uint8_t type) {
  return is_drive_type(type) || type == device_EXP || type == device_SES || type == device_CNTRL;
}

// The on-board flag takes precedence over the device's own type.
uint8_t reported_type(uint32_t device) {
  const PAL_DEVICE_INFO& info = pal_device(device);
  return info.Flags & device_on_board_expander ? on_board_expander_type : info.DeviceType;
}

// Only drives have a bay to report; the rest get no_bay.
uint8_t reported_bay(uint32_t device) {
  return is_drive_type(pal_device(device).DeviceType) ? drive_params[device].phys_bay_in_box
                                                      : no_bay;
}

void fill_attached_device(generic_phy_detail& detail, uint32_t device, uint32_t path,
                          uint32_t phy) {
  constexpr const char* name = "generic_phy_fill_detail";
  // Defaults for the early returns below, so that each of them leaves a complete detail.
  detail.attached_type = vacant_type;
  detail.attached_bay = no_bay;
  // The handle lookup is given attached_controller in place of the controller's device number.
  const uint32_t from = device == controller_device ? attached_controller : device;
  const uint64_t handle = PAL_API_GetAttachedDeviceHandle(from, phy, path);
  if (handle == handle_of_controller) {
    detail.attached_type = controller_type;
    return;
  }
  // An unknown device is left as vacant without a message, whereas a missing handle is logged.
  if (handle == handle_of_unknown_device) return;
  if (handle == no_handle) {
    debug_printf(0, "%s - invalid attached_handle\n", name);
    return;
  }
  uint32_t attached;
  const uint32_t attached_path = PAL_API_DevHandleToPath(handle, 0, &attached);
  // The device comes back through the pointer and the path as the result; both need checking
  // before pal_device and the box lookup use them.
  if (attached >= device_count || attached_path >= device_path_count) {
    debug_printf(0,
                 "%s - invalid attached dev (%u) index or path (%u) returned from "
                 "PAL_API_DevHandleToPath().\n",
                 name, attached, attached_path);
    return;
  }
  if (!has_phys(pal_device(attached).DeviceType)) {
    debug_printf(0, "%s - Unsupported attached device type = 0x%x\n", name,
                 pal_device(attached).DeviceType);
    return;
  }
  detail.attached_type = reported_type(attached);
  detail.attached_box = static_cast<uint8_t>(get_box_on_port(attached, attached_path));
  detail.attached_bay = reported_bay(attached);
}

// False after a message about what is wrong.
bool generic_phy_fill_detail(event_record& record, const event_data& data,
                             generic_phy_detail& detail) {
  constexpr const char* name = "generic_phy_fill_detail";
  const auto device = static_cast<uint32_t>(data.data1);
  const auto path = static_cast<uint32_t>(data.data2);
  // Device and path are checked before the tables are read, and the record is not touched on
  // failure.
  if (data.data1 >= device_count || data.data2 >= device_path_count) {
    debug_printf(0, "%s detected input parameter error: dev_index = %u path = %u event = 0x%p\n",
                 name, data.data1, data.data2, &record);
    return false;
  }
  const uint8_t type = pal_device(device).DeviceType;
  if (!has_phys(type)) {
    debug_printf(0, "%s - Unsupported device type = 0x%x\n", name, type);
    return false;
  }
  // The assignment also clears the attached fields, so fill_attached_device has to run after it.
  detail = {.type = reported_type(device),
            .connector = connector_of_device(device, path),
            .box = static_cast<uint8_t>(get_box_on_port(device, path)),
            .bay = reported_bay(device)};
  // A controller's connector depends on the phy, so the board's name for phy data3 replaces the
  // one found by path.
  if (type == device_CNTRL) {
    board_get_connector_name(detail.connector.character,
                             board_get_int_connector_for_phy(data.data3));
  }
  fill_attached_device(detail, device, path, data.data3);
  return true;
}

void build_generic_errors(event_record& record, const event_data& data) {
  generic_phy_detail detail = {};
  // On failure the record gets neither detail nor text. The attached device appears only in the
  // detail.
  if (!generic_phy_fill_detail(record, data, detail)) return;
  set_event_detail(record, detail);
  set_event_text(record, "Phy Err Thresh Exceeded, DeviceType=%u Port=%c%c Box=%u Bay=%u",
                 detail.type, detail.connector.shown(0), detail.connector.shown(1), detail.box,
                 detail.bay);
}

}  // namespace

// Values of record.detail without a case leave the record unchanged.
void event_text_phy(event_record& record, const event_data& data) {
  switch (record.detail) {
    case phy_too_many_errors:
      return build_expander_errors(record, data);
    case phy_switch_errors:
      return build_switch_errors(record, data);
    case phy_went_down:
    case phy_came_up:
      return build_link_change(record, data);
    case phy_was_disabled:
      return build_disabled_phy(record, data);
    case phy_generic_errors:
      return build_generic_errors(record, data);
  }
}
