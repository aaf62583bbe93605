#include "src/cli/request_report.h"

#include "project_ostrel/services.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/request_status.h"
#include "src/tasks/io_path.h"

namespace {

struct sense_summary {
  uint8_t key = 0;
  uint8_t code = 0xFF;
  uint8_t qualifier = 0xFF;
  bool has_information = false;
  uint64_t information = 0;
};

sense_summary read_sense(const uint8_t* sense) {
  const uint8_t response_code = sense[0] & 0x7F;
  if (response_code == 0x72 || response_code == 0x73) {
    // Descriptors: the first one is taken as the information.
    return {static_cast<uint8_t>(sense[1] & 0xF), sense[2], sense[3], (sense[10] & 0x80) != 0,
            from_bytes<be64>(sense + 12)};
  }
  return {static_cast<uint8_t>(sense[2] & 0xF), sense[12], sense[13], (sense[0] & 0x80) != 0,
          from_bytes<be32>(sense + 3)};
}

}  // namespace

bool request_age_text(const preq_struct& request, char (&destination)[12]) {
  destination[0] = 0;
  if (!request.collected.start_time_collected) return true;
  const uint32_t elapsed = OS_timestamp() - request.start_time;
  const uint32_t seconds = elapsed / timestamps_per_second;
  const uint32_t tenths = elapsed % timestamps_per_second * 10 / timestamps_per_second;
  // Four digits; the first runs on past '9'.
  bounded_snprintf(destination, sizeof destination, "Age:%c%03u.%us", '0' + seconds / 1000,
                   seconds % 1000, tenths);
  return true;
}

void log_physical_request_error(const preq_struct& request, uint32_t drive, uint32_t level) {
  const bool recovered = request.iop_error == SMGR_ERR_COMPLETION &&
                         (request.iop_sense_key & 0xF) == sense_recovered_error;
  const lreq_struct& owner = *request.logical;
  char unit[6] = "";
  if (owner.unit < unit_count) bounded_snprintf(unit, sizeof unit, "U%03u ", owner.unit);
  char age[12];
  request_age_text(request, age);
  debug_printf(level, "%s [%s] PR=0x%08x D%03u %sOp=%02x PLErr=%02x IopErr=%02x S=%02x %s\n",
               recovered ? "Recovered" : "Fatal", owner.request_type & req_host ? "host" : "ctrl",
               &request, drive, unit, request.scsi_cdb[0], request.PALPhyReq.PLErr,
               request.iop_error, request.iop_scsi_status, age);
}

void log_sense_data(const preq_struct& request) {
  sense_summary sense;
  if (request.iop_error == SMGR_ERR_COMPLETION && request.iop_scsi_status == scsi_check_condition) {
    sense = read_sense(sense_bytes(request));
  }
  debug_printf(0, " KCQ=%1X:%02X:%02X\n", sense.key, sense.code, sense.qualifier);
  if (sense.has_information) {
    debug_printf(0, "info = 0x%llx = %llu\n", sense.information, sense.information);
  }
}
