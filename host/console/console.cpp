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
    "usage: ./run [--dir DIR] [--disks N] [--size MIB] [--clock wall|simulated] [--seed N] "
    "[SCRIPT]";

struct command_entry {
  std::string_view name;
  const char* arguments;
  const char* does;
  void (*run)(session& session, words& line);
};

void help_command(session&, words&);

// In the order in which one needs them.
constexpr command_entry commands[] = {
    {"help", "", "this list", help_command},
    {"status", "", "the units and the disks", status_command},
    {"create", "UNIT raid0 | raid1 | raid5 DISKS [strip BLOCKS] [size MIB] [spare DISKS] [nocache]",
     "makes a unit; DISKS like 0,1,2 or 0-3; strip 128 and the largest size by default",
     create_command},
    {"write", "UNIT LBA COUNT FILE | pattern:N",
     "writes blocks of a unit; zeros follow a short file", write_command},
    {"read", "UNIT LBA COUNT [FILE]", "reads blocks of a unit", read_command},
    {"check", "UNIT LBA COUNT pattern:N", "`ok`, or `differs at LBA n`", check_command},
    {"sync", "UNIT", "makes what was written durable, also with the disks' caches on",
     sync_command},
    {"disk",
     "N pull | insert | replace | bad LBA COUNT | good | hang | wake | slow MS | dump LBA COUNT | "
     "trace",
     "a drive's knobs, raw contents, and the commands it received", disk_command},
    {"wait", "UNIT ok | degraded | rebuilding | failed [SECONDS]",
     "until the unit is in that state", wait_command},
    {"accept", "UNIT", "declares good whatever the exchanged disks of a failed unit hold",
     accept_command},
    {"delete", "UNIT", "deletes a unit and with it its data", delete_command},
    {"power", "cut | on", "cuts the power at once, without warning; a new life", power_command},
    {"stop", "", "the clean stop", stop_command},
    {"start", "", "starts the controller; returns when it is ready for commands", start_command},
    {"log", "", "the controller's log text since the last `log`", log_command},
    {"cli", "TEXT", "a line for the debug command line", cli_command},
    {"cmd", "LUN CDB [in N] [out HEX... | @FILE] [nowait]",
     "a host command; LUN: ctlr, unit N, drive N or 16 hex digits", cmd_command},
    {"eeprom", "A4 | AC OFFSET COUNT", "raw bytes", eeprom_command},
    {"sleep", "SECONDS", "on the controller's clock", sleep_command},
    {"quit", "", "the clean stop, like the end of the input", quit_command},
};

void help_command(session&, words&) {
  for (const command_entry& entry : commands) {
    std::printf("%s %s\n    %s\n", entry.name.data(), entry.arguments, entry.does);
  }
}

void run_line(session& session, const std::string& line) {
  std::istringstream stream(line);
  std::string name, rest;
  if (!(stream >> name) || name[0] == '#') return;
  std::getline(stream >> std::ws, rest);
  const auto found = std::ranges::find(commands, name, &command_entry::name);
  if (found == std::end(commands))
    throw failure{"unknown command: " + name + " (`help` lists them)"};
  try {
    words arguments(rest);
    found->run(session, arguments);
  } catch (wrong_usage) {
    throw failure{"usage: " + name + " " + found->arguments};
  }
}

// False when the code failed.
template <class Code>
bool reporting_failure(Code code) {
  try {
    code();
    return true;
  } catch (const failure& failure) {
    std::printf("error: %s\n", failure.reason.c_str());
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

options read_options(int argc, char** argv) {
  constexpr uint64_t most_disks = 14;
  constexpr uint64_t largest_disk_mib = 16 << 20;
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

// A script ends at its first failure; false then.
bool run_lines(session& session, std::istream& input, bool is_script, bool on_terminal) {
  for (std::string line; !session.quitting && !interrupted();) {
    if (on_terminal) std::printf("> ");
    std::fflush(stdout);
    if (!std::getline(input, line)) break;
    if (!reporting_failure([&] { run_line(session, line); }) && is_script) return false;
  }
  if (on_terminal && !session.quitting) std::printf("\n");
  return !interrupted();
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
  const bool all_good = (started || on_terminal) &&
                        run_lines(session, is_script ? script : std::cin, is_script, on_terminal);
  if (session.is_on()) session.stop();
  return all_good;
}

}  // namespace
}  // namespace console

int main(int argc, char** argv) {
  bool all_good = false;
  console::reporting_failure([&] {
    const console::options options = console::read_options(argc, argv);
    if (options.wants_help)
      std::printf("%s\nIn the console, `help` lists its commands.\n", console::usage);
    all_good = options.wants_help || console::run(options);
  });
  return all_good ? 0 : 1;
}
