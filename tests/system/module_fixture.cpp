/*
 * Prepares a RAID test on a board with a cache module. The constructor describes the module's
 * memory in the adapter table and names the library in an environment variable, so both are in
 * place before start_with() starts the first life; the destructor removes the variable.
 */
#include "tests/system/module_fixture.h"

#include <cstdlib>
#include <filesystem>

#include "host/kernel/memory.h"

namespace {
constexpr char library_variable[] = "OSTREL_LIBRARY";
}

ModuleTest::ModuleTest(const module_options& chosen, const host::server_options& options)
    : RaidFixture(options), module(chosen.mib, server.logic().bus(1)) {
  host_adapter_table& table = server.adapter_table();
  table.extra_region_offered = 1;
  table.driver_interface_version = extra_region_version;
  table.extra_region_address = reinterpret_cast<uintptr_t>(module.memory().data());
  table.extra_region_second_address = host::bus_address(module.memory().data());
  table.extra_region_a = chosen.mib;
  // The bool becomes 1 or 0 here.
  table.extra_region_b = chosen.power_source;

  std::filesystem::path library = host::library::path();
  setenv(library_variable, library.replace_filename("libostrel_with_module.so").c_str(), 1);
}

ModuleTest::~ModuleTest() { unsetenv(library_variable); }

void ModuleTest::start_with(const host::unit_layout& layout) {
  start();
  create(layout);
  restart();
}
