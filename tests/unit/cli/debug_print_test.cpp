/*
 * Checks how debug_printf stamps, cuts and filters text, and where the text goes: to the output
 * that text() and lines() collect, and to sob_ring and health_log_ring. Clock, mute and force
 * flags, severity counters and rings are globals, so the fixture resets the flags and clock and
 * marks the rings as read before each test. Most tests run on a simulated machine, where they set
 * the time themselves; the last one uses the wall clock with several threads printing at once.
 */
#include "src/cli/print/debug_print.h"

#include <gmock/gmock.h>

#include "project_ostrel/start.h"
#include "src/cli/command_line.h"
#include "src/cli/print/host_time.h"
#include "src/cli/print/severity.h"
#include "src/cli/print/text_ring.h"
#include "src/cli/show_commands.h"
#include "src/tasks/runtime/heartbeat.h"
#include "tests/support/machine_fixture.h"

using testing::ElementsAre;

namespace {

class Log : public MachineTest {
 protected:
  // The line feed closes a line that an earlier test may have left open; otherwise the next print
  // would count as its continuation and get no stamp. It must come before text() and skip_to_end,
  // which then discard it along with older output.
  explicit Log(const host::machine_options& options = simulated()) : MachineTest(options) {
    fw_clock = {};
    cli_command_running = false;
    debug_print_mute(false);
    debug_print_force(false);
    debug_printf(0, "\n");
    text();
    skip_to_end(sob_ring);
    skip_to_end(health_log_ring);
  }

