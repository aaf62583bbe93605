#include <iterator>

#include "src/encl/ses/ses_pages.h"

const char* ses_element_status_name(uint8_t status) {
  static constexpr const char* names[] = {"Unsupported",
                                          "No Error",
                                          "Critical Condition Detected",
                                          "Non-Critical Condition Detected",
                                          "Unrecoverable Condition Detected",
                                          "Not Installed",
                                          "Unknown",
                                          "Element State Not Available",
                                          "No Access Allowed"};
  if (status == ses_status_not_yet_seen) return "Initial Unknown State";
  return status < std::size(names) ? names[status] : "Undefined";
}

const char* ses_element_type_name(uint8_t type) {
  static constexpr const char* names[] = {"unspecified",
                                          "device",
                                          "Power Supply",
                                          "Fan",
                                          "Temp Sensor",
                                          "door lock",
                                          "audible alarm",
                                          "Encl Serv Ctrlr Electronics",
                                          "SCC Ctrlr Electronics",
                                          "non-volatile cache",
                                          "reserved",
                                          "un-intrble power supply",
                                          "display",
                                          "key pad device",
                                          "enclosure",
                                          "SCSI port",
                                          "language",
                                          "comm port",
                                          "voltage sensor",
                                          "current sensor",
                                          "SCSI target port",
                                          "SCSI init port",
                                          "simple sub-enclosure",
                                          "array device",
                                          "expander",
                                          "connector"};
  constexpr uint8_t vendor_enclosure = 0xFF;
  switch (type) {
    case ses_vendor_display:
      return "seven segment display";
    case ses_vendor_partner_module:
      return "partner IO module";
    case ses_vendor_drive_temperature:
      return "drive temperature";
    case vendor_enclosure:
      return "Pelmar enclosure";
    default:
      return type < std::size(names) ? names[type] : "Undefined";
  }
}
