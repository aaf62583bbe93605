// The driver's ports: set-up, the order of commands, errors, resets and hot plug. The fixture
// checks that every request ends once, and that the controller has no complaint.
#include <random>

#include "hal_ostrel/hw/adapter_table.h"
#include "host/hardware/optical_drive.h"
#include "src/resource/shram.h"
#include "tests/unit/ahci/driver_fixture.h"

namespace {

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Set-up

TEST_F(DriverTest, PortsBecomeTheDrivesOfTheirBoard) {
  // 0xB4 stands for ports 2, 4, 5 and 7. On this board port 2 becomes drive 10 and port 5 drive
  // 13. The disk in port 4 is left out as it doesn't speak SATA.
  board_architecture = architecture_8_6_split;
  controller({.board_id = board_8_6_split_b, .implemented = 0xB4});
  add_disk(2);
  add_disk(4, {.speaks_sata = false});
  add_disk(5);
  add_disk(7);  // the board has no number for it
  start();
  EXPECT_THAT(news(), ElementsAre("handle 10", "added 10", "handle 13", "added 13"));
  EXPECT_THAT(text(), AllOf(HasSubstr("Ahci Init B: Board=0x8624b52 Ports= 8(b4)\n"),
                            HasSubstr("Port B4 Unrecognized Device.  Is it SAS?\n"),
                            HasSubstr("Added Port B5, TS PHY=13. Local Hdl=d, cpu=0x0\n")));
  EXPECT_TRUE(works(13));
  EXPECT_EQ(adapter.vCallIn.reset_target(&adapter, 13), 0u) << "behind the count of ports";
  EXPECT_EQ(adapter.RemoveHandle(&adapter, 0), 1u) << "the handle of a port that has none";
  EXPECT_EQ(adapter.RemoveHandle(&adapter, 13), 0u);
  // Drive 14 has no local handle, so the request carries handle 0, which belongs to no drive here.
  EXPECT_EQ(run(14, {0x00}).result(), "error 0A");
}

// The controller claims no port at all, so the driver has to fill in the map itself: 0xff, the
// first 8 of 10 ports. The disk sits in the last of these.
TEST_F(DriverTest, AControllerThatFirmwareLeftAloneIsBroughtUp) {
  hal_host_adapter_table.host_start_option_flags = start_option_vendor;
  controller({.board_id = board_amd, .ports = 10, .implemented = 0, .staggered_spin_up = true});
  add_disk(7).delay_signature(45ms);
  start();
  // This table is global and outlives the fixture, so later tests would inherit the flag.
  hal_host_adapter_table.host_start_option_flags = 0;
  EXPECT_THAT(text(), AllOf(HasSubstr("Limiting Ahci HBA to 8 ports from 10 ports\n"),
                            HasSubstr("Board=0xa014b52. PI=0xff. Max=8\n"),
                            HasSubstr("...Spinning up drive time=6/100\n")));
  EXPECT_TRUE(works(7));
}

TEST_F(DriverTest, CommandsFillTheQueueThatControllerAndDiskHave) {
  controller({.board_id = board_amd, .command_slots = 20});
  // The second number is how many of 32 reads are accepted: the smaller of 20 slots and the disk's
  // places. A disk with only 3 places is expected to behave like one without queued commands, and
  // then the controller's 20 slots are the limit.
  const std::pair<disk_options, unsigned> cases[] = {{{}, 20},
                                                     {{.queue_places = 16}, 16},
                                                     {{.queue_places = 4}, 4},
                                                     {{.queue_places = 3}, 20},
                                                     {{.queued_commands = false}, 20}};
  std::vector<host::disk*> disks;
  for (const auto& [options, taken] : cases) disks.push_back(&add_disk(disks.size(), options));
  start();
  for (uint16_t drive = 0; drive < disks.size(); drive++) {
    // While the disk holds everything, no read can end and make room for another. So the reads
    // that end well are just those that found a place.
    disks[drive]->add_rule({.times = always, .action = rule_action::hold});
    std::vector<test_request*> reads;
    for (unsigned i = 0; i < 32; i++) reads.push_back(&submit(drive, block_cdb(0x28, i, 1), 512));
    sleep_for(1ms);
    disks[drive]->release();
    const auto good = std::ranges::count_if(
        reads, [this](test_request* read) { return await(*read).result() == "good"; });
    EXPECT_EQ(good, cases[drive].second) << drive;
  }
}

// Without queues the read must go out as the plain DMA command, and just once.
TEST_F(DriverTest, AControllerWithoutQueuesGetsOneCommandAtATime) {
  controller({.board_id = board_amd, .queued_commands = false});
  host::disk& disk = add_disk(0);
  start();
  EXPECT_TRUE(works(0));
  EXPECT_EQ(disk.received(ata_read_dma), 1u);
}

TEST_F(DriverTest, AControllerThatCannotReachAllMemoryIsRefused) {
  controller({.board_id = board_amd, .long_addresses = false});
  add_disk(0);
  set_up();
  EXPECT_THAT(text(), HasSubstr("AhciInitPal FAILED!!\n"));
}

// The disk is plugged in after set-up but before the scan. If the driver took it up at once, the
// stack would hear of it twice, as arrived and as added.
TEST_F(DriverTest, ADriveThatComesBeforeTheScanIsLeftToIt) {
  set_up();
  add_disk(0);
  sleep_for(1ms);
  EXPECT_THAT(text(), HasSubstr("Ignoring HotAdd for Port A0 pre-ScanDevice call\n"));
  adapter.ScanDevices(&adapter);
  EXPECT_THAT(news(), ElementsAre("handle 0", "added 0"));
  EXPECT_TRUE(works(0));
}

TEST_F(DriverTest, ADriveIsReportedUntilThereIsMemoryForIt) {
  host::disk& disk = add_disk(0);
  // The scan must get over three refusals by itself and still add the drive once.
  refused_handles = 3;
  start();
  EXPECT_THAT(news(), ElementsAre("handle 0", "added 0"));

  disk.unplug();
  // A pulled drive is reported only after its link has stayed away for a while. Without this wait
  // the plug below could come before the removal.
  sleep_for(3s);
  refused_handles = 2;
  disk.plug();
  sleep_for(1s);
  EXPECT_THAT(news(), ElementsAre("removed 0"));
  // Two refusals have to be used up first, and each leaves no news. The handle is then made on a
  // later tick, and the ticks together report one arrival, not several.
  adapter.OneSecTimer(&adapter);
  EXPECT_THAT(news(), IsEmpty());
  adapter.OneSecTimer(&adapter);
  adapter.OneSecTimer(&adapter);
  EXPECT_THAT(news(), ElementsAre("handle 0", "arrived 0"));
}

// A timer that can't be created makes set-up fail midway. What it took must be given back, and the
// entry points must still answer, since the stack may call them on such an adapter.
TEST_F(DriverTest, AFailedSetUpLeavesAnAdapterWithoutDevices) {
  const uint32_t free_before = SHRAM_Avail();
  add_disk(0);
  machine.fail_creations("timer", 1);
  set_up();
  EXPECT_THAT(text(), HasSubstr("AhciInitPal FAILED!!\n"));
  EXPECT_EQ(SHRAM_Avail(), free_before);
  adapter.vCallIn.disable(&adapter);
  adapter.vCallIn.enable(&adapter);
  EXPECT_EQ(adapter.vCallIn.interrupt(&adapter, 0), 0u);
  EXPECT_EQ(adapter.vCallIn.reset_target(&adapter, 0), 1u);
  EXPECT_EQ(adapter.ScanDevices(&adapter), 4u);
  EXPECT_EQ(run(0, {0x00}).result(), "error 0A");
}

// The driver has reset the link of a drive that the firmware left busy. That is long ago when the
// supply dips.
TEST_F(DriverTest, ADriveThatWasResetBeforeTheScanMayLoseItsLinkForAMoment) {
  // The firmware doesn't wait and the signature takes 100 ms, so the driver finds the drive busy
  // and resets it.
  controller({.board_id = board_amd, .firmware_waits = 0s});
  host::disk& disk = add_disk(0);
  disk.delay_signature(100ms);
  start();
  EXPECT_THAT(text(), HasSubstr("Resetting port A0"));
  sleep_for(10s);
  news();
  // A loss of 1.6 s must not count as a removal, and the old reset must not shorten the time the
  // link has to return.
  disk.lose_contact(1600ms);
  sleep_for(3s);
  EXPECT_THAT(news(), IsEmpty());
}

// The base of most port tests: one disk in port 0, already scanned, with blocks 0 to 255 numbered.
// That covers 32 reads of 8 blocks. The controller is made with its default options before a test
// body runs, so tests that need other options use DriverTest.
class PortTest : public DriverTest {
 protected:
  explicit PortTest(const machine_options& options = simulated()) : DriverTest(options) {
    disk.overwrite(block{0}, numbered_blocks(0, 256));
    start();
    news();
  }

