// Makes a server's board one with a cache module. While this exists, every new life loads the
// second library, with the hardware layer of tests/hardware_layer: writes are posted, and survive a
// power cut in the module.
#pragma once

#include "host/driver/server.h"
#include "host/hardware/cache_module.h"

struct module_options {
  uint32_t mib = 8;           // a multiple of 8
  bool power_source = false;  // the board supports data preservation, as transformations require
};

class module_board : public host::cache_module {
 public:
  module_board(host::Server& server, const module_options& options);
  ~module_board();

  // From the next life on, the backend keeps the cache disabled.
  void start_charging();

 private:
  host_adapter_table& table_;
};
