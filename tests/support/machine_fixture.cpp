#include "tests/support/machine_fixture.h"

#include <iostream>
#include <sstream>

MachineTest::MachineTest(const host::machine_options& options)
    : machine(options), seed_(options.clock == host::clock_kind::simulated ? options.seed : 0) {
  machine.on_print = [this](std::string_view text) {
    std::lock_guard hold(guard_);
    printed_ += text;
  };
  machine.fill(os_service_table);
}

MachineTest::~MachineTest() {
  EXPECT_EQ(machine.complaints(), "");
  if (HasFailure() && seed_) std::cerr << "To repeat it: SEED=" << seed_ << "\n";
}

std::string MachineTest::text() {
  std::lock_guard hold(guard_);
  return std::exchange(printed_, {});
}

std::vector<std::string> MachineTest::lines() {
  std::istringstream all(text());
  std::vector<std::string> result;
  for (std::string line; std::getline(all, line);) result.push_back(line);
  return result;
}
