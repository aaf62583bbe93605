/*
 * Drives the command line as the host and the tasks do. Typed text goes in through cli_take_input,
 * which refuses it while earlier input waits; cli_poll then reads it, edits the line, cuts it into
 * words and runs the command. The tests register small commands that keep their words, and compare
 * these and the printed text. Lines marked with an exclamation mark are served by polls from a
 * heartbeat task, other lines by polls from the test itself. Nearly all of it runs on a simulated
 * clock; one test lets two real threads compete.
 */
#include "src/cli/command_line.h"

#include <gmock/gmock.h>

#include <atomic>
#include <random>
#include <thread>

#include "host/kernel/memory.h"
#include "src/cli/command_groups.h"
#include "src/cli/print/host_time.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"
#include "tests/support/machine_fixture.h"
#include "tests/support/stack_state.h"

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::StartsWith;

namespace {

std::vector<std::string> words;  // what the last command got

// Copies the words into strings, so a test can look at them after the command has returned. The
// group and the command itself aren't among them.
void record_words(uint32_t argc, char** argv) { words.assign(argv, argv + argc); }

class CommandLine : public MachineTest {
 protected:
  explicit CommandLine(const host::machine_options& options = simulated()) : MachineTest(options) {
    words.clear();
    reset_stack_state();
    // Memory has to be there before the first registration, because each command takes its entry
    // from it.
    EXPECT_TRUE(mem_use_segment(segment_, segment_size));
    EXPECT_EQ(MEM_Init(), 0u);
    cli_register_command("test", nullptr, "words", record_words, "Record the words");
    type("\n");
    text();
  }
  ~CommandLine() override { host::take_back_memory(segment_); }

  // Types the text and serves the command line until all of it is used up.
  void type(const std::string& input) {
    // Hands over at most 255 characters at a time and polls until each piece is accepted. An empty
    // input is accepted only when nothing waits any more, and the last poll serves what was read
    // by then.
    for (size_t i = 0; i < input.size(); i += 255) {
      while (cli_take_input(input.substr(i, 255).c_str()) != 0) cli_poll();
    }
    while (cli_take_input("") != 0) cli_poll();
    cli_poll();
  }
  // The output of a command, without the echo of what was typed.
  std::string run(const std::string& line) {
    text();
    type(line + "\r\n");
    const std::string all = text();
    // The echo ends with the first newline. If there is none, find gives npos, adding 1 makes it
    // 0, and the whole text is returned.
    return all.substr(all.find('\n') + 1);
  }

