// An optical drive: ATA's packet interface, and SCSI commands in the packets.
#pragma once

#include "host/hardware/sata_drive.h"

namespace host {

class optical_drive final : public sata_drive {
 public:
  explicit optical_drive(ahci_port& bay);
  ~optical_drive();

  // A disc with this data, in blocks of 2048 bytes; it begins without one.
  void insert(std::vector<uint8_t> disc);

  uint32_t signature() const override { return 0xEB140101; }
  ata_outcome run(const ata_command& command, dma_buffer& data) override;
  void lose_power() override;

 private:
  struct sense {
    uint8_t key;
    uint8_t asc;
    uint8_t ascq;
  };

  // Runs the command in the packet; a key of 0 stands for success.
  sense run_packet(const std::array<uint8_t, 16>& packet, dma_buffer& data);
  sense read(const std::array<uint8_t, 16>& packet, dma_buffer& data) const;
  sense start_stop(uint8_t what);
  uint32_t blocks() const { return static_cast<uint32_t>(disc_.size() / 2048); }

  std::vector<uint8_t> disc_;
  bool loaded_ = false;
  bool locked_ = false;
  sense sense_{};  // of the last failure, until it is read
};

}  // namespace host
