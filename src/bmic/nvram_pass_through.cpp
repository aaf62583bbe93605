#include "src/bmic/nvram_pass_through.h"

#include <algorithm>
#include <optional>
#include <span>

#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/core/scatter_gather.h"
#include "src/encl/common/managed_cables.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/hw/board/board.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"

namespace {

struct passthru_command {
  uint32_t dev_id;
  bool iswrite;
  uint16_t offset;
  uint32_t length;

  explicit passthru_command(const lreq_struct& request) {
    const management_cdb cdb = management_cdb_of(request);
    dev_id = cdb[2];
    iswrite = cdb[3] & 1;
    offset = from_bytes<be16>(&cdb.byte[4]);
    const uint16_t asked = from_bytes<be16>(&cdb.byte[7]);
    length = static_cast<uint32_t>(std::min<uint64_t>(asked, sg_data_length(request)));
  }
};

enum class device_kind : uint8_t { nvram, backplane, cable };
struct passthru_device {
  device_kind kind = device_kind::nvram;
  uint32_t number = 0;  // of the NVRAM its handle, else the connector
  uint8_t address = 0;  // of the backplane's EEPROM
  bool writable = true;

  bool is_external() const { return kind == device_kind::cable; }
};

// The numbers by which tools know them. Those from 4 to 7 are behind the board's connectors.
constexpr uint32_t unknown_nvram = 0xFF;
constexpr passthru_device nvrams[] = {
    {.number = nvram_local},
    {.number = nvram_host},
    {.number = nvram_cache},
    {.number = nvram_bootstrap, .writable = false},
};
constexpr uint32_t first_connector_device = std::size(nvrams);
constexpr uint32_t last_device = 8;
constexpr passthru_device last_nvram = {.number = unknown_nvram, .writable = false};

using found_device = std::optional<passthru_device>;

// A backplane's EEPROM has one offset byte: a later one would begin anew.
constexpr uint32_t backplane_eeprom_size = 256;

// The backplanes are set up some seconds after the first host commands.
uint8_t find_eeprom(uint32_t connector) {
  stack_lock_guard lock;
  return i2c_backplane_api_initialized ? i2c_probe_backplane_eeprom(connector) : no_i2c_address;
}

found_device find_device_on_connector(const passthru_command& command) {
  const uint32_t connector = command.dev_id - first_connector_device;
  const auto is_among = [=](std::span<const board_connector> connectors) {
    return std::ranges::find(connectors, connector, &board_connector::index) != connectors.end();
  };
  const bool is_external =
      !is_among({hw_board.internal_connector, hw_board.internal_connector_count}) &&
      is_among({hw_board.external_connector, hw_board.external_connector_count});
  const uint32_t groups =
      is_external ? hw_board.external_signal_group_count : hw_board.internal_signal_group_count;
  if (groups == 0) {
    debug_printf(0, "Invalid target, dev_id=%u, conn_idx=%u, box=%u, is_external=%u\n",
                 command.dev_id, connector, connector, is_external);
    return std::nullopt;
  }
  const uint8_t address = find_eeprom(connector);
  if (address == no_i2c_address) {
    debug_printf(0, "no backplane found, dev_id=%u conn_idx=%u, box=%u, is_external=%u\n",
                 command.dev_id, connector, connector, is_external);
    return std::nullopt;
  }
  if (!is_external && command.offset + command.length > backplane_eeprom_size) return std::nullopt;
  return passthru_device{.kind = is_external ? device_kind::cable : device_kind::backplane,
                         .number = connector,
                         .address = address};
}

found_device find_device(const passthru_command& command) {
  if (command.dev_id > last_device) {
    debug_printf(0, "Invalid dev_id=%u\n", command.dev_id);
    return std::nullopt;
  }
  if (command.dev_id >= first_connector_device && command.dev_id != last_device) {
    return find_device_on_connector(command);
  }
  const passthru_device& device =
      command.dev_id == last_device ? last_nvram : nvrams[command.dev_id];
  const nvram_device_descriptor* const nvram = board_nvram_device(device.number);
  const bool fits = nvram && command.offset + command.length <= nvram->addressable_size;
  return fits ? found_device(device) : std::nullopt;
}

// The next two give the bytes moved.

uint32_t read_device(const passthru_device& device, const passthru_command& command, void* buffer) {
  switch (device.kind) {
    case device_kind::backplane:
      return i2c_backplane_read(device.address, device.number, command.offset, command.length,
                                buffer);
    case device_kind::cable:
      return mancab_i2c_read(device.number, command.offset, command.length, buffer);
    default:
      return board_nvram_read(device.number, buffer, command.offset, command.length);
  }
}

uint32_t write_device(const passthru_device& device, const passthru_command& command,
                      const void* data) {
  switch (device.kind) {
    case device_kind::backplane:
      return i2c_backplane_write(device.address, device.number, command.offset, command.length,
                                 data);
    case device_kind::cable:
      return mancab_i2c_write(device.number, command.offset, command.length, data);
    default:
      return board_nvram_write(device.number, data, command.offset, command.length);
  }
}

// A device behind a connector that moved nothing isn't there any more.
bool has_gone(const passthru_device& device, const passthru_command& command, uint32_t moved) {
  if (device.kind == device_kind::nvram || moved != 0) return false;
  debug_printf(0,
               "I2C %s failed to dev_id=%u, is_external=%u, i2c_id=%u, i2c_addr=%u, box_index=%u\n",
               command.iswrite ? "write" : "read", command.dev_id, device.is_external(),
               device.number, device.address, device.number);
  return true;
}

handler_result read_for_host(lreq_struct& request, const passthru_device& device,
                             const passthru_command& command, void* buffer) {
  const uint32_t moved = read_device(device, command, buffer);
  if (moved == command.length) return reply(request, buffer, command.length);
  if (has_gone(device, command, moved)) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  debug_printf(0, "Unable to read from dev_id %u\n", command.dev_id);
  constexpr sense_code sense_nvram_unreadable = {sense_hardware_error, 0x26};
  return refuse(request,
                device.kind == device_kind::nvram ? sense_nvram_unreadable : sense_medium_failed);
}

handler_result write_for_host(lreq_struct& request, const passthru_device& device,
                              const passthru_command& command, void* buffer) {
  if (!device.writable) {
    debug_printf(0, "Writes to dev_id %u are disabled\n", command.dev_id);
    return refuse(request, sense_medium_failed);
  }
  if (!fetch(request, buffer, command.length)) return handler_result::done;
  const uint32_t moved = write_device(device, command, buffer);
  if (moved == command.length) return good(request);
  if (has_gone(device, command, moved)) {
    return refuse(request, sense_invalid_parameter, command_invalid);
  }
  debug_printf(0, "Unable to write to dev_id %u\n", command.dev_id);
  return refuse(request, sense_medium_failed);
}

}  // namespace

