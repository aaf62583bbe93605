#include "hal_ostrel/misc/nvram/nvram.h"

#include "hal_ostrel/i2c/i2c_request.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/hw/board/board.h"

namespace {

void check_nvram_params(const nvram_device_descriptor& device, uint32_t offset, uint32_t length) {
  if (uint64_t{offset} + length <= device.addressable_size) return;
  log_alert("%s handle=%u offset=%u len=%u > addressable_size=%u\n", "check_nvram_params",
            device.handle, offset, length, device.addressable_size);
}

}  // namespace

const nvram_device_descriptor* board_nvram_device(uint32_t handle) {
  return hw_board.get_nv_params ? hw_board.get_nv_params(handle) : nullptr;
}

uint32_t board_nvram_read(uint32_t handle, void* buffer, uint32_t offset, uint32_t length) {
  const nvram_device_descriptor* device = board_nvram_device(handle);
  if (!buffer || !device) return 0;
  check_nvram_params(*device, offset, length);
  stack_lock_pause outside;
  return HAL_API_I2C_Read(*device, offset, length, buffer);
}

uint32_t board_nvram_write(uint32_t handle, const void* buffer, uint32_t offset, uint32_t length) {
  const nvram_device_descriptor* device = board_nvram_device(handle);
  if (!buffer || !device) return 0;
  check_nvram_params(*device, offset, length);
  stack_lock_pause outside;
  return HAL_API_I2C_Write(*device, offset, length, buffer);
}
