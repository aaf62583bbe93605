// A started I2C layer on a simulated logic device with its two local EEPROMs.
#pragma once

#include <gmock/gmock.h>

#include <memory>

#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "host/hardware/eeprom.h"
#include "host/hardware/logic_device.h"
#include "tests/support/machine_fixture.h"

enum class completion : uint8_t { msix, line_interrupt, polled };

struct platform {
  host::logic_device_kind device = host::logic_device_kind::qvd5;
  completion how = completion::msix;
};

class I2cTest : public MachineTest {
 protected:
  explicit I2cTest(const host::machine_options& options = simulated());
  ~I2cTest() override;

  // The hardware layer's part of the stack's start. Attach devices and set faults before.
  void start();
  // Makes the logic device of another platform than a QVD5 with MSI-X.
  void build(const platform& wanted);

  host::eeprom local;
  host::eeprom boot;
  std::unique_ptr<host::logic_device> device;

 private:
  completion how_ = completion::msix;
};

// How the board describes a device to the hardware layer.
nvram_device_descriptor eeprom_at(uint8_t bus, uint8_t address);

// Bytes that differ from their neighbours and from page to page.
std::vector<uint8_t> pattern(size_t length, uint8_t seed = 1);