  // Read n is that of blocks 8n to 8n + 7.
  std::vector<test_request*> submit_reads(unsigned count) {
    std::vector<test_request*> reads;
    for (unsigned i = 0; i < count; i++)
      reads.push_back(&submit(0, block_cdb(0x28, 8 * i, 8), 4096));
    return reads;
  }
  std::vector<test_request*> hold_reads(unsigned count) {
    // Holds as many commands as there are reads and lets later ones pass. The reads stay out until
    // the disk releases them or something ends them.
    disk.add_rule({.times = count, .action = rule_action::hold});
    const std::vector<test_request*> reads = submit_reads(count);
    sleep_for(1ms);
    return reads;
  }
  // Takes the reads in the order of submit_reads(), beginning with read 0, because the position in
  // the list gives the expected blocks. Only a read that claims success can become "wrong data";
  // others keep their error.
  std::vector<std::string> results(const std::vector<test_request*>& reads) {
    std::vector<std::string> all;
    for (test_request* read : reads) {
      const bool right = await(*read).answer(4096) == numbered_blocks(8 * all.size(), 8);
      all.push_back(read->result() == "good" && !right ? "wrong data" : read->result());
    }
    return all;
  }

  // Set before the constructor's body runs, so the disk is there when start() scans.
  host::disk& disk = add_disk(0);
};

// Commands

TEST_F(PortTest, AFlushWaitsForTheQueueAndTheQueueForIt) {
  const auto before = hold_reads(16);
  submit(0, {0x35});
  const auto behind = submit_reads(15);
  // 16 reads, the flush and 15 more reads fill all 32 places, so one more command is turned away.
  EXPECT_EQ(run(0, {0x00}).physical.iop_scsi_status, scsi_task_set_full);
  sleep_for(1ms);
  // Only the first 16 reads have reached the disk: the flush waits in the driver, and so do the
  // reads behind it.
  EXPECT_EQ(disk.trace().size(), 16u);
  disk.release();
  EXPECT_THAT(results(before), Each("good"));
  EXPECT_THAT(results(behind), Each("good"));
  // The trace was emptied above, so its first entry is what the disk got right after those 16
  // reads.
  EXPECT_EQ(disk.trace().at(0).opcode, ata_flush_cache);
}

// Whichever others end in the same interrupt, before it or behind it.
TEST_F(PortTest, ABadBlockFailsOnlyItsOwnRead) {
  for (unsigned round = 0; round < 64; round++) {
    // Over 64 rounds each of the 32 reads is the bad one twice. Block 8 * bad + 3 is the fourth
    // block of its read.
    const unsigned bad = round % 32;
    disk.heal();
    disk.make_unreadable(block{8 * bad + 3});
    std::vector<std::string> expected(32, "good");
    expected[bad] = "3:11:00";
    const auto reads = submit_reads(32);
    ASSERT_EQ(results(reads), expected);
    // The last four bytes are the block that failed. The highest is 8 * 31 + 3 = 251, so it fits
    // in the last byte.
    EXPECT_THAT(reads[bad]->sense(7), ElementsAre(0xF0, 0, 3, 0, 0, 0, 8 * bad + 3));
    // A command that can't be queued must also get through once the error has been dealt with.
    EXPECT_EQ(run(0, {0x35}).result(), "good");
  }
}

// All eight reads can end well only if the driver sends again what the fault has ended.
TEST_F(PortTest, ABrokenTransferCostsNoQueuedCommand) {
  for (const uint32_t fault : {ahci::PxIS_IFS, ahci::PxIS_HBDS, ahci::PxIS_INFS}) {
    disk.break_next_transfer(fault);
    EXPECT_THAT(results(submit_reads(8)), Each("good")) << fault;
  }
}

// Whether the disk refuses to give it, or it tells nothing.
TEST_F(PortTest, WithoutAnErrorLogABadBlockStillFailsOnlyItsOwnRead) {
  // Block 19 belongs to read 2, which covers blocks 16 to 23.
  disk.make_unreadable(block{8 * 2 + 3});
  std::vector<std::string> expected(32, "good");
  expected[2] = "3:11:00";
  disk.set_log(queue_error_log, bytes(512, 0x80));
  EXPECT_EQ(results(submit_reads(32)), expected);
  // First only the DMA form of the log read is refused, then the plain form too. The rules add up,
  // as none is cleared in between.
  for (const std::vector<uint8_t>& refused :
       {bytes{ata_read_log_dma}, bytes{ata_read_log_dma, ata_read_log}}) {
    disk.add_rule({.opcodes = refused, .times = always});
    const nanoseconds begin = now();
    EXPECT_EQ(results(submit_reads(32)), expected);
    // The driver has to find the bad read by other means at once, not after waiting for a timeout.
    EXPECT_LT(now() - begin, 20ms);
  }
}

TEST_F(PortTest, AnOverflowResetsTheLinkOfADriveThatLooksReady) {
  // Both reads must be out when the fault comes, so that both are seen to fail. Unlike the faults
  // above, this one costs the commands.
  const auto reads = hold_reads(2);
  disk.break_next_transfer(ahci::PxIS_OFS);
  disk.release();
  EXPECT_THAT(results(reads), Each("error 0E"));
  EXPECT_THAT(text(),
              HasSubstr("Failing 2 cmds on Port A0. Total Cmds=2. Context=CommandListTimer"));
  EXPECT_TRUE(works(0));
}

// Resets

TEST_F(PortTest, AResetEndsTheCommandsInTheDriveToo) {
  const auto reads = hold_reads(32);
  controller().port(0).stop_late(20);
  // A completed request's buffer belongs to the caller again, so by then the disk must no longer
  // hold a command that could still use it.
  on_completion = [this](test_request&) { EXPECT_EQ(disk.held(), 0u); };
  EXPECT_EQ(adapter.vCallIn.reset_target(&adapter, 0), 0u);
  EXPECT_THAT(results(reads), Each("error 17"));
  EXPECT_THAT(news(), ElementsAre("reset 0"));
  EXPECT_THAT(results(submit_reads(32)), Each("good"));
}

TEST_F(PortTest, ASlowDriveHasTimeToComeUpAfterAReset) {
  // The reads are submitted while the drive is still coming up. They wait for it through 12 s but
  // are given up before 16 s, so a drive that needs 20 s fails them.
  const std::pair<nanoseconds, const char*> cases[] = {
      {300ms, "good"}, {12s, "good"}, {20s, "error 0A"}};
  for (const auto& [delay, result] : cases) {
    hold_reads(1);
    disk.delay_signature(delay);
    adapter.vCallIn.reset_target(&adapter, 0);
    const auto reads = submit_reads(2);
    // This is longer than await() would wait, so the slowest case has been decided by now.
    sleep_for(16s);
    EXPECT_THAT(results(reads), Each(result));
    // 21 s after the reset even the slowest drive has given its signature, and must be usable
    // again without being reported as new.
    sleep_for(5s);
    EXPECT_TRUE(works(0)) << result;
  }
}

// Each time the link comes up at another moment, now and then just while the driver looks at it.
TEST_F(DriverTest, ALinkThatReturnsAfterAResetIsNeverASurprise) {
  host::disk& disk = add_disk(0, {.pace = {.link = 1001us}});
  start();
  // After an unflushed write, the driver reports a drive as exchanged if it may have lost power. A
  // misread link would therefore show up as a removal below.
  run(0, block_cdb(0x2A, 300, 1), 512);  // its cache has something to lose
  news();
  for (int i = 0; i < 2000; i++) {
    disk.add_rule({.action = rule_action::hold});
    submit(0, block_cdb(0x28, 0, 1), 512);
    sleep_for(10us);
    adapter.vCallIn.reset_target(&adapter, 0);
    sleep_for(5ms);
    ASSERT_THAT(news(), ElementsAre("reset 0")) << i;
  }
}

// It has begun anew by itself, and is reset before the driver has seen that its link is back.
TEST_F(DriverTest, ADriveThatIsResetAsItReturnsHasTimeToReturnOnceMore) {
  host::disk& disk = add_disk(0, {.pace = {.link = 500ms}});
  start();
  news();
  disk.add_rule({.action = rule_action::hold});
  submit(0, block_cdb(0x28, 0, 1), 512);
  sleep_for(1ms);
  // Contact is back after 600 ms and the link needs 500 ms more, so it is up at about 1.1 s. The
  // reset at 1.3 s takes it down once more. If the driver still counted from the first loss, it
  // could report the drive as gone.
  disk.lose_contact(600ms);
  sleep_for(1300ms);
  adapter.vCallIn.reset_target(&adapter, 0);
  sleep_for(2s);
  EXPECT_THAT(news(), ElementsAre("reset 0"));
  EXPECT_TRUE(works(0));
}

TEST_F(DriverTest, ALinkMayNeedTwoAttemptsAfterAReset) {
  // The link comes up, drops and comes up again. With an unflushed write on record, a driver that
  // took the drop for a loss of power would report a new drive.
  host::disk& disk = add_disk(0, {.pace = {.repeats_handshake = true}});
  start();
  run(0, block_cdb(0x2A, 300, 1), 512);  // its cache has something to lose
  news();
  disk.add_rule({.action = rule_action::hold});
  submit(0, block_cdb(0x28, 0, 1), 512);
  adapter.vCallIn.reset_target(&adapter, 0);
  EXPECT_TRUE(works(0));
  EXPECT_THAT(news(), ElementsAre("reset 0"));
}

// What it held in its cache is lost, and no flush would tell.
TEST_F(DriverTest, ADriveThatIsBusyAfterAResetMayLoseItsPower) {
  host::disk& disk = add_disk(0, {.pace = {.handshake = 1ms}});
  start();
  run(0, block_cdb(0x2A, 300, 1), 512);
  news();
  disk.add_rule({.action = rule_action::hold});
  submit(0, block_cdb(0x28, 0, 1), 512);
  // The drive stays busy for a second, so 300 ms after the reset it has its link but no signature
  // yet. The loss of contact falls into that wait.
  disk.delay_signature(1s);
  adapter.vCallIn.reset_target(&adapter, 0);
  sleep_for(300ms);
  EXPECT_THAT(news(), ElementsAre("reset 0"));
  disk.lose_contact(100ms);
  // The read fails as it would for a pulled drive, since block 300 may never have reached the
  // medium. Then the same disk is announced as a new one.
  EXPECT_EQ(run(0, block_cdb(0x28, 0, 1), 512).result(), "error 02");
  sleep_for(1ms);
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
}

TEST_F(PortTest, ADriveThatIsComingUpIsNotResetOnceMore) {
  hold_reads(1);
  disk.delay_signature(3s);
  // The resets come at 0, 0.7, 1.4, 2.1 and 2.8 s and the signature at 3 s, and the loop ends at
  // 3.5 s. If a later reset had begun the wait anew, the read below would take far longer than 1
  // ms.
  for (int i = 0; i < 5; i++) {
    adapter.vCallIn.reset_target(&adapter, 0);
    submit(0, block_cdb(0x28, 0, 1), 512);
    sleep_for(700ms);
  }
  const nanoseconds begin = now();
  EXPECT_TRUE(works(0));
  EXPECT_LT(now() - begin, 1ms);
}

TEST_F(PortTest, EnablingEndsWhatWasOutAndFindsWhatChanged) {
  host::disk& second = add_disk(1);
  // Lets the hot-plugged disk be reported, so that news() can drop it.
  sleep_for(1s);
  news();
  const auto reads = hold_reads(3);
  adapter.vCallIn.disable(&adapter);
  second.unplug();
  add_disk(2).delay_signature(100ms);
  sleep_for(1s);
  // A disabled adapter reports nothing, although one disk has gone and another has come.
  EXPECT_THAT(news(), IsEmpty());
  adapter.vCallIn.enable(&adapter);
  EXPECT_THAT(results(reads), Each("error 0E"));
  EXPECT_THAT(results(submit_reads(32)), Each("good"));
  sleep_for(3s);
  // The arrival is told before the removal, as a missing link is given time to return.
  EXPECT_THAT(news(), ElementsAre("handle 2", "arrived 2", "removed 1"));
  EXPECT_EQ(identify(2), "good");
}

// Whoever resets them may hold the stack lock all the while.
TEST_F(PortTest, EnginesThatAreStuckInTransfersHoldUpNobody) {
  for (unsigned port = 1; port < 8; port++) add_disk(port);
  sleep_for(1s);
  std::vector<test_request*> reads;
  for (uint16_t drive = 0; drive < 8; drive++) {
    ASSERT_EQ(identify(drive), "good");
    // These engines stop only when their link ends, so a driver that waited for them to stop
    // before resetting the link would wait in vain.
    controller().port(drive).stop_late(ahci_port::until_link_ends);
    // The list is in the order of adding, which here is also the order of the ports.
    disks()[drive]->add_rule({.action = rule_action::hold});
    reads.push_back(&submit(drive, block_cdb(0x28, 0, 1), 512));
  }
  sleep_for(1ms);
  const nanoseconds begin = now();
  // All eight calls together get 1 ms, so none of them may wait for its port; the rest of each
  // reset has to happen later.
  for (const auto& [drive, handle] : local_handles) adapter.vCallIn.reset_target(&adapter, handle);
  EXPECT_LT(now() - begin, 1ms);
  for (test_request* read : reads) EXPECT_EQ(await(*read).result(), "error 17");
  for (uint16_t drive = 0; drive < 8; drive++) EXPECT_TRUE(works(drive));
}

TEST_F(DriverTest, ADriveThatForgetsItsSettingsAtAResetHasItsCacheTurnedOffAgain) {
  host::disk& disk = add_disk(0, {.keeps_settings = false});
  start();
  run(make(0, {0x15, 0x10, 0, 0, 16}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0, 0}));
  disk.add_rule({.action = rule_action::hold});
  submit(0, block_cdb(0x28, 0, 1), 512);
  sleep_for(1ms);
  // Counted after the cache was turned off. The drive forgets this at the reset, and the driver
  // must repeat it exactly once before the next read.
  const uint64_t set = disk.received(ata_set_features);
  adapter.vCallIn.reset_target(&adapter, 0);
  EXPECT_TRUE(works(0));
  EXPECT_EQ(disk.received(ata_set_features), set + 1);
}

