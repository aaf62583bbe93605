// What the server's tools and its service engineers do with the controller while its units are in
// use. None of it may cost a block.
#include <array>

#include "tests/system/fixtures/config_fixture.h"
#include "tests/system/fixtures/disk_monitor.h"
#include "tests/system/fixtures/firmware_request.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/storm/storm.h"

using namespace host;
using namespace std::chrono_literals;

const std::vector<StormRun::step> StormRun::tool_steps = {
    &StormRun::change_settings, &StormRun::label_unit,       &StormRun::reset_devices,
    &StormRun::inject_resets,   &StormRun::reset_controller, &StormRun::scan_for_changes,
    &StormRun::use_mailbox,     &StormRun::run_diagnostics,  &StormRun::watch_load,
    &StormRun::use_debug_line,  &StormRun::flash_disk,       &StormRun::sleep_in_flash,
    &StormRun::monitor_disks,
};

// For commands that leave the units as they are.
void StormRun::carry_out(const command& order, const std::function<bool()>& may_be_refused) {
  carry_out(
      order, never_happens, [] {}, nullptr, may_be_refused);
}

// As tools do, the record is read and sent back with some settings changed.
command StormRun::changed_parameters() {
  const std::pair<size_t, uint8_t> changes[] = {
      {1, dice_.below(2)},                   // command lists are validated
      {5, dice_.of({0, 0x08, 0x40, 0x48})},  // whole rows read when degraded; writes buffered
      {6, dice_.of({0, 1, 4, 24})},          // the drives' queues
      {8, dice_.between(1, 50)},             // the elevator's passes
      {10, dice_.below(2)},                  // no elevator
      {14, dice_.of({0, 2, 8, 118})},        // the rebuild's priority
      {204, dice_.below(4)},                 // the elevator's latency
      {224, dice_.of({0, 1, 16, 64})},       // writes that go past the cache
  };
  const buffer settings(334);
  controller->run(management_command(BMIC_SENSE_CTLR_PARAMS, 0, settings));
  for (const auto& [offset, value] : changes) {
    if (dice_.one_in(2)) settings.data()[offset] = value;
  }
  return management_command(BMIC_SET_CTLR_PARAMS, 0, settings, true);
}

bool StormRun::change_settings(disk_array&) {
  const bytes scan =
      with(bytes(512), {{0, 2, 30}, {2, 1, dice_.below(17)}});  // delay; units at once
  const bytes monitor_every_minute = {1, 0};
  const bytes facts_of_host = with(bytes(16384), {{0, 4, 0x3E57483C}});
  note("settings changed under load");
  carry_out(dice_.of({changed_parameters(), changed_parameters(),
                      management_command(BMIC_SET_SURFACE_ANALYSIS_CONFIG, 0, buffer(scan), true),
                      management_command(BMIC_SET_MP_DELAY, 0, buffer(monitor_every_minute), true),
                      management_command(BMIC_WRITE_WELLNESS, 0, buffer(facts_of_host), true)}));
  return true;
}

bool StormRun::label_unit(disk_array& array) {
  unit_model& labelled = array.unit;
  const bytes label = with(bytes(68), {{0, 4, dice_.below(1000)}, {4, 1, 'a' + dice_.below(26)}});
  note("units labelled under load", labelled.name());
  carry_out(
      management_command(BMIC_LABEL_UNIT, labelled.number, buffer(label), true),
      [&] { return identity_of(labelled.number) != labelled.identity; },
      [&] { labelled.identity = identity_of(labelled.number); });
  return true;
}

bool StormRun::reset_devices(disk_array& array) {
  const unsigned member = dice_.among(array.members);
  if (!is_fit(member)) return false;
  const bytes every_port = {0, 0xFF, 0xFF, 0};
  note("resets under load");
  carry_out(dice_.of({reset_bus(), reset_unit(array.unit.number),
                      abort_task_set(static_cast<uint8_t>(member)),
                      management_command(BMIC_RESET_DEVICE, 0, buffer(every_port), true)}));
  return true;
}

// A test tool has every disk reset again and again, but orders each reset anew. A series that went
// on while the load waits would end every try of a write beside flushes that take longer than the
// interval.
bool StormRun::inject_resets(disk_array&) {
  constexpr uint64_t interval = 5, an_hour = 3600;
  const bytes one_reset = with(bytes(56), {{0, 4, 1}, {4, 4, an_hour}, {12, 4, 2}});
  const command order = management_command(BMIC_INJECT_FAULTS, 0, buffer(one_reset), true);
  note("resets injected under load");
  carry_out(order);
  for (auto seconds = dice_.between(1, 12); seconds > 0; seconds--) {
    if (seconds % interval == 0) controller->run(order);
    load_.run(dice_.below(40));
    sleep_for(1s);
  }
  controller->run(management_command(BMIC_INJECT_FAULTS, 0, buffer(bytes(56)), true));
  return true;
}

