#include "host/console/status.h"

#include <algorithm>
#include <cstdio>

namespace console {

using namespace host;

namespace {

using table_row = std::vector<std::string>;

struct known_unit {
  uint8_t number;
  unit_layout layout;
  unit_status status;
};

std::vector<known_unit> all_units(Controller& controller) {
  std::vector<known_unit> units;
  for (uint8_t number = 0; number < most_units; number++) {
    Unit unit(controller, number);
    const unit_status status = unit.status();
    if (status.state == unit_state::no_answer) throw failure{"the controller doesn't answer"};
    if (const auto layout = unit.layout()) units.push_back({number, *layout, status});
  }
  return units;
}

// The columns are as wide as their longest cell.
std::vector<std::string> aligned(const std::vector<table_row>& rows) {
  std::vector<size_t> widths(rows[0].size());
  for (const table_row& row : rows) {
    for (size_t i = 0; i < row.size(); i++) widths[i] = std::max(widths[i], row[i].size());
  }
  std::vector<std::string> lines;
  for (const table_row& row : rows) {
    std::string line;
    for (size_t i = 0; i < row.size(); i++)
      line += row[i] + std::string(widths[i] - row[i].size() + 2, ' ');
    lines.push_back(line.substr(0, line.find_last_not_of(' ') + 1));
  }
  return lines;
}

void print(const std::vector<table_row>& rows) {
  for (const std::string& line : aligned(rows)) std::printf("%s\n", line.c_str());
}

std::string size_text(uint64_t bytes) { return std::to_string(bytes / MiB) + " MiB"; }

std::string list_text(const drive_set& disks) {
  std::string text;
  for (const unsigned disk : disks) text += (text.empty() ? "" : ",") + std::to_string(disk);
  return text.empty() ? "-" : text;
}

std::vector<table_row> unit_table(const std::vector<known_unit>& units) {
  std::vector<table_row> rows = {
      {"UNIT", "LEVEL", "SIZE", "STATE", "MEMBERS", "SPARES", "REBUILD"}};
  for (const auto& [number, layout, status] : units) {
    const std::optional<unsigned> percent = rebuilt_percent(layout, status);
    rows.push_back({std::to_string(number), name_of(layout.level),
                    size_text(layout.blocks * unit_block_size), name_of(status.state),
                    list_text(layout.members), list_text(layout.spares),
                    percent ? std::to_string(*percent) + "%" : "-"});
  }
  return rows;
}

// Empty when the unit has no use for the disk.
std::string role_in(const known_unit& unit, unsigned disk) {
  const auto in = [disk](uint32_t map) { return map >> disk & 1; };
  std::string role;
  if (std::ranges::count(unit.layout.members, disk)) {
    role = "member";
  } else if (in(unit.status.substitutes)) {
    role = "active spare";
  } else if (std::ranges::count(unit.layout.spares, disk)) {
    role = "spare";
  } else {
    return "";
  }
  role += " of unit " + std::to_string(unit.number);
  if (in(unit.status.failed)) return "failed " + role;
  return in(unit.status.rebuilding) ? role + " (to be rebuilt)" : role;
}

std::string roles_of(const std::vector<known_unit>& units, unsigned disk) {
  std::string roles;
  for (const known_unit& unit : units) {
    const std::string role = role_in(unit, disk);
    if (!role.empty()) roles += (roles.empty() ? "" : ", ") + role;
  }
  return roles.empty() ? "unused" : roles;
}

// None when the controller can't reach the disk.
std::optional<buffer> ask_disk(Controller& controller, unsigned disk, std::vector<uint8_t> cdb,
                               size_t length) {
  const buffer data(length);
  const reply answer =
      controller.run({.lun = drive_lun(static_cast<uint8_t>(disk)), .cdb = cdb, .data = data});
  if (!answer.good() && answer.command_status != command_underrun) return {};
  return data;
}

std::string model_of(Controller& controller, unsigned disk) {
  const auto inquiry = ask_disk(controller, disk, {0x12, 0, 0, 0, 36, 0}, 36);
  if (!inquiry) return "(missing)";
  const std::string model(reinterpret_cast<const char*>(inquiry->data()) + 16, 16);
  return model.substr(0, model.find_last_not_of(' ') + 1);
}

std::string size_of(Controller& controller, unsigned disk) {
  const auto capacity =
      ask_disk(controller, disk, {0x9E, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0}, 32);
  if (!capacity) return "-";
  const auto big_endian = [&](size_t at, size_t bytes) {
    uint64_t value = 0;
    while (bytes-- > 0) value = value << 8 | capacity->data()[at++];
    return value;
  };
  return size_text((big_endian(0, 8) + 1) * big_endian(8, 4));
}

}  // namespace

std::optional<unsigned> rebuilt_percent(const unit_layout& layout, const unit_status& status) {
  const uint64_t all = layout.blocks_per_drive;
  if (status.state != unit_state::rebuilding || all == 0) return {};
  return static_cast<unsigned>((all - std::min(all, status.blocks_left)) * 100 / all);
}

void status_command(session& session, words& line) {
  line.finish();
  Controller& controller = session.controller();
  const std::vector<known_unit> units = all_units(controller);
  print(unit_table(units));
  std::printf("\n");
  std::vector<table_row> disks = {{"DISK", "MODEL", "SIZE", "USE"}};
  for (unsigned disk = 0; disk < session.disk_count(); disk++) {
    disks.push_back({std::to_string(disk), model_of(controller, disk), size_of(controller, disk),
                     roles_of(units, disk)});
  }
  print(disks);
}

void print_unit_line(session& session, uint8_t number) {
  const std::vector<known_unit> units = all_units(session.controller());
  const auto unit = std::ranges::find(units, number, &known_unit::number);
  if (unit == units.end()) throw failure{"the controller doesn't know the unit"};
  std::printf("%s\n", aligned(unit_table(units))[1 + (unit - units.begin())].c_str());
}

}  // namespace console
