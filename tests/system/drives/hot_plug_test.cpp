// Drives that come, go, hang and are reset while the host works.
#include <gmock/gmock.h>

#include <random>

#include "tests/support/sense.h"
#include "tests/system/fixtures/hot_plug_hold.h"
#include "tests/system/fixtures/random_load.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

// Most tests make a mirror of drives 0 and 1, send it a load that nobody waits for, disturb the
// drives, and then demand that every command is answered well and the new data is there. Drives 2
// and 3 are free for other roles.
class DeviceLayerTest : public UnitTest {
 protected:
  // 48 pieces of 16 blocks are 768 blocks, the range that the load overwrites and the comparisons
  // of the mirror's halves cover.
  static constexpr uint32_t pieces = 48;
  static constexpr uint32_t piece_blocks = 16;

  // Writes pattern 1, which the load later replaces with pattern 2, so old data can be told from
  // new. The flag chooses between the two roads that commands take. The log is emptied at the end,
  // so that new_log() begins with the test's own doings.
  void start_with_mirror(bool cached = true) {
    start();
    create({.level = raid_level::raid1, .members = {0, 1}, .cached = cached});
    write(0, pieces * piece_blocks);
    controller->new_log();
  }

  // Overwrites the mirror's data with pattern 2, and reads a part of it meanwhile.
  void begin_load() {
    // Sends 96 commands without waiting for one. The read of a piece's first block runs beside its
    // write and may see either pattern, so only its success is checked later.
    for (uint32_t piece = 0; piece < pieces; piece++) {
      const uint64_t at = piece * piece_blocks;
      load_.push_back(
          controller->begin(unit().write_command(at, buffer(pattern(at, piece_blocks, 2)))));
      load_.push_back(controller->begin(unit().read_command(at, buffer(512))));
    }
  }
  void expect_load_answered() {
    // Empties the list before the first wait, so that a failed ASSERT leaves no old replies behind
    // and begin_load() can be used again.
    for (const pending_reply& command : std::exchange(load_, {})) {
      const reply answer = controller->await(command);
      ASSERT_TRUE(answer.good()) << answer.text() << log_tail();
    }
  }
  // Without a load under way this checks only that pattern 2 is still on the unit.
  void expect_load_done() {
    expect_load_answered();
    EXPECT_TRUE(holds(0, pieces * piece_blocks, 2));
  }

  // Bytes 1 and 2 name the drive, low byte first: {0, 32, 0, 0} is D032, and 0xFF in both means
  // all ports.
  reply reset(std::vector<uint8_t> parameters) {
    return controller->write_management(BMIC_RESET_DEVICE, parameters);
  }
  // Doesn't wait, so a test can pull a drive while the hold itself is still under way.
  pending_reply hold_events_back() { return controller->begin(hold_hot_plug_events()); }
  reply let_events_through() { return controller->run(release_hot_plug_events()); }
  void fall_asleep() { ASSERT_TRUE(controller->await(announce(sleep)).good()); }
  // The drives lose what their caches hold.
  void cut_power_of_adapter() {
    for (unsigned drive = 0; drive < 4; drive++) server.drive(drive).at_power_loss(unflushed::lost);
    server.ahci().front()->power_cycle();
  }
  bool is_listed(unsigned drive) {
    // The two zeros are fixed, so this works for drives 0 to 9 only.
    return controller->cli("show pal_device_info all").find("  D00" + std::to_string(drive)) !=
           std::string::npos;
  }

 private:
  std::vector<pending_reply> load_;
};

TEST_F(DeviceLayerTest, AMirrorLosesAndRegainsADriveUnderLoad) {
  for (const bool cached : {true, false}) {
    SCOPED_TRACE(cached ? "the ordinary road" : "the bypass");
    // The second round needs drives 0 and 1 again, which the first round's unit still occupies.
    // There is no controller yet in the first round.
    if (controller) unit().remove();
    start_with_mirror(cached);
    begin_load();
    // Long enough for commands to be at the drives, and short enough that the load isn't through
    // when the drive goes.
    sleep_for(200us);
    server.drive(1).unplug();
    expect_load_done();
    wait_for(unit_state::degraded);
    ASSERT_TRUE(controller->wait_for_log("Succesfully removed Handle")) << log_tail();
    EXPECT_THAT(controller->log(), HasSubstr("Device hot removed in port A1"));
    EXPECT_THAT(controller->log(), HasSubstr("PALMGR_EVT hot removal D001, p=0, "));

    server.drive(1).plug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug D001, p=0, ")) << log_tail();
    EXPECT_THAT(controller->log(), HasSubstr("Hot adding device in port A1"));
    wait_for(unit_state::ok);
    // Equal halves cancel out, so zero everywhere means that the rebuild copied every block of the
    // range.
    EXPECT_TRUE(xor_is_zero({0, 1}, 0, pieces * piece_blocks));
  }
}

