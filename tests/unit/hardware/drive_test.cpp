// Drives by themselves: what they keep, lose and answer.
#include <gmock/gmock.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <random>

#include "host/driver/command.h"
#include "host/hardware/ahci_controller.h"
#include "host/hardware/disk.h"
#include "host/hardware/optical_drive.h"
#include "src/base/byte_order.h"
#include "tests/support/machine_fixture.h"

namespace {

using namespace host;
using testing::ElementsAre;
using testing::ElementsAreArray;

using bytes = std::vector<uint8_t>;

// Sends ATA commands straight to a simulated drive, with no driver or controller registers
// between, and checks both the answers and what stays on the medium. Each test puts a drive of its
// own on port 0 of the fixture's controller. run() describes a buffer as DMA memory and hands it
// to the drive with the command; write() builds on it for plain DMA writes. Tests then look behind
// the commands with dump() and readable(), often after lose_power(), replace() or opening the same
// file again.
class DriveTest : public MachineTest {
 protected:
  DriveTest() : MachineTest(simulated()) {}

  // Runs a command on the drive itself; `data` goes out or comes in.
  static ata_outcome run(sata_drive& drive, ata_command command, const buffer& data = buffer(512)) {
    // The length in an AHCI descriptor is one less than the byte count, so 512 bytes are written
    // as 511. The buffer must not be empty, as 0 - 1 would wrap to 0xFFFFFFFF.
    const ahci::descriptor all{data.bus_address(), 0, static_cast<uint32_t>(data.size() - 1)};
    dma_buffer memory({&all, 1});
    return drive.run(command, memory);
  }
  // The block count comes from the size of `data`, which must be a whole number of 512-byte
  // blocks: 1024 bytes make a count of 2.
  static ata_outcome write(sata_drive& drive, uint64_t lba, const bytes& data) {
    return run(
        drive,
        {.opcode = ata_write_dma, .count = static_cast<uint16_t>(data.size() / 512), .lba = lba},
        buffer(data));
  }