// Hot plug

TEST_F(PortTest, ALinkThatChangesAllTheTimeHardlyInterrupts) {
  unsigned interrupts = 0;
  const auto serve = controller().on_interrupt;
  // Counts each interrupt and passes on the handler's own answer.
  controller().on_interrupt = [&] { return interrupts++, serve(); };
  disk.flicker(10s);
  sleep_for(20s);
  EXPECT_LT(interrupts, 100u);
  // The counting function refers to local variables, so it must not stay in place when the test
  // ends and the fixture cleans up.
  controller().on_interrupt = serve;
  EXPECT_TRUE(works(0));
}

TEST_F(PortTest, ADriveThatComesBackIsANewOne) {
  const auto reads = hold_reads(3);
  // Made now, so that it carries the local handle of the drive that is about to be pulled. It is
  // submitted only when the next drive is there.
  test_request& late = make(0, block_cdb(0x2A, 0, 1), bytes(512));
  std::vector<std::string> told_first;
  // Catches the news while the reads are being completed. If the removal were told only after the
  // last of them, told_first would stay empty.
  on_completion = [&](test_request&) {
    if (told_first.empty()) told_first = news();
  };
  disk.unplug();
  EXPECT_THAT(results(reads), Each("error 02"));
  EXPECT_THAT(told_first, ElementsAre("removed 0"));
  // The function refers to a local variable and must not be called after the test.
  on_completion = nullptr;

  disk.plug();
  sleep_for(1ms);
  EXPECT_THAT(news(), ElementsAre("handle 0", "arrived 0"));
  EXPECT_THAT(text(), AllOf(HasSubstr("Device hot removed in port A0\n"),
                            HasSubstr("Hot adding device in port A0\n")));
  EXPECT_EQ(adapter.RemoveHandle(&adapter, 0), 1u) << "the old handle isn't the new drive's";
  EXPECT_EQ(run(late).result(), "error 0A") << "it was meant for the old one";
  EXPECT_THAT(results(submit_reads(2)), Each("good"));
}