TEST_F(DeviceLayerTest, AnUnloadWaitsForASlowNewDriveAndAShutdownOnlyForAWhile) {
  for (const bool unloads : {false, true}) {
    start();
    server.drive(3).unplug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hot removal D003")) << log_tail();
    server.drive(3).plug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug")) << log_tail();
    // Set after the plug was noticed but before the drive is asked who it is, so it is the
    // identification that becomes slow.
    server.drive(3).delay(5s);
    const nanoseconds begin = now();
    if (unloads) {
      stop();
      // The lower bound shows that the unload really had to wait. Without it the round could pass
      // with a drive that was identified early.
      EXPECT_GT(now() - begin, 2min) << "the drive wasn't in the way";
    } else {
      EXPECT_TRUE(controller->await(announce(shutdown)).good());
      EXPECT_LT(now() - begin, 95s);
      // The shutdown left the identification unfinished, so the power goes before the drive is
      // made fast again for the next round.
      controller->cut_power();
      server.drive(3).delay(0s);
    }
  }
}

// The sleep doesn't wait for as long as it takes to identify a slow drive.
TEST_F(DeviceLayerTest, AStopEndsThoughASleepHasCutACommandOff) {
  for (const auto action : {unload, shutdown}) {
    start();
    server.drive(3).unplug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hot removal D003")) << log_tail();
    server.drive(3).plug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug")) << log_tail();
    server.drive(3).delay(5s);
    // Falls into the ten seconds or the slow identification that follow the plug, so the stop
    // below begins with that work cut off.
    fall_asleep();
    EXPECT_TRUE(controller->await(announce(action)).good());
    sleep_for(1min);
    // An empty list means that no thread of the driver is still waiting for the slow drive.
    EXPECT_EQ(server.kernel().threads(), "");
    ASSERT_TRUE(controller->stop());
    server.drive(3).delay(0s);
  }
}

// The command is still with its port, since the disk that came first took its time.
TEST_F(DeviceLayerTest, AShutdownOutOfASleepEndsACommandToASilentDriveOnce) {
  start();
  for (const unsigned drive : {2, 3}) server.drive(drive).unplug();
  ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hot removal D003")) << log_tail();
  sleep_for(20s);
  server.drive(2).delay(100ms);
  // Drive 3 never answers any command, and nothing releases what it holds, so the shutdown has to
  // end that command by itself.
  server.drive(3).add_rule({.times = always, .action = rule_action::hold});
  // The order matters: drive 2 comes 100 ms earlier and needs 100 ms for each command, which keeps
  // drive 3's command waiting.
  for (const unsigned drive : {2, 3}) {
    server.drive(drive).plug();
    sleep_for(100ms);
  }
  fall_asleep();
  EXPECT_TRUE(controller->await(announce(shutdown)).good());
  sleep_for(1min);
  EXPECT_FALSE(controller->locked_up()) << log_tail();
  controller->cut_power();
}

// What happens just before the first adapter stops.
std::function<void()> as_adapters_stop;
// The service that was there before the exchange. It lives outside the function because a lambda
// with captures would not convert to the plain function pointer that the table holds.
decltype(os_services::OS_timer_delete) delete_timer;

// Replaces the timer deletion in the driver's table of services with one that first runs
// as_adapters_stop and then calls the original.
uint64_t watch_adapters_stop(void* services, uint64_t, uint64_t, uint64_t) {
  auto& own = static_cast<os_services*>(services)->OS_timer_delete;
  delete_timer = std::exchange(own, [](timer_object* timer) {
    // Emptied before it is called, so it runs once, even if further timers are deleted while it is
    // at work.
    if (const auto once = std::exchange(as_adapters_stop, {})) once();
    return delete_timer(timer);
  });
  return 0;
}

