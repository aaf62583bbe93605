// Answers for what isn't built yet.
#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/i2c/i2c_request.h"
#include "hal_ostrel/i2c/i2c_start.h"
#include "hal_ostrel/i2c/qvd.h"

hal_i2c_sync hal_i2c;

void qvd_adapter_init(HAL_ADAPTER&) {}
uint32_t HAL_API_I2C_Read(const nvram_device_descriptor&, uint32_t, uint32_t, void*) { return 0; }
uint32_t HAL_API_I2C_Write(const nvram_device_descriptor&, uint32_t, uint32_t, const void*) {
  return 0;
}
void HAL_API_I2C_ResetBus(uint32_t, uint32_t) {}
void HAL_API_I2C_UpdateTopology() {}
bool hal_i2c_mux_select(i2c_device_entry&, uint8_t) { return false; }
uint32_t HAL_API_I2C_Init() { return 0; }
uint32_t hal_i2c_start() { return 0; }
void hal_i2c_discover() {}
uint32_t hal_i2c_scan(int8_t) { return 0; }
void hal_i2c_show_flags() {}
uint32_t hal_i2c_scan_bus(uint8_t, uint8_t, uint8_t) { return 0; }
uint32_t hal_i2c_scan_mux_for(uint8_t, uint8_t, i2c_device_entry&) { return 0; }
void hal_i2c_probe_print(i2c_device_entry&) {}
