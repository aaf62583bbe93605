// A test of the whole stack from outside: a server, and the controller's lives on it. After every
// test it checks what must always hold.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "host/driver/controller.h"
#include "tests/support/clocks.h"

inline host::server_options simulated_server() { return {.machine = simulated()}; }
inline host::server_options server_on_wall_clock() { return {.machine = on_wall_clock()}; }

class ControllerTest : public testing::Test {
 protected:
  explicit ControllerTest(const host::server_options& options = simulated_server());
  ~ControllerTest() override;

  // A new life; returns when the controller is ready for commands.
  void start();
  void restart_after_power_cut();
  void stop();

  // A test that brings the stack down on purpose says so.
  void expect_lockup() { lockup_expected_ = true; }

  host::Server server;
  std::unique_ptr<host::Controller> controller;

 private:
  void TearDown() override;

  const uint64_t seed_;
  bool lockup_expected_ = false;
};
