// SCSI commands for SATA drives: what the drive gets, and what comes back.
#include "host/hardware/optical_drive.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "tests/unit/ahci/driver_fixture.h"

namespace {

using namespace host;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The left operand is taken by value, so a chain of sums keeps extending one vector and leaves the
// named operands, such as the inquiry prefix, unchanged.
bytes operator+(bytes a, const bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}
bytes text_of(std::string_view text) { return {text.begin(), text.end()}; }

// Reading the trace also empties it: a second call in the same test yields just the opcodes that
// arrived since the first one.
bytes opcodes_seen_by(disk& disk) {
  bytes opcodes;
  for (const received_command& command : disk.trace()) opcodes.push_back(command.opcode);
  return opcodes;
}

// The page starts at offset 12, behind the 4-byte header and the 8 bytes of a block descriptor.
// The flags land in byte 2 of the page, where 0x04 is the write cache bit of page 0x08 and the
// descriptor-sense bit of page 0x0A.
bytes mode_list(uint8_t page, uint8_t flags) { return bytes(12) + bytes{page, 0, flags, 0}; }

class TranslationTest : public DriverTest {
 protected:
  // The driver reads its drive parameters through a global pointer. It is set to this fixture's
  // zeroed array and cleared again in the destructor, so that a later test can't follow it into a
  // destroyed object.
  TranslationTest() { drive_params = parameters_; }
  ~TranslationTest() override { drive_params = nullptr; }

  // Sends MODE SELECT(6) to drive 0. The 16 in the CDB must equal the size of mode_list(), because
  // a shorter list is refused, as another test here checks.
  std::string select(uint8_t page, uint8_t flags) {
    return run(make(0, {0x15, 0x10, 0, 0, 16}, mode_list(page, flags))).result();
  }

