// The tables of devices, links and paths in the debug log.
#pragma once

#include <cstdint>

enum device_column : uint32_t {
  column_location = 0x0001,
  column_other_paths = 0x0002,  // a further line for each
  column_mode = 0x0004,
  column_drive_details = 0x0008,
  column_handle = 0x0010,
  column_lun_address = 0x0020,
  column_type = 0x0100,
  column_product = 0x0200,
  column_revision = 0x0400,
  column_old_firmware = 0x0800,
  column_serial_number = 0x1000,
  column_wwn = 0x2000,
  column_hashed_address = 0x4000,
  columns_identity =
      column_location | column_type | column_product | column_revision | column_old_firmware,
};

void show_devices();
void show_device_row(uint32_t device, uint32_t columns);
// The beginning of a row; only column_location makes a difference.
void show_device_prefix(uint32_t device, uint32_t columns);
// It is there, or has failed for another reason than being pulled.
bool device_is_listed(uint32_t device);
const char* device_type_name(uint32_t device);

void show_phy_link_rates();
void show_dev_paths();
void show_dev_path_detail(uint32_t argc, char** argv);

// The 24 bits that stand for an address in SAS frames.
uint32_t sas_hashed_address(uint64_t address);
