// A server with the controller in it, steered by one command a line: see `help`.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iostream>
#include <memory>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "host/driver/controller.h"

using namespace host;

namespace {

// The reason goes after "error: ".
struct failure {
  std::string reason;
};
struct wrong_usage {};

struct options {
  std::string directory = "./server";
  unsigned disks = 4;
  uint64_t disk_mib = 4096;
  clock_kind clock = clock_kind::wall;
  uint64_t seed = 1;
  std::string script;
};

using words = std::vector<std::string>;

uint64_t number(const std::string& text) {
  char* end;
  const uint64_t value = std::strtoull(text.c_str(), &end, 0);
  if (text.empty() || *end) throw failure{"not a number: " + text};
  return value;
}

std::vector<uint8_t> hex_bytes(const std::string& text) {
  std::vector<uint8_t> bytes;
  if (text.size() % 2) throw failure{"an odd number of hex digits: " + text};
  for (size_t i = 0; i < text.size(); i += 2) {
    const std::string pair = text.substr(i, 2);
    char* end;
    bytes.push_back(static_cast<uint8_t>(std::strtoul(pair.c_str(), &end, 16)));
    if (*end) throw failure{"not hex: " + text};
  }
  return bytes;
}

bool is_hex(const std::string& word) {
  return !word.empty() && word.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
}

std::vector<uint8_t> file_contents(const std::string& name) {
  std::ifstream file(name, std::ios::binary);
  if (!file) throw failure{"can't read " + name};
  return {std::istreambuf_iterator<char>(file), {}};
}

void print_bytes(const std::vector<uint8_t>& bytes, size_t first = 0) {
  for (size_t i = 0; i < bytes.size(); i++) {
    if (i % 16 == 0) std::printf("%s%04zX:", i ? "\n" : "", first + i);
    std::printf(" %02X", bytes[i]);
  }
  if (!bytes.empty()) std::printf("\n");
}

server_options server_with(const options& options) {
  server_options result{.machine = {.clock = options.clock, .seed = options.seed},
                        .directory = options.directory};
  if (options.disks > 14) throw failure{"the server has room for 14 disks"};
  if (options.disks > 8) {
    result.ahci = {{.board_id = board_8_6_split_a, .ports = 8},
                   {.board_id = board_8_6_split_b, .ports = 6, .implemented = 0x3F}};
  }
  result.disks.assign(options.disks, {.size = options.disk_mib * MiB});
  return result;
}

class console {
 public:
  explicit console(const options& options) : options_(options), server_(server_with(options)) {}

  void run_line(const std::string& line);
  // What happens at the end of the input.
  void finish() {
    if (controller_) stop();
  }

 private:
  struct entry {
    std::string_view name;
    const char* arguments;
    const char* does;
    void (console::*run)(const words&);
  };
  static const std::vector<entry> commands;

  Controller& controller() {
    if (!controller_) throw failure{"the controller is off"};
    return *controller_;
  }
  void start();
  void stop();

  void help(const words&);
  void start_command(const words&) { start(); }
  void stop_command(const words&) { stop(); }
  void power(const words& arguments);
  void cmd(const words& arguments);
  void cli(const words& arguments);
  void log(const words&) { std::fputs(controller().new_log().c_str(), stdout); }
  void sleep(const words& arguments);
  void eeprom(const words& arguments);
  void disk(const words& arguments);
  void no_units(const words&) { throw failure{"the controller has no units yet"}; }