TEST_F(PortTest, ADriveThatIsPulledDuringAResetIsReportedGone) {
  hold_reads(1);
  // The reset takes the link down too, so the pull looks like part of it. The driver can tell only
  // by the link staying away.
  after(500us, [this] { disk.unplug(); });
  adapter.vCallIn.reset_target(&adapter, 0);
  sleep_for(2s);
  disk.plug();
  sleep_for(1ms);
  EXPECT_THAT(news(), ElementsAre("reset 0", "removed 0", "handle 0", "arrived 0"));
}

TEST_F(PortTest, ADriveThatIsPulledAsItIsResetForNotSayingWhoItIsIsReportedGone) {
  // The drive refuses to identify itself, which leads the driver to reset it. The pull falls into
  // that reset.
  disk.add_rule({.opcodes = {ata_identify_device}, .times = always});
  adapter.vCallIn.disable(&adapter);
  adapter.vCallIn.enable(&adapter);  // asks the drive who it is
  after(500us, [this] { disk.unplug(); });
  EXPECT_EQ(run(0, {0x00}).result(), "error 0A");
  sleep_for(2s);
  // The drive that comes next must be able to say who it is, or it would not be reported.
  disk.clear_rules();
  disk.plug();
  sleep_for(1ms);
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
}

TEST_F(PortTest, ALinkThatFlickersKeepsItsDrive) {
  // The link flickers, but the drive keeps its commands. The driver must leave them alone, so that
  // they end well once the disk releases them.
  const auto reads = hold_reads(3);
  disk.flicker(10ms);
  sleep_for(1s);
  disk.release();
  EXPECT_THAT(results(reads), Each("good"));
  EXPECT_THAT(text(), HasSubstr("Port A0 Device is good\n"));

  // Away and back while the driver waits for the link to settle: the drive has lost its commands.
  const auto lost = hold_reads(3);
  disk.flicker(10ms);
  sleep_for(1ms);
  disk.lose_contact(1ms);
  EXPECT_THAT(results(lost), Each("error 0E"));
  EXPECT_THAT(results(submit_reads(2)), Each("good"));
  // Nothing was written through the driver, so the drive had nothing in its cache to lose and
  // stays the same one.
  EXPECT_THAT(news(), IsEmpty());
}