 private:
  drive_params_entry parameters_[1] = {};
};

TEST_F(TranslationTest, AnswersAreMadeFromWhatTheDiskSays) {
  // The revision has eight characters but INQUIRY has room for four; the answer below keeps the
  // last four, 5678.
  disk& disk = add_disk(0, {.revision = "12345678",
                            .serial_number = "SERIAL",
                            .solid_state = true,
                            .zones = zone_model::host_aware,
                            .physical_block_size = 4096,
                            .alignment = 1});
  // 3 TiB are 0x180000000 blocks of 512 bytes. The last one, 0x17FFFFFFF, doesn't fit into the 32
  // bits of READ CAPACITY(10), which therefore answers 0xFFFFFFFF and leaves the real number to
  // the 16-byte command.
  add_disk(1, {.size = 3 * MiB * MiB, .world_wide_name = false});
  add_disk(2, {.zones = zone_model::host_managed});
  start();
  disk.set_health({.failing = true});
  // These are the first 32 of 60 bytes; the revision and 24 zeros follow. Byte 4 counts what comes
  // after it: 60 - 5 = 55 = 0x37.
  const bytes inquiry = bytes{0, 0, 5, 2, 0x37, 0, 0, 0} + text_of("ATA     SIMULATED DISK  ");
  // An answer may be just the beginning of what the drive has to say, since its size also sets the
  // size of the buffer. Some values are computed: in READ CAPACITY(16), 4096 / 512 = 8 = 2^3 gives
  // the 3, and an alignment of 1 makes 8 - 1 = 7 the first aligned block. In MODE SENSE(10), 8 + 8
  // + 20 + 12 = 48 bytes less the length field itself give 0x2E.
  const struct {
    uint16_t drive;
    bytes cdb;
    bytes answer;
  } cases[] = {
      {0, {0x12}, inquiry + text_of("5678") + bytes(24)},
      {1, {0x12}, inquiry + text_of("SIM1") + bytes(24)},
      {2, {0x12}, {0x14, 0}},
      {0, {0x12, 1, 0x00}, {0, 0, 0, 7, 0x00, 0x80, 0x83, 0x89, 0xB0, 0xB1, 0xB2, 0}},
      {1, {0x12, 1, 0x00}, {0, 0, 0, 6, 0x00, 0x80, 0x89, 0xB0, 0xB1, 0xB2, 0, 0}},
      {0, {0x12, 1, 0x80}, bytes{0, 0x80, 0, 20} + text_of("SERIAL              ")},
      {0,
       {0x12, 1, 0x83},
       bytes{0, 0x83, 0, 28, 1, 3, 0, 8, 0x50, 0x20, 0, 0, 0, 0, 0, 1} + bytes(16)},
      {0,
       {0x12, 1, 0x89},
       bytes{0, 0x89, 2, 0x38, 0, 0, 0, 0} + text_of("KRV") + bytes(5) + text_of("AHCI TS") +
           bytes(9) + text_of("1.0") + bytes(21) + bytes{0xEC, 0, 0, 0, 0x40, 0}},
      {0, {0x12, 1, 0xB0}, bytes{0, 0xB0, 0, 60} + bytes(60)},
      {0, {0x12, 1, 0xB1}, bytes{0, 0xB1, 0, 60, 0, 1, 0, 3, 0x10} + bytes(55)},
      {0, {0x12, 1, 0xB2}, {0, 0xB2, 0, 4, 0, 0, 0, 0}},
      {0, {0x25}, {0, 3, 0xFF, 0xFF, 0, 0, 2, 0}},
      {1, {0x25}, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 2, 0}},
      {0, {0x9E, 0x10}, bytes{0, 0, 0, 0, 0, 3, 0xFF, 0xFF, 0, 0, 2, 0, 0, 3, 0, 7} + bytes(16)},
      {1, {0x9E, 0x10}, bytes{0, 0, 0, 1, 0x7F, 0xFF, 0xFF, 0xFF, 0, 0, 2, 0} + bytes(20)},
      {0,
       {0x5A, 0, 0x3F},
       bytes{0, 0x2E, 0, 0, 0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 2, 0, 0x08, 0x12, 4} + bytes(17) +
           bytes{0x0A, 0x0A} + bytes(10)},
      {0, {0x1A, 0, 0x19}, {11, 0, 0, 8, 0, 0, 0, 0, 0, 0, 2, 0}},
      {0, {0x4D, 0, 0x40}, {0, 0, 0, 1, 0x2F, 0}},
      {0, {0x4D, 0, 0x6F}, bytes{0x2F, 0, 0, 12, 0, 0, 0, 8, 0x5D, 0x10} + bytes(14)},
      {1, {0x4D, 0, 0x6F}, bytes{0x2F, 0, 0, 12, 0, 0, 0, 8} + bytes(16)},
  };
  for (const auto& [drive, cdb, answer] : cases) {
    // The buffer starts as 0xFF, so a zero that the driver forgot to write shows up as a
    // difference.
    const test_request& request = run(make(drive, cdb, bytes(answer.size(), 0xFF)));
    EXPECT_EQ(request.result(), "good") << testing::PrintToString(cdb);
    EXPECT_EQ(request.answer(answer.size()), answer) << testing::PrintToString(cdb);
  }
  // 255 bytes were asked for and 60 came, which leaves 195.
  EXPECT_EQ(run(0, {0x12}, 255).result(), "under-run 195");
  EXPECT_EQ(run(0, {0x9E, 0x10}, 16).result(), "error 12");
  // A page code without the bit that asks for a product data page is an invalid field, not a plain
  // INQUIRY.
  EXPECT_EQ(run(0, {0x12, 0, 0x80}, 60).result(), "5:24:00");
  // Without a world wide name the disk has nothing to put on page 0x83. Its list of pages leaves
  // that page out, and asking for it anyway is refused.
  const test_request& nameless = run(1, {0x12, 1, 0x83}, 32);
  EXPECT_EQ(nameless.result(), "5:24:00");
  EXPECT_EQ(nameless.sense(17)[16], 2);
}

