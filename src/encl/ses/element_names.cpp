#include <iterator>

#include "src/encl/ses/ses_pages.h"

const char* ses_element_status_name(uint8_t status) {
  constexpr uint8_t not_yet_seen = 255;
  static constexpr const char* names[] = {"Unsupported",
                                          "No Error",
                                          "Critical Condition Detected",
                                          "Non-Critical Condition Detected",
                                          "Unrecoverable Condition Detected",
                                          "Not Installed",
                                          "Unknown",
                                          "Element State Not Available",
                                          "No Access Allowed"};
  if (status == not_yet_seen) return "Initial Unknown State";
  return status < std::size(names) ? names[status] : "Undefined";
}