  options options_;
  Server server_;
  std::unique_ptr<Controller> controller_;
  std::string rest_;  // the line after its first word, as typed
};

// In the order in which one needs them.
const std::vector<console::entry> console::commands = {
    {"help", "", "this list", &console::help},
    {"start", "", "starts the controller; returns when it is ready for commands",
     &console::start_command},
    {"stop", "", "the clean stop", &console::stop_command},
    {"power", "cut | on", "cuts the power at once, without warning; a new life", &console::power},
    {"cmd", "LUN CDB [in N] [out HEX... | @FILE] [nowait]",
     "a host command; LUN: ctlr, unit N, drive N or 16 hex digits", &console::cmd},
    {"cli", "TEXT", "a line for the debug command line", &console::cli},
    {"log", "", "the controller's log text since the last `log`", &console::log},
    {"read", "UNIT LBA COUNT [FILE]", "reads blocks of a unit", &console::no_units},
    {"write", "UNIT LBA COUNT FILE | pattern:N", "writes blocks of a unit", &console::no_units},
    {"check", "UNIT LBA COUNT pattern:N", "`ok`, or `differs at LBA n`", &console::no_units},
    {"disk",
     "N pull | insert | replace | bad LBA COUNT | good | hang | wake | slow MS | dump LBA COUNT | "
     "trace",
     "a drive's knobs, raw contents, and the commands it received", &console::disk},
    {"eeprom", "A4 | AC OFFSET COUNT", "raw bytes", &console::eeprom},
    {"sleep", "SECONDS", "on the controller's clock", &console::sleep},
};

void console::help(const words&) {
  for (const entry& entry : commands) {
    std::printf("%s %s\n    %s\n", entry.name.data(), entry.arguments, entry.does);
  }
}

void console::start() {
  if (controller_) throw failure{"the controller is on"};
  controller_ = std::make_unique<Controller>(server_);
  if (!controller_->start()) throw failure{"the controller doesn't get ready: see `log`"};
}

void console::stop() {
  const bool clean = controller().stop();
  controller_.reset();
  if (!clean) throw failure{"the controller doesn't stop"};
}

void console::power(const words& arguments) {
  if (arguments == words{"cut"}) {
    controller().cut_power();
    controller_.reset();
  } else if (arguments == words{"on"}) {
    start();
  } else {
    throw wrong_usage{};
  }
}

void console::cmd(const words& arguments) {
  command command;
  size_t at = 0;
  const auto next = [&]() -> const std::string& {
    if (at == arguments.size()) throw wrong_usage{};
    return arguments[at++];
  };

  if (const std::string& lun = next(); lun == "ctlr") {
    command.lun = controller_lun;
  } else if (lun == "unit") {
    command.lun = unit_lun(static_cast<uint8_t>(number(next())));
  } else if (lun == "drive") {
    command.lun = drive_lun(static_cast<uint8_t>(number(next())));
  } else if (const std::vector<uint8_t> bytes = hex_bytes(lun); bytes.size() == 8) {
    std::copy(bytes.begin(), bytes.end(), command.lun.begin());
  } else {
    throw failure{"a LUN is ctlr, unit N, drive N or 16 hex digits"};
  }
  for (; at < arguments.size() && is_hex(arguments[at]); at++) {
    for (uint8_t byte : hex_bytes(arguments[at])) command.cdb.push_back(byte);
  }
  if (command.cdb.empty() || command.cdb.size() > 16) throw failure{"a CDB has 1 to 16 bytes"};

  size_t in = 0;
  bool wait = true;
  while (at < arguments.size()) {
    const std::string word = next();
    if (word == "in") {
      in = number(next());
      command.data = buffer(in);
    } else if (word == "out") {
      std::vector<uint8_t> bytes;
      if (at < arguments.size() && arguments[at][0] == '@') {
        bytes = file_contents(next().substr(1));
      } else {
        for (; at < arguments.size() && is_hex(arguments[at]); at++) {
          for (uint8_t byte : hex_bytes(arguments[at])) bytes.push_back(byte);
        }
      }
      command.data = buffer(bytes);
    } else if (word == "nowait") {
      wait = false;
    } else {
      throw failure{"unknown word: " + word};
    }
  }

  if (!wait) {
    controller().submit(
        command, [](const reply& reply) { std::printf("later: %s\n", reply.text().c_str()); });
    return;
  }
  const reply reply = controller().run(command);
  std::printf("%s\n", reply.text().c_str());
  if (in > 0) print_bytes(command.data->bytes(in - std::min<size_t>(in, reply.residual)));
}

void console::cli(const words&) { std::fputs(controller().cli(rest_).c_str(), stdout); }

void console::eeprom(const words& arguments) {
  if (arguments.size() != 3) throw wrong_usage{};
  const uint64_t offset = number(arguments[1]);
  const uint64_t count = number(arguments[2]);
  if (offset > 8192 || count > 8192 - offset) throw failure{"an EEPROM has 8192 bytes"};
  host::eeprom* device = nullptr;
  if (arguments[0] == "A4") device = &server_.local_nvram();
  if (arguments[0] == "AC") device = &server_.bootstrap_nvram();
  if (!device) throw wrong_usage{};
  print_bytes(device->read_back(static_cast<uint32_t>(offset), static_cast<uint32_t>(count)),
              offset);
}

void console::disk(const words& arguments) {
  const auto argument = [&](size_t i) {
    if (i >= arguments.size()) throw wrong_usage{};
    return arguments[i];
  };
  const uint64_t index = number(argument(0));
  if (index >= options_.disks) throw failure{"no such disk: " + arguments[0]};
  host::disk& disk = server_.drive(static_cast<unsigned>(index));
  const auto blocks = [&] {
    const uint64_t first = number(argument(2));
    const uint64_t count = number(argument(3));
    if (first > disk.blocks() || count > disk.blocks() - first)
      throw failure{"the disk has " + std::to_string(disk.blocks()) + " blocks"};
    return std::pair(block{first}, count);
  };

  const std::string& what = argument(1);
  if (arguments.size() != (what == "bad" || what == "dump" ? 4 : what == "slow" ? 3 : 2)) {
    throw wrong_usage{};
  } else if (what == "pull") {
    disk.unplug();
  } else if (what == "insert") {
    if (disk.plugged()) throw failure{"the disk is in its place"};
    disk.plug();
  } else if (what == "replace") {
    disk.replace();
  } else if (what == "bad") {
    const auto [first, count] = blocks();
    disk.make_unreadable(first, count);
  } else if (what == "good") {
    disk.heal();
  } else if (what == "hang") {
    disk.hang();
  } else if (what == "wake") {
    disk.wake();
  } else if (what == "slow") {
    disk.delay(std::chrono::milliseconds(number(arguments[2])));
  } else if (what == "dump") {
    const auto [first, count] = blocks();
    print_bytes(disk.dump(first, count), first.number * disk.block_size());
  } else if (what == "trace") {
    for (const received_command& command : disk.trace()) {
      std::printf("%.6f %02X lba=%llu count=%u\n",
                  std::chrono::duration<double>(command.time).count(), command.opcode,
                  static_cast<unsigned long long>(command.lba), command.count);
    }
  } else {
    throw wrong_usage{};
  }
}

void console::sleep(const words& arguments) {
  if (arguments.size() != 1) throw wrong_usage{};
  sleep_for(std::chrono::seconds(number(arguments[0])));
}

void console::run_line(const std::string& line) {
  std::istringstream stream(line);
  words arguments;
  std::string name;
  if (!(stream >> name) || name[0] == '#') return;
  rest_.clear();
  std::getline(stream >> std::ws, rest_);
  std::istringstream rest(rest_);
  for (std::string word; rest >> word;) arguments.push_back(word);

  const auto found = std::ranges::find(commands, name, &entry::name);
  if (found == commands.end()) throw failure{"unknown command: " + name};
  try {
    (this->*found->run)(arguments);
  } catch (wrong_usage) {
    throw failure{"usage: " + name + " " + found->arguments};
  }
}

options read_options(int argc, char** argv) {
  options options;
  for (int i = 1; i < argc; i++) {
    const std::string word = argv[i];
    const auto value = [&]() -> std::string {
      if (++i == argc) throw failure{word + " needs a value"};
      return argv[i];
    };
    if (word == "--dir") {
      options.directory = value();
    } else if (word == "--disks") {
      options.disks = static_cast<unsigned>(number(value()));
    } else if (word == "--size") {
      options.disk_mib = number(value());
    } else if (word == "--clock") {
      const std::string clock = value();
      if (clock != "wall" && clock != "simulated") throw failure{"--clock wall or simulated"};
      options.clock = clock == "wall" ? clock_kind::wall : clock_kind::simulated;
    } else if (word == "--seed") {
      options.seed = number(value());
    } else if (word[0] == '-' || !options.script.empty()) {
      throw failure{
          "usage: ./run [--dir DIR] [--disks N] [--size MIB] [--clock wall|simulated] "
          "[--seed N] [SCRIPT]"};
    } else {
      options.script = word;
    }
  }
  return options;
}

int report(const failure& failure) {
  std::printf("error: %s\n", failure.reason.c_str());
  return 1;
}

}  // namespace

int main(int argc, char** argv) try {
  const options options = read_options(argc, argv);
  std::ifstream script(options.script);
  if (!options.script.empty() && !script) throw failure{"can't read " + options.script};
  std::istream& input = options.script.empty() ? std::cin : script;

  console console(options);
  console.run_line("start");
  for (std::string line; std::getline(input, line); std::fflush(stdout)) {
    try {
      console.run_line(line);
    } catch (const failure& failure) {
      report(failure);
      if (!options.script.empty()) return 1;
    }
  }
  console.finish();
  return 0;
} catch (const failure& failure) {
  return report(failure);
} catch (const std::exception& error) {
  return report({error.what()});
}