TEST_F(TranslationTest, WhatIsRefusedNeverReachesTheDisk) {
  disk& disk = add_disk(0);
  start();
  // Each CDB comes with the size of its buffer, as some are wrong only in combination: two blocks
  // need 1024 bytes, so 512 are too few. The case for page 0 relies on the buffer being zeroed.
  const std::pair<bytes, size_t> cases[] = {
      {{0x28, 0x08, 0, 0, 0, 0, 0, 0, 1}, 512},           // FUA
      {block_cdb(0x2F, 0, 0), 0},                         // no blocks
      {block_cdb(0x88, 0, 0x10000), 512},                 // too many
      {block_cdb(0x8A, uint64_t{1} << 48, 1), 512},       // too far
      {block_cdb(0x28, 0, 2), 512},                       // the list is too short
      {block_cdb(0x2A, 0, 1), 0},                         // no list
      {{0x08, 0, 0, 0, 1}, 512},                          // READ(6)
      {{0x1A, 0x08, 0x08}, 64},                           // without a block descriptor
      {{0x15, 0x10, 0, 0, 14}, 16},                       // a short parameter list
      {{0x15, 0x10, 0, 0, 16}, 14},                       // or buffer
      {{0x15, 0x10, 0, 0, 16}, 16},                       // page 0
      {{0x25, 0, 0, 0, 0, 1}, 8},                         // with an LBA
      {{0x4D, 0, 0x4D}, 64},                              // the temperature page
      {{0x3F, 0x60}, 0},                                  // a whole physical block
      {{0x3B, 0x07, 0, 0, 0x01, 0, 0, 0x02, 0}, 512},     // half a sector into the image
      {{0x3B, 0x05, 0, 0, 0, 0, 0, 0x02, 0}, 0},          // an image without data
      {{0x3B, 0x0E, 0, 0, 0, 0, 0, 0x02, 0}, 512},        // the drive can't keep it for later
      {{0x85, 0x0A, 0x06, 0, 0, 0, 1}, 512},              // data out
      {{0xA1, 0x0C, 0x0E, 0, 1, 0, 0, 0, 0, 0x25}, 512},  // by DMA
      {{0x85, 0x06, 0x20, 0, 0x02, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xEF}, 0},  // the write cache on
      {{0xA1, 0x06, 0x20, 0, 0, 0, 0, 0, 0, 0xE0}, 0},                    // to standby
      {{0x85, 0x06, 0x2C, 0, 0xD9, 0, 0, 0, 0, 0, 0x4F, 0, 0xC2, 0, 0xB0}, 0},  // SMART off
  };
  for (const auto& [cdb, length] : cases)
    EXPECT_EQ(run(0, cdb, length).result(), "5:24:00") << testing::PrintToString(cdb);
  // AHCI needs even data addresses. The buffer is two bytes larger than the sector to leave room
  // for the shift by one.
  test_request& odd = make(0, {0xA1, 0x08, 0x0E, 0, 1, 0, 0, 0, 0, 0xEC}, bytes(514));
  odd.physical.transfer.sg[0].address++;
  EXPECT_EQ(run(odd).result(), "5:24:00");
  // One check at the end covers all the cases above, the odd address included, since they share
  // this disk.
  EXPECT_THAT(disk.trace(), IsEmpty());
}

