#include "src/pal/device_info.h"

#include "src/cli/print/field_printer.h"

const char* pal_device_type_name(const void* type, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"PSCSI", device_PSCSI},
      {"SATA", device_SATA},
      {"SAS", device_SAS},
      {"SATA_LOGICAL", device_SATA_LOGICAL},
      {"SAS_LOGICAL", device_SAS_LOGICAL},
      {"EXP", device_EXP},
      {"SES", device_SES},
      {"CNTRL", device_CNTRL},
      {"SGPIO", device_SGPIO},
      {"NVMe", device_NVMe},
      {"UNSUPPORTED", device_UNSUPPORTED},
      {"CNCT", device_CNCT},
      {"PROTOCOL_ADAPTER", device_PROTOCOL_ADAPTER},
      {"NOT_ATTACHED", device_NOT_ATTACHED},
  };
  return cli_code_name(names, type, size, "Other");
}

const char* pal_route_attr_name(const void* attribute, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"Direct", 0},     {"Subtractive", 1}, {"Table", 2},       {"Invalid", 0x0F},
      {"Virtual", 0x80}, {"Vacant", 0xFE},   {"Disabled", 0xFF},
  };
  return cli_value_name(names, attribute, size);
}
