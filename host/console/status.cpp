#include "host/console/status.h"

#include <algorithm>
#include <cstdio>

#include "src/base/management_codes.h"

namespace console {

using namespace host;

namespace {

using table_row = std::vector<std::string>;

struct known_unit {
  uint8_t number;
  unit_layout layout;
  unit_status status;
  bool synced;  // its parity or equal copies have been made
};

uint64_t little_endian(const buffer& data, size_t at, size_t bytes) {
  uint64_t value = 0;
  while (bytes-- > 0) value = value << 8 | data.data()[at + bytes];
  return value;
}

std::vector<known_unit> all_units(Controller& controller) {
  std::vector<known_unit> units;
  for (uint8_t number = 0; number < most_units; number++) {
    Unit unit(controller, number);
    const unit_status status = unit.status();
    const std::optional<scan_report> scans = unit.scans();
    if (status.state == unit_state::no_answer || !scans) {
      throw failure{"the controller doesn't answer"};
    }
    if (const auto layout = unit.layout()) {
      units.push_back({number, *layout, status, scans->initialised});
    }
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
  std::vector<table_row> rows = {{"UNIT", "LEVEL", "SIZE", "STATE", "MEMBERS", "SPARES", "REBUILD",
                                  "STRIP", "CACHE", "SYNCED"}};
  for (const auto& [number, layout, status, synced] : units) {
    const std::optional<unsigned> percent = rebuilt_percent(layout, status);
    rows.push_back({std::to_string(number), name_of(layout.level),
                    size_text(layout.blocks * unit_block_size), name_of(status.state),
                    list_text(layout.members), list_text(layout.spares),
                    percent ? std::to_string(*percent) + "%" : "-", std::to_string(layout.strip),
                    layout.cached ? "on" : "off",
                    layout.level == raid_level::raid0 ? "-"
                    : synced                          ? "yes"
                                                      : "not yet"});
  }
  return rows;
}

// The log's last line about `subject`, without its time and severity.
std::string last_line_about(const std::string& subject, const std::string& log) {
  constexpr std::string_view severity = "WARNING: ";
  const size_t found = log.rfind(subject);
  if (found == log.npos) return "";
  const size_t begin = log.rfind(severity, found) + severity.size();
  return log.substr(begin, log.find('\n', found) - begin);
}

// Why the controller doesn't use a disk that is in its bay. Empty for one that has just come.
std::string objection_to(unsigned disk, const std::string& log) {
  const std::string name = (disk < 10 ? "D00" : "D0") + std::to_string(disk);
  const size_t last_removal = log.rfind("hot removal " + name);
  return last_line_about("WARNING: " + name,
                         log.substr(last_removal == log.npos ? 0 : last_removal));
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

std::string bay_of(const std::optional<backplane::place>& place) {
  return place ? std::to_string(place->number) : "-";
}

std::string lit_leds(const std::optional<backplane::place>& place) {
  struct led_name {
    bay_led led;
    const char* name;
  };
  constexpr led_name names[] = {
      {led_online, "online"},         {led_rebuilding, "rebuilding"},
      {led_fault, "fault"},           {led_predicted_failure, "will fail"},
      {led_do_not_remove, "keep in"}, {led_locate, "locate"}};
  std::string lit;
  for (const auto& [led, name] : names)
    if (place && place->leds & led) lit += (lit.empty() ? "" : ", ") + std::string(name);
  return lit.empty() ? "-" : lit;
}

}  // namespace

std::optional<unsigned> rebuilt_percent(const unit_layout& layout, const unit_status& status) {
  const uint64_t all = layout.blocks_per_drive;
  if (status.state != unit_state::rebuilding || all == 0) return {};
  return static_cast<unsigned>((all - std::min(all, status.blocks_left)) * 100 / all);
}

known_disk identify_disk(Controller& controller, unsigned disk) {
  constexpr size_t length = 2560, block_size_at = 2, model_at = 20, model_length = 32,
                   presence_at = 103, blocks_at = 122, reserved_area_at = 130;
  constexpr uint8_t nothing = 0;
  buffer data(length);
  if (!controller.read_management(BMIC_ID_PHYS_DRIVE, data, {static_cast<uint8_t>(disk)}).good()) {
    throw failure{"the controller doesn't answer"};
  }
  const std::string model(reinterpret_cast<const char*>(data.data()) + model_at, model_length);
  return {.present = data.data()[presence_at] != nothing,
          .model = model.substr(0, model.find_last_not_of(std::string(" \0", 2)) + 1),
          .bytes = little_endian(data, blocks_at, 8) * little_endian(data, block_size_at, 2),
          .room = little_endian(data, reserved_area_at, 8)};
}

bool waits_for_operator(const unit_status& status) {
  return status.media_exchanged || status.state == unit_state::wrong_replacement ||
         status.state == unit_state::not_available;
}

std::string advice_on(Controller& controller, uint8_t unit, unit_state state) {
  const std::string name = (unit < 10 ? "U0" : "U") + std::to_string(unit);
  if (state == unit_state::failed) return last_line_about(name + " has failed", controller.log());
  if (state != unit_state::wrong_replacement) return "";
  return last_line_about("was exchanged while the power was off", controller.log());
}

void status_command(session& session, words& line) {
  line.finish();
  Controller& controller = session.controller();
  const std::vector<known_unit> units = all_units(controller);
  print(unit_table(units));
  std::printf("\n");
  for (const known_unit& unit : units) {
    const std::string advice = advice_on(controller, unit.number, unit.status.state);
    if (!advice.empty()) std::printf("%s\n\n", advice.c_str());
  }
  std::vector<table_row> disks = {{"DISK", "BAY", "MODEL", "SIZE", "LEDS", "USE"}};
  for (unsigned disk = 0; disk < session.disk_count(); disk++) {
    const known_disk known = identify_disk(controller, disk);
    const auto place = session.server().place_of(disk);
    const bool plugged = session.server().drive(disk).plugged();
    disks.push_back({std::to_string(disk), bay_of(place),
                     known.present ? known.model
                     : plugged     ? "(not in use)"
                                   : "(missing)",
                     known.present ? size_text(known.bytes) : "-", lit_leds(place),
                     roles_of(units, disk)});
    if (!plugged || known.present) continue;
    const std::string objection = objection_to(disk, controller.log());
    if (!objection.empty()) std::printf("%s\n\n", objection.c_str());
  }
  print(disks);
}

void print_unit_line(session& session, uint8_t number) {
  const std::vector<known_unit> units = all_units(session.controller());
  const auto unit = std::ranges::find(units, number, &known_unit::number);
  if (unit == units.end()) throw failure{"the controller doesn't know the unit"};
  const std::vector<std::string> lines = aligned(unit_table(units));
  std::printf("%s\n%s\n", lines[0].c_str(), lines[1 + (unit - units.begin())].c_str());
}

}  // namespace console