handler_result i2c_nvram_passthru(lreq_struct& request) {
  const passthru_command command(request);
  debug_printf(0, "i2c_nvram_passthru: block = 0x%016llx block_count = %u\n", request.block,
               request.block_count);
  debug_printf(0, "dev_id  = %u\n", command.dev_id);
  debug_printf(0, "iswrite = %u\n", command.iswrite);
  debug_printf(0, "offset  = %u\n", command.offset);
  debug_printf(0, "length  = %u\n", command.length);
  if (command.length == 0) return refuse(request, sense_invalid_field, command_invalid);
  const found_device device = find_device(command);
  if (!device) return refuse(request, sense_invalid_parameter, command_invalid);

  const asked_by_user insistent;
  void* const buffer = __mem_alloc(SHRAM, true, command.length);
  const handler_result result = command.iswrite ? write_for_host(request, *device, command, buffer)
                                                : read_for_host(request, *device, command, buffer);
  __mem_free(SHRAM, buffer);
  return result;
}

void i2c_nvram_passthru_show(const lreq_struct& request, const void* data, uint32_t size) {
  const passthru_command command(request);
  const bool is_nvram = command.dev_id < std::size(nvrams);
  nvram_show_bytes(is_nvram ? nvrams[command.dev_id].number : unknown_nvram, command.offset, data,
                   std::min(command.length, size));
}
