// How the debug output shows the host's side of a request.
#include <cstring>
#include <iterator>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/resource/lreq.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/host_transport.h"

namespace {

const char* host_transport_name(const void* type, uint32_t size, uint32_t) {
  static constexpr const char* names[] = {"Invalid", "CISS", "FIB_SIS", "PQI", "OOB"};
  uint32_t value = UINT32_MAX;
  if (size == sizeof value) memcpy(&value, type, sizeof value);
  return value < std::size(names) ? names[value] : "Undefined";
}

}  // namespace

FIELD_TABLE(host_transport_data, FIELD(data), FIELD(addnl_data), FIELD_AS(private_, "private"),
            FIELD(specific), FIELD(command_status_set));
FIELD_TABLE(host_object, FIELD(type).suffix(host_transport_name), FIELD(io_not_counted),
            FIELD(pms_running), FIELD(pms_time_stamp), FIELD(transport));

const char* print_host_object(const void* object, uint32_t size, uint32_t depth) {
  if (size != sizeof(host_object)) return nullptr;
  const auto& host = *static_cast<const host_object*>(object);
  debug_printf(0, "host object =\n");
  cli_print_record(host, depth);
  if (host.type == transport_ciss && host.transport.data) {
    debug_printf(0, "CISS Transport Data = \n");
    cli_hex_dump(host.transport.data, sizeof(ciss_cmd), 0);
  }
  return nullptr;
}