// The driver never sees the link down: the drive is back before the interrupt is served.
class UnseenChangeTest : public PortTest {
 protected:
  // Runs `change` with the drive unplugged and the interrupt cut off. The caller has to put some
  // drive back, the same or another. Returns once the write has ended, well or not.
  void unseen(const std::function<void()>& change) {
    sleep_for(1ms);  // the last interrupt is over
    const auto serve = std::exchange(controller().on_interrupt, nullptr);
    disk.unplug();
    change();
    sleep_for(1ms);
    // Submitted while the driver still believes in the old drive. Whether it may reach the new one
    // is what the tests look at.
    write = &submit(make(0, block_cdb(0x2A, 0, 1), numbered_blocks(7, 1)));
    // Only now can the driver learn of the change, with the write already in its hands.
    controller().on_interrupt = serve;
    await(*write);
    sleep_for(1s);  // until the link has settled
  }

  test_request* write = nullptr;
};

TEST_F(UnseenChangeTest, AnotherDriveGetsNothingThatWasMeantForTheFirst) {
  // Shares port 0 with the first disk but isn't plugged in yet. Its serial number is what sets it
  // apart.
  host::disk& stranger = add_disk(0, {.plugged = false, .serial_number = "STRANGER"});
  unseen([&] {
    stranger.plug();
    sleep_for(1ms);
    stranger.flicker(5ms);  // the driver will wait for the link to settle
  });
  EXPECT_NE(write->result(), "good");
  // A failed result isn't enough: the write must not have been sent to the stranger at all.
  EXPECT_EQ(stranger.received(ata_write_queued), 0u);
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
  EXPECT_TRUE(works(0));
}

