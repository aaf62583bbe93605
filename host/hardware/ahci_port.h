// One port of an AHCI controller: its registers, its link, and the engine that carries commands to
// the drive behind it.
#pragma once

#include "host/hardware/sata_drive.h"
#include "host/kernel/agenda.h"

namespace host {

class ahci_controller;

class ahci_port {
 public:
  ahci_port(ahci_controller& controller, unsigned number);

  uint32_t read(uint32_t offset);
  void write(uint32_t offset, uint32_t value);
  // Interrupt status bits that are set and enabled.
  bool interrupts();

  // The drive's side.
  void attach(sata_drive& drive, nanoseconds later);
  void detach();
  void flicker(nanoseconds time);
  void look_again();

  void reset();
  void power_cycle();
  // The next stop of the command engine takes so many reads of PxCMD.
  void stop_late(unsigned reads);
};

}  // namespace host
