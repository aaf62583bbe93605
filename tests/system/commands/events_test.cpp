// How the host learns of events.
#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <random>

#include "src/event/event_log.h"
#include "tests/support/sense.h"
#include "tests/system/fixtures/config_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Ge;
using testing::HasSubstr;
using testing::Le;
using testing::Not;
using testing::StartsWith;

namespace {

// A command that may stay open.
struct notification {
  buffer data{512};
  // Set last by the callback. Whoever sees it true may read the answer and the time, which were
  // stored before it.
  std::atomic<bool> answered = false;
  reply answer;
  nanoseconds time{};

  // Copies the record out of the raw buffer, which avoids any question of alignment. It means
  // something only once the command has been answered.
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

  // Sends a command without waiting for its end. The callback shares ownership of the
  // notification, so an answer that comes after the test has dropped its pointer still has a place
  // to go. The 100 ms give an immediate answer time to arrive, so a command that is unanswered
  // afterwards is really waiting.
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
  // Sends no data buffer, so it suits commands without data and refusals.
  reply run(const bytes& cdb) { return controller->run({.cdb = cdb}); }

  // Bytes 7 and 8 give the length, high byte first: 2, 0 is 512. Bit 0 of byte 5 asks for an
  // answer at once; without it the command waits for the seconds in byte 3, where 0 means no
  // limit.
  const bytes ask_at_once = {0x26, 0, 0, 0, 0, 0x09, 0xD0, 2, 0, 0};
  const bytes ask_for_10_seconds = {0x26, 0, 0, 10, 0, 0x08, 0xD0, 2, 0, 0};
  const bytes ask_without_limit = {0x26, 0, 0, 0, 0, 0x08, 0xD0, 2, 0, 0};
  const bytes release = {0x27, 0, 0, 0, 0, 0, 0xD1, 0, 0, 0};
};

TEST_F(EventTest, NothingToReport) {
  const auto asked = ask(ask_at_once);
  ASSERT_TRUE(asked->answered && asked->answer.good());
  bytes expected(512);
  // The text of an event starts at byte 0x4A. Everything else in the answer must be zero when
  // there is no event.
  std::strcpy(reinterpret_cast<char*>(&expected[0x4A]), "No events to report.");
  EXPECT_EQ(asked->data.bytes(512), expected);
}

TEST_F(EventTest, TheHostGetsAsMuchOfAnEventAsItHasRoomFor) {
  ask({0x26, 0, 0, 1, 0, 0x18, 0xD0, 2, 0,
       0});  // the other notifier's time-out is an event for both
  ask(ask_at_once);
  sleep_for(2s);
  const bytes ask_for_the_next = {0x26, 0, 0, 0, 0, 0x01, 0xD0, 2, 0, 0};
  // Without room for data the command fails, but the event is not used up: the next request still
  // gets it.
  EXPECT_EQ(run(ask_for_the_next).sense, sense(4, 0x43));
  const buffer head(100);
  EXPECT_TRUE(controller->run({.cdb = ask_for_the_next, .data = head}).good());
  const bytes text = head.bytes(100);
  // 100 bytes less the 74 in front of the text leave 26 characters, so the text breaks off after
  // "no ".
  EXPECT_EQ(std::string(text.begin() + 0x4A, text.end()), "Event timeout reached; no ");
}

TEST_F(EventTest, AWaitEndsAfterItsTime) {
  const nanoseconds begin = now();
  const auto asked = ask(ask_for_10_seconds);
  EXPECT_FALSE(asked->answered);

  buffer state(8);
  sleep_for(2s);
  EXPECT_TRUE(controller->read_management(BMIC_ASYNC_EVENT_NOTIFY, state).good());
  // The first number says that somebody waits, the second how long still: about 2.1 of the 10
  // seconds have passed, counting the 100 ms in ask(), and 7 whole seconds are left.
  EXPECT_EQ(state.bytes(8), (bytes{1, 0, 0, 0, 7, 0, 0, 0}));

  // Only one command may wait at a notifier. The second is refused at once and leaves the first
  // one waiting.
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
  // Checked without a sleep, so the waiting command must have been answered by the time the
  // release itself returns.
  ASSERT_TRUE(asked->answered && asked->answer.good());
  EXPECT_EQ(asked->text(), "Event Notifier Disabled.");
  EXPECT_EQ(run(release).sense, sense(3, 0x11)) << "nobody waits any more";

  // The upper half of byte 5 picks the notifier: 0x18 names number 1, and 0x21 names number 2,
  // which does not exist.
  const reply no_such_notifier = run({0x26, 0, 0, 0, 0, 0x21, 0xD0, 2, 0, 0});
  EXPECT_EQ(no_such_notifier.command_status, 4);
  EXPECT_EQ(no_such_notifier.sense, sense(5, 0x24));
}

TEST_F(EventTest, LinesOfTheLogComeWhileThereAreNoEvents) {
  // The 0x80 in byte 4 asks for lines of the log when no event is pending. They come as events of
  // class 11.
  const bytes ask_for_lines = {0x26, 0, 0, 0, 0x80, 0x01, 0xD0, 2, 0, 0};
  std::string lines;
  for (int i = 0; i < 20; i++) {
    const auto asked = ask(ask_for_lines);
    ASSERT_TRUE(asked->answered && asked->answer.good());
    EXPECT_EQ(asked->event().event_class, 11);
    lines += asked->text();
  }
  lines.erase(std::remove(lines.begin(), lines.end(), '\r'), lines.end());
  // The joined texts must be the beginning of the log, so no line may be lost, repeated or out of
  // order. Carriage returns are removed first because they would spoil the comparison.
  EXPECT_THAT(controller->log(), testing::StartsWith(lines));
  // An empty string would pass the comparison above, so a minimum length is needed.
  EXPECT_GT(lines.size(), 200u);
}

class EventTextTest : public ConfigTest {
 protected:
  EventTextTest() : ConfigTest(server_with_disks(2)) { start(); }

