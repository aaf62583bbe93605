// An optical drive with the packet interface.
#pragma once

#include "host/hardware/sata_drive.h"

namespace host {

class optical_drive final : public sata_drive {
 public:
  explicit optical_drive(ahci_port& bay, nanoseconds latency = {}, uint64_t seed = 1);
  ~optical_drive() override;

  // A disc with this data, in blocks of 2048 bytes.
  void insert(std::vector<uint8_t> disc);
  void eject();

  uint32_t signature() const override { return 0xEB140101; }
  ata_outcome run(const ata_command& command, dma_buffer& data) override;
};

}  // namespace host
