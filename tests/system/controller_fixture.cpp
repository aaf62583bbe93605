#include "tests/system/controller_fixture.h"

#include <iostream>

using namespace host;

ControllerTest::ControllerTest(const server_options& options)
    : server(options), seed_(options.machine.seed) {}

ControllerTest::~ControllerTest() {
  if (HasFailure()) std::cout << "again with SEED=" << seed_ << '\n';
}

void ControllerTest::start() {
  controller = std::make_unique<Controller>(server);
  ASSERT_TRUE(controller->start()) << controller->log();
}

void ControllerTest::restart_after_power_cut() {
  controller->cut_power();
  controller.reset();
  start();
}

void ControllerTest::stop() {
  ASSERT_TRUE(controller->stop()) << server.kernel().threads() << controller->log();
}

void ControllerTest::TearDown() {
  if (!controller) return;
  EXPECT_EQ(controller->complaints(), "");
  EXPECT_EQ(controller->commands_in_flight(), 0u);
  const std::string log = controller->log();
  EXPECT_TRUE(lockup_expected_ || log.find("LOCKUP:") == std::string::npos) << log;
}