  // Of the live events, or of those that the configuration keeps.
  enum source : uint8_t { live = 0x01, kept = 0x03 };
  // Takes the next event from the chosen source without waiting. Class 0 means that there was
  // none, which is how the loops below know when to stop.
  event_record next(source from) {
    buffer data(512);
    EXPECT_TRUE(
        controller->run({.cdb = {0x26, 0, 0, 0, 0, from, 0xD0, 2, 0, 0}, .data = data}).good());
    event_record event;
    std::memcpy(&event, data.data(), sizeof event);
    return event;
  }
  // Events passed over on the way are used up, so a test cannot look for them afterwards.
  std::string text_of_removal(source from) {
    while (true) {
      const event_record event = next(from);
      if (event.event_class == 0) return "no such event";
      if (event.event_class == 1 && event.subclass == 0 && event.detail == 0) return event.text;
    }
  }
};

TEST_F(EventTextTest, APulledDiskIsNamedWhileItsNumberIsKnown) {
  create({.level = raid_level::raid1, .members = {0, 1}});
  const buffer page(64);  // the disk's serial number
  controller->run({.lun = drive_lun(1), .cdb = {0x12, 1, 0x80, 0, 64, 0}, .data = page});
  // In this inquiry page byte 3 is the length of the serial number and the text starts at byte 4.
  // The padding is trimmed, because the event's text need not contain it.
  std::string serial(page.data() + 4, page.data() + 4 + page.data()[3]);
  serial.erase(0, serial.find_first_not_of(' '));
  serial.erase(serial.find_last_not_of(' ') + 1);
  ASSERT_GT(serial.size(), 3u);
  sleep_for(1min);  // by then the disks' bays are known
  server.drive(1).unplug();
  wait_for(unit_state::degraded);
  EXPECT_THAT(text_of_removal(live), AllOf(StartsWith("Hot-plug drive removed, Port=1I Box="),
                                           HasSubstr(" Bay=2 SN="), HasSubstr(serial)));
  restart();
  EXPECT_THAT(text_of_removal(kept),
              AllOf(StartsWith("Hot-plug drive removed, Port=1I Box="), Not(HasSubstr("SN="))));
}

// What a disk brings along can hold anything.
TEST_F(EventTextTest, KeptEventsWithAnyContentAreTold) {
  constexpr uint32_t count_at = 8192 + 32, entries_at = 8192 + 36, entry_size = 44;
  constexpr unsigned entries = 128;
  create({.level = raid_level::raid1, .members = {0, 1}});
  // The controller has to be gone before its stored configuration is changed on the disks.
  controller.reset();
  // Seeded from the test's own seed, so a failing content can be produced again.
  std::mt19937_64 random(simulated().seed);
  for (const unsigned disk : {0u, 1u}) {
    patch_copies(server.drive(disk), [&](StoredCopy& copy) {
      copy.set(count_at, 2, entries);
      copy.set(count_at + 2, 2, 5);
      for (uint32_t i = 0; i < entries; i++) {
        const uint32_t entry = entries_at + i * entry_size;
        for (uint32_t offset = 0; offset < entry_size; offset += 4) {
          // The random shift of 0 to 63 bits gives small numbers as good a chance as large ones.
          copy.set(entry + offset, 4, random() >> random() % 64);
        }
        // The first three fields are then narrowed to values near the real kinds: 0 to 17, 0 to 14
        // and 0 to 13. Purely random ones would rarely match a known event.
        copy.set(entry, 2, i % 18);
        copy.set(entry + 2, 2, i / 9);
        copy.set(entry + 4, 2, random() % 14);
      }
    });
  }
  start();
  for (unsigned i = 0; i < entries; i++) next(kept);
  EXPECT_THAT(controller->cli("show events"), HasSubstr("C-S-D=0x"));
}

TEST_F(EventTextTest, InjectedEventsOfEveryKindHaveTexts) {
  create({.members = {0, 1}});
  // Empties the queue first, so that the texts collected below come from the injected events.
  while (next(live).event_class) {
  }
  controller->cli("set diags_options 0x10000");
  sleep_for(20min);
  std::vector<std::string> texts;
  for (event_record event = next(live); event.event_class; event = next(live)) {
    EXPECT_STRNE(event.text, "") << event.event_class << '/' << event.subclass << '/'
                                 << event.detail;
    texts.push_back(event.text);
  }
  EXPECT_GT(texts.size(), 35u);
  EXPECT_THAT(texts, testing::Contains(StartsWith("Rebuild URE, LDrv=")));
}

}  // namespace
