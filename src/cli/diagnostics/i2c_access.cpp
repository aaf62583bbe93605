// Reads and writes of the board's I2C devices, by NVRAM handle.
#include <algorithm>
#include <cstring>
#include <span>

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "src/cli/diagnostics/requests.h"
#include "src/cli/diagnostics/results.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/scatter_gather.h"
#include "src/resource/shram.h"

namespace {

constexpr uint32_t attempts = 5;

// The bootstrap NVRAM belongs to the platform's makers.
constexpr bool is_writable(uint32_t handle) { return handle != nvram_bootstrap && handle != 255; }

struct i2c_place {
  uint32_t handle;
  uint32_t offset;
  uint32_t length;
};

uint32_t diags_i2c_read(const i2c_place& at, void* buffer) {
  for (uint32_t i = 0; i < attempts; i++) {
    if (board_nvram_read(at.handle, buffer, at.offset, at.length) == at.length) return at.length;
  }
  log_alert("I2C read Failed: I2C device %u\n", at.handle);
  return 0;
}

bool write_with_retries(const i2c_place& at, const void* data) {
  if (!is_writable(at.handle)) return false;
  for (uint32_t i = 0; i < attempts; i++) {
    if (board_nvram_write(at.handle, data, at.offset, at.length) == at.length) return true;
  }
  log_alert("I2C write Failed: I2C device %u\n", at.handle);
  return false;
}

bool write_and_verify(const i2c_place& at, const uint8_t* data, uint8_t* read_back) {
  if (write_with_retries(at, data) && diags_i2c_read(at, read_back) == at.length &&
      memcmp(data, read_back, at.length) == 0) {
    return true;
  }
  debug_printf(0, "I2C Write Verify FAILED\n");
  return false;
}

handler_result diags_i2c_write(lreq_struct& request, const i2c_place& at, uint8_t* buffer) {
  if (!fetch(request, buffer, at.length)) return handler_result::done;
  if (write_and_verify(at, buffer, buffer + at.length)) return good(request);
  debug_printf(0, "I2CWrite to I2C device %u failed\n", at.handle);
  return refuse(request, sense_medium_failed);
}

handler_result read_for_host(lreq_struct& request, const i2c_place& at, uint8_t* buffer) {
  if (diags_i2c_read(at, buffer) == 0) return refuse(request, sense_device_read_failed);
  return reply(request, buffer, at.length);
}

}  // namespace

handler_result diags_read_write_i2c(lreq_struct& request) {
  const diags_cdb cdb = diags_cdb_of(request);
  const uint64_t room = sg_data_length(request);
  const uint64_t length = cdb.param2 ? uint64_t{cdb.param2} : room;
  if (length == 0) return refuse_parameter(request);
  const nvram_device_descriptor* const device = board_nvram_device(cdb.function);
  if (!device || cdb.param1 + length > device->addressable_size ||
      (!cdb.reads() && !cdb.writes())) {
    return refuse_field(request);
  }
  if (cdb.writes() && room < length) return refuse_parameter(request);

  const i2c_place at = {cdb.function, cdb.param1, static_cast<uint32_t>(length)};
  auto* const buffer = static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(2 * length));
  if (!buffer) return refuse(request, sense_no_resources);
  const handler_result result =
      cdb.reads() ? read_for_host(request, at, buffer) : diags_i2c_write(request, at, buffer);
  SHRAM_Free(buffer);
  return result;
}

void diags_print_i2c_request(const diags_cdb& cdb, const void* data, uint32_t size) {
  debug_printf(0, "Device   = D%03u\n", cdb.function);
  debug_printf(0, "Offset   = %u\n", uint32_t{cdb.param1});
  debug_printf(0, "Size     = %u\n", uint32_t{cdb.param2});
  debug_printf(0, "Opcode   = 0x%02x (%s)\n", cdb.opcode,
               cdb.reads()    ? "BMIC_DATA_IN"
               : cdb.writes() ? "BMIC_DATA_OUT"
                              : "");
  debug_printf(0, cdb.reads() ? "Read Data:\n" : cdb.writes() ? "Write Data:\n" : "Unknown:\n");
  if (!data) {
    debug_printf(0, "buffer is NULL\n");
    return;
  }
  nvram_show_bytes(cdb.function, cdb.param1, data, std::min<uint32_t>(cdb.param2, size));
}
