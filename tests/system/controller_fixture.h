// A test of the whole stack from outside: a server, and the controller's lives on it. At the end of
// every life it checks what must always hold.
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <optional>

#include "host/driver/controller.h"
#include "tests/support/clocks.h"
#include "tests/system/pool_levels.h"

inline host::server_options simulated_server() { return {.machine = simulated()}; }
inline host::server_options server_on_wall_clock() { return {.machine = on_wall_clock()}; }

class ControllerTest : public testing::Test {
 private:
  struct life_ender {
    ControllerTest* test;
    void operator()(host::Controller* life) const {
      test->end_life(*life);
      delete life;
    }
  };

 protected:
  explicit ControllerTest(const host::server_options& options = simulated_server());
  ~ControllerTest() override;

  // Each of these first ends the life before, as controller.reset() does: no lock-up, no complaint,
  // and unless the power was cut, nothing in flight, the pools as full as at the start, and a clean
  // stop. A test that leaves the stack unable to stop cuts the power.
  void load();   // a new life that isn't started yet; its pools go unchecked
  void start();  // returns when the controller is ready for commands
  void restart() { start(); }
  void restart_after_power_cut();

  // The clean stop; the log can still be read.
  void stop();

  // A test that brings the stack down on purpose says so.
  void expect_lockup() { lockup_expected_ = true; }
  // The end of the log, for the message of a failure.
  std::string log_tail() const { return tail_of(controller->log()); }

  host::Server server;
  std::unique_ptr<host::Controller, life_ender> controller{nullptr, {this}};

 private:
  static std::string tail_of(const std::string& log);
  void TearDown() override { controller.reset(); }
  void stop(host::Controller& life);
  void end_life(host::Controller& life);

  const uint64_t seed_;
  bool lockup_expected_ = false;
  std::optional<pool_levels> pools_at_start_;
};
