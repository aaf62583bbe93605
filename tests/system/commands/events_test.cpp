// How the host learns of events.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>

#include "src/event/event_log.h"
#include "tests/support/sense.h"
#include "tests/system/fixtures/controller_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Ge;
using testing::HasSubstr;
using testing::Le;

namespace {

using bytes = std::vector<uint8_t>;

// A command that may stay open.
struct notification {
  buffer data{512};
  std::atomic<bool> answered = false;
  reply answer;
  nanoseconds time{};

  event_record event() const {
    event_record record;
    std::memcpy(&record, data.data(), sizeof record);
    return record;
  }
  std::string text() const { return event().text; }
};

class EventTest : public ControllerTest {
 protected:
  EventTest() { start(); }

  std::shared_ptr<notification> ask(const bytes& cdb) {
    auto asked = std::make_shared<notification>();
    controller->submit({.cdb = cdb, .data = asked->data}, [asked](const reply& answer) {
      asked->answer = answer;
      asked->time = now();
      asked->answered = true;
    });
    sleep_for(100ms);
    return asked;
  }
  reply run(const bytes& cdb) { return controller->run({.cdb = cdb}); }

  const bytes ask_at_once = {0x26, 0, 0, 0, 0, 0x09, 0xD0, 2, 0, 0};
  const bytes ask_for_10_seconds = {0x26, 0, 0, 10, 0, 0x08, 0xD0, 2, 0, 0};
  const bytes ask_without_limit = {0x26, 0, 0, 0, 0, 0x08, 0xD0, 2, 0, 0};
  const bytes release = {0x27, 0, 0, 0, 0, 0, 0xD1, 0, 0, 0};
};

TEST_F(EventTest, NothingToReport) {
  const auto asked = ask(ask_at_once);
  ASSERT_TRUE(asked->answered && asked->answer.good());
  bytes expected(512);
  std::strcpy(reinterpret_cast<char*>(&expected[0x4A]), "No events to report.");
  EXPECT_EQ(asked->data.bytes(512), expected);
}

TEST_F(EventTest, WithoutRoomForTheRecordNoEventIsTaken) {
  ask({0x26, 0, 0, 1, 0, 0x18, 0xD0, 2, 0,
       0});  // the other notifier's time-out is an event for both
  ask(ask_at_once);
  sleep_for(2s);
  const bytes ask_for_the_next = {0x26, 0, 0, 0, 0, 0x01, 0xD0, 2, 0, 0};
  EXPECT_EQ(run(ask_for_the_next).sense, sense(4, 0x43));
  EXPECT_THAT(ask(ask_for_the_next)->text(), HasSubstr("Event timeout reached"));
}

TEST_F(EventTest, AWaitEndsAfterItsTime) {
  const nanoseconds begin = now();
  const auto asked = ask(ask_for_10_seconds);
  EXPECT_FALSE(asked->answered);

  buffer state(8);
  sleep_for(2s);
  EXPECT_TRUE(controller->read_management(BMIC_ASYNC_EVENT_NOTIFY, state).good());
  EXPECT_EQ(state.bytes(8), (bytes{1, 0, 0, 0, 7, 0, 0, 0}));

  const reply second = controller->run({.cdb = ask_for_10_seconds, .data = buffer(512)});
  EXPECT_EQ(second.command_status, 1);
  EXPECT_EQ(second.sense, sense(3, 0x11));

  sleep_for(12s);
  ASSERT_TRUE(asked->answered && asked->answer.good());
  EXPECT_THAT(asked->time - begin, AllOf(Ge(10s - 10ms), Le(12s))) << "it counts in ticks";
  EXPECT_EQ(asked->text(), "Event timeout reached; no events to report.");
  EXPECT_TRUE(controller->read_management(BMIC_ASYNC_EVENT_NOTIFY, state).good());
  EXPECT_EQ(state.bytes(8), bytes(8));
}

TEST_F(EventTest, TheHostReleasesAWait) {
  const auto asked = ask(ask_without_limit);
  EXPECT_FALSE(asked->answered);
  EXPECT_THAT(controller->cli("show globals"), HasSubstr("  logical_io_count          = 0\n"))
      << "it would hold up whoever waits for the host's commands to end";
  EXPECT_TRUE(run(release).good());
  ASSERT_TRUE(asked->answered && asked->answer.good());
  EXPECT_EQ(asked->text(), "Event Notifier Disabled.");
  EXPECT_EQ(run(release).sense, sense(3, 0x11)) << "nobody waits any more";

  const reply no_such_notifier = run({0x26, 0, 0, 0, 0, 0x21, 0xD0, 2, 0, 0});
  EXPECT_EQ(no_such_notifier.command_status, 4);
  EXPECT_EQ(no_such_notifier.sense, sense(5, 0x24));
}

TEST_F(EventTest, LinesOfTheLogComeWhileThereAreNoEvents) {
  const bytes ask_for_lines = {0x26, 0, 0, 0, 0x80, 0x01, 0xD0, 2, 0, 0};
  std::string lines;
  for (int i = 0; i < 20; i++) {
    const auto asked = ask(ask_for_lines);
    ASSERT_TRUE(asked->answered && asked->answer.good());
    EXPECT_EQ(asked->event().event_class, 11);
    lines += asked->text();
  }
  lines.erase(std::remove(lines.begin(), lines.end(), '\r'), lines.end());
  EXPECT_THAT(controller->log(), testing::StartsWith(lines));
  EXPECT_GT(lines.size(), 200u);
}

}  // namespace
