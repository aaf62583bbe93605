/*
 * Reaches past the controller to the server's drives: patches the copies stored on a unit's
 * members, counts reads and writes in drive traces, and unplugs a drive and waits for the unit's
 * state.
 */
#include "tests/system/raid_fixture.h"

#include <algorithm>

#include "tests/system/stored_copy.h"

using namespace host;

void RaidFixture::declare_parity_initialised() {
  constexpr uint32_t surface_status = 1661;  // in the unit's record
  // The members are asked for while the controller exists; the copies change once it is gone.
  const drive_set members = unit().layout().value().members;
  controller.reset();
  for (const unsigned member : members) {
    patch_copies(server.drive(member),
                 [](StoredCopy& copy) { copy.set(unit_at(0) + surface_status, 1, 1); });
  }
  start();
}

RaidFixture::command_counts RaidFixture::commands_to(const drive_set& drives, uint64_t end) {
  command_counts counts;
  for (const unsigned drive : drives) {
    for (const received_command& command : server.drive(drive).trace()) {
      // A command that starts below the end counts even when it runs past it.
      if (command.lba >= end) continue;
      counts.reads += std::ranges::count(ata_reads, command.opcode);
      counts.writes += std::ranges::count(ata_writes, command.opcode);
    }
  }
  return counts;
}

void RaidFixture::pull(unsigned drive, unit_state state) {
  server.drive(drive).unplug();
  wait_for(state);
}
