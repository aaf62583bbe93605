#include "src/bmic/component_flash.h"

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/bkgnd/pause.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/tarvo.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/shram.h"
#include "src/tasks/intake/host_io_drain.h"

namespace {

constexpr uint32_t longest_image = 0xF000;

enum component_type : uint8_t {
  component_carrier = 1,
  component_backplane = 2,
  component_carrier_too = 3,
};

struct component {
  uint8_t type;
  uint32_t number;  // of a drive or of a box
};

bool is_drive_in_i2c_box(uint32_t drive) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present) return false;
  const uint32_t box = drive_params[drive].box_index;
  return box < box_count && sas_enclosure[box].protocol == box_I2C;
}

bool is_tarvo_box(uint32_t box) {
  constexpr uint32_t last_box = 7;
  return box <= last_box && sas_enclosure[box].present &&
         sas_enclosure[box].protocol == box_I2C_TARVO;
}

bool can_be_flashed(const component& target) {
  stack_lock_guard lock;
  switch (target.type) {
    case component_carrier:
    case component_carrier_too:
      return is_drive_in_i2c_box(target.number);
    case component_backplane:
      return is_tarvo_box(target.number);
    default:
      return false;
  }
}

bool flash_carrier(uint32_t drive, const char* image, uint32_t length) {
  drive_params_entry& entry = drive_params[drive];
  const uint8_t box = entry.box_index;
  if (!yarrow_carrier_pic_flash(entry.i2c_device_id, box, image, length, true)) return false;
  carrier_registers registers;
  const carrier_place place = {entry.i2c_device_id, box, entry.phys_bay_in_box};
  if (get_yarrow_carrier_registers(place, registers)) {
    entry.yc_fw_version = registers[carrier_application_version];
    entry.yc_bootloader_fw_version = registers[carrier_boot_loader_version];
  }
  return true;
}

bool flash_backplane(uint32_t box, const char* image, uint32_t length) {
  if (!tarvo_backplane_pic_flash(box, image, length)) return false;
  tarvo_registers registers;
  if (get_tarvo_pic_registers(box, registers)) {
    sas_enclosure[box].tarvo_pic_application_firmware_version =
        registers[tarvo_application_version];
  }
  return true;
}

// Nothing else may need the drives or the I2C bus meanwhile.
bool flash(const lreq_struct& own, const component& target, const char* image, uint32_t length) {
  const host_io_drain drain(&own, cached_writes::flush);
  const background_rest rest;
  if (!drain.is_at_rest() || !rest.is_reached()) return false;
  const bool flashed = target.type == component_backplane
                           ? flash_backplane(target.number, image, length)
                           : flash_carrier(target.number, image, length);
  surface_init();  // after the long rest the scans' times are stale: they begin as at a start
  return flashed;
}

handler_result flash_for_host(lreq_struct& request, const component& target, char* image,
                              uint32_t length) {
  if (!fetch(request, image, length, sense_medium_failed)) return handler_result::done;
  if (!can_be_flashed(target)) return refuse(request, sense_invalid_field, command_invalid);
  return flash(request, target, image, length)
             ? good(request)
             : refuse(request, sense_medium_failed, command_invalid);
}

}  // namespace

handler_result bmic_component_flash(lreq_struct& request) {
  const management_cdb cdb = management_cdb_of(request);
  const uint32_t length = from_bytes<be16>(&cdb.byte[7]);
  const component target = {
      .type = cdb[3],
      .number = cdb[3] == component_backplane ? uint32_t{cdb[2]} : uint32_t{cdb.drive()}};
  const bool excess = target.type == component_backplane && (cdb[4] || cdb[5]);
  if (length == 0 || length > longest_image || excess) {
    return refuse(request, sense_invalid_field, command_invalid);
  }
  auto* const image = static_cast<char*>(SHRAM_Alloc(length));
  const handler_result result = flash_for_host(request, target, image, length);
  SHRAM_Free(image);
  return result;
}
