// A server with disks of real size and speed, driven bare or through the controller.
#pragma once

#include <optional>

#include "bench/data_path/load.h"
#include "host/driver/units.h"

enum class medium : uint8_t { solid_state, rotating };

struct setup {
  medium kind = medium::solid_state;
  unsigned drives = 4;
  host::raid_level level = host::raid_level::raid0;
  unsigned units = 1;  // each across all drives
  bool cached = false;
  uint64_t seed = 1;
  host::clock_kind clock = host::clock_kind::simulated;  // on the wall clock disks take no time
};

host::server_options server_for(const setup& chosen);

// Drives the disks through their registers, each with `work.in_flight` commands of its own.
void run_bare(const setup& chosen, const load& work, meter& measured);

// A started controller whose units have been in use: written everywhere, their parity initialised.
class rig {
 public:
  explicit rig(const setup& chosen);

  host::Server& server() { return server_; }
  host::Controller& controller() { return *controller_; }
  host::Unit unit(uint8_t number = 0) { return {*controller_, number}; }

  // Returns when the last command has ended.
  void run(const load& work, meter& measured);
  void wait_for(host::unit_state state);
  // Returns the new disk when it is being rebuilt.
  host::disk& begin_rebuild();
  void turn_bypass_off();

 private:
  void start();
  void create_units();
  void declare_units_used();

  const setup setup_;
  host::Server server_;
  std::optional<host::Controller> controller_;
};

// What the disk is given to write from now on. For a rebuild, whose speed the controller could only
// claim.
double bytes_written_a_second(host::disk& disk, host::nanoseconds stretch);