TEST_F(TranslationTest, CommandsBecomeTheirCounterparts) {
  disk& queued = add_disk(0, {.size = 3 * MiB * MiB});
  disk& old = add_disk(1, {.queued_commands = false});
  start();
  // The address needs more than 32 bits and the 300 blocks more than 8, so a byte lost or swapped
  // on the way into the ATA registers would put the data elsewhere.
  constexpr uint64_t far = 0x1'2345'6789;
  EXPECT_EQ(run(make(0, block_cdb(0x8A, far, 300), numbered_blocks(far, 300))).result(), "good");
  EXPECT_EQ(queued.dump(block{far}, 300), numbered_blocks(far, 300));
  EXPECT_EQ(run(0, block_cdb(0x88, far + 1, 2), 1024).answer(1024), numbered_blocks(far + 1, 2));
  EXPECT_EQ(run(0, {0x00}).result(), "good");
  EXPECT_EQ(run(0, {0x1B}).result(), "good");
  EXPECT_EQ(run(0, {0x35}).result(), "good");
  // Five SCSI commands lead to four ATA commands: one of the last three is answered without asking
  // the disk.
  EXPECT_THAT(opcodes_seen_by(queued), ElementsAre(0x61, 0x60, 0xE5, 0xEA));

  EXPECT_EQ(run(make(1, block_cdb(0x2E, 9, 2), numbered_blocks(9, 2))).result(), "good");
  EXPECT_EQ(run(1, block_cdb(0x28, 9, 2), 1024).answer(1024), numbered_blocks(9, 2));
  // This makes block 10 unreadable. Verifying block 9 alone still succeeds, while two blocks from
  // 9 reach the bad one and fail.
  EXPECT_EQ(run(1, {0x3F, 0x40, 0, 0, 0, 10}).result(), "good");
  EXPECT_EQ(run(1, block_cdb(0x2F, 9, 1)).result(), "good");
  EXPECT_EQ(run(1, block_cdb(0x2F, 9, 2)).result(), "3:11:00");
  // Without queuing, the write and read become 0x35 and 0x25. The first 0x42 is the verify half of
  // WRITE AND VERIFY, the last two are the VERIFY commands.
  EXPECT_THAT(opcodes_seen_by(old), ElementsAre(0x35, 0x42, 0x25, 0x45, 0x42, 0x42));

  // The rule matches just the verify, so the write before it succeeds and the error has to come
  // from the second half.
  old.add_rule({.opcodes = {ata_read_verify}, .error = error_uncorrectable});
  EXPECT_EQ(run(1, block_cdb(0x2E, 9, 2), 1024).result(), "3:11:00") << "the verify counts";

  EXPECT_EQ(select(0x08, 0), "good");
  // Index 14 is byte 2 of the page, behind 4 bytes of header and 8 of block descriptor. The select
  // above has cleared its cache bit.
  EXPECT_EQ(run(0, {0x1A, 0, 0x08}, 32).answer(15)[14], 0) << "the write cache is still on";
}

TEST_F(TranslationTest, ListsOfAnyShapeAreMergedSplitOrStaged) {
  disk& disk = add_disk(0);
  start();
  // Pieces of 600 bytes with gaps between them: no table ends with a block.
  constexpr uint32_t pieces = 640, piece = 600, blocks = pieces * piece / 512;
  // 640 pieces of 600 bytes are 384000 bytes, which is exactly 750 blocks.
  const bytes data = numbered_blocks(50, blocks);
  // The gap decides how the driver must treat the list. With 0 the pieces adjoin and can be
  // merged, with 8 they stay apart at even addresses, and with 1 every other piece starts at an
  // odd one. A READ gets an empty buffer, so its data can come only from the disk.
  const auto scattered = [&](uint8_t opcode, uint32_t gap) -> test_request& {
    test_request& request = make(0, block_cdb(opcode, 50, blocks), bytes(pieces * (piece + gap)));
    std::vector<scatter_gather_element> list;
    for (uint32_t i = 0; i < pieces; i++) {
      list.push_back({request.data->bus_address(i * (piece + gap)), piece, 0});
      if (opcode != 0x28)
        std::copy_n(&data[i * piece], piece, request.data->data() + i * (piece + gap));
    }
    set_list(request, list);
    request.physical.transfer.host_sg_flags = ~uint64_t{0};
    return request;
  };
  EXPECT_EQ(run(scattered(0x2E, 8)).result(), "good");
  // The dump begins one block early and ends one late, to show that the neighbours are untouched.
  EXPECT_EQ(disk.dump(block{49}, blocks + 2), bytes(512) + data + bytes(512));
  // The write needs three commands for its list, but the verify carries no data and covers the
  // whole range at once.
  EXPECT_THAT(opcodes_seen_by(disk), ElementsAre(0x61, 0x61, 0x61, 0x42));

  EXPECT_EQ(run(scattered(0x28, 0)).answer(data.size()), data);
  EXPECT_THAT(opcodes_seen_by(disk), ElementsAre(0x60));

  // Every other piece at an odd address.
  disk.overwrite(block{50}, bytes(data.size()));
  EXPECT_EQ(run(scattered(0x2A, 1)).result(), "good");
  EXPECT_EQ(disk.dump(block{50}, blocks), data);
  const size_t with_gaps = pieces * (piece + 1);
  // Both buffers began with zeros in the gaps, so equality also proves that the read put nothing
  // between the pieces. The two may run in either order, because the write stores the data that is
  // already there.
  EXPECT_EQ(run(scattered(0x28, 1)).answer(with_gaps), run(scattered(0x2A, 1)).answer(with_gaps));

  // This is block 799. The parts before it succeed, and their success mustn't hide the failure of
  // the last.
  disk.make_unreadable(block{50 + blocks - 1});
  EXPECT_EQ(run(scattered(0x28, 8)).result(), "3:11:00") << "in its last piece";
  // 9000 blocks are 4608000 bytes, more than the 4 MiB that one entry of an AHCI table can
  // describe, so even a contiguous buffer must be divided.
  EXPECT_EQ(run(0, block_cdb(0x88, 1000, 9000), 9000 * 512).result(), "good") << "above 4 MiB";
}