// It is asked who it is ten seconds after it has come.
TEST_F(DeviceLayerTest, AStopEndsThoughADriveComesAsTheAdaptersStop) {
  start_with_mirror();
  // 28 rounds in steps of half a millisecond, from 10.004 s to 10.0175 s, so that the stop meets
  // the new drive at different points of its first commands.
  for (nanoseconds time = 10'004ms; time < 10'018ms; time += 500us) {
    SCOPED_TRACE(std::to_string(time / 1us) + " us");
    start();
    controller->call([](const ts_interface& entries) {
      entries.fill_os_service_table(watch_adapters_stop, 0, 0, 0);
    });
    server.drive(1).unplug();
    ASSERT_TRUE(controller->wait_for_log("PALMGR_EVT hot removal D001")) << log_tail();
    // Set only now, after the removal, so that a timer deleted earlier can't set it off. It runs
    // inside stop() below, within the same round, so its references stay valid.
    as_adapters_stop = [&] {
      server.drive(1).plug();
      EXPECT_TRUE(controller->wait_for_log("PALMGR_EVT hotplug")) << log_tail();
      sleep_for(time);
    };
    stop();
    // Shows that the hook ran. Otherwise the drive would not have come during the stop at all.
    EXPECT_FALSE(as_adapters_stop);
  }
}

TEST_F(DeviceLayerTest, AShutdownEndsThoughADebugCommandNeedsADrive) {
  constexpr uint8_t server_restarts = 5;
  const std::pair<std::string_view, nanoseconds> commands[] = {
      {"test unfail_drive 1\n", 1s},  // is at work when the shutdown begins
      {"test fail_drive 0\n", 0s}};   // has yet to begin
  for (const auto& [line, time] : commands) {
    SCOPED_TRACE(line);
    start_with_mirror();
    // Drive 1 is failed first, so that the first command has a drive to take back. It then hangs,
    // which keeps that command from ending.
    controller->cli("test fail_drive 1");
    ASSERT_TRUE(controller->write_management(BMIC_BKGND_DISABLE, {}).good());
    server.drive(1).hang();
    // The rest of the 256 bytes stays zero and ends the text. The line is sent again every 10 ms
    // until it is accepted.
    std::vector<uint8_t> text(256);
    std::ranges::copy(line, text.begin());
    while (!controller->write_management(BMIC_CLI_PASS_THRU, text).good()) sleep_for(10ms);
    sleep_for(time);
    controller->write_management(BMIC_FLUSH_CACHE, {0, server_restarts, 0, 0});
    // Time for the work to be given up. Drive 1 stays silent throughout, so the threads can't end
    // because it answered.
    sleep_for(5min);
    EXPECT_EQ(server.kernel().threads(), "");
    ASSERT_TRUE(controller->stop());
    server.drive(1).wake();
    // Starts once more only to remove the mirror, because the next round creates it anew on the
    // same drives.
    start();
    unit().remove();
  }
}

TEST_F(DeviceLayerTest, ADriveWithALoosePlugEndsAtItsOwnIndex) {
  start_with_mirror();
  begin_load();
  // Short and long absences alternate. The drive stays for twice the time it was away, so after 1
  // ms away it goes again 2 ms later, while the earlier plug is still being dealt with.
  for (const nanoseconds away : {20ms, 600ms, 1ms, 1500ms, 50ms}) {
    server.drive(1).unplug();
    sleep_for(away);
    server.drive(1).plug();
    sleep_for(2 * away);
  }
  expect_load_done();
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, pieces * piece_blocks));
  EXPECT_TRUE(is_listed(1)) << log_tail();
  // Accepts 4 in decimal or hexadecimal, such as 0x0004, but not 40. A drive entered a second time
  // would raise the count.
  EXPECT_THAT(controller->cli("show palmgr"), testing::ContainsRegex("DevCount[ .:=]*(0x0*)?4\\b"));
}

TEST_F(DeviceLayerTest, APulledDiskDoesntWaitForANewOneThatIsDeadOrSlow) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  create({.level = raid_level::raid1, .members = {2, 3}, .cached = false}, 1);
  write(0, 64), write(0, 64, 1, 1);
  // It is left alone for ten seconds after it was plugged in, which takes two.
  for (const nanoseconds delay : {0s, 3s, 15s}) {
    // The first time falls into the set-up, the others just after the 12 s at which it should end,
    // a few milliseconds apart, to catch its last commands.
    for (const nanoseconds until_sick : {11'000ms, 12'003ms, 12'006ms, 12'009ms, 12'015ms}) {
      SCOPED_TRACE(std::to_string(delay / 1s) + " s, after " + std::to_string(until_sick / 1ms));
      server.drive(0).replace();
      sleep_for(until_sick);
      // Zero stands for a dead disk, the other delays for a slow one.
      delay == 0s ? server.drive(0).hang() : server.drive(0).delay(delay);
      sleep_for(20s);
      server.drive(2).unplug();
      const auto begin = now();
      EXPECT_TRUE(holds(0, 64, 1, 1));
      // The division drops the fraction, so the read has to end in less than 21 s. It goes to the
      // mirror that lost drive 2, not to the one with the sick disk.
      EXPECT_LT((now() - begin) / 1s, 21);
      server.drive(0).wake();
      server.drive(0).delay(0s);
      server.drive(2).plug();
      wait_for(unit_state::ok, 1);
      // A disk that was given up while it was sick needs a fresh one in its place. One that
      // recovered by itself is left to its rebuild.
      if (unit().state() != unit_state::ok) server.drive(0).replace();
      wait_for(unit_state::ok);
    }
  }
}

