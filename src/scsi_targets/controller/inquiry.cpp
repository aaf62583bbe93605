/*
 * Answers INQUIRY for the controller and for units, with standard data or with one vital product
 * data page. scsi_inquiry picks the side by the request's type, and the page bit of the CDB then
 * picks the kind of reply. A page body is built on the stack, gets its header in send_page and
 * leaves through send, as standard data does directly. Pages that aren't known end in refuse_page.
 * A unit that doesn't exist still gets standard data, whose first byte tells the host that nothing
 * is there.
 */
#include "src/scsi_targets/controller/inquiry.h"

#include <bit>
#include <cstring>

#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/bkgnd/transformation.h"
#include "src/core/direct_path.h"
#include "src/hw/board/board.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/load/replacement.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/state/volume_state.h"
#include "src/scsi_targets/controller/unit_state.h"
#include "src/tasks/io_path.h"

namespace {

// Byte 0 of every reply.
constexpr uint8_t direct_access_device = 0x00;
constexpr uint8_t array_controller = 0x0C;
// The upper three bits qualify the device type in the lower five. Here the qualifier is 1 and the
// type 0: a disk could be at this address, but none is now.
constexpr uint8_t not_connected = 0x20;
// Qualifier 3 with type 0x1F: the address can't have a device at all.
constexpr uint8_t no_device = 0x7F;

enum vpd_page : uint8_t {
  page_supported = 0x00,
  page_serial_number = 0x80,
  page_identification = 0x83,
  page_block_limits = 0xB0,
  page_characteristics = 0xB1,
  page_geometry = 0xC1,
  page_direct_path = 0xC2,
  page_unit_status = 0xC3,
};

struct standard_data {
  uint8_t peripheral;
  uint8_t removable = 0;
  uint8_t version = 5;
  uint8_t format = 0x12;  // hierarchical addresses, format 2
  // Counts the bytes that follow this one: 56 in all, less the first 5. A change of the struct's
  // size has to change this too.
  uint8_t additional_length = 51;
  uint8_t reserved_5 = 0;
  uint8_t multi_port = 0;
  uint8_t queuing = 0x02;
  char vendor[8] = {};
  char product[16] = {};
  char revision[4] = {};
  char marketing_revision = 0;
  uint8_t reserved_37[19] = {};
};
static_assert(sizeof(standard_data) == 56);

// The pages, without their header.

struct serial_number {
  // Not terminated by itself: blanks fill it up to its end, and the zero byte after it closes the
  // text. Together they make the 16 bytes that a designator holds.
  char text[15];
  uint8_t end;
};

// Two designators in a row, each with a header of 4 bytes whose last byte is the length of what
// follows: 16 for the first, 4 for the second.
struct designators {
  uint8_t first_header[4];
  uint8_t first[16];
  uint8_t second_header[4] = {0x01, 0, 0, 4};  // binary, vendor-specific
  le32 unit = 0;
};
static_assert(sizeof(designators) == 28);

struct block_limits {
  // The numbers in the names of reserved fields are offsets in the whole page, with its header of
  // 4 bytes. So this one starts the body, at byte 4.
  uint8_t reserved_4[2];
  be16 optimal_granularity;
  be32 maximum_transfer;
  be32 optimal_transfer;
  uint8_t reserved_16[48];
};
static_assert(sizeof(block_limits) == 60);

struct characteristics {
  be16 rotation_rate;  // 1: it doesn't; 0: not told
  uint8_t reserved[58];
};

struct geometry {
  be16 cylinders;
  uint8_t heads;
  uint8_t sectors;
  uint8_t fault_tolerance_mode;
  uint8_t reserved[3];
};

struct direct_path {
  uint8_t state;  // bit 0: configured, bit 1: enabled
  uint8_t reserved[3];
};

struct unit_status {
  uint8_t state;
  uint8_t reserved[6];
  uint8_t offline;
};

// Cuts text that is longer than the field and fills up shorter text with blanks. No terminator is
// written, so the field can't be used as a C string.
template <size_t size>
void copy_padded(char (&field)[size], const char* text) {
  memset(field, ' ', size);
  for (size_t i = 0; i < size && text[i]; i++) field[i] = text[i];
}

// Bytes 3 and 4 of the CDB are the allocation length, high byte first. It is passed on beside the
// full size of the data.
handler_result send(lreq_struct& request, const auto& data) {
  return reply_allocated(request, &data, sizeof data, from_bytes<be16>(&request.CmdCdb[3]));
}

// Puts the header of 4 bytes before a body. The page code is copied from the CDB, so the reply
// names the page that was asked for, and the peripheral byte follows from the kind of LUN.
template <class Body>
handler_result send_page(lreq_struct& request, const Body& body) {
  const bool controller = request.request_type & req_controller_lun;
  struct {
    uint8_t peripheral;
    uint8_t page;
    // Counts the body without the header: a list of 3 page codes gives 3 in a reply of 7 bytes.
    // The braces where it is set make a body too large for 16 bits a compile error.
    be16 length;
    uint8_t body[sizeof(Body)];
  } page = {controller ? array_controller : direct_access_device,
            request.CmdCdb[2],
            uint16_t{sizeof(Body)},
            {}};
  memcpy(page.body, &body, sizeof body);
  return send(request, page);
}

// Also serves requests that name a page without setting the page bit. The extra error details are
// written just for the CISS transport, so the type has to be tested before transport.data is used.
handler_result refuse_page(lreq_struct& request) {
  constexpr uint16_t bad_page_code = 0x1A01;
  if (request.host_object.type == transport_ciss) {
    error_information& error = request.host_object.transport.data->error;
    error.more_code = bad_page_code;
    error.more_value = request.CmdCdb[2];
  }
  return refuse(request, sense_invalid_field);
}

serial_number controller_serial_number() {
  serial_number serial = {};
  copy_padded(serial.text, ctlr_identity.serial_number);
  return serial;
}

standard_data controller_standard_data() {
  standard_data data = {.peripheral = array_controller, .multi_port = 0x10};
  // Vendor and product are copied at full width, zero bytes included, while copy_padded would stop
  // at the first zero and go on with blanks.
  memcpy(data.vendor, hw_board.vendor_id, sizeof data.vendor);
  memcpy(data.product, hw_board.product_id, sizeof data.product);
  copy_padded(data.revision, ctlr_identity.firmware_revision);
  data.marketing_revision = controller_marketing_revision;
  return data;
}

handler_result send_controller_page(lreq_struct& request) {
  switch (request.CmdCdb[2]) {
    case page_supported: {
      constexpr uint8_t pages[] = {page_supported, page_serial_number, page_identification};
      return send_page(request, pages);
    }
    case page_serial_number:
      return send_page(request, controller_serial_number());
    case page_identification: {
      designators names = {.first_header = {0x02, 0, 0, 16}, .first = {}};  // text
      const serial_number serial = controller_serial_number();
      // Takes the text and its closing zero byte, 16 bytes together. The second designator keeps
      // its default, unit 0.
      memcpy(names.first, &serial, sizeof names.first);
      return send_page(request, names);
    }
    default:
      return refuse_page(request);
  }
}

// Judges by the stored state, not by the effective one. The number is tested first, so one beyond
// the table gives no_device. Within the table, a null unit counts as unused and gives
// not_connected.
uint8_t unit_peripheral(uint32_t number, const logical_cfg* unit) {
  if (number >= unit_count) return no_device;
  switch (unit ? unit->volume_state : uint8_t{volume_UNUSED}) {
    case volume_FAILED:
    case volume_UNUSED:
    case volume_WRONG_REPLACE:
    case volume_LOOSE_CABLE:
    case volume_NOT_AVAILABLE:
      return not_connected;
    default:
      return direct_access_device;
  }
}

standard_data unit_standard_data(uint32_t number, const logical_cfg* unit) {
  constexpr uint8_t bios_removable = 0x04;
  standard_data data = {.peripheral = unit_peripheral(number, unit)};
  if (unit && unit->bios_disable & bios_removable) data.removable = 0x80;
  copy_padded(data.vendor, hw_board.vendor_id);
  copy_padded(data.product, "LOGICAL VOLUME");
  copy_padded(data.revision, ctlr_identity.firmware_revision);
  return data;
}

// The order of the tests is the priority. The three failure states win over everything else, then
// comes the controller's abnormal state, then a unit that isn't served. A conversion or rekeying
// hides a queued expansion.
uint8_t reported_state(uint32_t number, const logical_cfg& unit) {
  const uint8_t state = ris_effective_volume_state(unit);
  if (state == volume_FAILED || state == volume_WRONG_REPLACE || state == volume_LOOSE_CABLE) {
    return state;
  }
  if (IoPathVars.abnormal_volume_state) return volume_NOT_AVAILABLE;
  if (unit.miscellaneous_unit_flags & unit_not_served) return volume_UNSUPPORTED;
  const bool converts = state == volume_PLAINTEXT_CONVERTING || state == volume_DEK_REKEYING ||
                        state == volume_PLAINTEXT_CONVERSION_QUEUED ||
                        state == volume_DEK_REKEY_QUEUED;
  if (converts || !expand_unit_is_queued(number)) return state;
  // With units 3 and 5 queued and the expansion running on unit 3, unit 3 reports volume_EXPANDING
  // and unit 5 volume_NEEDS_EXPAND. While none runs, both report volume_NEEDS_EXPAND.
  return IoPathVars.expand_running && xp.unit == number ? volume_EXPANDING : volume_NEEDS_EXPAND;
}

handler_result send_unit_page(lreq_struct& request, const logical_cfg& unit) {
  const uint8_t number = request.unit;
  switch (request.CmdCdb[2]) {
    case page_supported: {
      // Must name the same pages as the cases of this switch, in ascending order, as SCSI asks
      // for.
      constexpr uint8_t pages[] = {page_supported,    page_serial_number,   page_identification,
                                   page_block_limits, page_characteristics, page_geometry,
                                   page_direct_path,  page_unit_status};
      return send_page(request, pages);
    }
    case page_serial_number:
      return send_page(request, controller_serial_number());
    case page_identification: {
      designators names = {
          .first_header = {0x01, 0x03, 0, 16}, .first = {}, .unit = number};  // NAA
      memcpy(names.first, unit.page_83_data, sizeof names.first);
      return send_page(request, names);
    }
    case page_block_limits:
      // The values go by the order of the members: granularity is the strip, the optimal transfer
      // a whole row, and the maximum is fixed at 0xFFFF blocks.
      return send_page(request, block_limits{{}, unit.strip_size, 0xFFFF, unit.blocks_per_row, {}});
    case page_characteristics: {
      // True becomes 1, which tells the host that nothing rotates. False becomes 0, which leaves
      // the rate untold rather than claiming one.
      const bool solid_state = mix_is_solid_state(unit.drive_type_mix_allowance);
      return send_page(request, characteristics{uint16_t{solid_state}, {}});
    }
    case page_geometry: {
      const auto bios = std::bit_cast<bios_geometry>(unit.drive_parameter_table);
      return send_page(
          request,
          geometry{
              uint16_t{bios.cylinders}, bios.heads, bios.sectors, unit.fault_tolerance_mode, {}});
    }
    case page_direct_path: {
      const bool enabled = aio_unit_enabled[number];
      // The shift binds tighter than the OR: configured alone gives 1, configured and enabled give
      // 3.
      const auto state = static_cast<uint8_t>(aio_unit_configured(number) | enabled << 1);
      return send_page(request, direct_path{state, {}});
    }
    case page_unit_status:
      // The last byte is 1 when the unit doesn't serve host I/O. It is asked for separately,
      // because the state in the first byte may come from the controller or from a queued
      // expansion.
      return send_page(request,
                       unit_status{reported_state(number, unit), {}, !ris_volume_is_online(unit)});
    default:
      return refuse_page(request);
  }
}

bool asks_for_page(const lreq_struct& request) { return request.CmdCdb[1] & 0x01; }

handler_result inquiry_controller_lun(lreq_struct& request) {
  if (asks_for_page(request)) return send_controller_page(request);
  // Without the page bit the page code has to be zero; any other value is refused.
  return request.CmdCdb[2] ? refuse_page(request) : send(request, controller_standard_data());
}

handler_result inquiry_logical_volume(lreq_struct& request) {
  const logical_cfg* unit = find_request_unit(request);
  // For a missing or unused unit the page bit and code aren't looked at. The request falls through
  // to standard data, which copes with a null unit.
  if (unit && unit->volume_state != volume_UNUSED) {
    if (asks_for_page(request)) return send_unit_page(request, *unit);
    if (request.CmdCdb[2]) return refuse_page(request);
  }
  return send(request, unit_standard_data(request.unit, unit));
}

}  // namespace

handler_result scsi_inquiry(lreq_struct& request) {
  return request.request_type & req_controller_lun ? inquiry_controller_lun(request)
                                                   : inquiry_logical_volume(request);
}