TEST_F(TranslationTest, AFailedCommandNeverLooksLikeSuccess) {
  disk& disk = add_disk(0, {.size = 3 * MiB * MiB});
  start();
  // Where several bits are set, the cases fix which one wins. A device fault in the status beats
  // the error register, 0x42 means no medium rather than an unreadable block, and 0x24 is an abort
  // although 0x20 alone is a changed medium. An error register of 0 is still a failure.
  const std::tuple<uint8_t, uint8_t, const char*> cases[] = {
      {0x71, 0x40, "4:44:00"}, {0x51, 0x42, "2:3A:00"}, {0x51, 0x44, "3:11:00"},
      {0x51, 0x10, "3:14:00"}, {0x51, 0x24, "B:00:00"}, {0x51, 0x20, "6:28:00"},
      {0x51, 0x08, "6:5A:01"}, {0x51, 0x80, "B:00:00"}, {0x51, 0x00, "B:00:00"}};
  for (const auto& [status, error, sense] : cases) {
    // Two commands follow, a flush and a read, and each must translate the same registers to the
    // same sense.
    disk.add_rule({.times = 2, .status = status, .error = error});
    EXPECT_EQ(run(0, {0x35}).result(), sense);
    EXPECT_EQ(run(0, block_cdb(0x28, 0, 1), 512).result(), sense);
  }
  disk.break_next_transfer(ahci::PxIS_IFS);
  EXPECT_EQ(run(0, {0x35}).result(), "B:00:00");
  EXPECT_EQ(run(0, {0x35}).result(), "error 0E") << "the disk stays busy until it is reset";

  // The first is where an optical drive leaves its signature.
  constexpr uint64_t near = 0xEB1401, far = 0x1'0000'0005;
  // The bad block is the third of eight, so the reported address has to come from the disk's
  // answer and not from the start of the command.
  const auto sense_of_verify = [&](uint64_t lba) {
    disk.make_unreadable(block{lba});
    return preq_decode_sense(run(0, block_cdb(0x8F, lba - 2, 8)).physical);
  };
  EXPECT_EQ(sense_of_verify(near).information, near);
  EXPECT_FALSE(sense_of_verify(far).valid) << "32 bits can't tell it";
  // Descriptor sense has 64 bits for the address, where the fixed format has 32. The bit stays set
  // for the commands that follow.
  ASSERT_EQ(select(0x0A, 0x04), "good");
  const decoded_sense described = sense_of_verify(far);
  EXPECT_TRUE(described.valid);
  EXPECT_EQ(described.information, far);
  EXPECT_EQ(described.asc, 0x11);
}