// The removal waits for the new disk's answer, and the mirror for the removal.
TEST_F(DeviceLayerTest, ADiskThatAToolReadsServesItsUnitWhileAnotherIsPulled) {
  start();
  create({.level = raid_level::raid1, .members = {1, 2}});
  create({.members = {3}, .cached = true}, 1);
  write(0, 8, 1, 1);
  disk& fresh = server.drive(0);
  fresh.unplug();
  sleep_for(5s);
  // The first read of the set-up stops here, and stays until release().
  fresh.add_rule({.opcodes = ata_reads, .action = rule_action::hold});
  fresh.plug();
  sleep_for(12s);  // until its set-up begins
  ASSERT_EQ(fresh.held(), 1u);
  server.drive(1).unplug();
  sleep_for(3s);
  const nanoseconds begun = now();
  // A plain read of one block, number 6, addressed to drive 3 itself instead of its unit.
  const pending_reply tool = controller->begin(
      {.lun = drive_lun(3), .cdb = {0x28, 0, 0, 0, 0, 6, 0, 0, 1, 0}, .data = buffer(512)});
  EXPECT_TRUE(holds(0, 8, 1, 1));
  EXPECT_TRUE(controller->await(tool).good());
  EXPECT_LT(now() - begun, 1s);
  // The new disk's command is still waiting, so both reads got through while the removal was
  // blocked.
  EXPECT_EQ(fresh.held(), 1u);
  fresh.release();
  wait_for(unit_state::degraded);
}

// When another disk is pulled, its set-up is put off, and with it all commands to it.
TEST_F(UnitTest, ASpareTakesOverOnlyWhenItIsSetUp) {
  start();
  create({.level = raid_level::raid1, .members = {0, 1}, .spares = {2}});
  create({.members = {3}}, 1);
  write(0, 8);
  disk& spare = server.drive(2);
  // The spare goes together with a member, so the mirror has nothing to rebuild onto until the
  // spare is back.
  for (const unsigned lost : {2, 1}) server.drive(lost).unplug();
  sleep_for(20s);
  spare.add_rule({.opcodes = ata_reads, .action = rule_action::hold});
  spare.plug();
  sleep_for(10s);                        // until its set-up begins
  ASSERT_TRUE(unit(1).remove().good());  // all units are looked at anew
  sleep_for(1s);
  ASSERT_EQ(spare.held(), 1u);
  // The spare is plugged in but its set-up is stuck at the held read. Had the look at all units
  // taken it, the state would have changed by now.
  EXPECT_EQ(unit().state(), unit_state::degraded);
  spare.release();
  wait_for(unit_state::ok);
}

TEST_F(DeviceLayerTest, AFailedDiskIsTakenInAgainHoweverQuicklyItIsPutBack) {
  start_with_mirror();
  for (const nanoseconds away : {20ms, 700ms, 1400ms, 3000ms}) {
    controller->cli("test fail_drive 1");
    wait_for(unit_state::degraded);
    // The drive failed by command comes back as the same disk. It has to be accepted again whether
    // or not the absence was long enough to be noticed as a removal.
    server.drive(1).unplug();
    sleep_for(away);
    server.drive(1).plug();
    EXPECT_TRUE(unit().wait_for(unit_state::ok, 1min)) << away / 1ms << log_tail();
  }
}

// The reset finds requests that wait for the new disk, and asks it whether it is ready.
TEST_F(DeviceLayerTest, ANewDiskIsTakenInThoughAllPortsAreResetMeanwhile) {
  start_with_mirror();
  for (const bool other_is_pulled : {true, false}) {
    SCOPED_TRACE(other_is_pulled ? "and another disk is pulled" : "and its link is away");
    server.drive(1).unplug();
    wait_for(unit_state::degraded);
    server.drive(1).plug();
    sleep_for(9s);  // it is left alone for ten
    // One second before the new disk's ten seconds are over, so its set-up begins while the ports
    // are being reset.
    ASSERT_TRUE(reset({0, 0xFF, 0xFF, 0}).good());
    if (other_is_pulled) {
      // 9 s + 1.5 s is just past the ten seconds, so the other disk goes as the new one is taken
      // in.
      sleep_for(1500ms);
      server.drive(2).unplug();
    } else {
      // The link is away from about 6.9 s to 8.2 s after the reset, which covers the reset's end.
      sleep_for(6900ms);  // the reset ends in the eighth second
      server.drive(1).unplug();
      sleep_for(1300ms);
      server.drive(1).plug();
    }
    EXPECT_TRUE(unit().wait_for(unit_state::ok, 2min)) << log_tail();
  }
}

