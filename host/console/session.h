// The console's server, and the controller's life on it.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "host/console/words.h"
#include "host/driver/controller.h"

namespace console {

struct session_options {
  std::string directory = "./server";
  std::optional<unsigned> disks = {};  // none: those that the directory has, else 4
  uint64_t disk_mib = 4096;
  host::backplane_kind backplanes = host::backplane_kind::carriers;  // on every connector
  host::clock_kind clock = host::clock_kind::wall;
  uint64_t seed = 1;
};

// Two consoles on one directory would ruin its disks. The lock ends with the process.
class directory_lock {
 public:
  explicit directory_lock(const std::string& directory);
};

class session {
 public:
  explicit session(const session_options& options);

  host::Server& server() { return server_; }
  unsigned disk_count() const { return disks_; }
  bool is_on() const { return controller_ != nullptr; }
  // A failure while the controller is off.
  host::Controller& controller();

  void start();
  // After `limit` the power is cut, as when somebody interrupts the stop.
  void stop(host::nanoseconds limit = std::chrono::hours(1));
  void cut_power();
  // The log text since the last call, also of lives that have ended.
  std::string new_log();

  bool quitting = false;

 private:
  void end_life();

  const std::string directory_;
  directory_lock lock_;
  const unsigned disks_;
  host::Server server_;
  std::unique_ptr<host::Controller> controller_;
  std::string unread_log_;
};

// Ctrl-C and a request to terminate end the running command, whatever it waits for, and the reading
// of a line. Either counts as an interrupt until both are forgotten.
void catch_interrupts();
bool interrupted();
void fail_if_interrupted();
bool asked_to_terminate();
void forget_interrupts();

// The sense key and code of a refusal, in words.
std::string sense_in_words(const host::reply& answer);

}  // namespace console