TEST_F(UnseenChangeTest, AnOpticalDriveIsNotTakenForTheDisk) {
  // Declared outside the function, so that the drive stays in the port after `change` has
  // returned.
  std::optional<optical_drive> optical;
  unseen([&] { optical.emplace(controller().port(0)); });
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
}

TEST_F(UnseenChangeTest, ADriveStaysOnlyIfItsCacheHadNothingToLose) {
  // With the flush the same disk may go and come back unnoticed by the stack. After the second
  // write, which nobody flushes, the same change has to be reported as a new drive.
  run(0, block_cdb(0x2A, 300, 1), 512);
  run(0, {0x35});
  unseen([this] { disk.plug(); });
  EXPECT_THAT(news(), IsEmpty());
  EXPECT_EQ(run(0, block_cdb(0x2A, 300, 1), 512).result(), "good");
  unseen([this] { disk.plug(); });
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
}

TEST_F(UnseenChangeTest, AResetDoesNotHideTheLossOfACache) {
  run(0, block_cdb(0x2A, 300, 1), 512);
  unseen([this] {
    disk.plug();
    sleep_for(1ms);
    submit(make(0, block_cdb(0x28, 0, 1), bytes(512)));
    // The reset comes before the driver has seen the change, and brings link changes of its own.
    // The driver must still find that the drive was away, and tell so after the reset.
    adapter.vCallIn.reset_target(&adapter, 0);
  });
  EXPECT_THAT(news(), ElementsAre("reset 0", "removed 0", "handle 0", "arrived 0"));
}

TEST_F(UnseenChangeTest, APortThatWaitsForItsDriveDoesNotHideTheLossOfACache) {
  run(0, block_cdb(0x2A, 300, 1), 512);
  // Keeps the port waiting for its signature when the drive is pulled, about 11 ms after the
  // reset.
  disk.delay_signature(200ms);
  submit(make(0, block_cdb(0x28, 0, 1), bytes(512)));
  adapter.vCallIn.reset_target(&adapter, 0);
  sleep_for(10ms);
  unseen([this] { disk.plug(); });
  EXPECT_THAT(news(), ElementsAre("reset 0", "removed 0", "handle 0", "arrived 0"));
}

TEST_F(UnseenChangeTest, ADriveThatDoesNotSayWhoItIsGetsNoRequest) {
  disk.add_rule({.opcodes = {ata_identify_device}, .times = always});
  unseen([this] { disk.plug(); });
  EXPECT_EQ(run(0, block_cdb(0x28, 0, 1), 512).result(), "error 0A");
  // With both entries being questions, neither the write from unseen() nor the read has reached
  // the drive.
  EXPECT_EQ(disk.trace().size(), 2u) << "asked at once, and once more for the read";
  disk.clear_rules();
  // The next request makes the driver ask again. The drive now answers, and as it is the same one
  // the stack hears nothing.
  EXPECT_TRUE(works(0));
  EXPECT_THAT(news(), IsEmpty());
}

