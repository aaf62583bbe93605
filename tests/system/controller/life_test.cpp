// Lives of the controller: start, stop, power cuts.
#include <gmock/gmock.h>
#include <gtest/gtest-spi.h>

#include "tests/system/fixtures/controller_fixture.h"

namespace {

using namespace host;
using testing::HasSubstr;
using testing::Not;

class LifeTest : public ControllerTest {};

TEST_F(LifeTest, StartsAndStopsAndStartsAgain) {
  start();
  stop();
  controller.reset();
  start();
}

// What the end of a life reports, in place of failing the test.
std::string failures_of(const std::function<void()>& code) {
  testing::TestPartResultArray failures;
  {
    const testing::ScopedFakeTestPartResultReporter reporter(&failures);
    code();
  }
  std::string text;
  for (int i = 0; i < failures.size(); i++) text += failures.GetTestPartResult(i).message();
  return text;
}

TEST_F(LifeTest, TheEndOfEveryLifeIsChecked) {
  start();
  controller->cli("test lockup");
  EXPECT_THAT(failures_of([&] { restart_after_power_cut(); }), HasSubstr("a lock-up"));

  // A wait for an event keeps its request until one comes.
  controller->begin({.cdb = {0x26, 0, 0, 0, 0, 0x08, 0xD0, 2, 0, 0}, .data = buffer(512)});
  EXPECT_THAT(failures_of([&] { restart(); }), HasSubstr("LREQS lacks 1"));
}

TEST_F(LifeTest, APlainStartReportsNoError) {
  start();
  EXPECT_THAT(controller->log(), Not(HasSubstr("ERROR:")));
}

TEST_F(LifeTest, AStopAfterALockupGivesUpSoon) {
  expect_lockup();
  start();
  controller->cli("test lockup");
  const nanoseconds begin = now();
  EXPECT_FALSE(controller->stop());
  EXPECT_LT(now() - begin, std::chrono::seconds(10));
  EXPECT_FALSE(server.kernel().powered());
}

TEST_F(LifeTest, TheAnswerToASlowDebugLineIsWhole) {
  start();
  EXPECT_THAT(controller->cli("test leak_memory shram=1 length=3"), HasSubstr("Memory freed"));
}

}  // namespace
