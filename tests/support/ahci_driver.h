// Plays the driver of one AHCI port, register by register.
#pragma once

#include <cstring>
#include <vector>

#include "host/hardware/ahci_controller.h"
#include "host/kernel/memory.h"
#include "project_ostrel/registers.h"

class ahci_driver {
 public:
  using fis = host::ahci::register_fis;

  ahci_driver(host::ahci_controller& controller, unsigned port)
      : controller_(controller),
        port_(port),
        headers_(make<host::ahci::command_header>(32)),
        received_(make<host::ahci::received_fises>(1)),
        tables_(make<table>(32)) {}
  ~ahci_driver() {
    controller_.port(port_).reset({});
    host::take_back_memory(headers_);
    host::take_back_memory(received_);
    host::take_back_memory(tables_);
  }
  ahci_driver(const ahci_driver&) = delete;
  ahci_driver& operator=(const ahci_driver&) = delete;

  uint32_t read(uint32_t port_register) const { return register_read32(at(port_register)); }
  void write(uint32_t port_register, uint32_t value) { register_write32(at(port_register), value); }
  const host::ahci::received_fises& received() const { return *received_; }
  host::ahci::command_header& header(unsigned slot) { return headers_[slot]; }
  // 512 bytes in the command table, for what the driver itself wants to know.
  uint8_t* page(unsigned slot) { return tables_[slot].page; }

  void start() {
    using namespace host::ahci;
    write(PxCMD, read(PxCMD) & ~PxCMD_FRE);
    for (const auto& [low, memory] :
         {std::pair<uint32_t, void*>{PxCLB, headers_}, {PxFB, received_}}) {
      const auto address = host::bus_address(memory);
      write(low, static_cast<uint32_t>(address));
      write(low + 4, address >> 32);
    }
    write(PxSERR, ~0u);
    write(PxIS, ~0u);
    write(PxIE, 0x7D40004F);
    write(PxCMD, read(PxCMD) | PxCMD_FRE);
    write(PxCMD, read(PxCMD) | PxCMD_ST);
  }
  void stop() { write(host::ahci::PxCMD, read(host::ahci::PxCMD) & ~host::ahci::PxCMD_ST); }

  // Fills a slot; the data is one piece of memory, or the slot's own page.
  void prepare(unsigned slot, const fis& command, void* data, uint32_t length) {
    table& table = tables_[slot];
    table.start.fis = command;
    table.descriptors[0] = {host::bus_address(data), 0, length - 1};
    const bool writes =
        command.command == host::ata_write_dma || command.command == host::ata_write_queued;
    headers_[slot] = {
        .flags = static_cast<uint16_t>(sizeof(fis) / 4 | (writes ? host::ahci::header_write : 0)),
        .descriptors = static_cast<uint16_t>(length > 0),
        .table = host::bus_address(&table)};
  }
  void prepare(unsigned slot, const fis& command) { prepare(slot, command, page(slot), 512); }
  void issue(uint32_t slots) { write(host::ahci::PxCI, slots); }
  void issue_queued(uint32_t slots) {
    write(host::ahci::PxSACT, slots);
    issue(slots);
  }

  struct table {
    host::ahci::command_table start;
    host::ahci::descriptor descriptors[40];
    uint8_t page[512];
  };
  table& slot_table(unsigned slot) { return tables_[slot]; }

 private:
  template <class Record>
  static Record* make(size_t count) {
    return static_cast<Record*>(host::hand_out_memory(count * sizeof(Record)));
  }
  void* at(uint32_t port_register) const {
    return static_cast<char*>(controller_.registers()) + host::ahci::port_registers(port_) +
           port_register;
  }

  host::ahci_controller& controller_;
  const unsigned port_;
  host::ahci::command_header* headers_;
  host::ahci::received_fises* received_;
  table* tables_;
};

// FISes of the commands that tests send most.
inline ahci_driver::fis ata_fis(uint8_t command, uint64_t lba = 0, uint16_t count = 0,
                                uint16_t features = 0) {
  ahci_driver::fis fis{.command = command,
                       .features = static_cast<uint8_t>(features),
                       .device = 0x40,
                       .features_high = static_cast<uint8_t>(features >> 8),
                       .count = static_cast<uint8_t>(count),
                       .count_high = static_cast<uint8_t>(count >> 8)};
  for (unsigned i = 0; i < 3; i++) {
    fis.lba_low[i] = static_cast<uint8_t>(lba >> 8 * i);
    fis.lba_high[i] = static_cast<uint8_t>(lba >> 8 * (i + 3));
  }
  return fis;
}
inline ahci_driver::fis queued_fis(uint8_t command, unsigned slot, uint64_t lba, uint16_t count) {
  return ata_fis(command, lba, static_cast<uint16_t>(slot << 3), count);
}