TEST_F(PortTest, AnAdapterThatWasWithoutPowerFindsWhatChanged) {
  adapter.vCallIn.disable(&adapter);
  disk.unplug();
  add_disk(2);
  controller().power_cycle();
  adapter.vCallIn.enable(&adapter);
  // After a loss of power an empty port is given about half a minute before its drive counts as
  // gone, which is why the removal comes last.
  sleep_for(31s);  // some links come up only when the motor turns
  EXPECT_THAT(news(), ElementsAre("handle 2", "arrived 2", "removed 0"));
}

TEST_F(DriverTest, ADriveThatIsPluggedInLateAfterASleepHasAllItsTimeToStart) {
  controller({.board_id = board_amd, .staggered_spin_up = true});
  host::disk& disk = add_disk(0, {.pace = {.spin_up = 23s}});
  start();
  news();
  adapter.vCallIn.disable(&adapter);
  disk.unplug();
  controller().power_cycle(0ns);
  adapter.vCallIn.enable(&adapter);
  // Just before the driver would give the port up. The drive then needs 23 s to spin up and is
  // ready at 52.9 s, so its time must count from here and not from enabling.
  sleep_for(29900ms);
  disk.plug();
  sleep_for(1s);
  test_request& early = submit(0, block_cdb(0x28, 0, 1), 512);
  sleep_for(12s);
  // At 42.9 s the read is still waiting. It fails before the drive is ready, but the drive itself
  // is kept and works afterwards.
  EXPECT_EQ(early.completions, 0u);
  EXPECT_EQ(await(early).result(), "error 0A") << "it would time out";
  EXPECT_TRUE(works(0));
  EXPECT_THAT(news(), IsEmpty());
}

// Lets the adapter go through a sleep with loss of power, with or without unflushed data in the
// drive's cache.
class SleepTest : public PortTest {
 protected:
  void write() { run(0, block_cdb(0x2A, 300, 1), 512); }
  void flush() { run(0, {0x35}); }
  // `meanwhile` runs while the adapter is disabled and before the power goes, so the driver can't
  // see what happens in it.
  void sleep(const std::function<void()>& meanwhile = [] {}) {
    adapter.vCallIn.disable(&adapter);
    meanwhile();
    controller().power_cycle();
    adapter.vCallIn.enable(&adapter);
    sleep_for(2s);
  }
};

TEST_F(SleepTest, ADriveStaysOnlyIfItsCacheWasFlushed) {
  write();
  flush();
  sleep();
  EXPECT_THAT(news(), IsEmpty());
  write();
  // The disk refuses the next flush, so the write before it still counts as unflushed and the
  // drive must be reported as a new one.
  disk.add_rule({.opcodes = {ata_flush_cache}});
  flush();
  sleep();
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
}

TEST_F(SleepTest, ALinkMayComeUpOnlyWhenTheMotorTurns) {
  adapter.vCallIn.disable(&adapter);
  disk.unplug();
  controller().power_cycle();
  // The link comes up after 28 s, within the time that a port has after a loss of power. Until
  // then the driver has to say that devices are starting.
  disk.plug(28s);
  adapter.vCallIn.enable(&adapter);
  while (adapter.vCallIn.devices_are_starting(&adapter)) sleep_for(10ms);
  EXPECT_TRUE(works(0));
  EXPECT_THAT(news(), IsEmpty());
}

TEST_F(SleepTest, AResetThatWaitsForTheLinkDoesNotHideTheLossOfACache) {
  write();
  hold_reads(1);
  adapter.vCallIn.reset_target(&adapter, 0);
  // The reset now waits for a link that doesn't come, and the adapter goes to sleep in that state.
  // The unflushed write must be remembered through both.
  disk.unplug();
  sleep([this] { disk.plug(); });
  EXPECT_THAT(news(), ElementsAre("reset 0", "removed 0", "handle 0", "arrived 0"));
}

TEST_F(SleepTest, ADriveThatWasBeingResetBeforehandHasTimeToStart) {
  hold_reads(1);
  adapter.vCallIn.reset_target(&adapter, 0);
  disk.start_slowly(8s);
  adapter.vCallIn.disable(&adapter);
  // The wait that the reset began must not go on counting during this minute. Otherwise the drive,
  // which needs 8 s, would be given up as soon as the adapter is enabled.
  sleep_for(1min);
  controller().power_cycle(0ns);
  adapter.vCallIn.enable(&adapter);
  EXPECT_TRUE(works(0));
}

TEST_F(PortTest, ADriveThatComesDuringTheResetOfAnEmptyPortIsReported) {
  disk.unplug();
  sleep_for(3s);
  // The handle of the pulled drive is still accepted, and the reset is reported as completed
  // although the port is empty.
  adapter.vCallIn.reset_target(&adapter, 0);
  // The drive comes half a millisecond into that reset, where its arrival could be mistaken for an
  // effect of the reset.
  disk.plug(500500us);  // the timer's reset begins after 500 ms
  sleep_for(2s);
  EXPECT_THAT(news(), ElementsAre("removed 0", "reset 0", "handle 0", "arrived 0"));
}