// The controller writes everything to the disks and then stands still until it is started anew.
bool StormRun::reset_controller(disk_array&) {
  load_.run(dice_.below(60));
  note("controller resets");
  const reply answer = controller->run(management_command(BMIC_RESET_CONTROLLER, 0, {}, true));
  controller->cut_power();
  load_.drain();
  if (answer.good()) {
    for (unit_model& unit : units_) unit.drained(load_.next_moment());
  }
  power_off();
  power_on();
  return true;
}

// By disks that paused, or flushed for long.
nanoseconds StormRun::time_lost_by_disks() {
  nanoseconds sum{};
  for (unsigned number = 0; number < disk_count; number++) sum += server.drive(number).time_lost();
  return sum;
}

// A scan is refused beside a disk that has taken over a second for two answers in a row, or that is
// still being set up. A new one may hang meanwhile.
bool StormRun::scan_for_changes(disk_array&) {
  const bytes every_device = {1, 0, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF};
  note("device scans under load");
  const nanoseconds lost_before = time_lost_by_disks();
  bool is_setting_up = now() < all_are_taken_in_by();
  for (unsigned number = 0; number < disk_count; number++) {
    is_setting_up |= server.drive(number).hangs();
  }
  carry_out(dice_.one_in(2)
                ? scan_for_devices()
                : management_command(BMIC_PERFORM_DEVICE_MANAGEMENT, 0, buffer(every_device), true),
            [=, this] { return time_lost_by_disks() - lost_before > 2s || is_setting_up; });
  return true;
}

// The management processor reads and writes, too.
bool StormRun::use_mailbox(disk_array&) {
  if (!server.processor()) return false;
  note("loads by the mailbox");
  const command poll_often = {.cdb = {0x26, 0, 0, 0, 0, 1, BMIC_KIVO_INIT, 0, 0}};
  controller->run(poll_often);
  load_.mailbox = &*server.processor();
  load_.run(static_cast<unsigned>(dice_.between(20, 100)));
  load_.mailbox = nullptr;
  load_.drain();  // the controller may fetch the last one only after the next step
  return true;
}

bool StormRun::run_diagnostics(disk_array&) {
  const std::pair<uint8_t, std::vector<uint16_t>> tests[] = {
      {1, {1, 2, 4, 256}},       // memory
      {2, {64, 128, 256, 512}},  // the cache
      {5, {1}},                  // LEDs
      {8, {2}},                  // links
      {12, {1, 2, 4, 8, 16}}};   // links, with patterns
  const auto& [test, parts] = tests[dice_.below(std::size(tests))];
  const uint16_t part = dice_.among(parts);
  note("diagnostics under load", std::to_string(test) + ", part " + std::to_string(part));
  const bytes list = {test, 0, uint8_t(part), uint8_t(part >> 8), 1, 0, 0, 0};
  carry_out({.cdb = {0x27, 0, 0, 0, 0, 0, BMIC_DIAGS_PASS_THRU, 0, 0xD1, 1, 0, 0, 0, 0, 0, 0},
             .data = buffer(list)});
  return true;
}

bool StormRun::flash_disk(disk_array& array) { return live_through_flash(array, false); }

// Before a sleep the stack itself writes, and a disk that then begins anew may have lost that.
bool StormRun::sleep_in_flash(disk_array& array) {
  if (has_stubborn_disks_) return false;
  if (disk_caches_) switch_disk_caches(array);
  return live_through_flash(array, true);
}

