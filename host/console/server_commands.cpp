#include "host/console/server_commands.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "src/base/management_codes.h"

namespace console {

using namespace host;
using namespace std::chrono_literals;

namespace {

constexpr uint64_t largest_buffer = 64 * MiB;
constexpr uint64_t longest_time = 1'000'000;  // seconds or milliseconds

lun_address read_lun(words& line) {
  const std::string& word = line.next();
  if (word == "ctlr") return controller_lun;
  if (word == "unit") return unit_lun(static_cast<uint8_t>(line.next_number(UINT8_MAX)));
  if (word == "drive") return drive_lun(static_cast<uint8_t>(line.next_number(UINT8_MAX)));
  lun_address lun;
  if (!is_hex(word) || word.size() != 2 * lun.size()) {
    throw failure{"a LUN is ctlr, unit N, drive N or 16 hex digits"};
  }
  std::ranges::copy(hex_bytes(word), lun.begin());
  return lun;
}

std::vector<uint8_t> read_outgoing_data(words& line) {
  std::vector<uint8_t> bytes = line.take_hex();
  if (!bytes.empty() || line.empty()) return bytes;
  const std::string& word = line.next();
  if (word[0] != '@') throw wrong_usage{};
  return file_contents(word.substr(1));
}

void print_reply(const char* prefix, const reply& answer) {
  std::printf("%s%s\n", prefix, answer.text().c_str());
  if (!answer.sense.empty()) std::printf("%s\n", sense_in_words(answer).c_str());
}

std::pair<block, uint64_t> read_block_range(words& line, const disk& disk) {
  const uint64_t first = line.next_number();
  const uint64_t count = line.next_number();
  line.finish();
  if (first > disk.blocks() || count > disk.blocks() - first) {
    throw failure{"the disk has " + std::to_string(disk.blocks()) + " blocks"};
  }
  return {block{first}, count};
}

void print_trace(disk& disk) {
  for (const received_command& command : disk.trace()) {
    std::printf("%.6f %02X lba=%llu count=%u\n",
                std::chrono::duration<double>(command.time).count(), command.opcode,
                static_cast<unsigned long long>(command.lba), command.count);
  }
}

// The new disk has none of the other one's faults.
void put_in_other_disk(disk& disk, bool keeps_this_one) {
  disk.unplug();
  disk.wake();
  disk.delay({});
  keeps_this_one ? disk.swap() : disk.replace();
}

void turn_knob(disk& disk, const std::string& knob) {
  if (knob == "pull") return disk.unplug();
  if (knob == "replace") return put_in_other_disk(disk, false);
  if (knob == "swap") return put_in_other_disk(disk, true);
  if (knob == "good") return disk.heal();
  if (knob == "hang") return disk.hang();
  if (knob == "wake") return disk.wake();
  if (knob == "trace") return print_trace(disk);
  if (knob != "insert") throw wrong_usage{};
  if (disk.plugged()) throw failure{"the disk is in its place"};
  disk.plug();
}

struct typed_command {
  host::command command;
  size_t in = 0;
  bool waits = true;
};

typed_command read_command(words& line) {
  typed_command typed = {.command = {.lun = read_lun(line), .cdb = line.take_hex()}};
  if (typed.command.cdb.empty() || typed.command.cdb.size() > 16) {
    throw failure{"a CDB has 1 to 16 bytes"};
  }
  while (!line.empty()) {
    if (line.take("in")) {
      typed.in = line.next_number(largest_buffer);
      typed.command.data = buffer(typed.in);
    } else if (line.take("out")) {
      typed.command.data = buffer(read_outgoing_data(line));
    } else if (line.take("message")) {
      typed.command.type = 1;
    } else if (line.take("nowait")) {
      typed.waits = false;
    } else {
      throw failure{"unknown word: " + line.next()};
    }
  }
  return typed;
}

void print_answer(const typed_command& typed, const reply& answer) {
  print_reply("", answer);
  const bool filled = answer.good() || answer.command_status == command_underrun;
  if (typed.in == 0 || !filled) return;
  print_bytes(typed.command.data->bytes(typed.in - std::min<size_t>(typed.in, answer.residual)));
}

}  // namespace

void print_bytes(const std::vector<uint8_t>& bytes, size_t first) {
  for (size_t i = 0; i < bytes.size(); i++) {
    if (i % 16 == 0) std::printf("%s%04zX:", i ? "\n" : "", first + i);
    std::printf(" %02X", bytes[i]);
  }
  if (!bytes.empty()) std::printf("\n");
}

void start_command(session& session, words& line) {
  line.finish();
  session.start();
}

void stop_command(session& session, words& line) {
  line.finish();
  session.stop();
}

void quit_command(session& session, words& line) {
  line.finish();
  session.quitting = true;
}

void power_command(session& session, words& line) {
  const std::string& what = line.next();
  line.finish();
  if (what == "cut") return session.cut_power();
  if (what == "on") return session.start();
  throw wrong_usage{};
}

void cmd_command(session& session, words& line) {
  const typed_command typed = read_command(line);
  if (!typed.waits) {
    return session.controller().submit(typed.command,
                                       [](const reply& answer) { print_reply("later: ", answer); });
  }
  print_answer(typed, session.controller().run(typed.command));
}

void mailbox_command(session& session, words& line) {
  const typed_command typed = read_command(line);
  if (!typed.waits) throw wrong_usage{};
  session.controller();  // a failure while it is off
  management_processor& processor = *session.server().processor();
  if (typed.command.data && typed.command.data->size() > processor.data_room()) {
    throw failure{"the mailbox has room for " + std::to_string(processor.data_room()) + " bytes"};
  }
  const std::optional<reply> answer = processor.run(typed.command);
  if (!answer) throw failure{"the controller doesn't answer"};
  print_answer(typed, *answer);
}

void cli_command(session& session, words& line) {
  std::fputs(session.controller().cli(line.as_typed()).c_str(), stdout);
}

void log_command(session& session, words& line) {
  line.finish();
  std::fputs(session.new_log().c_str(), stdout);
}

// The controller keeps the events since its start for the first who asks.
void events_command(session& session, words& line) {
  line.finish();
  constexpr uint8_t answer_at_once = 1;
  constexpr size_t length = 512, class_at = 4, text_at = 0x4A, text_length = 80, time_at = 0;
  for (buffer data(length);;) {
    const reply answer =
        session.controller().read_management(BMIC_NOTIFY_ON_EVENT, data, {0, 0, 0, answer_at_once});
    if (!answer.good()) throw failure{sense_in_words(answer)};
    const uint8_t* const event = data.data();
    if (event[class_at] == 0 && event[class_at + 2] == 0) return;  // there is no other
    uint32_t seconds;
    std::memcpy(&seconds, event + time_at, sizeof seconds);
    const std::string text(reinterpret_cast<const char*>(event) + text_at, text_length);
    std::printf("%02u:%02u:%02u  %s\n", seconds / 3600, seconds / 60 % 60, seconds % 60,
                text.c_str());
  }
}

void disk_command(session& session, words& line) {
  const uint64_t index = line.next_number();
  if (index >= session.disk_count()) throw failure{"no such disk: " + std::to_string(index)};
  disk& disk = session.server().drive(static_cast<unsigned>(index));
  if (line.take("bad")) {
    const auto [first, count] = read_block_range(line, disk);
    disk.make_unreadable(first, count);
  } else if (line.take("dump")) {
    const auto [first, count] = read_block_range(line, disk);
    if (count > largest_buffer / disk.block_size()) throw failure{"a dump has 64 MiB at most"};
    print_bytes(disk.dump(first, count), first.number * disk.block_size());
  } else if (line.take("slow")) {
    const std::chrono::milliseconds time(line.next_number(longest_time));
    line.finish();
    disk.delay(time);
  } else {
    const std::string& knob = line.next();
    line.finish();
    turn_knob(disk, knob);
  }
}

void eeprom_command(session& session, words& line) {
  constexpr uint32_t size = eeprom_shape{}.size;
  const std::string& address = line.next();
  const auto offset = static_cast<uint32_t>(line.next_number(size));
  const auto count = static_cast<uint32_t>(line.next_number(size - offset));
  line.finish();
  if (address != "A4" && address != "AC") throw wrong_usage{};
  Server& server = session.server();
  eeprom& device = address == "A4" ? server.local_nvram() : server.bootstrap_nvram();
  print_bytes(device.read_back(offset, count), offset);
}

void sleep_command(session&, words& line) {
  const uint64_t seconds = line.next_number(longest_time);
  line.finish();
  for (uint64_t tenths = 0; tenths < 10 * seconds; tenths++) {
    fail_if_interrupted();
    sleep_for(100ms);
  }
}

}  // namespace console
