#include "tests/system/controller_fixture.h"

#include <iostream>

using namespace host;
using namespace std::chrono_literals;

ControllerTest::ControllerTest(const server_options& options)
    : server(options), seed_(options.machine.seed) {}

ControllerTest::~ControllerTest() {
  controller.reset();
  if (HasFailure()) std::cout << "again with SEED=" << seed_ << '\n';
}

void ControllerTest::load() {
  controller.reset();
  controller.reset(new Controller(server));
}

void ControllerTest::start() {
  load();
  ASSERT_TRUE(controller->start()) << log_tail();
  pools_at_start_ = pool_levels::of(*controller);
}

void ControllerTest::restart_after_power_cut() {
  controller->cut_power();
  start();
}

void ControllerTest::stop() { stop(*controller); }

void ControllerTest::stop(Controller& life) {
  EXPECT_EQ(life.commands_in_flight(), 0u);
  if (const auto at_start = std::exchange(pools_at_start_, {}); at_start && !HasFailure()) {
    EXPECT_EQ(at_start->missing_from(life), "") << tail_of(life.log());
  }
  // With a unit in an abnormal state the stack refuses the flush, and stops all the same.
  const auto stopped_without_flush = [&] {
    return server.kernel().powered() &&
           life.log().find("cache activity due to an abnormal volume state") != std::string::npos;
  };
  EXPECT_TRUE(life.stop() || stopped_without_flush())
      << server.kernel().threads() << tail_of(life.log());
}

void ControllerTest::end_life(Controller& life) {
  if (life.running() && !life.locked_up()) stop(life);
  pools_at_start_.reset();
  EXPECT_EQ(life.complaints(), "");
  const std::string log = life.log();
  if (const size_t at = log.find("LOCKUP:"); at != log.npos && !lockup_expected_) {
    ADD_FAILURE() << "a lock-up:\n" << tail_of(log.substr(0, at + 400));
  }
}

std::string ControllerTest::tail_of(const std::string& log) {
  constexpr size_t most = 2500;
  return log.size() <= most ? log : log.substr(log.find('\n', log.size() - most) + 1);
}
