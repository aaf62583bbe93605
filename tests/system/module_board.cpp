/*
 * Describes a cache module in the server's adapter table and points an environment variable at the
 * library with the matching hardware layer. The constructor does both, so it must run before the
 * life that is to have the module starts; the destructor removes the variable.
 */
#include "tests/system/module_board.h"

#include <cstdlib>
#include <filesystem>

#include "host/driver/controller.h"
#include "host/kernel/memory.h"
#include "tests/hardware_layer/module_description.h"

namespace {
constexpr char library_variable[] = "OSTREL_LIBRARY";
}

module_board::module_board(host::Server& server, const module_options& options)
    : cache_module(options.mib, server.logic().bus(1)), table_(server.adapter_table()) {
  table_.extra_region_offered = 1;
  table_.driver_interface_version = extra_region_version;
  // The same memory is given by its virtual address and by its bus address.
  table_.extra_region_address = reinterpret_cast<uintptr_t>(memory().data());
  table_.extra_region_second_address = host::bus_address(memory().data());
  table_.extra_region_a = options.mib;
  table_.extra_region_b = options.power_source ? module_power_source : 0u;

  std::filesystem::path library = host::library::path();
  // The second library must lie beside the first, since replace_filename keeps the directory.
  setenv(library_variable, library.replace_filename("libostrel_with_module.so").c_str(), 1);
}

module_board::~module_board() { unsetenv(library_variable); }

void module_board::start_charging() { table_.extra_region_b |= module_charging; }
