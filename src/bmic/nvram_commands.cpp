#include "src/bmic/nvram_commands.h"

#include "hal_ostrel/misc/nvram/nvram.h"
#include "src/base/management_codes.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"

namespace {

constexpr uint32_t no_nvram = 0;

uint32_t nvram_of(uint8_t command) {
  switch (command) {
    case BMIC_SENSE_LOCAL_NVRAM:
      return nvram_local;
    case BMIC_SENSE_FACTORY_NVRAM:
      return nvram_host;
    case BMIC_SENSE_CACHE_NVRAM:
      return nvram_cache;
    default:
      return no_nvram;
  }
}

}  // namespace

handler_result bmic_sense_nvram(lreq_struct& request) {
  const uint32_t handle = nvram_of(request.command);
  if (handle == no_nvram) return refuse(request, sense_invalid_field, command_invalid);
  const nvram_device_descriptor* const device = board_nvram_device(handle);
  const uint32_t size = device ? device->addressable_size : 0;
  if (size == 0) return good(request);

  void* const contents = __mem_alloc(LPRAM, true, size);
  const handler_result result = board_nvram_read(handle, contents, 0, size) == size
                                    ? reply(request, contents, size)
                                    : refuse(request, sense_medium_failed);
  __mem_free(LPRAM, contents);
  return result;
}

handler_result bmic_set_factory_nvram(lreq_struct& request) {
  uint8_t contents[256];
  if (!fetch(request, contents, sizeof contents)) return handler_result::done;
  const uint32_t written = board_nvram_write(nvram_host, contents, 0, sizeof contents);
  return written == sizeof contents ? good(request) : refuse(request, sense_medium_failed);
}