TEST_F(DeviceLayerTest, AChatteringPlugCostsNoDisk) {
  start_with_mirror();
  // 1100 bounces of 8 ms are 8.8 s. No absence lasts longer than 2 ms, and the drive must not be
  // reported as removed for any of them.
  for (int bounce = 0; bounce < 1100; bounce++) {
    server.drive(2).unplug();
    sleep_for(2ms);
    server.drive(2).plug();
    sleep_for(6ms);
  }
  EXPECT_TRUE(holds(0, 8));
  sleep_for(10s);
  EXPECT_TRUE(is_listed(2));
  EXPECT_THAT(controller->log(), Not(HasSubstr("Device hot removed")));
}

TEST_F(DeviceLayerTest, IoGoesOnAfterADriveWasPulledAsEventsWereHeldBack) {
  start_with_mirror();
  const pending_reply held = hold_events_back();
  // The hold may not have been answered yet. Either way nobody tells the driver about the removal
  // until the events are let through.
  server.drive(1).unplug();
  ASSERT_TRUE(controller->await(held).good());
  begin_load();
  sleep_for(2s);
  ASSERT_TRUE(let_events_through().good());
  expect_load_done();
  // Checked after the load, because the drive leaves the table only when the held event is dealt
  // with.
  EXPECT_FALSE(is_listed(1));
  EXPECT_EQ(unit().state(), unit_state::degraded);
}