TEST_F(TranslationTest, PassThroughReturnsDataAndRegisters) {
  disk& disk = add_disk(0);
  start();
  EXPECT_EQ(run(0, {0xA1, 0x08, 0x0E, 0, 1, 0, 0, 0, 0, 0xEC}, 512).answer(2), (bytes{0x40, 0}));

  disk.set_health({.failing = true});
  // Bit 0x20 in byte 2 asks for the registers back even if the command succeeds. A failing disk
  // changes 0x4F and 0xC2 to 0xF4 and 0x2C, which is the whole answer.
  const bytes smart_status = {0x85, 0x08, 0x2E, 0, 0xDA, 0, 1, 0, 0, 0, 0x4F, 0, 0xC2, 0, 0xB0};
  const test_request& fixed = run(0, smart_status, 512);
  // The disk reported success, yet the request ends with an error status, because that is how
  // sense data reaches the host.
  EXPECT_EQ(fixed.physical.driver_status, NON_FATAL_ERROR);
  // Bytes 3 to 6 hold error, status, device and count, so 0x50 is the status; bytes 9 to 11 hold
  // the address with 0xF4 and 0x2C.
  EXPECT_THAT(fixed.sense(14),
              ElementsAre(0xF0, 0, 1, 0, 0x50, 0, 0, 6, 0, 0, 0xF4, 0x2C, 0, 0x1D));
  ASSERT_EQ(select(0x0A, 0x04), "good");
  EXPECT_EQ(
      run(0, smart_status, 512).sense(22),
      (bytes{0x72, 1, 0, 0x1D, 0, 0, 0, 14, 9, 12, 0, 0, 0, 0, 0, 0, 0, 0xF4, 0, 0x2C, 0, 0x50}));
}

TEST_F(TranslationTest, FirmwareGoesDownInParts) {
  add_disk(0);
  start();
  const bytes image = disk_microcode("NEW2", 300);
  // The low bytes of offset and length are fixed at 0, so both must be multiples of 256. For
  // example, 290 * 512 = 0x24400 is sent as 0x02, 0x44, 0.
  const auto send = [&](uint32_t from, uint32_t to) {
    const uint32_t length = to - from;
    const auto byte = [](uint32_t value, unsigned index) { return uint8_t(value >> 8 * index); };
    return run(make(0,
                    {0x3B, 0x07, 0, byte(from, 2), byte(from, 1), 0, byte(length, 2),
                     byte(length, 1), 0},
                    bytes(image.begin() + from, image.begin() + to)))
        .result();
  };
  // 290 sectors are more than one byte can count, and the second part starts at an offset that
  // needs its upper byte, too.
  EXPECT_EQ(send(0, 290 * 512), "good");
  EXPECT_EQ(send(290 * 512, 300 * 512), "good");
  const bytes inquiry = run(0, {0x12}, 36).answer(36);
  EXPECT_EQ(bytes(inquiry.begin() + 32, inquiry.end()), text_of("NEW2"));
}

TEST_F(TranslationTest, AnOpticalDriveGetsPacketsAndADiskInItsPlaceDoesNot) {
  {
    optical_drive optical(controller().port(3));
    start();
    EXPECT_THAT(text(), HasSubstr("ATAPI device detected on Port A3\n"));
    EXPECT_EQ(run(3, {0x12}, 60).answer(1)[0], 0x05);

    // Each gets its own sense data, whatever waits behind it.
    for (const unsigned late : {5, 15}) {
      controller().port(3).stop_late(late);
      // Both are submitted before either is awaited, so the second is already there while the
      // first fails. Their sense differs, and a mix-up would show.
      test_request& no_medium = submit(3, {0x00});
      test_request& unknown = submit(3, {0xAC});
      EXPECT_EQ(await(no_medium).result(), "2:3A:00") << late;
      EXPECT_EQ(await(unknown).result(), "5:20:00") << late;
    }
    // One failure is for the command and one for the request for its sense data. With no sense to
    // pass on, the result is a plain abort.
    optical.add_rule({.times = 2});
    EXPECT_EQ(run(3, {0x00}).result(), "B:00:00") << "the REQUEST SENSE fails, too";

    optical.insert(numbered_blocks(0, 8));
    // A sector of this medium is 2048 bytes, or four of the numbered blocks, so sector 1 begins
    // with block 4.
    EXPECT_EQ(run(3, block_cdb(0x28, 1, 1), 2048).answer(2048), numbered_blocks(4, 4));
  }
  // The optical drive left with its scope. The pauses give the driver time to notice that, and
  // then the disk, before the first command.
  sleep_for(std::chrono::seconds(1));
  add_disk(3);
  sleep_for(std::chrono::seconds(1));
  EXPECT_EQ(identify(3), "good");
  EXPECT_TRUE(works(3));
}

}  // namespace
