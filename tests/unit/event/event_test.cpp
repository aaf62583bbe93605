// The event ring, its two notifiers, and the log that is kept with the configuration.
#include <cstring>
#include <random>

#include "src/cli/print/host_time.h"
#include "src/drive/common/connector_mode.h"
#include "src/event/event_log.h"
#include "src/event/event_notifier.h"
#include "src/resource/lreq.h"
#include "src/ris/image/save.h"
#include "src/ris/ris.h"
#include "tests/support/pool_fixture.h"
#include "tests/support/test_image.h"

using testing::AllOf;
using testing::Ge;
using testing::Le;

namespace {

// ask() passes these in the request's block field. second_notifier is a bit that also serves as a
// factor: number * second_notifier gives 0 for the first notifier and 0x10 for the second.
enum notify_option : uint32_t {
  answer_at_once = 0x01,
  read_log = 0x02,
  rewind_log = 0x04,
  discard_unread = 0x08,
  second_notifier = 0x10,
  one_second = 0x10000,
};

class EventTest : public PoolTest {
 protected:
  explicit EventTest(const host::machine_options& options = simulated()) : PoolTest(options) {
    init_event_notifier();
    // The year fills the high half, the month the next byte and the day the lowest, which makes
    // 0x07E8021C.
    fw_clock = {.date = 2024 << 16 | 2 << 8 | 28, .seconds = 0};
  }

  // A host's NOTIFY_ON_EVENT.
  struct notification {
    uint8_t data[512] = {};
    uint8_t status = 0;
    std::atomic<bool> answered = false;
    // The tag is the address at which the answer arrives, so list and command point into this very
    // object. It has to stay in place while a request is open; the atomic member already rules out
    // copying.
    CommandList_struct list = {.tag = reinterpret_cast<uint64_t>(data)};
    ciss_cmd command = {.command_list = &list};

    // Before the first answer this is all zeroes, which reader::check() passes over as no event.
    event_record event() const {
      event_record record;
      std::memcpy(&record, data, sizeof record);
      return record;
    }
  };

  // To be called from one of the stack's tasks.
  static void ask(notification& asked, uint32_t options) {
    // Cleared before the request goes out, since another task may answer before
    // bmic_notify_on_event() has even returned.
    asked.answered = false;
    lreq_struct* request = lreq_alloc();
    request->status = SMGR_OK;
    request->request_type = req_host_addresses;
    request->host_object.type = transport_ciss;
    request->host_object.transport.data = &asked.command;
    request->block = options;
    request->transfer.sg = request->transfer.simple_array;
    request->transfer.sg_count = 1;
    request->transfer.simple_array[0] = {.length = sizeof asked.data};
    request->private_ = &asked;
    // Answers a request that was kept, and has it freed through the return value. The status is
    // written before answered, because whoever sees answered set goes on to read the status.
    request->callback = [](lreq_struct* done, void* private_, uint8_t) {
      auto& answered = *static_cast<notification*>(private_);
      answered.status = done->status;
      answered.answered = true;
      return callback_result::free_request;
    };
    // A kept request is left to its callback and must not be touched here again. In the other case
    // the outcome is copied and the request freed by hand.
    if (bmic_notify_on_event(*request) == handler_result::kept) return;
    asked.status = request->status;
    asked.answered = true;
    lreq_free(request);
  }

  // Again while it is refused because another answer is on its way.
  static void ask_until_accepted(notification& asked, uint32_t options) {
    // A request that is left waiting isn't answered yet and ends the loop too. A lasting failure
    // would be repeated for ever, so a test that expects one calls ask() itself.
    do ask(asked, options);
    while (asked.answered && asked.status != SMGR_OK);
  }

  // The notifier's next event, or "No events to report."
  static event_record next(uint32_t options = 0) {
    // The answer is written into this stack frame, so the request must be finished before the
    // return. That is why answer_at_once is added to whatever the caller asks for.
    notification asked;
    ask_until_accepted(asked, options | answer_at_once);
    EXPECT_TRUE(asked.answered);
    return asked.event();
  }