TEST_F(DeviceLayerTest, ARescanUnderLoadKeepsEveryDrive) {
  server.drive(3).unplug();
  start_with_mirror();
  ASSERT_TRUE(controller->await(hold_events_back()).good());
  // Its arrival is lost in the hold, so only the discovery after the release can find it, and that
  // runs while the mirror is busy.
  server.drive(3).plug();
  sleep_for(5s);
  begin_load();
  ASSERT_TRUE(let_events_through().good());
  expect_load_done();
  EXPECT_THAT(controller->log(), HasSubstr("Starting back-end device discovery"));
  for (unsigned drive = 0; drive < 4; drive++) EXPECT_TRUE(is_listed(drive)) << drive;
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(DeviceLayerTest, ADriveThatHangsIsResetAndItsReadRetried) {
  start();
  create({.members = {0}});
  create({.members = {1}}, 1);
  write(0, 8);
  write(0, 8, 1, 1);
  restart();
  // Only a reset of the link wakes it, so the read can't succeed unless the driver takes that step
  // and then sends the read again.
  server.drive(0).hang(sata_drive::cure::link_reset);
  const nanoseconds begin = now();
  const buffer data(8 * 512);
  const pending_reply read = controller->begin(unit().read_command(0, data));
  EXPECT_TRUE(holds(0, 8, 1, 1));
  EXPECT_LT(now() - begin, 1s) << "the other drive had to wait";

  ASSERT_TRUE(controller->await(read).good()) << log_tail();
  EXPECT_EQ(data.bytes(data.size()), pattern(0, 8));
  // The lower bound shows that the command ran into its time limit first. The upper one leaves
  // room for one reset and the repeated read.
  EXPECT_THAT(now() - begin, testing::AllOf(testing::Gt(22s), testing::Lt(32s)));
  for (const char* line :
       {"RESET DEVICE", "reset on timeout or link fault", "Context=AhciResetPort1"}) {
    EXPECT_THAT(controller->log(), HasSubstr(line));
  }
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(DeviceLayerTest, IoGoesOnAfterAResetOfAllPorts) {
  start_with_mirror(false);
  begin_load();
  const nanoseconds begin = now();
  ASSERT_TRUE(reset({0, 0xFF, 0xFF, 0}).good());
  expect_load_done();
  EXPECT_LT(now() - begin, 15s);
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(DeviceLayerTest, ThePortsMayBeResetAgainBeforeADriveHasAnswered) {
  constexpr uint8_t check_power_mode = 0xE5;
  start_with_mirror(false);
  // Keeps the answer to the question that follows a reset, so that the second reset finds it still
  // open.
  server.drive(0).add_rule({.opcodes = {check_power_mode}, .action = rule_action::hold});
  ASSERT_TRUE(reset({0, 0xFF, 0xFF, 0}).good());
  begin_load();
  sleep_for(10s);
  ASSERT_EQ(server.drive(0).held(), 1u) << "the drive was not asked whether it is ready";
  ASSERT_TRUE(reset({0, 0xFF, 0xFF, 0}).good());
  // From here the drive answers normally, and what the second reset started can finish.
  server.drive(0).clear_rules();
  expect_load_done();
  sleep_for(60s);
  EXPECT_EQ(unit().state(), unit_state::ok);
  // A third reset, with nothing disturbed, shows that the interrupted one left nothing behind that
  // blocks later ones.
  ASSERT_TRUE(reset({0, 0xFF, 0xFF, 0}).good());
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_F(DeviceLayerTest, ResetsOfAllPortsMayMeetDrivesThatComeGoAndHang) {
  // The seed comes from the kernel's options, so a failing sequence can be run again.
  std::mt19937_64 random(server.kernel().options().seed);
  const nanoseconds pauses[] = {0us, 200us, 5ms, 900ms, 3s, 8s, 10s + 1ms, 24s};
  start_with_mirror(random() % 2);
  RandomLoad load({.blocks = pieces * piece_blocks, .longest = 24});
  ASSERT_TRUE(load.fill(*controller));
  for (int step = 0; step < 30; step++) {
    // Drive 0 is never touched. It keeps a good copy of the mirror at every step, which is why the
    // load may demand success throughout.
    disk& drive = server.drive(1 + random() % 2);  // a member, and a drive of no unit
    // One step in five resets the ports, one hangs the drive, and three change whether it is
    // plugged in.
    switch (random() % 5) {
      case 0:
        ASSERT_TRUE(reset({0, 0xFF, 0xFF, 0}).good());
        break;
      case 1:
        drive.hang(sata_drive::cure::link_reset);
        break;
      default:
        drive.plugged() ? drive.unplug() : drive.plug();
    }
    if (random() % 2) {
      ASSERT_TRUE(load.run(*controller, 8)) << log_tail();
    }
    sleep_for(pauses[random() % std::size(pauses)]);
  }
  // The steps leave the two drives in unknown states. Pulling, waking and plugging both gives a
  // known one before the data is compared.
  for (const unsigned drive : {1, 2}) server.drive(drive).unplug();
  sleep_for(1s);
  for (const unsigned drive : {1, 2}) {
    server.drive(drive).wake();
    server.drive(drive).plug();
  }
  ASSERT_TRUE(load.verify(*controller)) << log_tail();
  sleep_for(1min);
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, pieces * piece_blocks));
  EXPECT_TRUE(is_listed(2)) << log_tail();
  EXPECT_THAT(controller->cli("show palmgr"), testing::ContainsRegex("DevCount[ .:=]*(0x0*)?4\\b"));
}

TEST_F(DeviceLayerTest, TheHostCannotResetTheDrivesOfTheArrays) {
  start_with_mirror();
  // The table has 32 entries, so 31 is the last index and 32 the first that is refused.
  const reply beyond = reset({0, 32, 0, 0});
  EXPECT_EQ(beyond.command_status, 4);
  EXPECT_EQ(beyond.sense, sense(5, 0x26));
  // Drive 1 is in the mirror. The index is valid, so the refusal has another sense code than the
  // one above.
  const reply member = reset({0, 1, 0, 0});
  EXPECT_EQ(member.command_status, 4);
  EXPECT_EQ(member.sense, sense(5, 0x24));
  // No parameters at all, and then two bytes where four are needed: both are answered as a failed
  // transfer of data.
  EXPECT_EQ(controller->run(management_command(BMIC_RESET_DEVICE, 0, {}, true)).sense,
            sense(4, 0x43));
  EXPECT_EQ(reset({0, 2}).sense, sense(4, 0x43));
  const std::string refusals = controller->new_log();
  EXPECT_THAT(refusals, HasSubstr("Invalid D032"));
  EXPECT_THAT(refusals, Not(HasSubstr("PAL_API_ResetDevice")));
  EXPECT_THAT(controller->cli("test reset drive=2"),
              HasSubstr("Reset status=invalid input so not sent for D002\n"));
  // None of the refused requests may have left a task behind.
  EXPECT_THAT(controller->cli("show task_management_list"), HasSubstr("List is empty"));
}

TEST_F(DeviceLayerTest, CommandsOutstandingAtAResumeAllComplete) {
  start_with_mirror(false);
  fall_asleep();
  begin_load();
  sleep_for(1s);
  // The commands must still be open here. If they had ended during the sleep, the resume would
  // have nothing to bring to an end.
  ASSERT_GT(controller->commands_in_flight(), 0u) << "the adapters still interrupt";
  resume();
  expect_load_done();
  sleep_for(60s);  // a forgotten command of the stack's own would time out
  EXPECT_THAT(controller->log(), Not(HasSubstr("Timeout PR=")));
  EXPECT_EQ(unit().state(), unit_state::ok);
}

TEST_F(DeviceLayerTest, AMemberThatWasExchangedDuringSleepIsRebuilt) {
  start_with_mirror(false);
  for (const bool adapter_keeps_power : {true, false}) {
    fall_asleep();
    // The flag serves as the index: drive 1 is exchanged in the first round and drive 0 in the
    // second. The second round therefore also depends on the rebuild of the first, whose copy is
    // then the only one.
    server.drive(adapter_keeps_power).replace();
    sleep_for(3s);
    // Only the first round sends a load. In the second expect_load_done() finds no commands and
    // checks that the data outlived the loss of power.
    adapter_keeps_power ? begin_load() : cut_power_of_adapter();
    sleep_for(1s);
    resume();
    expect_load_done();
    sleep_for(5s);
    wait_for(unit_state::ok);
    ASSERT_TRUE(xor_is_zero({0, 1}, 0, pieces * piece_blocks)) << log_tail();
  }
}

TEST_F(DeviceLayerTest, ANewDiskIsTakenInThoughTheHostRefusedMemoryForIt) {
  start_with_mirror();
  server.drive(1).unplug();
  sleep_for(5s);
  // Set after the removal, so the three refusals meet the work for the new disk. It has to be
  // tried again, as nothing else happens that would start it.
  server.kernel().fail_creations("memory", 3);
  server.drive(1).replace();
  EXPECT_TRUE(unit().wait_for(unit_state::ok, 1min)) << log_tail();
}

TEST_F(DeviceLayerTest, AWakeUpWithoutTimersMakesNewDisksNoSlower) {
  start_with_mirror();
  fall_asleep();
  server.ahci().front()->power_cycle();
  // The one refusal falls into the resume, so the driver must later manage without that timer or
  // make it then.
  server.kernel().fail_creations("timer", 1);
  resume();
  sleep_for(5s);
  server.drive(0).delay_signature(2s);  // disks need time to come up
  server.drive(1).delay_signature(2s);
  // The new disk comes while both drives are slow to show their signature. The limits below allow
  // 10 s to notice the loss and 25 s for the rebuild.
  server.drive(1).replace();
  ASSERT_TRUE(unit().wait_for(unit_state::degraded, 10s));
  EXPECT_TRUE(unit().wait_for(unit_state::ok, 25s)) << log_tail();
}

TEST_F(DeviceLayerTest, AFailedMemberThatIsPluggedInAgainDuringSleepIsRebuilt) {
  start_with_mirror();
  for (const bool adapter_keeps_power : {true, false}) {
    // The driver has to remember through the sleep that this disk was failed: the same disk is
    // back before the resume, so its presence alone says nothing about its data.
    controller->cli("test fail_drive 1");
    ASSERT_TRUE(unit().wait_for(unit_state::degraded, 5s));
    fall_asleep();
    server.drive(1).unplug();
    sleep_for(2s);
    server.drive(1).plug();
    sleep_for(1s);
    if (!adapter_keeps_power) cut_power_of_adapter();
    resume();
    sleep_for(20s);
    EXPECT_TRUE(unit().wait_for(unit_state::ok, 1min)) << log_tail();
  }
}

TEST_F(DeviceLayerTest, WritesAfterSleepAreAsDurableAsBefore) {
  start_with_mirror(false);
  fall_asleep();
  cut_power_of_adapter();
  resume();
  // Acknowledged after the adapter and its drives lost power. The second power cut then shows
  // whether it had reached the disks or only a cache that the drives lose.
  write(0, 8, 2);
  EXPECT_EQ(unit().state(), unit_state::ok);
  restart_after_power_cut();
  EXPECT_TRUE(holds(0, 8, 2));
}

TEST_F(DeviceLayerTest, WritesThatAreOpenWhenThePowerGoesByCommandAreOnTheDisks) {
  constexpr uint64_t blocks = 8192, step = 32;
  for (const power_action action : {sleep, shutdown}) {
    SCOPED_TRACE(action == sleep ? "sleep" : "shut-down");
    start();
    // Two members without a mirror, so each block exists once and a lost write can't be hidden by
    // a second copy. The sleep is tried with the cache and the shutdown without it.
    create({.members = {0, 1}, .cached = action == sleep});
    write(0, blocks);
    controller->cli("set drive_cfg_flags 1");  // the disks' caches are on
    sleep_for(1min);
    server.drive(0).delay(20ms);
    server.drive(1).delay(300ms);  // its flush takes long, and comes last
    std::vector<pending_reply> writes;
    for (uint64_t at = 0; at < blocks; at += step) {
      // 256 writes of 32 blocks are begun and none is awaited, so the power command overtakes many
      // that are still open.
      writes.push_back(controller->begin(unit().write_command(at, buffer(pattern(at, step, 2)))));
    }
    ASSERT_TRUE(controller->await(announce(action)).good());
    sleep_for(1s);
    cut_power_of_adapter();
    if (action == sleep) resume();
    // Each write has to be reported as done, and the check after the power cut then holds the
    // driver to that.
    for (const pending_reply& write : writes) EXPECT_TRUE(controller->await(write).good());
    restart_after_power_cut();
    // The delays end before the data is read back, which would otherwise take long without proving
    // more.
    for (const unsigned drive : {0, 1}) server.drive(drive).delay(0s);
    EXPECT_TRUE(holds(0, blocks, 2));
    ASSERT_TRUE(unit().remove().good());
  }
}

TEST_F(DeviceLayerTest, AMemberThatRefusesTheFlushBeforeASleepIsRebuilt) {
  start_with_mirror(false);
  controller->cli("set drive_cfg_flags 1");  // the disks' caches are on
  sleep_for(1min);
  write(0, pieces * piece_blocks, 2);
  // Drive 1 keeps refusing to empty its cache, so after the power is gone its copy may lack what
  // was written above, while drive 0 has it.
  server.drive(1).add_rule({.opcodes = {ata_flush_cache}, .times = always});
  fall_asleep();
  cut_power_of_adapter();
  server.drive(1).clear_rules();
  resume();
  // Asked right after the resume, before the rebuild is waited for: the data has to come from the
  // drive that did flush.
  EXPECT_TRUE(holds(0, pieces * piece_blocks, 2));
  sleep_for(5s);
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, pieces * piece_blocks)) << log_tail();
}

