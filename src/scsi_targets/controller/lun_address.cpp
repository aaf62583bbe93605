/*
 * Prints the 8 bytes of a LUN address for the debug output. The mode in the upper bits of byte 3
 * decides how the rest is read: as a volume's fields, as a plain dump, or as three levels of bus
 * and device. The bytes are copied into a struct first, so the caller's buffer needs no alignment.
 */
#include "src/scsi_targets/controller/lun_address.h"

#include <cstddef>
#include <cstring>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"

// Four characters for the four values of a mode of 2 bits. Mode 2 has no letter of its own and
// shows as a question mark.
char lun_mode_letter(lun_address_mode mode) { return "UV?M"[mode]; }

void print_lun_address_levels(const physical_lun_address& address) {
  debug_printf(0, "          L1: Bus/Target/Mode: %X/%X/%X\n", address.level_1.bus(),
               address.target[0], uint32_t{address.level_1.mode()});
  debug_printf(0, "          L2: Dev/Bus/Mode:    %X/%X/%X\n", address.device,
               address.level_2.bus(), uint32_t{address.level_2.mode()});
  debug_printf(0, "          L3: Dev/Bus/Mode:    %X/%X/%X\n", address.lun, address.level_3.bus(),
               uint32_t{address.level_3.mode()});
}

void print_lun_address(const uint8_t* bytes) {
  physical_lun_address address;
  memcpy(&address, bytes, sizeof address);
  const lun_address_mode mode = address.level_1.mode();
  debug_printf(0, "Lun Address [%c]:\n", lun_mode_letter(mode));
  if (mode == lun_mode_volume) {
    print_logical_lun_fields(bytes, sizeof address, 0);
  } else if (mode == lun_mode_logical_unit) {
    cli_hex_dump(bytes, sizeof address, 0);
  } else {
    print_lun_address_levels(address);
  }
}

const char* print_logical_lun_fields(const void* bytes, uint32_t, uint32_t depth) {
  volume_lun_address address = {};
  // Copies the 4 bytes before volume_bus_id and no more, so a buffer of that size is enough. The
  // size argument isn't looked at, and the caller has to provide those 4 bytes.
  memcpy(&address, bytes, offsetof(volume_lun_address, volume_bus_id));
  cli_print_part("VolId", address.unit, depth);
  cli_print_part("VolId_VSA", address.unit_high, depth);
  cli_print_part("Bus_ID", address.bus_id, depth);
  cli_print_part("Rsvd1", address.level_1.bus(), depth);
  cli_print_part("Mode", address.level_1.mode(), depth);
  return nullptr;
}
