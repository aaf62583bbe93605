// One life of the stack on a server, seen as the host driver sees it: commands in, replies and log
// text out.
#pragma once

#include <atomic>
#include <fstream>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "host/driver/ahci_adapter.h"
#include "host/driver/command.h"
#include "host/driver/library.h"
#include "host/driver/server.h"

namespace host {

// The reply to a command that may still be in flight.
using pending_reply = std::shared_ptr<struct awaited_command>;

class Controller {
 public:
  // Loads a fresh copy of the library and fills its service tables; start() does the rest.
  explicit Controller(Server& server);
  // Cuts the power, also after a clean stop.
  ~Controller();
  Controller(const Controller&) = delete;
  Controller& operator=(const Controller&) = delete;

  // Returns when the controller is ready for commands; false when it isn't within `limit`.
  bool start(nanoseconds limit = std::chrono::minutes(5));
  bool ready();
  // The clean stop: the stack flushes, its tasks leave, its resources go back. False when the
  // flush fails or a thread doesn't leave.
  bool stop();
  void cut_power();
  // Started, and neither stopped nor without power.
  bool running() const;
  // The stack has halted: it serves only its debug command line, and stop() cuts the power.
  bool locked_up() const { return locked_up_; }

  // Submitted commands complete exactly once; `done` runs on the completing thread.
  using completion = std::function<void(const reply&)>;
  void submit(const command& command, completion done);
  // Submits the command and waits for it.
  reply run(const command& command) { return await(begin(command)); }
  // The two halves of run(), for many commands in flight.
  pending_reply begin(const command& command);
  reply await(const pending_reply& pending);
  // Asked again and again while somebody waits here: true ends the wait, and the reply is lost. The
  // command itself goes on. In stop() it cuts the power.
  std::function<bool()> waits_are_over = [] { return false; };

  // Management commands (CDB 26h reads, 27h writes) to the controller.
  reply read_management(uint8_t code, buffer& data, std::vector<uint8_t> cdb_2_to_5 = {});
  reply write_management(uint8_t code, const std::vector<uint8_t>& data);

  // Runs a line of the debug command line; returns the text that it printed.
  std::string cli(std::string_view line, nanoseconds limit = std::chrono::seconds(60));

  // The log as it reached the host: all of it, and the part since the last call of new_log().
  std::string log() const;
  std::string new_log();
  // Waits until the log contains `text`.
  bool wait_for_log(std::string_view text, nanoseconds limit = std::chrono::minutes(1));

  // Calls into the library from a test of the border; false when the power was cut meanwhile.
  bool call(const std::function<void(const ts_interface&)>& code);

  uint32_t commands_in_flight() const;
  // What the stack did wrong so far, as the host and its devices saw it, one line each: a tag
  // completed twice, say.
  std::string complaints() const;

 private:
  struct slot;
  static constexpr uint32_t slot_count = 1024;

  void fill_tables();
  void hand_over_controllers(PAL_ROOT* root);
  void complete(uint32_t tag);
  void* find_command_buffer(uint64_t tag, uint32_t kind);
  void print(std::string_view text);
  void fail_open_commands();
  uint32_t take_slot();

  static Controller* current_;  // the services have no context argument

  Server& server_;
  std::vector<host_adapter_context> ahci_contexts_;
  library library_;
  enum class state : uint8_t { loaded, started, stopped, dead } state_ = state::loaded;
  std::atomic<bool> starting_ = false;  // the stack's start entry hasn't returned
  std::atomic<bool> locked_up_ = false;

  mutable std::mutex slots_guard_;
  std::vector<std::unique_ptr<slot>> slots_;
  std::vector<uint32_t> free_slots_;
  signal slot_freed_;
  std::string complaints_;

  mutable std::mutex log_guard_;
  std::string log_;
  std::ofstream log_file_;
  size_t log_read_ = 0;
  signal printed_;
  uint32_t cli_lines_ = 0;
};

}  // namespace host
