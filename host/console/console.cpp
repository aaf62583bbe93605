// A server with the controller in it, steered by one command a line: see `help`.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <sstream>

#include "host/console/server_commands.h"
#include "host/console/status.h"
#include "host/console/unit_commands.h"

namespace console {
namespace {

constexpr const char* usage =
    "usage: ./run [--dir DIR] [--disks N] [--size MIB] [--backplane carriers|tarvo|none] "
    "[--clock wall|simulated] [--seed N] [SCRIPT]";
constexpr const char* options_help = R"(
  --dir DIR    where the disks, the settings and the log are kept: ./server
  --disks N    how many disks the server has, up to 14: those that DIR has, at first 4
  --size MIB   of each new disk: 4096
  --backplane  what the disks sit in: carriers with LEDs, the same with one microcontroller for
               all (tarvo), or none
  --clock      wall: as you live; simulated: time jumps when the server would only wait
  --seed N     of the simulated clock's choices
  SCRIPT       a file of commands; it ends with status 1 at the first that fails

In the console, `help` lists its commands.)";

struct command_entry {
  std::string_view name;
  const char* arguments;
  const char* does;
  void (*run)(session& session, words& line);
  const char* details = nullptr;  // for `help COMMAND`
};

void help_command(session&, words&);

// In the order in which one needs them.
constexpr command_entry commands[] = {
    {"help", "[COMMAND]", "this list, or all about one command", help_command},
    {"status", "", "the units and the disks", status_command,
     "SYNCED tells whether a unit's parity, or its equal copies, have been made yet: that begins\n"
     "after its first write. CACHE tells whether the controller's cache serves the unit.\n"
     "LEDS are those lit at the disk's bay.\n"
     "A rebuild waits for quiet moments. `cli set rebuild_priority 1` lets it go on under load;\n"
     "from 65 to 118 it holds other reads and writes back more and more."},
    {"create",
     "UNIT raid0 | raid1 | raid5 DISKS [strip BLOCKS] [size MIB] [spare DISKS] [nocache] [anyway]",
     "makes a unit; DISKS like 0,1,2 or 0-3; strip 128 and the largest size by default",
     create_command,
     "raid1 with four or more disks mirrors pairs of them. The unit gets the first gap on its "
     "disks\n"
     "that is large enough, and without a size the largest one. A block has 512 bytes.\n"
     "With `anyway` it also takes disks that no unit uses, but that have a part of one."},
    {"spare", "UNIT DISKS [anyway] | none", "gives a unit these spares, and no others",
     spare_command,
     "A spare takes over when a member fails, until that one has been replaced.\n"
     "An unused disk takes the place of a spare that is missing at a start."},
    {"write", "UNIT LBA COUNT FILE | pattern:N",
     "writes blocks of a unit; zeros follow a short file", write_command},
    {"read", "UNIT LBA COUNT [FILE]", "reads blocks of a unit", read_command},
    {"check", "UNIT LBA COUNT pattern:N", "`ok`, or fails with `differs at LBA n`", check_command},
    {"sync", "UNIT", "makes what was written durable, also with the disks' caches on",
     sync_command},
    {"disk",
     "N pull | insert | replace | swap | bad LBA COUNT | good | hang | wake | slow MS | "
     "dump LBA COUNT | trace",
     "a drive's knobs, raw contents, and the commands it received", disk_command,
     "  pull             takes the disk out of its bay; insert puts it back\n"
     "  replace          puts a new, empty disk in its place, and throws the old one away:\n"
     "                   no swap brings that back\n"
     "  swap             the same, but lays the old disk aside; the next swap puts it back, and\n"
     "                   lays the new one aside\n"
     "  bad LBA COUNT    makes blocks unreadable, until they are written again; good heals them "
     "all\n"
     "  hang             the disk answers no command any more, until wake\n"
     "  slow MS          every command takes that much longer; 0 ends it\n"
     "  dump LBA COUNT   what the disk itself holds, whatever the controller makes of it\n"
     "  trace            the latest commands that the disk received: seconds, opcode, place"},
    {"wait", "UNIT ok | degraded | rebuilding | failed [SECONDS]",
     "until the unit is in that state", wait_command,
     "It fails when the time is up, and when the unit has failed for good.\n"
     "Without a time it waits for ever."},
    {"events", "", "what has happened since the last `events`, in the controller's words",
     events_command},
    {"accept", "UNIT [anyway]", "declares good whatever the exchanged disks of a failed unit hold",
     accept_command,
     "Do so once `status` says that the unit's newest data is all there. Then check the data, and\n"
     "exchange the disks that `status` still calls failed. If it names a disk that is missing:\n"
     "  1. Switch the power off: `stop`, or `power cut`.\n"
     "  2. Take out the new disks that were tried since. Put its own back, each into its own bay.\n"
     "  3. Start.\n"
     "With `anyway` the unit goes on without that disk, from data that may be old or damaged.\n"
     "docs/recovery.md says more."},
    {"delete", "UNIT", "deletes a unit and with it its data", delete_command},
    {"power", "cut | on", "cuts the power without warning; on is the same as `start`",
     power_command},
    {"stop", "", "the clean stop", stop_command},
    {"start", "", "starts the controller; returns when it is ready for commands", start_command},
    {"log", "", "the controller's log text since the last `log`", log_command},
    {"cli", "TEXT", "a line for the debug command line", cli_command},
    {"cmd", "LUN CDB [in N] [out HEX... | @FILE] [message] [nowait]",
     "a host command; LUN: ctlr, unit N, drive N or 16 hex digits", cmd_command},
    {"mailbox", "LUN CDB [in N] [out HEX... | @FILE]",
     "the same from the server's management processor; takes up to 25 seconds", mailbox_command},
    {"eeprom", "A4 | AC OFFSET COUNT", "raw bytes", eeprom_command},
    {"sleep", "SECONDS", "on the controller's clock", sleep_command},
    {"quit", "", "the clean stop, like the end of the input", quit_command},
    {"exit", "", "the same", quit_command},
};

const command_entry& command_named(const std::string& name) {
  const auto found = std::ranges::find(commands, name, &command_entry::name);
  if (found == std::end(commands))
    throw failure{"unknown command: " + name + " (`help` lists them)"};
  return *found;
}

void print_help(const command_entry& entry) {
  std::printf("%s %s\n    %s\n", entry.name.data(), entry.arguments, entry.does);
}

void help_command(session&, words& line) {
  if (line.empty()) {
    for (const command_entry& entry : commands) print_help(entry);
    return;
  }
  const command_entry& entry = command_named(line.next());
  line.finish();
  print_help(entry);
  if (entry.details) std::printf("\n%s\n", entry.details);
}

void run_line(session& session, const std::string& line) {
  std::istringstream stream(line);
  std::string name, rest;
  if (!(stream >> name) || name[0] == '#') return;
  std::getline(stream >> std::ws, rest);
  const command_entry& entry = command_named(name);
  try {
    words arguments(rest);
    entry.run(session, arguments);
  } catch (wrong_usage) {
    throw failure{"usage: " + name + " " + entry.arguments};
  }
}

// False when the code failed.
template <class Code>
bool reporting_failure(Code code) {
  try {
    code();
    return true;
  } catch (const failure& failure) {
    std::printf("error: %s\n", interrupted() ? "interrupted" : failure.reason.c_str());
  } catch (const std::exception& error) {
    std::printf("error: %s\n", error.what());
  }
  return false;
}

struct options {
  session_options session;
  std::string script;
  bool wants_help = false;
};

host::backplane_kind backplane_named(const std::string& name) {
  if (name == "carriers") return host::backplane_kind::carriers;
  if (name == "tarvo") return host::backplane_kind::tarvo;
  if (name == "none") return host::backplane_kind::none;
  throw failure{"--backplane carriers, tarvo or none"};
}

options read_options(int argc, char** argv) {
  constexpr uint64_t most_disks = 14;
  constexpr uint64_t largest_disk_mib = 16 << 20;
  constexpr uint64_t smallest_disk_mib = 64;  // half of it is the controller's own
  options options;
  for (int i = 1; i < argc; i++) {
    const std::string word = argv[i];
    const auto value = [&]() -> std::string {
      if (++i == argc) throw failure{word + " needs a value"};
      return argv[i];
    };
    if (word == "--help" || word == "-h") {
      options.wants_help = true;
    } else if (word == "--dir") {
      options.session.directory = value();
    } else if (word == "--disks") {
      options.session.disks = static_cast<unsigned>(number(value(), most_disks));
    } else if (word == "--size") {
      options.session.disk_mib = number(value(), largest_disk_mib);
      if (options.session.disk_mib < smallest_disk_mib) {
        throw failure{"a disk has " + std::to_string(smallest_disk_mib) + " MiB at least"};
      }
    } else if (word == "--backplane") {
      options.session.backplanes = backplane_named(value());
    } else if (word == "--clock") {
      const std::string clock = value();
      if (clock != "wall" && clock != "simulated") throw failure{"--clock wall or simulated"};
      options.session.clock =
          clock == "wall" ? host::clock_kind::wall : host::clock_kind::simulated;
    } else if (word == "--seed") {
      options.session.seed = number(value());
    } else if (word[0] == '-' || !options.script.empty()) {
      throw failure{usage};
    } else {
      options.script = word;
    }
  }
  return options;
}

// A script ends at its first failure, other input goes on. False when a line failed.
bool run_lines(session& session, std::istream& input, bool is_script) {
  bool all_good = true;
  for (std::string line; !session.quitting && !interrupted() && std::getline(input, line);) {
    if (reporting_failure([&] { run_line(session, line); })) continue;
    all_good = false;
    if (is_script) break;
  }
  return all_good && !interrupted();
}

// Ctrl-C only ends the running command.
void talk(session& session) {
  while (!session.quitting && !asked_to_terminate()) {
    std::printf("> ");
    std::fflush(stdout);
    std::string line;
    if (std::getline(std::cin, line)) {
      reporting_failure([&] { run_line(session, line); });
    } else {
      std::printf("\n");
      if (!interrupted()) return;  // the end of the input
      std::cin.clear();
      std::clearerr(stdin);
    }
    if (!asked_to_terminate()) forget_interrupts();
  }
}

bool run(const options& options) {
  const bool is_script = !options.script.empty();
  std::ifstream script(options.script);
  if (is_script && !script) throw failure{"can't read " + options.script};
  const bool on_terminal = !is_script && isatty(STDIN_FILENO);

  catch_interrupts();
  session session(options.session);
  if (on_terminal) {
    std::printf("Starting the controller with %u disks in %s ...\n", session.disk_count(),
                options.session.directory.c_str());
  }
  const bool started = reporting_failure([&] { session.start(); });
  if (started && on_terminal) std::printf("Ready. `help` lists the commands, `quit` ends.\n");
  bool all_good = started;
  if (on_terminal) {
    talk(session);
    all_good = true;
  } else if (started) {
    all_good = run_lines(session, is_script ? script : std::cin, is_script);
  }
  // Whoever asks a program to terminate doesn't wait long for it.
  const auto patience =
      asked_to_terminate() ? std::chrono::seconds(10) : std::chrono::seconds(3600);
  forget_interrupts();
  if (session.is_on()) session.stop(patience);
  return all_good;
}

}  // namespace
}  // namespace console

int main(int argc, char** argv) {
  bool all_good = false;
  console::reporting_failure([&] {
    const console::options options = console::read_options(argc, argv);
    if (options.wants_help) std::printf("%s\n%s\n", console::usage, console::options_help);
    all_good = options.wants_help || console::run(options);
  });
  return all_good ? 0 : 1;
}
