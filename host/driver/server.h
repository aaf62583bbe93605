// What survives a restart of the stack: drives, EEPROMs, memory segments, the clock.
#pragma once

#include <cstdint>
#include <string>

#include "host/kernel/machine.h"

namespace host {

// Bits of `option_flags` that the stack reads.
constexpr uint32_t option_crash_mode = 4;  // small pools, no interrupts
constexpr uint32_t option_vendor_mode = 8;

struct server_options {
  machine_options machine;
  std::string directory;  // drives and EEPROMs live here; empty: in memory
  uint32_t option_flags = 0;
  bool logic_device_is_old = false;   // QVD4 instead of QVD5
  uint64_t shared_segment = 64 << 20;  // 0: the host offers no memory at all
  bool shared_segment_mapped = true;   // false: its address is null
};

class Server {
 public:
  explicit Server(server_options options = {});
  ~Server();
  Server(const Server&) = delete;
  Server& operator=(const Server&) = delete;

  machine& kernel() { return machine_; }
  const server_options& options() const { return options_; }

 private:
  friend class Controller;

  server_options options_;
  machine machine_;
};

}  // namespace host