  ahci_controller controller;
};

// A block's content tells which write put it there.
bytes version(uint8_t number, unsigned blocks) { return bytes(blocks * 512, number); }

// Overlapping writes, cached or not, and flushes, then a power cut: every block must hold what was
// durable or something later, a whole block of it, and never go back behind a durable write.
TEST_F(DriveTest, APowerCutTakesOnlyWhatWasNotFlushed) {
  constexpr unsigned blocks = 32;
  // The fixed seed gives the same writes and flushes in every run.
  std::minstd_rand random(1);
  unsigned lost = 0, kept = 0, cut = 0;
  disk disk(controller.port(0), 0);
  for (unsigned round = 0; round < 300; round++) {
    // The disk lives through all the rounds, so each one first sets its blocks back to 0, the
    // version that `possible` starts with.
    disk.overwrite(block{0}, version(0, blocks));
    // For each block, the versions it may hold after the cut, oldest first. The last one is always
    // the newest write.
    std::vector<std::vector<uint8_t>> possible(blocks, {0});
    uint64_t first = 0;
    unsigned count = 0;
    for (uint8_t number = 1; number <= 10; number++) {
      if (random() % 8 == 0) {
        run(disk, {.opcode = ata_flush_cache});
        // A flush makes the newest version durable, so the older ones can't come back: {0, 3, 5}
        // becomes {5}.
        for (auto& block : possible) block = {block.back()};
      }
      // The first block is at most 23 and the count at most 8, so a write ends at block 30 or
      // before, inside the 32.
      first = random() % (blocks - 8);
      count = 1 + random() % 8;
      const bool forced = random() % 4 == 0;
      const bytes data = version(number, count);
      // A queued write carries its block count in the features field, and bit 7 of the device
      // field forces the data to the medium before the command ends.
      run(disk,
          {.opcode = ata_write_queued,
           .device = static_cast<uint8_t>(forced ? 0x80 : 0),
           .features = static_cast<uint16_t>(count),
           .lba = first,
           .queued = true},
          buffer(data));
      for (uint64_t i = first; i < first + count; i++) {
        // A forced write is durable at once and rules out everything older: {0, 3} becomes {5}. A
        // cached write 5 leaves {0, 3, 5}.
        if (forced) possible[i].clear();
        possible[i].push_back(number);
      }
    }
    disk.lose_power();
    for (uint64_t i = 0; i < blocks; i++) {
      const bytes found = disk.dump(block{i});
      // The first byte names the version, and the other 511 must agree with it.
      EXPECT_EQ(found, version(found[0], 1)) << "a block was torn";
      EXPECT_THAT(possible[i], testing::Contains(found[0])) << "block " << i;
      (found[0] == possible[i].back() ? kept : lost)++;
    }
    // `first` and `count` still describe write 10, the last of the round. It was cut in its middle
    // if its first block arrived and its last did not; a write of one block can't count here.
    cut += disk.dump(block{first}) == version(10, 1) &&
           disk.dump(block{first + count - 1}) != version(10, 1);
  }
  // A disk that kept everything, or lost everything, could pass the checks above. These counts
  // make sure that the rounds really met both, and writes cut in two as well.
  EXPECT_GT(lost, 100u);
  EXPECT_GT(kept, 100u);
  EXPECT_GT(cut, 3u) << "no write ended in its middle";
}

TEST_F(DriveTest, TestsChooseWhatAPowerCutTakes) {
  disk disk(controller.port(0), 0);
  const auto after_power_cut = [&](unflushed fate) {
    disk.at_power_loss(fate);
    write(disk, 0, version(7, 1));
    disk.lose_power();
    return disk.dump(block{0})[0];
  };
  // The order matters: the lost write must leave the 0 of a new disk, while the surviving one
  // leaves 7 behind for the steps that follow.
  EXPECT_EQ(after_power_cut(unflushed::lost), 0);
  EXPECT_EQ(after_power_cut(unflushed::survive), 7);

  disk.at_power_loss(unflushed::lost);
  // Feature 0x82 turns the write cache off. Block 0 held 7 until now, so finding 8 proves that
  // this write reached the medium although unflushed data is to be lost.
  run(disk, {.opcode = ata_set_features, .features = 0x82});
  write(disk, 0, version(8, 1));
  disk.lose_power();
  EXPECT_EQ(disk.dump(block{0})[0], 8) << "the write cache was off";
}

TEST_F(DriveTest, APowerCutMayScatterAWriteAndTearABlock) {
  constexpr unsigned blocks = 64;
  disk disk(controller.port(0), 0);
  disk.at_power_loss(unflushed::scattered_and_torn);
  write(disk, 0, version(1, blocks));
  disk.lose_power();
  unsigned gaps = 0, unreadable = 0;
  for (uint64_t i = 0; i < blocks; i++) {
    // Counts each lost block (0) that is followed by a written one (1). A write that merely
    // stopped early would look like 1, 1, 0, 0 and give none. The last step compares with block
    // 64, which was never written and so adds nothing.
    gaps += disk.dump(block{i})[0] < disk.dump(block{i + 1})[0];
    unreadable += !disk.readable(block{i});
  }
  EXPECT_GT(gaps, 1u);
  EXPECT_EQ(unreadable, 1u);
}

TEST_F(DriveTest, ABadBlockSpoilsItsPhysicalBlock) {
  // Eight logical blocks share a physical one, and alignment 1 shifts the borders to 7, 15 and 23.
  // Block 10 thus takes blocks 7 to 14 with it.
  disk disk(controller.port(0), 0, {.physical_block_size = 4096, .alignment = 1});
  disk.make_unreadable(block{10});
  for (uint64_t i = 0; i < 24; i++) EXPECT_EQ(disk.readable(block{i}), i < 7 || i >= 15) << i;
}

TEST_F(DriveTest, UnreadableBlocksStaySoUntilTheyAreWritten) {
  disk disk(controller.port(0), 0);
  const ata_command verify{.opcode = ata_read_verify, .count = 16, .lba = 8};
  EXPECT_FALSE(run(disk, verify).failed());
  // The range of `verify` is 8 to 23, so the mark on block 10 lies inside it. The outcome must
  // name block 10 and not the start of the range.
  run(disk, {.opcode = ata_write_uncorrectable, .features = 0x55, .count = 1, .lba = 10});
  const ata_outcome outcome = run(disk, verify);
  EXPECT_EQ(outcome.error, error_uncorrectable);
  EXPECT_EQ(outcome.lba, 10u);
  EXPECT_FALSE(disk.readable(block{8}, 16));

  // A write that a power cut takes back repairs nothing.
  disk.at_power_loss(unflushed::lost);
  write(disk, 10, version(1, 1));
  EXPECT_TRUE(disk.readable(block{10}));
  disk.lose_power();
  EXPECT_FALSE(disk.readable(block{10}));

  // The command starts at the last block, so its second block is past the end.
  EXPECT_EQ(run(disk, {.opcode = ata_read_dma, .count = 2, .lba = disk.blocks() - 1}).error,
            error_no_such_block);
}

TEST_F(DriveTest, OnlySomeDisksTryForLongToReadABlockThatWasMarked) {
  for (const bool tries : {false, true}) {
    disk disk(controller.port(0), 0,
              {.read_effort = std::chrono::seconds(7), .tries_marked_blocks = tries});
    // receive() returns the time at which the command ends, so subtracting the start gives its
    // duration. The limit of 6 seconds lies just below the read effort of 7.
    const auto tries_to_read = [&](uint64_t lba) {
      const nanoseconds begun = now();
      return disk.receive({.opcode = ata_read_verify, .count = 1, .lba = lba}) - begun >
             std::chrono::seconds(6);
    };
    run(disk, {.opcode = ata_write_uncorrectable, .features = 0xAA, .count = 2, .lba = 10});
    EXPECT_EQ(tries_to_read(10), tries);
    // Block 11 was marked by the command above and now becomes bad in itself. The disk must then
    // try for long whatever `tries_marked_blocks` says.
    disk.make_unreadable(block{11});
    EXPECT_TRUE(tries_to_read(11));
  }
}

TEST_F(DriveTest, CommandsThatComeDuringAPauseDoNotProlongIt) {
  constexpr std::chrono::seconds longest{10};
  disk disk(controller.port(0), 0, {.pace = {.longest_pause = longest, .commands_per_pause = 1}});
  for (unsigned i = 0; i < 32; i++) {
    const nanoseconds end = disk.receive({.opcode = ata_read_dma, .count = 1});
    // Each command is sent without waiting for the one before. If every command added a pause of
    // its own, the end would soon lie more than 10 seconds ahead; the extra millisecond leaves
    // room for the command itself.
    EXPECT_LE(end - now(), longest + std::chrono::milliseconds(1));
  }
}

TEST_F(DriveTest, ItsFilesSurvive) {
  // The process ID in the name keeps test runs at the same time out of each other's files.
  const auto directory =
      std::filesystem::path(testing::TempDir()) / ("disk-" + std::to_string(getpid()));
  std::filesystem::create_directories(directory);
  const std::filesystem::path file = directory / "disk-0";
  std::string serial;
  {
    disk disk(controller.port(0), 0, {.size = 64 * MiB}, file);
    // Replacing the disk changes its serial number, so the number found after reopening must have
    // been stored.
    disk.replace();
    serial = disk.serial_number();
    write(disk, 5, version(3, 2));
    // The unreadable range starts at block 9, and the write to block 50 repairs one block in its
    // middle. After reopening, 50 must be readable and 51 still not.
    disk.make_unreadable(block{9}, 100'000);
    write(disk, 50, version(0, 1));
    run(disk, {.opcode = ata_flush_cache});
  }
  // The file is a plain image of the disk: its size is exactly that of the disk, and block 5
  // starts at byte 2560.
  EXPECT_EQ(std::filesystem::file_size(file), 64 * MiB);
  bytes stored(1024);
  std::ifstream(file, std::ios::binary)
      .seekg(5 * 512)
      .read(reinterpret_cast<char*>(stored.data()), 1024);
  EXPECT_EQ(stored, version(3, 2));
  {
    disk disk(controller.port(0), 0, {.size = 128 * MiB}, file);
    EXPECT_EQ(disk.serial_number(), serial);
    EXPECT_EQ(disk.blocks(), 64 * MiB / 512) << "a disk that is there keeps its size";
    EXPECT_EQ(disk.dump(block{5}, 2), version(3, 2));
    EXPECT_FALSE(disk.readable(block{9}));
    EXPECT_TRUE(disk.readable(block{50}));
    EXPECT_FALSE(disk.readable(block{51}));
    // A replaced disk starts afresh even with its file there: another serial number, zeros for
    // data and no unreadable blocks.
    disk.replace();
    EXPECT_NE(disk.serial_number(), serial);
    EXPECT_EQ(disk.dump(block{5}, 2), version(0, 2));
    EXPECT_TRUE(disk.readable(block{9}));
  }
  std::filesystem::remove_all(directory);
}

// What the words of IDENTIFY say about each kind of disk.
TEST_F(DriveTest, EveryKindOfDiskSaysWhatItIs) {
  // Makes a new disk for each set of options, so no setting leaks into the next check. The 512
  // bytes of the answer are 256 little-endian words.
  const auto words_of = [&](const disk_options& options) {
    disk disk(controller.port(0), 0, options);
    const buffer data(512);
    EXPECT_FALSE(run(disk, {.opcode = ata_identify_device}, data).failed());
    std::array<le16, 256> words;
    std::memcpy(&words, data.data(), sizeof words);
    return words;
  };
  const auto blocks = [](const std::array<le16, 256>& words) {
    uint64_t count;
    std::memcpy(&count, &words[100], sizeof count);
    return count;
  };
  const auto plain = words_of({});
  EXPECT_EQ(blocks(plain), 128 * MiB / 512);
  EXPECT_EQ(plain[76] & 0x10E, 0x10E) << "three speeds and queued commands";
  // Bit 8 must be set in both words, as & joins all three values.
  EXPECT_EQ(plain[84] & plain[87] & 0x100, 0x100);
  EXPECT_EQ(plain[85] & 0x20, 0x20) << "the write cache is on";
  EXPECT_EQ(plain[217], 7200);

  EXPECT_EQ(words_of({.solid_state = true})[217], 1);
  EXPECT_EQ(words_of({.queued_commands = false})[76] & 0x100, 0);
  EXPECT_EQ(words_of({.world_wide_name = false})[84] & 0x100, 0);
  // The low three bits say that security is supported, enabled and locked, so a locked disk shows
  // 7.
  EXPECT_EQ(words_of({.locked = true})[128] & 7, 7);
  EXPECT_EQ(words_of({.security_word = 0x23})[128], 0x23);
  // ATA text keeps the first character of each pair in the high byte of the word.
  EXPECT_EQ(words_of({.serial_number = "AB"})[10], 'A' << 8 | 'B');
  // Bits 14 and 13 say that the word is valid and that a physical block holds several logical
  // ones. The low digit is a power of two: 2^3 = 8 blocks of 512 bytes make 4096.
  EXPECT_EQ(words_of({.physical_block_size = 4096})[106] & 0x600F, 0x6003);
  EXPECT_EQ(words_of({.physical_block_size = 4096, .alignment = 1})[209], 0x4001);
  EXPECT_EQ(words_of({.zones = zone_model::host_aware})[69], 1);
  EXPECT_EQ(words_of({.zones = zone_model::host_managed})[69], 0) << "its signature tells";
  // Shifts bind tighter than &, so this needs bit 15 of word 76 and bit 3 of word 119 together.
  // The check for the old disk uses | instead, so both must be clear.
  EXPECT_EQ(plain[76] >> 15 & plain[119] >> 3 & 1, 1) << "it gives logs by DMA";
  const auto old = words_of({.logs_by_dma = false});
  EXPECT_EQ(old[76] >> 15 | (old[119] >> 3 & 1), 0);
  const auto large =
      words_of({.size = 3 * MiB * MiB, .block_size = 4096, .physical_block_size = 4096});
  EXPECT_EQ(blocks(large), 3 * MiB * MiB / 4096);
  // The logical block size is given in 16-bit words, so 4096 bytes read as 2048.
  EXPECT_EQ(large[117], 2048);
  // 3 TiB are 6442450944 blocks of 512 bytes, more than 32 bits hold, so the third word of the
  // count is used. The older count in words 60 and 61 has only 28 bits and stays at its maximum.
  const auto huge = words_of({.size = 3 * MiB * MiB});
  EXPECT_NE(huge[102], 0);
  EXPECT_EQ(huge[60] | huge[61] << 16, 0x0FFFFFFF);
}

TEST_F(DriveTest, NewFirmwareTellsItsName) {
  disk disk(controller.port(0), 0);
  const auto revision = [&] {
    const buffer data(512);
    run(disk, {.opcode = ata_identify_device}, data);
    std::string text;
    // The characters are swapped within each word, so i ^ 1 reads byte 47 before byte 46.
    for (unsigned i = 46; i < 54; i++) text += static_cast<char>(data.data()[i ^ 1]);
    return text;
  };
  // `from` and `to` are byte positions in the image and must be multiples of 512. The offset goes
  // into the LBA in blocks from bit 8 up: byte 1024 is block 2 and gives 0x200.
  const auto send = [&](uint16_t mode, const bytes& image, size_t from, size_t to) {
    const uint64_t offset = from / 512;
    return run(disk,
               {.opcode = ata_download_microcode,
                .features = mode,
                .count = static_cast<uint16_t>((to - from) / 512),
                .lba = offset << 8},
               buffer(bytes(image.begin() + from, image.begin() + to)))
        .failed();
  };
  EXPECT_EQ(revision(), "SIM1    ");
  const bytes two = disk_microcode("2.00", 4);
  EXPECT_FALSE(send(0x07, two, 0, 2048));
  EXPECT_EQ(revision(), "2.00    ");

  const bytes three = disk_microcode("3.00", 4);
  // Mode 0x03 sends the image in parts that must follow each other. The part at 1536 is refused
  // because 1024 to 1535 is missing, yet the first part stays valid, and the new name appears once
  // the rest has come.
  EXPECT_FALSE(send(0x03, three, 0, 1024));
  EXPECT_TRUE(send(0x03, three, 1536, 2048)) << "a part is missing";
  EXPECT_EQ(revision(), "2.00    ");
  EXPECT_FALSE(send(0x03, three, 1024, 2048));
  EXPECT_EQ(revision(), "3.00    ");

  // Mode 0x0E only stores the image; the old name stays until 0x0F activates it.
  EXPECT_FALSE(send(0x0E, disk_microcode("4.00"), 0, 512));
  EXPECT_EQ(revision(), "3.00    ");
  EXPECT_FALSE(run(disk, {.opcode = ata_download_microcode, .features = 0x0F}).failed());
  EXPECT_EQ(revision(), "4.00    ");
  EXPECT_TRUE(send(0x07, bytes(512), 0, 512)) << "no firmware at all";
  disk.replace({.takes_any_firmware = true});
  EXPECT_FALSE(send(0x07, bytes(512), 0, 512));
}

TEST_F(DriveTest, LogsTellItsHealth) {
  disk disk(controller.port(0), 0, {.solid_state = true});
  disk.set_health({.failing = true,
                   .temperature = 55,
                   .percent_used = 90,
                   .power_on_hours = 1000,
                   .transfer_errors = 3});
  disk.set_log(0xB6, bytes(1024, 0xB6));
  const buffer data(512);
  const uint8_t* const page = data.data();
  // The log address is in the low 8 bits of the LBA and the page number above it. Every read fills
  // the same buffer, so `page` shows the last answer only.
  const auto read_log = [&](uint8_t address, uint8_t number) {
    return !run(disk, {.opcode = ata_read_log, .count = 1, .lba = address | uint64_t{number} << 8},
                data)
                .failed();
  };
  // SMART commands need the key 0xC24F in the upper bytes of the LBA; the low byte picks the log.
  const auto smart = [&](uint16_t feature, uint8_t log = 0) {
    return run(disk, {.opcode = ata_smart, .features = feature, .count = 1, .lba = 0xC24F00u | log},
               data);
  };
  ASSERT_TRUE(read_log(0x00, 0));
  // The directory has two bytes for each log address, and 1024 bytes make two pages. Page 1 of
  // this log can therefore be read below, but page 2 can't.
  EXPECT_EQ(page[0xB6 * 2], 2);
  ASSERT_TRUE(read_log(0x04, 0));
  EXPECT_THAT(bytes(page + 8, page + 13), ElementsAre(4, 0, 1, 6, 7));
  ASSERT_TRUE(read_log(0x04, 6));
  EXPECT_EQ(page[24], 3);
  // Byte 31 is the top byte of the 8-byte entry that starts at 24; its two high bits say that the
  // value is supported and valid.
  EXPECT_EQ(page[31], 0xC0);
  ASSERT_TRUE(read_log(0x04, 7));
  EXPECT_EQ(page[8], 90);
  EXPECT_TRUE(read_log(0xB6, 1));
  EXPECT_FALSE(read_log(0xB6, 2));
  EXPECT_FALSE(read_log(0xD0, 0));

  // A failing disk answers with the key's bytes changed from 0xC24F to 0x2CF4.
  EXPECT_EQ(smart(0xDA).lba, 0x2CF400u);
  smart(0xD0);
  EXPECT_EQ(page[2], 0x09);
  // Entries start at byte 2 and take 12 bytes each, so the second is at 14. Within an entry the
  // raw value starts at byte 5 and the current value is at 3: 90 percent used leaves 10.
  EXPECT_EQ(page[2 + 5] | page[2 + 6] << 8, 1000);
  EXPECT_EQ(page[14], 0xAD);
  EXPECT_EQ(page[14 + 3], 10) << "percent left";
  smart(0xD1);
  EXPECT_EQ(page[14], 0xAD);
  smart(0xD5, 0xE0);
  EXPECT_EQ(page[200], 55);
  EXPECT_TRUE(run(disk, {.opcode = ata_smart, .features = 0xDA}).failed()) << "without its key";
}

TEST_F(DriveTest, AnOpticalDriveReadsItsDisc) {
  optical_drive drive(controller.port(0));
  const buffer data(4096);
  const auto packet = [&](const bytes& cdb) {
    ata_command command{.opcode = ata_packet, .features = 1};
    std::copy(cdb.begin(), cdb.end(), command.packet.begin());
    return run(drive, command, data);
  };
  // Asks for the sense data and picks out the key, the additional code and its qualifier. Asking
  // also clears them, so a test gets each error once.
  const auto sense = [&] {
    packet({0x03, 0, 0, 0, 64, 0});
    return bytes{data.data()[2], data.data()[12], data.data()[13]};
  };
  EXPECT_EQ(run(drive, {.opcode = ata_identify_device}).lba >> 8, 0xEB14u);
  ASSERT_FALSE(run(drive, {.opcode = ata_identify_packet_device}, data).failed());
  EXPECT_EQ(data.data()[1], 0x85);

  // The upper four bits of the error hold the sense key: 0x20 is key 2, which sense() then
  // reports.
  EXPECT_EQ(packet({0x00}).error, 0x20);
  EXPECT_THAT(sense(), ElementsAre(2, 0x3A, 0));
  EXPECT_THAT(sense(), ElementsAre(0, 0, 0)) << "it was read before";

  bytes disc(3 * 2048);
  // Without i / 2048 the pattern would repeat every 256 bytes and all sectors would look alike, so
  // reading the wrong one would go unseen.
  for (size_t i = 0; i < disc.size(); i++) disc[i] = static_cast<uint8_t>(i / 2048 + i);
  drive.add_rule({.error = 0x40});
  EXPECT_TRUE(packet({0x00}).failed());
  EXPECT_THAT(sense(), ElementsAre(4, 0, 0));
  drive.insert(disc);
  EXPECT_FALSE(packet({0x00}).failed());
  EXPECT_FALSE(packet({0x25, 0, 0, 0, 0, 0, 0, 0, 0, 0}).failed());
  // The drive gives the last sector, not their number: 2 for a disc of three, then the sector size
  // 0x800.
  EXPECT_THAT(data.bytes(8), ElementsAre(0, 0, 0, 2, 0, 0, 8, 0));
  EXPECT_FALSE(packet({0x28, 0, 0, 0, 0, 1, 0, 0, 2, 0}).failed());
  EXPECT_THAT(data.bytes(4096), ElementsAreArray(disc.begin() + 2048, disc.end()));
  // Sectors 2 and 3 are asked for, but 2 is the last.
  EXPECT_TRUE(packet({0x28, 0, 0, 0, 0, 2, 0, 0, 2, 0}).failed());
  EXPECT_THAT(sense(), ElementsAre(5, 0x21, 0));

  for (const auto& [cdb, first] :
       std::vector<std::pair<bytes, uint8_t>>{{{0x12, 0, 0, 0, 36, 0}, 0x05},
                                              {{0x1A, 0, 0x2A, 0, 64, 0}, 23},
                                              {{0x43, 0, 0, 0, 0, 0, 0, 0, 20, 0}, 0},
                                              {{0x46, 0, 0, 0, 0, 0, 0, 0, 8, 0}, 0},
                                              {{0x4A, 1, 0, 0, 0x10, 0, 0, 0, 8, 0}, 0},
                                              {{0xA0, 0, 0, 0, 0, 0, 0, 0, 0, 16, 0, 0}, 0}}) {
    EXPECT_FALSE(packet(cdb).failed()) << std::hex << int{cdb[0]};
    EXPECT_EQ(data.data()[0], first) << std::hex << int{cdb[0]};
  }
  packet({0x5A, 0, 0x18, 0, 0, 0, 0, 0, 64, 0});
  EXPECT_THAT(sense(), ElementsAre(5, 0x24, 0));
  packet({0xAC});
  EXPECT_THAT(sense(), ElementsAre(5, 0x20, 0));

  // While removal is prevented, the eject command must fail. Once it is allowed again, the eject
  // works and the drive is no longer ready.
  packet({0x1E, 0, 0, 0, 1, 0});
  packet({0x1B, 0, 0, 0, 2, 0});
  EXPECT_THAT(sense(), ElementsAre(5, 0x53, 2));
  packet({0x1E, 0, 0, 0, 0, 0});
  EXPECT_FALSE(packet({0x1B, 0, 0, 0, 2, 0}).failed());
  EXPECT_TRUE(packet({0x00}).failed());
}

}  // namespace
