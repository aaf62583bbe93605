// What survives a restart of the stack: the clock, EEPROMs, memory segments and drives.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/shared_info.h"
#include "host/hardware/ahci_controller.h"
#include "host/hardware/backplane.h"
#include "host/hardware/disk.h"
#include "host/hardware/eeprom.h"
#include "host/hardware/logic_device.h"
#include "host/hardware/management_processor.h"
#include "host/hardware/optical_drive.h"
#include "host/kernel/machine.h"
#include "project_ostrel/interface.h"
#include "src/hw/board/board_id.h"

namespace host {

struct sata_connector {
  uint8_t number;
  uint8_t first_phy;
  uint8_t last_phy;
};
// Four phys share an I2C path, and with it a backplane.
inline const std::vector<sata_connector> usual_connectors = {
    {1, 0, 3}, {2, 4, 7}, {3, 8, 11}, {4, 12, 13}};

struct server_options {
  machine_options machine;
  std::string directory;  // EEPROMs, disks and the log live here; empty: in memory
  logic_device_kind logic_device = logic_device_kind::qvd5;
  bool line_interrupts = false;  // of the logic device, in place of MSI-X
  uint32_t start_options = 0;    // host_start_option

  std::vector<ahci_options> ahci = {{.board_id = board_amd}};
  std::vector<disk_options> disks;  // behind the first ports, one each
  bool optical_drive = false;       // behind the next port
  bool management_processor = false;
  std::vector<backplane_kind> backplanes;                     // on the first phys, four bays each
  std::vector<sata_connector> connectors = usual_connectors;  // as the host's port map lists them
};

class Server {
 public:
  explicit Server(const server_options& options = {});
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  machine& kernel() { return machine_; }
  // Every controller's log goes here, too; empty: nowhere.
  const std::filesystem::path& log_file() const { return log_file_; }

  // What the stack is told at its next start; tests may change it before.
  host_adapter_table& adapter_table() { return adapter_table_; }
  host_shared_info_block& shared_info() {
    return *reinterpret_cast<host_shared_info_block*>(shared_memory_);
  }

  logic_device& logic() { return logic_device_; }
  bool line_interrupts() const { return line_interrupts_; }
  eeprom& local_nvram() { return local_nvram_; }
  eeprom& bootstrap_nvram() { return bootstrap_nvram_; }

  disk& drive(unsigned number) { return *disks_.at(number); }
  // The ports of all controllers in a row. Drive n begins in bay n.
  ahci_port& bay(unsigned number) { return *bays_.at(number); }
  optical_drive& optical() { return *optical_drive_; }
  // None for a bay that is empty or that the server doesn't have.
  const disk* disk_in(unsigned bay) const;
  // None unless the options ask for it.
  std::optional<management_processor>& processor() { return processor_; }
  bool has_backplanes() const { return !backplanes_.empty(); }
  // Counted from 0, unlike the connectors' numbers; there must be one.
  backplane& backplane_at(unsigned connector) { return *backplanes_.at(connector); }
  // What disk n sits in, on a server with backplanes.
  drive_carrier& carrier(unsigned disk) { return *carriers_.at(disk); }
  // The bay of disk n, if a backplane has it.
  std::optional<backplane::place> place_of(unsigned disk) const;
  std::vector<std::unique_ptr<ahci_controller>>& ahci() { return ahci_; }

 private:
  void* add_segment(memory_segment_type type, uint32_t size);
  void add_drives(const server_options& options);
  void add_backplanes(const server_options& options);
  drive_carrier* carrier_of(const sata_drive* drive) const;
  void power_cycle();

  const std::filesystem::path log_file_;
  const bool line_interrupts_;
  machine machine_;
  host_adapter_table adapter_table_{};
  void* shared_memory_;
  void* read_cache_;
  void* processor_memory_;
  std::optional<management_processor> processor_;
  logic_device logic_device_;
  eeprom local_nvram_;
  eeprom bootstrap_nvram_;
  std::vector<std::unique_ptr<ahci_controller>> ahci_;
  std::vector<ahci_port*> bays_;
  std::vector<std::unique_ptr<disk>> disks_;
  std::unique_ptr<optical_drive> optical_drive_;
  std::vector<std::unique_ptr<drive_carrier>> carriers_;  // of the disks
  std::vector<std::unique_ptr<backplane>> backplanes_;
};

// The server's own description, as its firmware leaves it: structures of type 0 and 1. Returns 0
// for any other type, or when the buffer is too short.
uint32_t platform_record(uint32_t type, void* buffer, uint32_t* length);

}  // namespace host