// A disk gets new firmware at the next start. It may take long for that, and restarts its link. The
// host goes on using its units, and may go to sleep meanwhile.
bool StormRun::live_through_flash(disk_array& array, bool sleeps) {
  if (!is_whole(array) || server.kernel().options().clock != clock_kind::simulated) return false;
  const unsigned number = dice_.among(array.members);
  if (!is_fit(number)) return false;
  disk& disk = server.drive(number);
  const std::string revision = disk_options().revision;
  const bytes request =
      firmware::request({.options = firmware::keep_redundancy | firmware::same_too,
                         .target = revision,
                         .model = "SIMULATED DISK  ",
                         .built_for = revision,
                         .image = disk_microcode(revision, 2)});
  const auto length = static_cast<uint16_t>(request.size());
  const command store = {.cdb = {0x27, 0, uint8_t(number), 1, 1, 0, BMIC_WRITE_DRIVE_FW_UPDATE,
                                 uint8_t(length >> 8), uint8_t(length), 0},
                         .data = buffer(request)};
  load_.drain();
  require(controller->run(store).good(), "a firmware request is refused");
  note("disks with new firmware", number);
  // A stop whose flush a disk refuses is rightly not a clean one.
  for (unsigned each = 0; each < disk_count; each++) server.drive(each).clear_rules();
  shut_down();
  disk.add_rule({.opcodes = {firmware::download_microcode}, .action = rule_action::hold});
  const nanoseconds effort = 1ms * dice_.below(dice_.of({100, 75'000}));
  const nanoseconds absence = 1ms * dice_.between(1, 800);
  server.kernel().spawn("firmware", [this, &disk, effort, absence] {
    if (!soon(60s, [&] { return disk.held() != 0; })) return disk.release();
    sleep_for(effort);
    if (!disk.held()) return;  // the power has failed
    disk.release();
    // The stack itself writes, too, and a disk that begins anew with that in its cache counts as
    // pulled. So one with a cache does it before another command can end.
    sleep_for(disks_have_caches() ? 20us : 1ms);
    disk.restart(absence);
    counts_["disks that restart their link with new firmware"]++;
  });
  begin_life_in_flash(disk);
  if (sleeps) {
    note("sleeps during a flash");
    fall_asleep();
    wake_up();
  }
  server.kernel().join_spawned();
  settle_in();
  return true;
}

// start() would wait for the end of the flash.
void StormRun::begin_life_in_flash(const disk& disk) {
  load();
  require(controller->start(), "the controller doesn't start");
  load_.attach(*controller);
  counts_["lives"]++;
  if (!soon(60s, [&] { return disk.held() != 0; })) return;
  note("commands during a flash");
  // A disk that begins anew with writes in its cache has lost them, and counts as pulled.
  load_.run(dice_.between(1, 60), !disks_have_caches());
}

// Logs of requests and allocations, and statistics, are on while something fails.
bool StormRun::watch_load(disk_array& array) {
  note("loads with logs and statistics");
  controller->run(management_command(BMIC_PMS_START, 0, {}, true));
  for (const char* line : {"log lreq 50 wrap", "log preq 50 wrap", "log malloc log_size=100"}) {
    controller->cli(line);
    load_.run(dice_.below(30));
  }
  impair(array);
  load_.run(dice_.below(60));
  controller->run(
      {.cdb = {0x26, 0, 0, 0, 0x0D, 0, BMIC_PMS_READ, 0x56, 0xE8, 0}, .data = buffer(22248)});
  for (const char* line : {"show lreq", "show preq", "show malloc", "log deallocate"}) {
    load_.run(dice_.below(30));
    controller->cli(line);
  }
  controller->run(management_command(BMIC_PMS_STOP, 0, {}, true));
  return true;
}

// A monitor asks the disks about their health while one may fail, and has its own idea of how long
// an answer may take.
bool StormRun::monitor_disks(disk_array& array) {
  note("disks monitored under load");
  if (dice_.one_in(2)) impair(array);
  std::vector<pending_reply> answers;
  for (const unsigned number : array.members) {
    const auto drive = static_cast<uint8_t>(number);
    command question = dice_.of({is_awake(drive), will_fail(drive),
                                 begin_self_test(drive, self_test::brief), smart_data(drive)});
    question.timeout = dice_.of<uint16_t>({1, 20, 60});
    answers.push_back(controller->begin(question));
  }
  load_.run(dice_.below(60));
  for (const pending_reply& each : answers) controller->await(each);
  return true;
}

bool StormRun::use_debug_line(disk_array&) {
  constexpr std::array lines = {
      "show all",         "!show queues all", "show cache_check",     "show stripe_locks",
      "show devices",     "ris show_all",     "ris driveid show_ids", "show surface_scan_progress",
      "drive temp_check", "drive led",        "phy check_errors",     "test mem_defrag",
      "services show",    "hal i2c discover", "hw board info",        "test hang length=3"};
  for (auto count = dice_.between(1, 4); count > 0; count--) {
    const char* const line = dice_.among(lines);
    note("debug lines under load", line);
    load_.run(dice_.below(60));
    controller->cli(line, longest_command);
  }
  return true;
}