  // The host's commands are handled by this task.
  void in_parse_task(std::function<void()> body) {
    start(task_PARSE, std::move(body));
    join();
  }

  static void log(uint16_t event_class, uint16_t subclass, uint16_t detail, uint64_t data1 = 0) {
    _log_event({event_class, subclass, detail}, {data1});
  }
  static void log_many(uint32_t count) {
    // The counter goes in as data to keep neighbours different: equal events in a row may be told
    // as one.
    for (uint32_t i = 0; i < count; i++) log(5, 0, 0, i);
  }
};

// Events 1 to 299 fit. The 300th finds no room and leaves its time, 77, in the overflow record;
// the hundred that follow at 99 don't change it. The next event stored after the overflow was read
// is 301, so the events turned away didn't use up a number each.
TEST_F(EventTest, AFullRingWaitsForItsFirstReader) {
  in_parse_task([] {
    log_many(299);
    fw_clock.seconds = 77;
    log_many(1);
    fw_clock.seconds = 99;
    log_many(100);
    for (uint32_t i = 1; i <= 299; i++) EXPECT_EQ(next().sequence, i);
    log_many(1);  // not yet: the notifier must learn first that events are missing
    const event_record overflow = next();
    EXPECT_STREQ(overflow.text, "Event queue overflow.");
    EXPECT_EQ(overflow.time_of_day, 77u);
    EXPECT_STREQ(next().text, "No events to report.");
    log_many(1);
    EXPECT_EQ(next().sequence, 301u);
  });
}

// The first next() makes the reader known, and from then on new events push out old ones. Of 300
// events number 1 is lost and 2 is read; ten more then cost the reader 3 to 12, so 13 is next.
TEST_F(EventTest, ASlowReaderLosesTheOldestEvents) {
  in_parse_task([] {
    next();
    log_many(300);
    EXPECT_EQ(event_notifiers[0].unread_count, 299u);
    EXPECT_EQ(next().sequence, 2u);
    log_many(10);
    EXPECT_EQ(next().sequence, 13u);
  });
}

TEST_F(EventTest, AReaderMaySkipWhatItHasntRead) {
  in_parse_task([] {
    log_many(3);
    EXPECT_STREQ(next(discard_unread).text, "No events to report.");
    log_many(1);
    EXPECT_EQ(next().sequence, 4u);
  });
}

// The two sequences can only be equal if the second reader's read leaves the first reader's
// position alone.
TEST_F(EventTest, ASecondReaderStartsWhereTheFirstIs) {
  in_parse_task([] {
    next();
    log_many(305);  // the first has lost some, and 294 are left
    for (uint32_t i = 0; i < 4; i++) next();
    const uint32_t second = next(second_notifier).sequence;
    EXPECT_EQ(second, next().sequence);
    log_many(300);
    EXPECT_STREQ(next(second_notifier).text, "Event queue overflow.");
  });
}

// Both readers are made known first. The first then has 7 and 8 unread, reads 7, and gets the new
// 7 on top of 8, which makes two. The second has read nothing and counts 7, 8 and 7: an event that
// is news to one reader is counted for both.
TEST_F(EventTest, ARepeatedEventIsToldOnce) {
  in_parse_task([] {
    next();
    next(second_notifier);
    log(2, 4, 1, 7);
    log(2, 4, 1, 0x10007);  // the same in its low half
    log(2, 4, 1, 8);
    EXPECT_EQ(event_notifiers[0].unread_count, 2u);
    next();
    log(2, 4, 1, 7);  // news to the first reader
    EXPECT_EQ(event_notifiers[0].unread_count, 2u);
    EXPECT_EQ(event_notifiers[1].unread_count, 3u);
  });
}

TEST_F(EventTest, AFatalErrorNamesItsDriveBehindAZero) {
  in_parse_task([] {
    _log_event(event_fatal_drive_error, {1, 3, 0, 0x1234, 0x2800'0008});
    const event_record event = next();
    // Offsets are those in the whole record, where class_detail begins at 0x0A. So 0x0C is the low
    // byte of 0x1234, 0x12 the top byte of 0x28000008, and 0x14 the drive number 3 behind the zero
    // at 0x13.
    const auto detail = [&](size_t offset) { return event.class_detail[offset - 0x0A]; };
    EXPECT_EQ(detail(0x0C), 0x34);
    EXPECT_EQ(detail(0x12), 0x28);
    EXPECT_EQ(detail(0x13), 0);
    EXPECT_EQ(detail(0x14), 3);
  });
}

TEST_F(EventTest, InSwitchModeMostEventsArentTold) {
  in_parse_task([] {
    IoPathVars.connectors_all_hba = 1;
    local_nvram_image.hal.more_nvram_flags |= more_nvram_flag_switch_mode;
    log(5, 0, 0);
    log(0x8000 | 2, 1, 0);
    log(2, 1, 0);
    // Switched off before anything is read, so what is missing below was already turned away when
    // it was logged.
    local_nvram_image.hal.more_nvram_flags &= ~more_nvram_flag_switch_mode;
    EXPECT_EQ(next().event_class, 2);
    EXPECT_STREQ(next().text, "No events to report.");
  });
}

class KeptEventTest : public EventTest {
 protected:
  // The image is a member and thus built before this body runs, so whatever its construction did
  // to the save state is reset here.
  KeptEventTest() {
    ris_save_pending = 0;
    OS_thread_sleep(1);
    ris_last_save_time = OS_time_get();
  }
  TestImage image;
};

// Of the first five events only the plain one of class 5 is kept, and class 12 is the second. With
// 130 more, 132 events have gone into 128 places. One of those is no longer told, which leaves 127
// to read: the oldest, then 126 in the loop.
TEST_F(KeptEventTest, TheConfigurationKeepsTheLatest) {
  in_parse_task([] {
    log_many(1);
    log(0, 0, 1);
    log(2, 5, 0);
    log(4, 1, 3);
    log(0x8000 | 5, 0, 0);
    EXPECT_EQ(ris_event_log()->count, 1);
    log(12, 0, 0);
    EXPECT_EQ(next(read_log).event_class, 5);
    EXPECT_EQ(next(read_log).event_class, 12);
    EXPECT_STREQ(next(read_log).text, "No events to report.");
    log_many(130);
    EXPECT_EQ(ris_event_log()->count, 128);
    // The oldest is the next to be written over: it isn't told any more.
    const event_record oldest = next(read_log);
    EXPECT_EQ(next(read_log | rewind_log).sequence, oldest.sequence);
    for (uint32_t i = 1; i < 127; i++) EXPECT_EQ(next(read_log).sequence, oldest.sequence + i);
    EXPECT_STREQ(next(read_log).text, "No events to report.");
  });
}

TEST_F(KeptEventTest, TheImageIsSavedOnceAnHour) {
  in_parse_task([] {
    log_many(1);
    EXPECT_EQ(ris_save_pending, 0);
    // One tick more than the 360000 that have to pass between two saves.
    ris_last_save_time = OS_time_get() - 360001;
    log_many(1);
    EXPECT_EQ(ris_save_pending, 1);
  });
}

TEST_F(EventTest, AnAnswerThatDoesntArriveIsAFailure) {
  in_parse_task([] {
    notification asked;
    asked.list.tag = 0;  // the host has no memory for its data
    // Asked just once, because ask_until_accepted() would never come back from this failure.
    ask(asked, answer_at_once);
    EXPECT_EQ(asked.status, SMGR_ERR_AUTO);
    EXPECT_EQ(asked.command.error.sense[2], sense_hardware_error);
    EXPECT_EQ(asked.command.error.sense[12], 0x43);
  });
}

// Both hosts are answered at the same moment, and the ring is so full that new events write over
// those that have just been read.
class AnswerRace : public EventTest {
 public:
  explicit AnswerRace(uint64_t seed) : EventTest({.seed = seed}) {}

  // The first reader stands at event 1 and the second, after a hundred steps, at 101. Five new
  // events can push out 1 to 5 at most, so the first gets something from 1 to 6, while 101 is far
  // out of their reach.
  void TestBody() override {
    for (uint32_t number : {0u, 1u}) event_notifier_enable(number);
    log_many(299);
    for (int i = 0; i < 100; i++) event_notifier_next(1);
    uint32_t first = 0;
    uint32_t second = 0;
    start(task_PARSE, [&] { first = next().sequence; });
    start(task_BKGND, [&] { second = next(second_notifier).sequence; });
    start(task_ERROR, [] { log_many(5); });
    join();
    EXPECT_THAT(first, AllOf(Ge(1u), Le(6u)));  // new events may have pushed the oldest out
    EXPECT_EQ(second, 101u);
  }
};

TEST(AnswerRaceTest, EachHostGetsItsOwnEvent) {
  const uint64_t first = simulated().seed;
  // Each seed gets a fresh machine, gone before the next is built. The loop ends at the first
  // failure, and the trace names the seed to repeat.
  for (uint64_t seed = first; seed < first + 500 && !testing::Test::HasFailure(); seed++) {
    SCOPED_TRACE(seed);
    AnswerRace(seed).TestBody();
  }
}

// Everybody at once: tasks log events, and two hosts ask for them, time out and let go.
class EventStorm : public EventTest {
 protected:
  EventStorm(const host::machine_options& options, uint64_t seed, uint32_t longest_rest)
      : EventTest(options), seed_(seed), longest_rest_(longest_rest) {}

  void blow() {
    for (const task_id task : {task_PAL_EVENT, task_ERROR, task_HEARTBEAT}) {
      // Counted here and not in the task itself, or serve_hosts() might find no loggers yet and
      // stop at once.
      loggers_++;
      start(task, [this, task] { log_events(task); });
    }
    start(task_BKGND, [this] { serve_in_background(); });
    start(task_PARSE, [this] { serve_hosts(); });
    join();
    for (reader& reader : readers_) {
      // The last answer of each host hasn't been looked at: ask_again() checks an answer only when
      // the next one is asked for.
      reader.check();
      EXPECT_FALSE(reader.must_be_told);
      EXPECT_EQ(reader.latest, readers_[0].latest);
    }
    EXPECT_GE(readers_[0].latest, 300u) << "the ring holds so many without a reader";
  }

 private:
  static constexpr uint32_t events_each = 400;

  // An overflow loses the oldest events first, and is told after those that are left.
  struct reader {
    notification asked;
    uint32_t latest = 0;  // sequence
    bool must_be_told = false;
    bool was_told = true;

    // A gap in the sequences is fine if an overflow was told since the last event; otherwise one
    // must still follow. After 10, a 15 sets must_be_told until the overflow arrives, but 10,
    // overflow, 15 is in order. Records with sequence 0 that aren't an overflow are ignored.
    void check() {
      const event_record event = asked.event();
      if (event.event_class == 0 && event.subclass == 1) {
        must_be_told = false;
        was_told = true;
      } else if (event.sequence != 0) {
        EXPECT_GT(event.sequence, latest);
        if (event.sequence != latest + 1 && !was_told) must_be_told = true;
        latest = event.sequence;
        was_told = false;
      }
    }
  };

  std::mt19937_64 random_of(task_id task) const { return std::mt19937_64(seed_ * 32 + task); }

  void log_events(task_id task) {
    auto random = random_of(task);
    for (uint32_t i = 0; i < events_each; i++) {
      log(5, 0, 0, i);
      if (random() % 8 == 0) OS_thread_sleep(random() % longest_rest_);
    }
    loggers_--;
  }

  void serve_in_background() {
    // Goes on after the loggers have finished, because the hosts still end their waits and read
    // the rest then.
    while (!hosts_are_done_) {
      event_notifiers_complete_pending();
      event_notifiers_end_waits();
      OS_thread_sleep(2);
    }
  }

  void serve_hosts() {
    auto random = random_of(task_PARSE);
    for (uint32_t number : {0u, 1u}) ask_again(number, answer_at_once);
    while (loggers_) {
      const uint32_t number = random() % 2;
      constexpr uint32_t waits[] = {answer_at_once, one_second, 0};
      if (readers_[number].asked.answered) {
        ask_again(number, waits[random() % std::size(waits)]);
      } else if (random() % 8 == 0) {
        release(number);
      }
      OS_thread_sleep(random() % std::min(longest_rest_, 8u));
    }
    // Open requests are ended first, so that both hosts can read until nothing is left. Only then
    // is one more event logged: it is the next for both, and so blow() can expect the same latest
    // sequence from them.
    for (uint32_t number : {0u, 1u}) end_wait(number);
    for (uint32_t number : {0u, 1u}) read_the_rest(number);
    log(5, 0, 0);
    for (uint32_t number : {0u, 1u}) ask_again(number, answer_at_once);
    hosts_are_done_ = true;
  }

  // Looks at the last answer first.
  void ask_again(uint32_t number, uint32_t options) {
    reader& reader = readers_[number];
    // The new answer overwrites the old one, so this must come first, and only once the old
    // request has been answered.
    reader.check();
    ask_until_accepted(reader.asked, options | number * second_notifier);
  }

  void end_wait(uint32_t number) {
    while (!readers_[number].asked.answered) {
      release(number);
      OS_thread_sleep(1);
    }
  }

  void read_the_rest(uint32_t number) {
    const notification& asked = readers_[number].asked;
    // An overflow has subclass 1 and doesn't end the reading, since events may follow it. Only a
    // record with neither sequence nor subclass does.
    do ask_again(number, answer_at_once);
    while (asked.event().sequence || asked.event().subclass);
  }

  static void release(uint32_t number) {
    lreq_struct* request = lreq_alloc();
    request->CmdCdb[0] = 0x27;
    request->block = number * second_notifier;
    EXPECT_EQ(bmic_async_event_notify(*request), handler_result::done);
    lreq_free(request);
  }

  const uint64_t seed_;
  const uint32_t longest_rest_;  // of those who log events; the hosts are slower than some
  reader readers_[2];
  std::atomic<uint32_t> loggers_ = 0;
  std::atomic<bool> hosts_are_done_ = false;
};

// Not a fixture: each round needs a machine of its own.
class SimulatedEventStorm : public EventStorm {
 public:
  // The longest rest is between 1 and 500, for example 98 for seed 1 and 83 for seed 6. It must
  // not be 0, because log_events() divides by it.
  explicit SimulatedEventStorm(uint64_t seed)
      : EventStorm({.seed = seed}, seed, 1 + seed * 97 % 500) {}
  void TestBody() override { blow(); }
};

TEST(EventStormTest, EachReaderGetsEachEventOnceAndInOrder) {
  const uint64_t first = simulated().seed;
  for (uint64_t seed = first; seed < first + 100 && !testing::Test::HasFailure(); seed++) {
    SCOPED_TRACE(seed);
    SimulatedEventStorm(seed).TestBody();
  }
}

class WallClockEventTest : public EventStorm {
 protected:
  WallClockEventTest() : EventStorm(on_wall_clock(), 1, 3) {}
};

TEST_F(WallClockEventTest, EachReaderGetsEachEventOnceAndInOrder) { blow(); }

}  // namespace