  // A reader whose total equals that of the ring has nothing left to read, so old text is skipped
  // without being erased.
  static void skip_to_end(text_ring& ring) {
    for (uint32_t i = 0; i < ring.reader_count; ++i) ring.readers[i].total = ring.total;
  }
  // Reads as reader 0 until the ring returns length zero; the position moves on, so a second call
  // yields only newer text.
  static std::string read(text_ring& ring) {
    std::string all;
    char line[100];
    while (const uint32_t length = text_ring_read(ring, 0, line, sizeof line)) {
      all.append(line, length);
    }
    return all;
  }
};

TEST_F(Log, StampsTheStartOfEachLine) {
  // 25 h, 1 min and 1 s: the hours run past 24 instead of starting again.
  fw_clock.uptime = 25 * 3600 + 60 + 1;
  debug_printf(0, "one, ");
  debug_printf(0, "still %s\n", "one");
  debug_printf(0, "unfinished");
  // The first line feed ends "unfinished", the second makes an empty line, which gets no stamp,
  // and "two" begins a line and gets one.
  debug_printf(0, "\n\ntwo\n");
  EXPECT_EQ(text(), "[25:01:01] one, still one\n[25:01:01] unfinished\n\n[25:01:01] two\n");
  cli_command_running = true;
  debug_printf(0, "a table\n");
  EXPECT_EQ(text(), "a table\n");
}

TEST_F(Log, CutsLongLines) {
  const std::string word(300, 'x');
  // The limit of 255 includes the stamp: 11 characters of "[00:00:00] " leave room for 244 of the
  // word, and the line feed is lost with the rest.
  EXPECT_EQ(debug_printf(0, "%s\n", word.c_str()), 255u);
  EXPECT_EQ(text(), "[00:00:00] " + word.substr(0, 244));
  const std::string blank(300, '\n');
  EXPECT_EQ(debug_printf(0, blank.c_str()), 255u);
}

// Level 1 and muting keep text from the output but not from the rings. Force overrides both: the
// last line has level 1 and is printed while the mute is still on. Readers of sob_ring get \r\n at
// line ends, readers of health_log_ring get \n.
TEST_F(Log, MutedAndMinorLinesStayInTheRings) {
  debug_printf(1, "minor\n");
  debug_print_mute(true);
  debug_printf(0, "muted\n");
  EXPECT_EQ(text(), "");
  debug_print_force(true);
  debug_printf(1, "forced\n");
  EXPECT_EQ(text(), "[00:00:00] forced\n");
  EXPECT_EQ(read(sob_ring), "[00:00:00] minor\r\n[00:00:00] muted\r\n[00:00:00] forced\r\n");
  EXPECT_EQ(read(health_log_ring), "[00:00:00] minor\n[00:00:00] muted\n[00:00:00] forced\n");
}

TEST_F(Log, ShowsTheHostsDateOnceItIsSet) {
  host_time_set(20, 24, 2, 29, 23, 59, 58);
  // The date packs year, month and day: 0x07E8 is 2024, 0x02 is February and 0x1D is 29. The
  // seconds count from midnight: 23 * 3600 + 59 * 60 + 58 = 86398.
  EXPECT_EQ(fw_clock.date, 0x07E8021Du);
  EXPECT_EQ(fw_clock.seconds, 86398u);
  // Setting the same time again prints nothing. The next call reports plain differences of the
  // stored numbers: ymd is 0x07E80301 - 0x07E8021D = 228, not a count of days, and hms is 3 -
  // 86398 = -86395. That line still bears the old time, so it is printed before the clock changes.
  host_time_set(20, 24, 2, 29, 23, 59, 58);
  host_time_set(20, 24, 3, 1, 0, 0, 3);
  EXPECT_THAT(lines(), ElementsAre("[2024-02-29 23:59:58] Host: Time is 2024-02-29 23:59:58",
                                   "[2024-02-29 23:59:58] RTC changed by ymd=228, hms=-86395",
                                   "[2024-03-01 00:00:03] Host: Time is 2024-03-01 00:00:03"));
}

TEST_F(Log, DatesItsLinesAcrossMidnight) {
  machine.set_date({2024, 2, 28, 23, 59, 58});
  // Takes over the machine's date; the text() that follows drops whatever this prints.
  host_time_resync();
  text();
  for (int second = 0; second < 3; ++second) {
    debug_printf(0, "beat\n");
    // Each tick moves the clock on by one second. The third line falls on 29 February because 2024
    // is a leap year.
    heartbeat_tick();
  }
  EXPECT_THAT(lines(), ElementsAre("[2024-02-28 23:59:58] beat", "[2024-02-28 23:59:59] beat",
                                   "[2024-02-29 00:00:00] beat"));
}

TEST_F(Log, AsksTheHostForTheTimeOnceTheStackStops) {
  // The stack's own clock is set to 2020 on purpose: stamps from 2024 prove that the time comes
  // from the host once a stop is requested. No heartbeat runs here, so only the host's clock can
  // cross midnight.
  host_time_set(20, 20, 1, 1, 0, 0, 0);
  text();
  machine.set_date({2024, 2, 28, 23, 59, 59});
  threads_stop_requested = 1;
  debug_printf(0, "before midnight\n");
  host::sleep_for(std::chrono::seconds(1));
  debug_printf(0, "after\n");
  threads_stop_requested = 0;
  EXPECT_EQ(text(), "[2024-02-28 23:59:59] before midnight\n[2024-02-29 00:00:00] after\n");
}

TEST_F(Log, ReadersThatComeLateBeginWithTheOldestText) {
  // While a command runs, lines get no stamp, so each takes exactly 8 bytes in the ring and the
  // sums below hold.
  cli_command_running = true;
  constexpr uint32_t last = 400 * 1024 / 8;
  for (uint32_t i = 1; i <= last; ++i) debug_printf(1, "%07u\n", i);

  char line[100];
  text_ring_read(sob_ring, 0, line, sizeof line);  // the oldest line may have lost its beginning
  // Of the 51200 lines written, the last 163840 / 8 = 20480 fit, which are 30721 to 51200. The
  // first may be cut and was read above, so whole lines start at 30722.
  uint32_t expected = last - 163840 / 8 + 2;
  while (const uint32_t length = text_ring_read(sob_ring, 0, line, sizeof line)) {
    // Adding 10000000 and dropping the leading 1 pads the number to seven digits, as %07u does.
    ASSERT_EQ(std::string(line, length), std::to_string(10000000 + expected).substr(1) + "\r\n");
    ++expected;
  }
  EXPECT_EQ(expected, last + 1);
}

TEST_F(Log, ReplaysTheFullRingOnce) {
  cli_command_running = true;
  // Level 1 keeps these lines off the output, so lines() below sees the replay alone.
  for (uint32_t i = 1; i <= 163840 / 8; ++i) debug_printf(1, "%07u\n", i);
  cli_show_sob_replay(0, nullptr);
  // "Done" and a blank line, the rest of the line that they have overwritten, the others, and the
  // two again from the end of the log.
  const std::vector<std::string> replayed = lines();
  ASSERT_EQ(replayed.size(), 163840 / 8 + 4);
  for (size_t i = 3; i < replayed.size() - 2; ++i) {
    ASSERT_EQ(replayed[i], std::to_string(10000000 + i - 1).substr(1));
  }
}

TEST_F(Log, CountsSevereLines) {
  severity_counts.alerts = severity_counts.errors = severity_counts.warnings = 0;
  log_alert("a %u\n", 1);
  log_warning("w\n");
  log_info("i\n");
  log_pass_fail(0, "Memory initialization (rtn=0x%X)\n", 0);
  log_pass_fail(3, "Memory initialization (rtn=0x%X)\n", 3);
  EXPECT_THAT(lines(),
              ElementsAre("[00:00:00] ALERT: a 1", "[00:00:00] WARNING: w", "[00:00:00] INFO: i",
                          "[00:00:00] PASSED: Memory initialization (rtn=0x0)",
                          "[00:00:00] FAILED: Memory initialization (rtn=0x3)"));
  // 300 errors must show as 255: the counter stops at its highest value instead of wrapping round
  // to a small one.
  for (int i = 0; i < 300; ++i) log_error("e\n");
  text();
  cli_command_running = true;
  char word[] = "counters";
  char* words[] = {word};
  cli_uart(1, words);
  EXPECT_EQ(text(), "Since reset: 1 alerts, 255 errors, 1 warnings\n");
}

// "status" answers even while muted, so it has to force its output and then withdraw the force;
// "counters", which prints nothing right after, proves the withdrawal. "toggle" lifts the mute,
// without which the usage text for "mut" would stay unseen.
TEST_F(Log, IsSteeredByTheUartCommand) {
  cli_command_running = true;
  const auto uart = [this](const char* word) {
    char text_of_word[16];
    snprintf(text_of_word, sizeof text_of_word, "%s", word);
    char* words[] = {text_of_word};
    cli_uart(1, words);
    return text();
  };
  EXPECT_EQ(uart("status"), "The uart is not currently muted\n");
  EXPECT_EQ(uart("mute"), "");
  EXPECT_EQ(uart("status"), "The uart is currently muted\n");
  EXPECT_EQ(uart("counters"), "") << "status must not leave the output forced";
  uart("toggle");
  EXPECT_EQ(uart("mut"), "Usage: uart [mute|unmute|toggle|status|counters]\n");
}

class WallClockLog : public Log {
 protected:
  WallClockLog() : Log(on_wall_clock()) {}
};

// Each line is 26 characters: 11 of stamp, 9 of "WARNING: ", a letter, four digits and the line
// feed. So line[20] names the printer and the digits start at 21. Lines of different printers may
// mix, but those of one must arrive whole, in order and without gaps, which seen[p] checks as the
// next number expected.
TEST_F(WallClockLog, LinesStayWholeWhileManyPrintAndRead) {
  constexpr uint32_t printers = 3, count = 2000;
  for (uint32_t p = 0; p < printers; ++p) {
    machine.spawn("printer", [p] {
      for (uint32_t i = 0; i < count; ++i) log_warning("%c%04u\n", 'a' + p, i);
    });
  }
  uint32_t seen[printers] = {};
  machine.spawn("reader", [&seen, printers = printers, count = count] {
    char line[100];
    while (seen[0] + seen[1] + seen[2] < printers * count) {
      const uint32_t length = text_ring_read(health_log_ring, 0, line, sizeof line);
      // Zero means that nothing new has arrived yet, not that the printers are done; the loop ends
      // by count.
      if (length == 0) continue;
      ASSERT_EQ(length, 26u) << std::string(line, length);
      const uint32_t p = static_cast<uint32_t>(line[20] - 'a');
      ASSERT_LT(p, printers);
      ASSERT_EQ(std::stoul(std::string(line + 21, 4)), seen[p]);
      ++seen[p];
    }
  });
  // The threads use seen by reference, so they must finish before it goes out of scope.
  machine.join_spawned();
}

}  // namespace