 private:
  static constexpr size_t segment_size = 16 << 20;
  // Initialized before the constructor's body, which already uses it.
  void* const segment_ = host::hand_out_memory(segment_size);
};

// The group "test" that the fixture has registered doesn't show up: help prints its own list of
// groups.
TEST_F(CommandLine, HelpListsTheCommands) {
  EXPECT_EQ(run("help"),
            "Available commands are:\n"
            "show              , log               , ahci              , nvme              \n"
            "swraid            , calc              , uart              , lreq              \n"
            "lu_cache          , power             , ris               , drive             \n"
            "phy               , ctrlr             , sensor            , services          \n"
            "resource          , bkgnd             , pci               , cache             \n"
            "pbsi              , mancab            , postmsg           \n"
            "\n"
            "Hints:\n"
            "   ! prefix forces execution in Heartbeat context (otherwise bkgnd).\n"
            "   Hit any key during lengthy serial output to abort.\n");
  // The name is shown in lower case, as words are converted before the lookup.
  EXPECT_EQ(run("Nonsense 1"), "   Unknown CLI command, nonsense\n");
}

TEST_F(CommandLine, CutsLinesIntoWords) {
  // Spaces and commas separate words and letters become lower case, but within quotes everything
  // stays as typed, even if the closing quote is missing. An exclamation mark at the end of a line
  // is an ordinary character.
  const struct {
    std::string line;
    std::vector<std::string> expected;
  } cases[] = {
      {"test words", {}},
      {"  TEST,,Words  One,, two", {"one", "two"}},
      {"test words name=\"A b, C\" D", {"name=\"A b, C\"", "d"}},
      {"test words \"Open Q", {"\"Open Q"}},
      {"test words a//b //", {"a//b", "//"}},
      {"test words now!", {"now!"}},
  };
  for (const auto& c : cases) {
    // Tells a command that ran without words from one that didn't run.
    words = {"not run"};
    EXPECT_EQ(run(c.line), "");
    EXPECT_EQ(words, c.expected) << c.line;
  }
  std::string many = "test words";
  // With the group and the command, 32 words are kept. So 30 of the 33 numbers arrive, 0 to 29.
  for (int i = 0; i < 33; ++i) many += " " + std::to_string(i);
  run(many);
  EXPECT_EQ(words.size(), 30u);
  EXPECT_EQ(words.back(), "29");
}

TEST_F(CommandLine, EditsLines) {
  // Backspace, DEL, cursor left and 0x1C each take away one character; tab, other control
  // characters, non-ASCII bytes and cursor right are ignored. A line holds 255 characters, so
  // after the 11 of "test words " 244 of the 300 remain. The first text is split in two because a
  // hex escape would otherwise swallow the c as a digit.
  const struct {
    std::string keys;
    std::vector<std::string> expected;
  } cases[] = {
      {"test words ab\x7F"
       "c\r\n",
       {"ac"}},
      {"test words abc\x1B[D\x1C\x08xy\n\r", {"xy"}},
      {"test words a\tb\x01\xC3\xA4\x1B[Cc\r", {"abc"}},
      {"\r\n\n\x08test words 1\n", {"1"}},
      {"test words 2\ntest words 3\n\x1B[A\x1B[A\r", {"2"}},  // up, up
      {"test words 4\nxxx\x1B[A\x1B[A\x1B[B\r", {"4"}},       // up, up, down
      {"test words 5\nxx\x1B[A\x1B[Btest words 6\n", {"6"}},  // up, down: an empty line
      {"test words " + std::string(300, 'x') + "\r", {std::string(244, 'x')}},
  };
  for (const auto& c : cases) {
    words = {"not run"};
    type(c.keys);
    EXPECT_EQ(words, c.expected) << testing::PrintToString(c.keys);
  }
}

TEST_F(CommandLine, AnAbortEndsWithItsCommand) {
  // The request to abort is already there when the line starts. It must be gone afterwards, or it
  // would cut short the output of later commands too.
  cli_abort_output = 1;
  run("test words");
  EXPECT_EQ(cli_abort_output, 0);
}

TEST_F(CommandLine, EchoesWhatIsTyped) {
  // Erasing on a terminal takes three characters: back, a space over the old one, and back again.
  type("ab\x7F");
  EXPECT_EQ(text(), "[00:00:00] ab\b \b");
  // Only the a is left, so the second backspace has nothing to erase and echoes nothing.
  type("\x08\x08\r");
  EXPECT_EQ(text(), "\b \b\n");
}

TEST_F(CommandLine, IgnoresComments) {
  EXPECT_EQ(cli_take_input("// Note\r"), 0u);
  // Printed by the call itself, without a poll.
  EXPECT_EQ(text(), "[00:00:00] // Note\r\n");
  EXPECT_EQ(cli_take_input("test words 1\r"), 0u) << "the comment wasn't queued";
  cli_poll();
  cli_poll();
  // A comment is also recognized on a later line of the input, where the poll meets it, and it
  // isn't looked up as a command.
  EXPECT_EQ(run("x\n//test"), "   Unknown CLI command, x\n[00:00:00] //test\n");
  EXPECT_THAT(run("x\n//t"), EndsWith("   Unknown CLI command, //t\n")) << "no comment";
}

// The host's text has no terminator, and nothing of an earlier chunk may follow it.
TEST_F(CommandLine, TakesTheDataOfARequest) {
  const auto request = std::make_unique<lreq_struct>();
  const auto send = [&](std::string_view chunk) {
    // Exactly as long as the text, so there is no zero byte behind it to stop at.
    const std::vector<char> data(chunk.begin(), chunk.end());
    request->transfer.sg = request->transfer.simple_array;
    request->transfer.sg_count = 1;
    request->transfer.simple_array[0].address = reinterpret_cast<uintptr_t>(data.data());
    request->transfer.simple_array[0].length = static_cast<uint32_t>(data.size());
    EXPECT_EQ(cli_pass_thru_input(request.get()), 0u);
    // Serves the chunk while its data still exists; the vector ends with this call.
    type("");
  };
  // Longer than the next chunk on purpose: if the old text weren't cut off, parts of it would
  // follow "test words 3".
  send("test words 1\ntest words 2\ntest nonsense\n");
  text();
  send("test words 3\n");
  EXPECT_EQ(text(), "[00:00:00] test words 3\n");
  EXPECT_THAT(words, ElementsAre("3"));
}

TEST_F(CommandLine, RefusesInputWhileEarlierInputWaits) {
  EXPECT_EQ(cli_pass_thru_input(nullptr), 1u);
  // One line and the start of another in a single input, which takes more than one poll to use up.
  EXPECT_EQ(cli_take_input("test words 1\n and a rest that is longer"), 0u);
  EXPECT_EQ(cli_take_input("test words 2\n"), 2u);
  cli_poll();
  EXPECT_THAT(words, ElementsAre("1"));
  EXPECT_EQ(cli_take_input("test words 2\n"), 2u) << "a rest is still to be read";
  cli_poll();
  // Erases from the unfinished line; what matters is that input is accepted again.
  EXPECT_EQ(cli_take_input("\x08\x08"), 0u);
  cli_poll();
}

// Registered first and then hidden by a later command of the same name, so it should never be seen
// to run.
void first_of_two(uint32_t, char**) { words = {"first"}; }

TEST_F(CommandLine, DispatchesByGroupAndSubgroup) {
  cli_register_command("hw", "board", "info", record_words, "Show the board");
  // The same name may exist within a subgroup and directly in the group, and even twice in the
  // same place.
  cli_register_command("hw", nullptr, "info", first_of_two, "Old info");
  cli_register_command("hw", "board", "ports", record_words, "Show the ports");
  cli_register_command("hw", nullptr, "info", record_words, "Info");
  run("hw board info 1 2");
  EXPECT_THAT(words, ElementsAre("1", "2"));
  run("hw info 3");
  EXPECT_THAT(words, ElementsAre("3")) << "the later one of two entries runs";

  // New commands are put in front, so the lists run from the last one registered to the first, and
  // a hidden one is still shown.
  const std::string all =
      "Available Commands:\n"
      " hw info : Info\n"
      " hw board ports : Show the ports\n"
      " hw info : Old info\n"
      " hw board info : Show the board\n";
  const std::string board =
      "hw board Commands:\n"
      " ports : Show the ports\n"
      " info : Show the board\n";
  EXPECT_EQ(run("hw"), all);
  // A command of a subgroup isn't found without naming the subgroup. As the line has no further
  // word to complain about, only the list comes.
  EXPECT_EQ(run("hw ports"), all);
  EXPECT_EQ(run("hw board"), board);
  EXPECT_EQ(run("hw board x"), "Unrecognized command x\n" + board);
  EXPECT_EQ(run("hw x ports"), "Unrecognized command ports\n" + all);
  EXPECT_EQ(run("power"), "Available Commands:\n");
}

TEST_F(CommandLine, GoesOnWithoutCommandsThatFindNoRoom) {
  // Empties the list but gives no memory back, so the room left is what the earlier entries
  // haven't used.
  cli_cmd_list = nullptr;  // the rooms' own commands take room, too
  // 418 entries just fit and the next one doesn't. It is reported by name and left out, and the
  // list stays usable.
  for (int i = 0; i < 418; ++i) cli_register_command("pbsi", nullptr, "x", record_words, "");
  EXPECT_EQ(text(), "");
  cli_register_command("pbsi", nullptr, "late", record_words, "");
  EXPECT_THAT(text(), EndsWith("Failed allocating cli meta struct for late\n"));
  EXPECT_THAT(run("pbsi late"), StartsWith("Available Commands:\n pbsi x : \n"));
}

void poll_once(uintptr_t) { cli_poll(); }

// Starts a task in the heartbeat's place of the task table that polls once. The short sleep lets
// it run to its end before the caller goes on.
void poll_from_heartbeat() {
  OS_thread_create(&task_thread_blocks[task_HEARTBEAT], "HEARTBEAT", poll_once, 0, 0, 0, 1);
  host::sleep_for(std::chrono::milliseconds(1));
}

void record_refusal(uint32_t, char**) {
  // The call not only answers but also prints the refusal that the test looks for.
  words = {cli_refused_in_forced_context() ? "refused" : "allowed"};
}

TEST_F(CommandLine, RunsMarkedLinesInTheHeartbeat) {
  cli_register_command("test", nullptr, "context", record_refusal, "");
  EXPECT_EQ(cli_take_input("!test context\n"), 0u);
  // A poll outside the heartbeat must leave the marked line alone.
  cli_poll();
  EXPECT_THAT(words, IsEmpty());
  poll_from_heartbeat();
  EXPECT_THAT(words, ElementsAre("refused"));
  EXPECT_THAT(text(),
              EndsWith("   Sorry that CLI command is disallowed in lock-up & forced contexts\n"));
  run("test context");
  EXPECT_THAT(words, ElementsAre("allowed"));
}

TEST_F(CommandLine, WarnsOnceWhenNobodyRunsALine) {
  // Two rounds show that the warning is given once for each line and not just once ever.
  for (const std::string line : {"1", "2"}) {
    while (cli_take_input(("test words " + line + "\n").c_str()) != 0) cli_poll();
    // This poll sees the waiting line first. After 14 seconds there is no warning yet, after 16
    // there is, and the second poll at that time adds no other.
    poll_from_heartbeat();
    host::sleep_for(std::chrono::seconds(14));
    text();
    poll_from_heartbeat();
    EXPECT_EQ(text(), "");
    host::sleep_for(std::chrono::seconds(2));
    poll_from_heartbeat();
    poll_from_heartbeat();
    EXPECT_EQ(
        text(),
        "[00:00:00] **Bkgnd hasn't started CLI command! (F)orce, (D)iscard, or keep waiting.\n");
    // The warning doesn't discard the line: it runs as soon as the background polls.
    cli_poll();
    EXPECT_THAT(words, ElementsAre(line));
  }
}

std::vector<std::string> after_lockup;

// What the halt loop does when a command has locked up the stack.
void lock_up(uint32_t, char**) {
  cli_poll();  // reads the end of the input that brought this line
  EXPECT_EQ(cli_take_input("test words 1\n"), 0u);
  // Without a lockup, a poll from inside a command must not start the next line.
  cli_poll();
  EXPECT_THAT(words, IsEmpty()) << "a second line began beside the running one";
  // From here on the outer command counts as lost, so the same poll now runs the waiting line.
  lockup_code = LOCKUP_CLI_FORCED_LOCKUP;
  cli_poll();
  after_lockup = words;
  // Taken back, so that the outer command line goes on as usual when this command returns.
  lockup_code = 0;
}

TEST_F(CommandLine, ServesLinesAfterALockUpInsideACommand) {
  cli_register_command("test", nullptr, "lockup", lock_up, "");
  run("test lockup");
  EXPECT_THAT(after_lockup, ElementsAre("1"));
}

class WallClockCommandLine : public CommandLine {
 protected:
  WallClockCommandLine() : CommandLine(on_wall_clock()) {}
};

// Atomic, as both tasks read and change it.
std::atomic<uint32_t> lines_run;

// Each line carries its number and the context it is meant for. The number must equal the count so
// far, which fails if a line is lost, run twice or overtaken.
void count_line(uint32_t argc, char** argv) {
  ASSERT_EQ(argc, 2u);
  EXPECT_EQ(std::string(argv[0]), std::to_string(lines_run));
  EXPECT_EQ(std::string(argv[1]), cli_heartbeat_line ? "heartbeat" : "background");
  ++lines_run;
}

constexpr uint32_t lines_sent = 150;

// Polls without a pause, so that both tasks reach for the same input as often as possible.
void poll_to_the_end(uintptr_t) {
  while (lines_run < lines_sent) cli_poll();
}

TEST_F(WallClockCommandLine, TwoTasksRunEachLineOnceAndInTheirOwnContext) {
  lines_run = 0;
  cli_register_command("test", nullptr, "count", count_line, "");
  machine.spawn("BKGND", [] { poll_to_the_end(0); });
  OS_thread_create(&task_thread_blocks[task_HEARTBEAT], "HEARTBEAT", poll_to_the_end, 0, 0, 0, 1);
  for (uint32_t i = 0; i < lines_sent; ++i) {
    const std::string number = std::to_string(i);
    // Every third line, beginning with 0, is for the heartbeat, so 50 of the 150 are, and the
    // context keeps changing.
    const std::string line =
        i % 3 ? "test count " + number + " background\n" : "!test count " + number + " heartbeat\n";
    while (cli_take_input(line.c_str()) != 0) std::this_thread::yield();
  }
  // Both tasks must have ended before the count is final.
  machine.join_spawned();
  EXPECT_EQ(lines_run, lines_sent);
}

TEST_F(CommandLine, SurvivesMalformedInput) {
  // Polls in both contexts, because a line that happens to start with an exclamation mark would
  // otherwise block the input for good.
  const auto serve = [](const std::string& input) {
    for (size_t i = 0; i < input.size(); i += 255) {
      while (cli_take_input(input.substr(i, 255).c_str()) != 0) {
        cli_poll();
        poll_from_heartbeat();
      }
    }
  };
  const std::string valid = "!hw board,info \"A b\" // 0x10\x1B[A\r\n";
  // Ends the line after each of its characters in turn, also in the middle of the quotes and of
  // the escape sequence.
  for (size_t length = 0; length <= valid.size(); ++length) serve(valid.substr(0, length) + "\n");
  serve(std::string(5000, '"') + "\n");
  // A fixed seed, so that a failure comes again in the next run.
  std::mt19937 random(1);
  const std::string alphabet = "\"\"//!!,, \t\r\n\x1B[ABD\x08\x7F\x80\xFFtesthelpshow=";
  for (int round = 0; round < 500; ++round) {
    std::string line(random() % 400, ' ');
    for (char& c : line) {
      // One character in four is any byte from 1 to 255. Zero is left out, since it would end the
      // C string early.
      c = random() % 4 ? alphabet[random() % alphabet.size()]
                       : static_cast<char>(random() % 255 + 1);
    }
    serve(line);
  }
  // Ends whatever half a line the last round left, so the next command starts on a line of its
  // own.
  serve("\n\n");
  serve("test words still here\n");
  serve("\n");
  type("");
  EXPECT_THAT(words, ElementsAre("still", "here"));
}

}  // namespace