TEST_F(DeviceLayerTest, ARebuildLosesNothingToSleep) {
  constexpr uint64_t blocks = 16384;
  start_with_mirror(false);
  write(0, blocks);
  server.drive(0).delay(5ms);
  server.drive(3).delay(30ms);  // the rebuild goes on while the last drive is flushed
  // The loop below waits until block 1024 has been copied to the new disk, so the rebuild is
  // certainly under way when the sleep begins.
  server.drive(1).replace();
  while (server.drive(1).dump(block{1024}) != pattern(1024, 1)) sleep_for(5ms);
  fall_asleep();
  // The last block isn't there yet, so the sleep did interrupt the rebuild. Had it been finished,
  // the test would show nothing.
  ASSERT_NE(server.drive(1).dump(block{blocks - 1}), pattern(blocks - 1, 1));
  cut_power_of_adapter();
  resume();
  wait_for(unit_state::ok);
  EXPECT_TRUE(xor_is_zero({0, 1}, 0, blocks));
}

TEST_F(DeviceLayerTest, TheDebugLineShowsTheTable) {
  start();
  // 45568 bytes for 32 entries are 1424 for each, so a change in an entry's size shows up here.
  EXPECT_THAT(controller->log(), HasSubstr("PAL_CO_Init: tbl_entries = 32 size = 45568"));
  const std::pair<const char*, const char*> answers[] = {
      {"show pal_device_info 30", "D030 is not valid."},
      {"show pal_device_info 1", "SATA"},
      {"show attached_device_info device=3", "Usage: show attached_device_info device="},
      {"show attached_device_info device=0xfffe phy=2", "   attached device is D002"},
      {"show attached_device_info device=0xfffe phy=7", "  attached device not found"},
      {"show palmgr", "  R000 (address:"},
      {"show pal_fei", "Done"},
      {"test broadcast_expander exp=1 start=1", "invalid expander index"},
      {"test reset drive=33", "  D033 does not exist"},
      {"test reset", "   Usage:  test reset stop"},
      {"test reset drive=d1", "   Usage:  test reset stop"},
  };
  // The answers tell two cases apart: D030 is inside the table of 32 but empty, while D033 lies
  // beyond it. Wrong or missing arguments bring the usage text.
  for (const auto& [line, answer] : answers) EXPECT_THAT(controller->cli(line), HasSubstr(answer));
}

}  // namespace
