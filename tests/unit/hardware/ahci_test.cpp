// AHCI controllers and what is behind them, seen from their registers.
#include <gmock/gmock.h>

#include <bit>
#include <numeric>
#include <random>
#include <set>

#include "host/driver/command.h"
#include "host/hardware/disk.h"
#include "host/hardware/optical_drive.h"
#include "tests/support/ahci_driver.h"
#include "tests/support/machine_fixture.h"

namespace {

using namespace host;
using namespace host::ahci;
using namespace std::chrono_literals;
using testing::HasSubstr;

// A small driver works an AHCI controller through its registers, and the tests compare registers,
// buffers and the disk's own trace. AhciTest joins a controller, a disk on port 0 and the driver,
// with helpers that prepare a slot, issue it and poll. After a failed command the port must be
// stopped and started; after a hang or a broken transfer the link needs a reset as well. Derived
// fixtures choose the clock, the interrupt handler, the controller's options or disks that take
// real time. Each complaint of the controller must be expected, or the test fails when it ends.
constexpr uint32_t ready = 0x50;

std::vector<uint8_t> pattern(size_t size, uint8_t seed) {
  std::vector<uint8_t> data(size);
  // The index alone repeats every 256 bytes, so the term with 7 tells blocks apart: with seed 1,
  // block 0 begins with 1 and block 1 with 8.
  for (size_t i = 0; i < size; i++) data[i] = static_cast<uint8_t>(seed + i / 512 * 7 + i);
  return data;
}

// Identify data keeps two characters in a word, the first one in the high byte, so each pair is
// read backwards. Trailing blanks go; for a text of blanks, npos + 1 is 0 and the result is empty.
std::string text_of(const uint8_t* identify, unsigned word, unsigned count) {
  std::string text;
  for (unsigned i = word; i < word + count; i++) {
    text += static_cast<char>(identify[2 * i + 1]);
    text += static_cast<char>(identify[2 * i]);
  }
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

class AhciTest : public MachineTest {
 protected:
  explicit AhciTest(const machine_options& options = simulated(), const ahci_options& ahci = {})
      : MachineTest(options), controller(ahci) {
    controller.reset();
  }
  // A test that provokes complaints has to put their exact text into known_complaints, or it fails
  // here.
  ~AhciTest() override { EXPECT_EQ(controller.complaints(), known_complaints); }

  // Tests the condition before it sleeps, so something already true costs no waiting. It gives up
  // after 10 s on the test's own clock.
  template <class Condition>
  static bool comes_true(Condition condition) {
    for (const nanoseconds end = now() + 10s; !condition(); sleep_for(10us))
      if (now() > end) return false;
    return true;
  }
  // True when the register gets this value, in the bits of the mask.
  bool becomes(uint32_t port_register, uint32_t value, uint32_t mask = ~0u) {
    // The mask applies to the register alone, so a value with bits outside it could never match. A
    // mask and value of 0 match at once.
    return comes_true([&] { return (driver.read(port_register) & mask) == value; });
  }
  // Runs a command in slot 0; true when it ended well.
  bool run(const ahci_driver::fis& command, void* data, uint32_t length) {
    driver.prepare(0, command, data, length);
    driver.issue(1);
    // A failed command keeps its bit in PxCI, so the wait also ends on an error and the bit then
    // tells the two apart. This doesn't suit queued commands, whose bit in PxCI goes when the
    // drive accepts them.
    return comes_true([&] { return !driver.read(PxCI) || driver.read(PxIS) & PxIS_TFES; }) &&
           !driver.read(PxCI);
  }
  bool run(const ahci_driver::fis& command) { return run(command, driver.page(0), 512); }

  // Starts to read one block with each of these slots: the one with the slot's number.
  void read_queued(uint32_t slots) {
    // Clearing the lowest set bit each time visits the slots in ascending order: 0b110 gives slot
    // 1, then slot 2.
    for (uint32_t left = slots; left; left &= left - 1) {
      const unsigned slot = std::countr_zero(left);
      driver.prepare(slot, queued_fis(ata_read_queued, slot, slot, 1));
    }
    driver.issue_queued(slots);
  }
  // Stopping empties PxCI and PxSACT. The engine may only be started again once PxCMD_CR is clear;
  // an earlier start is one of the mistakes that the controller reports.
  void restart() {
    driver.stop();
    EXPECT_TRUE(becomes(PxCMD, 0, PxCMD_CR));
    driver.start();
  }
  // The engine must be stopped first, and the 1 has to stay in PxSCTL for a while, since the
  // controller complains about a reset that is too short.
  void reset_link() {
    driver.stop();
    driver.write(PxSCTL, 1);
    sleep_for(1ms);
    driver.write(PxSCTL, 0);
  }
  // Whatever state the port and its drive are in.
  void recover() {
    driver.stop();
    EXPECT_TRUE(becomes(PxCMD, 0, PxCMD_CR));
    reset_link();
    // The drive's signature has arrived when PxTFD holds 0x01 in its error byte and 0x50 in its
    // status byte. Starting before that would find the drive busy.
    EXPECT_TRUE(becomes(PxTFD, 0x150));
    driver.start();
  }

  std::string known_complaints;
  // Declared before the disk and the driver, which refer to it, so that it is destroyed after
  // them.
  ahci_controller controller;
  host::disk disk{controller.port(0), 0};
  ahci_driver driver{controller, 0};
};

// What a driver does all day, on either clock.
class BothClocksTest : public AhciTest, public testing::WithParamInterface<clock_kind> {
 protected:
  BothClocksTest() : AhciTest(GetParam() == clock_kind::wall ? on_wall_clock() : simulated()) {
    driver.start();
  }
};
INSTANTIATE_TEST_SUITE_P(Simulated, BothClocksTest, testing::Values(clock_kind::simulated));
INSTANTIATE_TEST_SUITE_P(WallClock, BothClocksTest, testing::Values(clock_kind::wall));

TEST_P(BothClocksTest, ADiskIdentifiesItself) {
  // From the lowest digit up: a drive with a working link (3), the third speed (3), and an active
  // interface (1).
  EXPECT_EQ(driver.read(PxSSTS), 0x133u);
  EXPECT_EQ(driver.read(PxSIG), 0x101u);
  EXPECT_EQ(driver.read(PxTFD), 0x150u);
  ASSERT_TRUE(run(ata_fis(ata_identify_device)));
  EXPECT_EQ(text_of(driver.page(0), 10, 10), disk.serial_number());
  EXPECT_EQ(text_of(driver.page(0), 27, 20), "SIMULATED DISK");
  // The last byte of the identify data is chosen so that all 512 add up to 0 modulo 256.
  EXPECT_EQ(std::accumulate(driver.page(0), driver.page(0) + 512, 0) % 256, 0);
  EXPECT_EQ(driver.header(0).bytes_moved, 512u);
  EXPECT_EQ(driver.read(PxIS), PxIS_PSS) << "a transfer by PIO ends without another FIS";
  EXPECT_EQ(driver.received().pio_setup.end_status, status_ready);
}

TEST_P(BothClocksTest, QueuedCommandsReadWhatOthersWrote) {
  const std::vector<uint8_t> data = pattern(64 * 512, 1);
  const buffer out(data);
  ASSERT_TRUE(run(ata_fis(ata_write_dma, 0, 64), out.data(), 64 * 512));
  EXPECT_EQ(driver.read(PxIS), PxIS_DHRS);
  EXPECT_EQ(disk.dump(block{0}, 64), data);

  driver.write(PxIS, ~0u);
  read_queued(~0u);
  uint32_t out_of_order = 0;
  while (const uint32_t left = driver.read(PxSACT)) {
    // Collects slots that ended before a lower one. If slot 0 and slot 2 are done and 1 is the
    // lowest left, ~left is 0b101, the mask drops bit 0, and 0b100 remains.
    out_of_order |= ~left & ~(bit(std::countr_zero(left)) - 1);
    OS_stall_us(1);
  }
  // On the wall clock the loop may first look when all the reads have ended, so there it proves
  // nothing about their order.
  if (GetParam() == clock_kind::simulated) {
    EXPECT_NE(out_of_order, 0u);
  }
  EXPECT_EQ(driver.read(PxIS), PxIS_SDBS);
  for (unsigned slot = 0; slot < 32; slot++)
    EXPECT_TRUE(std::equal(&data[slot * 512], &data[slot * 512 + 512], driver.page(slot))) << slot;
}

TEST_P(BothClocksTest, AnAnswerIsThereBeforeItsSlotIsFree) {
  for (int i = 0; i < 500; i++) {
    const bool failing = i % 2;
    // The answer alternates between 0x4F and 0xF4, so one left over from the round before is
    // noticed if the slot is freed too early.
    disk.set_health({.failing = failing});
    driver.prepare(0, ata_fis(ata_smart, 0xC24F00, 0, 0xDA));
    driver.issue(1);
    while (driver.read(PxCI)) OS_stall_us(1);
    ASSERT_EQ(driver.received().answer.lba_low[1], failing ? 0xF4 : 0x4F) << i;
  }
}

TEST_P(BothClocksTest, ACommandThatIsNotQueuedEndsBeforeLaterOnesBegin) {
  for (unsigned slot = 0; slot < 32; slot++) {
    // The queued read sits in the slot after the flush, and slot 31 wraps to 0. Both are issued
    // back to back, so the read is waiting while the flush runs.
    const unsigned next = (slot + 1) % 32;
    driver.prepare(slot, ata_fis(ata_flush_cache));
    driver.prepare(next, queued_fis(ata_read_queued, next, 0, 1));
    driver.issue(bit(slot));
    driver.issue_queued(bit(next));
    EXPECT_TRUE(becomes(PxCI, 0) && becomes(PxSACT, 0)) << slot;
  }
  const std::vector<received_command> trace = disk.trace();
  ASSERT_EQ(trace.size(), 64u);
  // The trace shows the order in which the drive got the commands: 32 pairs, each a flush followed
  // by its read.
  for (size_t i = 0; i < trace.size(); i++)
    EXPECT_EQ(trace[i].opcode, i % 2 ? ata_read_queued : ata_flush_cache) << i;
}

TEST_P(BothClocksTest, AnErrorAmongQueuedCommandsStopsThemUntilItsLogIsRead) {
  // Block 5 is the one that slot 5 reads, so tag and block in the log below are both 5.
  disk.make_unreadable(block{5});
  read_queued(0xFF);
  ASSERT_TRUE(becomes(PxIS, PxIS_TFES, PxIS_TFES));
  EXPECT_EQ(driver.read(PxTFD) & status_error, status_error);
  EXPECT_EQ(driver.read(PxSACT) & bit(5), bit(5));
  const uint32_t unfinished = driver.read(PxSACT);
  sleep_for(1ms);
  EXPECT_EQ(driver.read(PxSACT), unfinished) << "the port went on";

  restart();
  EXPECT_EQ(driver.read(PxSACT), 0u);
  // Restarting the port isn't enough. The drive refuses other commands after a queued error until
  // its log has been read, and the controller reports this one.
  EXPECT_FALSE(run(ata_fis(ata_identify_device)));
  EXPECT_EQ(driver.read(PxTFD), error_aborted << 8 | status_failed);
  known_complaints = "AHCI port 0: a command that isn't queued came among queued ones\n";

  restart();
  ASSERT_TRUE(run(ata_fis(ata_read_log, 0x10, 1)));
  const uint8_t* log = driver.page(0);
  EXPECT_EQ(log[0], 5) << "the tag";
  EXPECT_EQ(log[2], status_failed);
  EXPECT_EQ(log[3], error_uncorrectable);
  EXPECT_EQ(log[4], 5) << "the block";

  // The reads that the error cut short are issued again, without the one that can't succeed.
  read_queued(unfinished & ~bit(5));
  EXPECT_TRUE(becomes(PxSACT, 0));
}

TEST_P(BothClocksTest, NoDataMovesOnceTheEngineHasStopped) {
  constexpr uint32_t length = 4 << 20;
  const buffer data(length);
  disk.overwrite(block{0}, std::vector<uint8_t>(length, 1));
  for (int i = 0; i < 20; i++) {
    driver.prepare(0, queued_fis(ata_read_queued, 0, 0, length / 512), data.data(), length);
    driver.issue_queued(1);
    // The stop falls at a different point of the 4 MiB transfer each time, from 0 to 380 us after
    // its issue.
    sleep_for(i * 20us);
    // Rounds 3, 7, 11 and so on pull the drive out instead of stopping the engine.
    i % 4 == 3 ? disk.unplug() : driver.stop();
    if (i % 4 == 3) disk.plug();
    driver.stop();
    ASSERT_TRUE(becomes(PxCMD, 0, PxCMD_CR));
    // The disk holds ones, so after this any byte that arrives late shows up in the count. The
    // buffer may be cleared only now that PxCMD_CR is gone.
    std::fill_n(data.data(), length, 0);
    sleep_for(500us);
    EXPECT_EQ(std::count(data.data(), data.data() + length, 0), length) << i;
    recover();
  }
}

TEST_P(BothClocksTest, ALinkComesBackFromAReset) {
  reset_link();
  EXPECT_TRUE(becomes(PxTFD, 0x150));
  EXPECT_EQ(driver.read(PxSERR), PxSERR_N | PxSERR_X);
  EXPECT_EQ(driver.read(PxIS), PxIS_PRCS | PxIS_PCS);
  driver.write(PxSERR, ~0u);
  // Both interrupt bits mirror bits of PxSERR, so they go when those are cleared there.
  EXPECT_EQ(driver.read(PxIS), 0u);
  driver.start();
  EXPECT_TRUE(run(ata_fis(ata_check_power_mode)));
}

TEST_P(BothClocksTest, ADriveGoesAndComesBackWithItsData) {
  const buffer out(pattern(512, 3));
  ASSERT_TRUE(run(ata_fis(ata_write_dma, 7, 1), out.data(), 512));
  ASSERT_TRUE(run(ata_fis(ata_flush_cache)));
  // Keeps the two queued reads unfinished until the drive is pulled.
  disk.delay(1h);
  read_queued(3);
  disk.unplug();
  EXPECT_EQ(driver.read(PxSSTS), 0u);
  EXPECT_EQ(driver.read(PxTFD), 0x7Fu);
  EXPECT_EQ(driver.read(PxSERR), PxSERR_N);
  EXPECT_EQ(driver.read(PxSACT), 3u) << "commands of a missing drive never end";

  disk.delay({});
  disk.plug();
  ASSERT_TRUE(becomes(PxTFD, 0x150));
  EXPECT_EQ(driver.read(PxSSTS), 0x133u);
  // The slots of the lost commands stay taken in PxSACT until the engine is stopped, so this comes
  // before new commands.
  restart();
  ASSERT_TRUE(run(ata_fis(ata_read_dma, 7, 1)));
  EXPECT_EQ(std::vector(driver.page(0), driver.page(0) + 512), pattern(512, 3));
}

// The driver's view of the interrupt: it comes on another thread than the register access.
class InterruptTest : public AhciTest {
 protected:
  InterruptTest() {
    controller.on_interrupt = [this] {
      count++;
      // Writing GHC_AE without GHC_IE switches interrupts off, so a handler that accepts one isn't
      // called again until the test enables them.
      if (wanted) hba(GHC, GHC_AE);
      return wanted;
    };
    driver.start();
  }
  void hba(uint32_t offset, uint32_t value) {
    register_write32(static_cast<char*>(controller.registers()) + offset, value);
  }

  unsigned count = 0;
  bool wanted = true;
};

TEST_F(InterruptTest, ComesAsSoonAsTheDriverAllowsIt) {
  // The command ends with interrupts still off. Its bit waits in the port and is delivered when
  // GHC_IE is set.
  ASSERT_TRUE(run(ata_fis(ata_check_power_mode)));
  sleep_for(1ms);
  EXPECT_EQ(count, 0u);
  hba(GHC, GHC_AE | GHC_IE);
  sleep_for(10us);
  EXPECT_EQ(count, 1u);
  // Its bit comes back until the port has been cleared, too.
  hba(IS, 1);
  hba(GHC, GHC_AE | GHC_IE);
  sleep_for(10us);
  EXPECT_EQ(count, 2u);
  // The port comes first, then IS; in the other order the port would set its bit in IS again, as
  // the step above shows.
  driver.write(PxIS, ~0u);
  hba(IS, 1);
  hba(GHC, GHC_AE | GHC_IE);
  sleep_for(1ms);
  EXPECT_EQ(count, 2u);
}

TEST_F(InterruptTest, ComesAgainWhenNobodyWantedIt) {
  wanted = false;
  ASSERT_TRUE(run(ata_fis(ata_check_power_mode)));
  hba(GHC, GHC_AE | GHC_IE);
  sleep_for(10ms);
  // Refused interrupts are repeated, but at a limited rate: 6 to 19 in 10 ms.
  EXPECT_GT(count, 5u);
  EXPECT_LT(count, 20u);
}

// Drivers give it 2 ms.
TEST_F(InterruptTest, ALinkIsUpInTimeHoweverBusyItsPortIs) {
  controller.on_interrupt = [&] {
    hba(GHC, GHC_AE);
    // The handler keeps its thread for a second, and the link has to come up meanwhile.
    sleep_for(1s);
    return true;
  };
  hba(GHC, GHC_AE | GHC_IE);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  driver.issue(1);
  sleep_for(1ms);
  reset_link();
  sleep_for(1ms);
  EXPECT_EQ(driver.read(PxSSTS), 0x133u);
  EXPECT_EQ(driver.read(PxTFD), 0x150u);
}

class FaultTest : public AhciTest {
 protected:
  FaultTest() { driver.start(); }
};

TEST_F(FaultTest, ADriveThatHangsIsBusyUntilItsLinkIsReset) {
  // This hang ends with a reset of the link. The one without an argument further down outlasts
  // resets until wake().
  disk.hang(sata_drive::cure::link_reset);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  driver.issue(1);
  EXPECT_TRUE(becomes(PxTFD, status_busy, status_busy));
  sleep_for(100s);
  driver.stop();
  // Stopping the engine frees the port's slots but says nothing about the drive, so the busy bit
  // stays.
  EXPECT_EQ(driver.read(PxTFD) & status_busy, status_busy);
  recover();
  EXPECT_TRUE(run(ata_fis(ata_check_power_mode)));

  disk.hang();
  reset_link();
  sleep_for(100s);
  EXPECT_EQ(driver.read(PxTFD), status_busy);
  disk.wake();
  EXPECT_TRUE(becomes(PxTFD, 0x150));

  driver.start();
  disk.hang();
  // Slot 0 is still prepared from the command before, so issuing it again is enough.
  driver.issue(1);
  EXPECT_TRUE(becomes(PxTFD, status_busy, status_busy));
  driver.stop();
  EXPECT_EQ(driver.read(PxTFD) & status_busy, status_busy);
  disk.wake();
  EXPECT_EQ(driver.read(PxTFD) & status_busy, 0u);
}

TEST_F(FaultTest, TheSignatureComesWhenTheDriveIsReady) {
  for (const nanoseconds delay : std::vector<nanoseconds>{900us, 300ms, 2s}) {
    disk.delay_signature(delay);
    reset_link();
    // Looks 100 us before the signature is due and 100 us after it: for a delay of 900 us, at 800
    // and at 1000. The link is up both times, but the drive is busy at the first.
    sleep_for(delay - 100us);
    EXPECT_EQ(driver.read(PxSSTS), 0x133u);
    EXPECT_EQ(driver.read(PxTFD), status_busy);
    sleep_for(200us);
    EXPECT_EQ(driver.read(PxTFD), 0x150u);
  }
}

TEST_F(FaultTest, APortStaysOnTheSlotThatFailed) {
  // A rule without any choices fails the next command, which is the one in slot 9.
  disk.add_rule({});
  for (const unsigned slot : {8, 9, 10}) driver.prepare(slot, ata_fis(ata_check_power_mode));
  driver.issue(bit(9));
  // These two wait behind the failure. The port goes on to neither until it is stopped, and the
  // stop drops all three.
  driver.issue(bit(8) | bit(10));
  ASSERT_TRUE(becomes(PxIS, PxIS_TFES, PxIS_TFES));
  sleep_for(1s);
  EXPECT_EQ(PxCMD_CCS(driver.read(PxCMD)), 9u);
  EXPECT_EQ(driver.read(PxCI), bit(8) | bit(9) | bit(10));
  driver.stop();
  EXPECT_EQ(PxCMD_CCS(driver.read(PxCMD)), 0u);
  EXPECT_EQ(driver.read(PxCI), 0u);
}

TEST_F(FaultTest, CommandsFailOrVanishAsTold) {
  disk.add_rule({.times = 2, .status = status_failed | status_fault, .error = error_transfer});
  for (int i = 0; i < 2; i++) {
    EXPECT_FALSE(run(ata_fis(ata_check_power_mode)));
    // The error byte 0x80 lies above the status byte 0x71.
    EXPECT_EQ(driver.read(PxTFD), 0x8071u);
    EXPECT_EQ(driver.read(PxIS), PxIS_DHRS | PxIS_TFES);
    restart();
  }
  EXPECT_TRUE(run(ata_fis(ata_check_power_mode)));

  // The drive accepts the held read, so its bit leaves PxCI but stays in PxSACT. The rule is used
  // up by then, and slot 1 ends normally.
  disk.add_rule({.action = rule_action::hold});
  read_queued(1);
  EXPECT_TRUE(becomes(PxCI, 0));
  read_queued(2);
  EXPECT_TRUE(becomes(PxSACT, 1));
  sleep_for(100s);
  EXPECT_EQ(driver.read(PxSACT), 1u);
  EXPECT_EQ(disk.held(), 1u);
  disk.release();
  EXPECT_TRUE(becomes(PxSACT, 0));

  disk.break_next_transfer(PxIS_IFS);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  driver.issue(1);
  EXPECT_TRUE(becomes(PxIS, PxIS_IFS, PxIS_IFS));
  // A broken transfer leaves the command's bit set, as an error does.
  EXPECT_EQ(driver.read(PxCI), 1u);
}

// As drivers see it that poll for so many equal values in a row.
TEST_F(FaultTest, AFlickeringLinkSettles) {
  disk.flicker(50ms);
  EXPECT_EQ(driver.read(PxIS), PxIS_PRCS);
  EXPECT_EQ(driver.read(PxSSTS), 1u) << "who looks at once finds the link away";
  unsigned changes = 0;
  const nanoseconds start = now();
  for (uint32_t equal = 0, last = 0; equal < 10'000; equal++) {
    OS_stall_us(1);
    const uint32_t status = driver.read(PxSSTS);
    EXPECT_TRUE(status == 0x133 || status == 1);
    // The exchange stores the new status while the old one is compared. A change starts the count
    // over, so the loop ends after 10,000 equal reads in a row, which take at least 10 ms.
    if (status != std::exchange(last, status)) {
      changes++;
      equal = 0;
    }
  }
  EXPECT_GT(changes, 10u);
  EXPECT_LT(now() - start, 100ms);
  EXPECT_EQ(driver.read(PxSSTS), 0x133u);
}

TEST_F(FaultTest, TheEngineMayStopLate) {
  controller.port(0).stop_late(5);
  driver.stop();
  // Each read of PxCMD counts down: five still show the engine running, the sixth shows it
  // stopped.
  for (int i = 0; i < 5; i++) EXPECT_TRUE(driver.read(PxCMD) & PxCMD_CR);
  EXPECT_FALSE(driver.read(PxCMD) & PxCMD_CR);
}

// As drivers find out what they talk to, and why it refused.
TEST_F(FaultTest, AnOpticalDriveTakesPackets) {
  optical_drive optical(controller.port(1));
  sleep_for(1ms);
  ahci_driver port(controller, 1);
  port.start();
  const auto run = [&](uint8_t opcode, uint8_t packet = 0) {
    // For a packet the last argument is 1, which sets the feature bit that asks for DMA.
    port.prepare(0, ata_fis(opcode, 0, 0, opcode == ata_packet));
    if (opcode == ata_packet) port.header(0).flags |= header_packet;
    port.slot_table(0).start.packet[0] = packet;
    port.slot_table(0).start.packet[4] = 64;
    port.issue(1);
    sleep_for(1ms);
    if (!(port.read(PxIS) & PxIS_TFES)) return port.read(PxCI) == 0;
    // An error stops the port, so it is restarted here and the next command of the test can run.
    port.stop();
    port.start();
    return false;
  };
  EXPECT_FALSE(run(ata_identify_device));
  // A packet drive refuses the identify command of disks and leaves its signature, 0x14 and 0xEB,
  // in the answer. Drivers tell it from a disk by that.
  EXPECT_EQ(port.received().answer.lba_low[1], 0x14);
  EXPECT_EQ(port.received().answer.lba_low[2], 0xEB);
  EXPECT_TRUE(run(ata_identify_packet_device));
  // The mask drops bit 5, which is a reserved bit of the first identify word.
  EXPECT_EQ(port.page(0)[1] & 0xDF, 0x85);

  constexpr uint8_t test_unit_ready = 0x00, request_sense = 0x03;
  EXPECT_FALSE(run(ata_packet, test_unit_ready));
  // The upper half of the error byte is the sense key, so 0x20 carries the same 2 that the sense
  // data gives below.
  EXPECT_EQ(port.read(PxTFD), 0x2051u);
  EXPECT_TRUE(run(ata_packet, request_sense));
  EXPECT_EQ(port.page(0)[2], 2) << "not ready";
  EXPECT_EQ(port.page(0)[12], 0x3A) << "no medium";
}

TEST_F(FaultTest, ASasDiskIsOnlyDetected) {
  host::disk other(controller.port(1), 1, {.speaks_sata = false});
  sleep_for(1ms);
  const ahci_driver port(controller, 1);
  // The value 1 means that something is attached but no communication was established.
  EXPECT_EQ(port.read(PxSSTS), 1u);
}

class OddControllerTest : public AhciTest {
 protected:
  OddControllerTest()
      : AhciTest(simulated(), {.ports = 10, .implemented = 0, .staggered_spin_up = true}) {}
};

TEST_F(OddControllerTest, DrivesMayWaitForTheDriver) {
  auto* const hba = static_cast<char*>(controller.registers());
  // The low five bits of CAP hold the number of ports less one, so 10 ports read as 9.
  EXPECT_EQ(register_read32(hba + CAP) & (CAP_SSS | 0x1F), CAP_SSS | 9);
  register_write32(hba + PI, 0x3F);
  EXPECT_EQ(register_read32(hba + PI), 0x3Fu);

  // With staggered spin-up the drive stays off the link, however long that takes, until the driver
  // sets PxCMD_SUD.
  sleep_for(1min);
  EXPECT_EQ(driver.read(PxSSTS), 0u);
  driver.write(PxCMD, PxCMD_SUD);
  EXPECT_TRUE(becomes(PxTFD, 0x150));
}

// Whatever a driver does, the controller names the mistake and goes on once it is restarted.
class HostileDriverTest : public FaultTest {
 protected:
  // Waits for the interrupt bits, if there are any, and looks for the text in what is new since
  // the last call. It then accepts the new text as known, recovers the port and runs a good
  // command. PxIS is cleared at the end so that the next call sees fresh bits.
  void expect_complaint(const char* text, uint32_t interrupt = 0) {
    EXPECT_TRUE(becomes(PxIS, interrupt, interrupt)) << text;
    sleep_for(1ms);
    const std::string all = controller.complaints();
    EXPECT_THAT(all.substr(known_complaints.size()), HasSubstr(text));
    known_complaints = all;
    recover();
    EXPECT_TRUE(run(ata_fis(ata_check_power_mode))) << text;
    driver.write(PxIS, ~0u);
  }
  void issue(const ahci_driver::fis& command, void* data, uint32_t length) {
    driver.prepare(0, command, data, length);
    driver.issue(1);
  }
};

TEST_F(HostileDriverTest, DataNeverGoesBeyondItsDescriptors) {
  const buffer data(4096);
  disk.overwrite(block{0}, pattern(4096, 9));
  // The drive sends 4096 bytes, but the descriptors cover 1024. The first 1024 arrive, and the
  // rest of the buffer must stay untouched.
  issue(ata_fis(ata_read_dma, 0, 8), data.data(), 1024);
  expect_complaint("the descriptors are too short for the data", PxIS_OFS);
  std::vector<uint8_t> expected = pattern(4096, 9);
  std::fill(expected.begin() + 1024, expected.end(), 0);
  EXPECT_EQ(data.bytes(4096), expected);

  issue(ata_fis(ata_identify_device), nullptr, 0);
  expect_complaint("the descriptors are too short for the data", PxIS_OFS);
  issue(ata_fis(ata_read_dma, 0, 1), data.data() + 1, 512);
  expect_complaint("a descriptor has an odd address or length", PxIS_HBFS);
  // From 4000 the 512 bytes would end at 4512, past the 4096 that were allocated.
  issue(ata_fis(ata_read_dma, 0, 1), data.data() + 4000, 512);
  expect_complaint("a descriptor lies outside the memory that the host handed out", PxIS_HBFS);
}

TEST_F(HostileDriverTest, AddressesAreCheckedBeforeTheyAreUsed) {
  uint8_t elsewhere[2048] = {};
  const auto somewhere = bus_address(elsewhere);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  // Rounds up to the next multiple of 128, for example from 1000 to 1024. The alignment is right,
  // so the complaint can only be about the place.
  driver.header(0).table = somewhere - somewhere % 128 + 128;
  driver.issue(1);
  expect_complaint("the command table lies outside the memory", PxIS_HBFS);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  driver.header(0).table += 64;
  driver.issue(1);
  expect_complaint("the command table isn't aligned to 128 bytes", PxIS_HBFS);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  // The table starts in good memory, but with 65,535 descriptors of 16 bytes each it would reach
  // far beyond it.
  driver.header(0).descriptors = 0xFFFF;
  driver.issue(1);
  expect_complaint("the command table lies outside the memory", PxIS_HBFS);

  for (const auto& [low, what] : {std::pair{PxCLB, "the command list lies outside the memory"},
                                  {PxFB, "the area for received FISes lies outside the memory"}}) {
    driver.stop();
    // Receiving is switched off too, because moving either area while it is in use is a mistake of
    // its own.
    driver.write(PxCMD, 0);
    driver.write(low, 0x1000);
    driver.write(low + 4, 0);
    driver.write(PxCMD, PxCMD_FRE);
    driver.write(PxCMD, PxCMD_FRE | PxCMD_ST);
    expect_complaint(what, PxIS_HBFS);
  }
  driver.stop();
  driver.write(PxCLB, 512);
  expect_complaint("the command list isn't aligned to 1024 bytes");
}

TEST_F(HostileDriverTest, CommandsKeepTheRulesOfTheQueue) {
  // Keeps the queued read pending, so that the plain command is sure to come among queued ones.
  disk.delay(1h);
  read_queued(2);
  driver.prepare(0, ata_fis(ata_check_power_mode));
  ASSERT_TRUE(becomes(PxCI, 0));
  disk.delay({});
  driver.issue(1);
  EXPECT_TRUE(becomes(PxIS, PxIS_TFES, PxIS_TFES));
  restart();
  ASSERT_TRUE(run(ata_fis(ata_read_log, 0x10, 1)));
  // The top bit of the first byte marks a failure that has no tag.
  EXPECT_EQ(driver.page(0)[0], 0x80) << "no queued command failed";
  expect_complaint("a command that isn't queued came among queued ones");

  // The tag of a queued command must be the number of its slot, and here slot 3 carries tag 4.
  driver.prepare(3, queued_fis(ata_read_queued, 4, 0, 1));
  driver.issue_queued(8);
  expect_complaint("a queued command with the tag of another slot");
  driver.prepare(3, ata_fis(ata_write_dma, 0, 1));
  driver.header(3).flags &= ~header_write;
  driver.issue(8);
  expect_complaint("the header and the FIS differ on the direction of the data");
  driver.prepare(3, queued_fis(ata_read_queued, 3, 0, 1));
  driver.issue(8);
  expect_complaint("a queued command without its bit in PxSACT");
  disk.delay(1h);
  read_queued(2);
  // Slot 1 has left PxCI, but its bit in PxSACT is still set, so it can't be used again.
  ASSERT_TRUE(becomes(PxCI, 0));
  read_queued(2);
  disk.delay({});
  expect_complaint("slot 1 still has a queued command");
}

TEST_F(HostileDriverTest, CommandsNeedADrive) {
  disk.unplug();
  issue(ata_fis(ata_check_power_mode), nullptr, 0);
  // The change is still noted in PxSERR at this point. Once the driver has cleared it, a command
  // counts as a mistake.
  EXPECT_EQ(controller.complaints(), known_complaints) << "the driver couldn't know it yet";
  driver.write(PxSERR, ~0u);
  issue(ata_fis(ata_check_power_mode), nullptr, 0);
  disk.plug();
  expect_complaint("a command for a drive that isn't there");
  register_read8(controller.registers());
  expect_complaint("a register isn't read as a whole");
}

// Mistakes that kinder hardware would let pass.
TEST_F(HostileDriverTest, EveryMistakeIsNamed) {
  const buffer data(512);
  // Leaves the two sides in disagreement: the restarted port has forgotten slot 1, while the drive
  // still holds the tag.
  const auto stop_with_a_held_read = [&] {
    disk.add_rule({.action = rule_action::hold});
    read_queued(2);
    ASSERT_TRUE(becomes(PxCI, 0));
    restart();
  };
  const std::pair<const char*, std::function<void()>> mistakes[] = {
      {"a descriptor lies outside the memory",  // the translation was forgotten
       [&] {
         driver.prepare(0, ata_fis(ata_read_dma, 0, 1), data.data(), 512);
         driver.slot_table(0).descriptors[0].address = reinterpret_cast<uintptr_t>(data.data());
         driver.issue(1);
       }},
      {"the data of the write to block 7 changed after its issue",
       [&] {
         issue(ata_fis(ata_write_dma, 7, 1), data.data(), 512);
         // A write's buffer belongs to the controller until the command ends, so changing one byte
         // after the issue is enough.
         data.data()[511]++;
       }},
      {"a queued command with a tag that the drive still has",
       [&] {
         stop_with_a_held_read();
         read_queued(2);
       }},
      {"a command that isn't queued came among queued ones",
       [&] {
         stop_with_a_held_read();
         issue(ata_fis(ata_flush_cache), nullptr, 0);
       }},
      {"the command engine starts while the drive is busy",
       [&] {
         disk.add_rule({.action = rule_action::hold});
         issue(ata_fis(ata_flush_cache), nullptr, 0);
         ASSERT_TRUE(becomes(PxTFD, status_busy, status_busy));
         restart();
       }},
      {"the command engine starts before it has stopped",
       [&] {
         // PxCMD_CR stays set for the next three reads, so the start below comes while the engine
         // is still running.
         controller.port(0).stop_late(3);
         driver.stop();
         driver.write(PxCMD, PxCMD_FRE | PxCMD_ST);
       }},
      {"the link is reset while the command engine runs", [&] { driver.write(PxSCTL, 1); }},
      {"the reset of the link is too short",
       [&] {
         driver.stop();
         driver.write(PxSCTL, 1);
         driver.write(PxSCTL, 0);
       }},
      {"the command list moves while the command engine runs",
       [&] { driver.write(PxCLB, driver.read(PxCLB)); }},
      {"the area for received FISes moves while it is in use",
       [&] { driver.write(PxFB, driver.read(PxFB)); }},
      {"a command is issued while the command engine is stopped",
       [&] {
         driver.stop();
         driver.issue(1);
       }},
      {"a command for blocks without the LBA bit",
       [&] {
         // The FIS is complete apart from its device byte, where the LBA bit is cleared by hand.
         ahci_driver::fis verify = ata_fis(ata_read_verify, 0, 1);
         verify.device = 0;
         issue(verify, nullptr, 0);
       }},
      {"the header and the FIS differ on the direction of the data",
       [&] {
         driver.prepare(0, ata_fis(ata_identify_device));
         // The header announces a write, although identify data goes from the drive to the host.
         driver.header(0).flags |= header_write;
         driver.issue(1);
       }},
  };
  for (const auto& [complaint, make] : mistakes) {
    make();
    expect_complaint(complaint);
  }
}

TEST_F(FaultTest, ADriveForgetsItsTagsOnlyAtTheirEndByAResetOrWithItsLog) {
  const std::function<void()> ways[] = {
      [&] { disk.release(), sleep_for(1ms); }, [&] { recover(); },
      [&] { EXPECT_TRUE(run(ata_fis(ata_read_log, queue_error_log, 1))); }};
  for (const auto& forget : ways) {
    disk.add_rule({.action = rule_action::hold});
    read_queued(2);
    ASSERT_TRUE(becomes(PxCI, 0));
    // The restart empties the port but leaves the drive's tag alone, so one command is still held
    // afterwards.
    restart();
    EXPECT_EQ(disk.held(), 1u);
    forget();
    EXPECT_EQ(disk.held(), 0u);
    // The same tag must be usable now. A drive that remembered it would cause a complaint and fail
    // the test at its end.
    read_queued(2);
    EXPECT_TRUE(becomes(PxSACT, 0));
  }
}

TEST_F(FaultTest, AStartedPortBeginsWithSlot0AndWaitsWhileADriveWasExchanged) {
  reset_link();
  ASSERT_TRUE(becomes(PxTFD, 0x150));
  // The reset has left PxSERR_X set. The engine may start, but commands wait until the driver has
  // cleared that bit.
  driver.write(PxCMD, PxCMD_FRE | PxCMD_ST);
  driver.prepare(0, ata_fis(ata_flush_cache));
  driver.prepare(1, ata_fis(ata_check_power_mode));
  driver.issue(3);
  sleep_for(1s);
  EXPECT_THAT(disk.trace(), testing::IsEmpty());
  driver.write(PxSERR, PxSERR_X);
  ASSERT_TRUE(becomes(PxCI, 0));
  EXPECT_EQ(disk.trace().at(0).opcode, ata_flush_cache);
}

TEST_F(FaultTest, AReadsBufferHoldsNothingOfUseUnlessTheReadEndsWell) {
  const std::vector<uint8_t> zeros(4096);
  const buffer data(4096);
  const auto zeros_left = [&] { return std::count(data.data(), data.data() + 4096, 0); };
  driver.prepare(0, ata_fis(ata_read_dma, 0, 8), data.data(), 4096);
  driver.issue(1);
  // The untouched disk reads as zeros. While the read runs the buffer contains no zero at all, so
  // a driver that looks too early finds nothing it could mistake for data.
  EXPECT_EQ(zeros_left(), 0);
  ASSERT_TRUE(becomes(PxCI, 0));
  EXPECT_EQ(zeros_left(), 4096);

  // The last of the eight blocks fails, and even the seven good ones aren't delivered.
  disk.make_unreadable(block{7});
  EXPECT_FALSE(run(ata_fis(ata_read_dma, 0, 8), data.data(), 4096));
  EXPECT_EQ(zeros_left(), 0);
}

TEST_F(FaultTest, AWriteThatFailsOrIsResetLandsInAnyPart) {
  constexpr uint16_t blocks = 8;
  const buffer data(std::vector<uint8_t>(blocks * 512, 7));
  for (const rule_action action : {rule_action::fail, rule_action::hold}) {
    std::set<std::vector<uint8_t>> outcomes;
    for (int i = 0; i < 40; i++) {
      // The disk starts with zeros and the data is all sevens, so each dump shows which parts of
      // the write landed.
      disk.overwrite(block{0}, std::vector<uint8_t>(blocks * 512));
      disk.add_rule({.action = action});
      driver.prepare(0, ata_fis(ata_write_dma, 0, blocks), data.data(), blocks * 512);
      driver.issue(1);
      sleep_for(1ms);
      recover();
      outcomes.insert(disk.dump(block{0}, blocks));
    }
    EXPECT_TRUE(outcomes.contains(std::vector<uint8_t>(blocks * 512))) << "never nothing";
    EXPECT_TRUE(outcomes.contains(data.bytes(blocks * 512))) << "never all";
    // More than four different outcomes mean at least three that are neither nothing nor all.
    EXPECT_GT(outcomes.size(), 4u);
  }
}

TEST_F(FaultTest, RulesChooseTheirCommandsByOpcodeAndBlock) {
  const buffer data(4096);
  const auto read = [&](uint64_t first) {
    const bool good = run(ata_fis(ata_read_dma, first, 8), data.data(), 4096);
    if (!good) restart();
    return good;
  };
  // The rule covers blocks 100 and 101 for reads that move data, so the verify passes. Reads of
  // eight blocks from 92 and from 102 miss it; those from 93, 96 and 101 touch it.
  disk.add_rule({.opcodes = ata_reads, .first = 100, .count = 2, .times = always});
  EXPECT_TRUE(run(ata_fis(ata_read_verify, 100, 8)));
  EXPECT_TRUE(read(92) && read(102));
  EXPECT_FALSE(read(93) || read(101) || read(96));
  EXPECT_EQ(driver.received().answer.lba_low[0], 100);
  EXPECT_EQ(disk.rules_applied(), 3u);
  disk.clear_rules();

  disk.add_rule({.first = 100, .count = 1, .action = rule_action::wrong_byte});
  EXPECT_TRUE(read(96));
  EXPECT_EQ(std::count(data.data(), data.data() + 4096, 0), 4095);
  // Block 100 is the fifth of a read from 96, so the wrong byte lies in the 512 bytes from offset
  // 2048.
  EXPECT_EQ(std::count(data.data() + 4 * 512, data.data() + 5 * 512, 0), 511);
  EXPECT_TRUE(read(96));
  EXPECT_EQ(std::count(data.data(), data.data() + 4096, 0), 4096) << "once";

  disk.add_rule({.times = always});
  read_queued(2);
  ASSERT_TRUE(becomes(PxIS, PxIS_TFES, PxIS_TFES));
  restart();
  EXPECT_TRUE(run(ata_fis(ata_read_log, queue_error_log, 1))) << "a rule must name it to fail it";
}

TEST_F(FaultTest, ADiskMovesToAnotherPort) {
  disk.move_to(controller.port(1), 1s);
  host::disk successor(controller.port(0), 1);
  const ahci_driver other(controller, 1);
  EXPECT_EQ(other.read(PxSSTS), 0u);
  sleep_for(2s);
  EXPECT_EQ(other.read(PxSSTS), 0x133u);
  // The disk now sits on port 1, so only that link goes down and the successor on port 0 stays.
  disk.unplug();
  EXPECT_EQ(other.read(PxSSTS), 0u);
  EXPECT_TRUE(successor.plugged());
}

machine_options with_quick_calls() {
  machine_options options = simulated();
  // Keeps the cost of the driver's own calls small beside the 5 and 50 us between polls, so that
  // the rates measured are those of the disk.
  options.time_of_a_call = 10ns;
  return options;
}

class TimingTest : public AhciTest {
 protected:
  TimingTest() : AhciTest(with_quick_calls()) {}

  enum class order : uint8_t { random, sequential, swapped_pairs };

  struct load {
    bool solid_state;
    uint8_t opcode;
    unsigned depth;
    order places = order::random;
    uint16_t blocks = 8;
    bool past_write_cache = false;
  };

  // Keeps up to depth commands queued on a fresh disk on port 1 and returns the rate over 2000 of
  // them. The longest time between two uses of a slot goes to longest_wait.
  double commands_per_second(const load& load) {
    constexpr unsigned commands = 2000;
    host::disk timed(controller.port(1), 1,
                     {.size = MiB * MiB, .solid_state = load.solid_state, .takes_real_time = true});
    sleep_for(1ms);
    ahci_driver port(controller, 1);
    port.start();
    constexpr uint8_t forced_unit_access = 0x80;
    const buffer data(load.blocks * 512);
    const uint64_t places = timed.blocks() / load.blocks;
    // The fixed seed makes the same places come in each run.
    std::mt19937_64 random(1);
    std::array<nanoseconds, 32> issued_at;
    issued_at.fill(now());
    const nanoseconds start = now();
    longest_wait = {};
    // At most depth commands can be open, so once commands + depth have been issued, at least
    // commands have ended.
    for (uint64_t issued = 0; issued < commands + load.depth;
         sleep_for(load.solid_state ? 5us : 50us)) {
      // Free slots among the first depth: a depth of 1 gives the mask 1, a depth of 32 gives all
      // bits. The depth must be 1 to 32, as a shift by 32 isn't defined.
      const uint32_t free = ~port.read(PxSACT) & ~0u >> (32 - load.depth);
      for (uint32_t left = free; left; left &= left - 1, issued++) {
        const unsigned slot = std::countr_zero(left);
        const uint64_t place = load.places == order::random       ? random() % places
                               : load.places == order::sequential ? issued
                                                                  : issued ^ 1;
        auto command = queued_fis(load.opcode, slot, place * load.blocks, load.blocks);
        if (load.past_write_cache) command.device |= forced_unit_access;
        port.prepare(slot, command, data.data(), load.blocks * 512);
        longest_wait = std::max(longest_wait, now() - std::exchange(issued_at[slot], now()));
      }
      if (free) port.issue_queued(free);
    }
    return commands / std::chrono::duration<double>(now() - start).count();
  }

  nanoseconds longest_wait;
};

TEST_F(TimingTest, DisksTakeAsLongAsRealOnes) {
  // Sequential commands have 128 blocks, or 65,536 bytes, so 200 MB/s means about 3052 commands a
  // second.
  const std::pair<load, double> cases[] = {
      {{.solid_state = true, .opcode = ata_read_queued, .depth = 32}, 94'000},
      {{.solid_state = true, .opcode = ata_write_queued, .depth = 32}, 65'000},
      {{.opcode = ata_read_queued, .depth = 1}, 80},
      {{.opcode = ata_read_queued, .depth = 32}, 205},
      // 200 MB/s, thanks to the look-ahead and the write cache
      {{.opcode = ata_read_queued, .depth = 1, .places = order::sequential, .blocks = 128},
       200e6 / 65536},
      {{.opcode = ata_write_queued, .depth = 1, .places = order::sequential, .blocks = 128},
       200e6 / 65536},
      // the same out of the buffer, which keeps what the head has passed
      {{.opcode = ata_read_queued, .depth = 1, .places = order::swapped_pairs, .blocks = 128},
       200e6 / 65536},
      // and out of the queue, without the write cache
      {{.opcode = ata_write_queued,
        .depth = 32,
        .places = order::sequential,
        .blocks = 128,
        .past_write_cache = true},
       200e6 / 65536},
  };
  for (const auto& [load, expected] : cases) {
    EXPECT_NEAR(commands_per_second(load), expected, expected * 0.05);
    // No command may be passed over for long by the reordering. At 205 a second, a queue of 32
    // turns over in about 156 ms on average.
    EXPECT_LT(longest_wait, 1s) << expected;
  }
}

}  // namespace