TEST_F(PortTest, ARescanReportsEveryDriveAgain) {
  host::disk& second = add_disk(1);
  sleep_for(1s);
  news();
  adapter.vCallIn.disable(&adapter);
  second.unplug();
  rescan();
  adapter.vCallIn.enable(&adapter);
  EXPECT_TRUE(works(0));
  // The drive that stayed is added without a new handle, as its old one is still good.
  EXPECT_THAT(news(), ElementsAre("added 0")) << "the stack finds out by itself who has gone";
}

// The stack tells by its handle whether a drive has stayed. So a new one must not get the memory of
// the handle before.
TEST_F(PortTest, ADriveThatWasExchangedJustBeforeARescanHasANewHandle) {
  disk.unplug();
  after(2500ms, [this] { disk.plug(); });
  // The scan thus begins with the port empty, and the next drive comes about 2.5 s after the pull.
  sleep_for(1ms);
  rescan();
  sleep_for(3s);
  // The note of a handle shows that a new one was made. A drive that had stayed would only be
  // added, as in the test before.
  EXPECT_THAT(news(), ElementsAre("handle 0", "arrived 0"));
}

// Whoever reports that a drive was pulled is held up, while another thread sees the next one come.
TEST_F(PortTest, TheStackHearsOfDrivesInTheOrderInWhichTheyCameAndWent) {
  disk.unplug();
  sleep_for(1s);
  on_link_report = [this] {
    // Cleared first, so that only the first report is held up. The fixture runs a copy, which
    // makes this possible.
    on_link_report = nullptr;
    disk.plug();
    // Gives another thread time to see the new drive while the removal is still untold.
    sleep_for(50ms);
  };
  sleep_for(3s);
  EXPECT_THAT(news(), ElementsAre("removed 0", "handle 0", "arrived 0"));
}

// Everything at once: a read that ends well has the right data, and so has the disk after a write.
class StormTest : public PortTest, public testing::WithParamInterface<clock_kind> {
 protected:
  StormTest() : PortTest(GetParam() == clock_kind::wall ? on_wall_clock() : simulated()) {
    // With its cache on, the drive would be reported as another whenever the adapter is enabled.
    run(make(0, {0x15, 0x10, 0, 0, 16}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 8, 0, 0, 0}));
  }
};
// The same test runs on simulated time and, below, on the wall clock.
INSTANTIATE_TEST_SUITE_P(Simulated, StormTest, testing::Values(clock_kind::simulated));
INSTANTIATE_TEST_SUITE_P(WallClock, StormTest, testing::Values(clock_kind::wall));

TEST_P(StormTest, SuccessIsAlwaysTrue) {
  // The seed comes from the machine's options, so the same seed makes the same choices.
  std::minstd_rand random(machine.options().seed);
  // Errors are injected only into these commands, so that the driver's own ones, such as asking
  // the drive who it is, are spared.
  const bytes of_requests = {ata_read_queued, ata_write_queued, ata_read_verify, ata_flush_cache};
  std::map<std::string, unsigned> seen;
  for (uint64_t round = 1; round <= 150; round++) {
    std::vector<test_request*> requests;
    for (uint64_t i = 0; i < 24; i++) {
      const uint8_t opcode =
          std::array<uint8_t, 6>{0x28, 0x28, 0x2A, 0x2E, 0x2F, 0x35}[random() % 6];
      // Reads stay within the numbered blocks 0 to 255. Other requests go to a range of their own
      // for each round: in round 1, request 2 begins at block 272. The last ends at 256 * round +
      // 191, so rounds don't overlap and the reads' blocks are never written.
      const uint64_t lba = opcode == 0x28 ? 8 * i : 256 * round + 8 * i;
      requests.push_back(&submit(make(0, block_cdb(opcode, lba, 8), numbered_blocks(lba, 8))));
      // Of 100 values, 3 inject an error, 1 resets the drive, 1 disables and enables the adapter,
      // and 19 pause. With 3600 requests that makes about 108 errors and 36 of each of the other
      // two.
      const unsigned trouble = random() % 100;
      if (trouble < 3) disk.add_rule({.opcodes = of_requests, .error = error_uncorrectable});
      if (trouble == 3) adapter.vCallIn.reset_target(&adapter, 0);
      if (trouble == 4) adapter.vCallIn.disable(&adapter), adapter.vCallIn.enable(&adapter);
      if (trouble > 80) sleep_for(50us);
    }
    for (uint64_t i = 0; i < requests.size(); i++) {
      // All requests of a round are awaited before the next round begins.
      const test_request& request = await(*requests[i]);
      seen[request.result()]++;
      // After a failure the blocks may be old, new or mixed, so only success promises anything.
      if (request.result() != "good") continue;
      const uint8_t opcode = request.physical.scsi_cdb[0];
      const uint64_t lba = 256 * round + 8 * i;
      ASSERT_TRUE(opcode != 0x28 || request.answer(4096) == numbered_blocks(8 * i, 8));
      ASSERT_TRUE((opcode != 0x2A && opcode != 0x2E) ||
                  disk.dump(block{lba}, 8) == numbered_blocks(lba, 8));
    }
  }
  using testing::Key;
  // The map is sorted by text. Each of these four results must have occurred, and no other may,
  // such as a request that completed twice.
  EXPECT_THAT(seen, ElementsAre(Key("3:11:00"), Key("error 0E"), Key("error 17"), Key("good")));
}

}  // namespace
