// For code that only prints: what it printed, as text.
#pragma once

#include <string>

#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "tests/support/machine_fixture.h"

class CliTest : public MachineTest {
 protected:
  CliTest() {
    debug_print_initialize();
    cli_command_running = true;  // no time in front of the lines
  }
  ~CliTest() override { cli_command_running = false; }

  template <class Code>
  std::string printed(Code code) {
    text();
    code();
    return text();
  }
};
