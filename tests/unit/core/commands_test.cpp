#include <algorithm>

#include "src/base/crc32.h"
#include "src/core/internal/internal_command.h"
#include "src/core/queues/drive_queue.h"
#include "src/core/queues/port_reset.h"
#include "src/core/read_write_cdb.h"
#include "src/core/scatter_gather.h"
#include "src/core/spin_down.h"
#include "src/drive/common/discovery.h"
#include "src/tasks/io_path.h"
#include "src/tasks/runtime/timeout_ladder.h"
#include "tests/unit/core/request_core_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using bytes = std::vector<uint8_t>;

bytes cdb_of(const preq_struct& request) {
  return {request.scsi_cdb, request.scsi_cdb + request.cdb_length};
}

TEST(Crc32Test, MatchesTheStandardsCheckValue) {
  EXPECT_EQ(crc32_ieee("123456789", 9), 0xCBF43926u);
  EXPECT_EQ(crc32_ieee("", 0), 0u);
}

TEST(BuildCdbTest, TakesTheLongFormOnlyWhenTheShortOneCannotHoldTheRange) {
  const struct {
    uint64_t lba;
    uint32_t blocks;
    uint8_t opcode;
  } cases[] = {{0xFFFFFFF0, 15, 0x2A},
               {0xFFFFFFF0, 16, 0x8A},
               {0, 65535, 0x2A},
               {0, 65536, 0x8A},
               {1ull << 40, 1, 0x8A}};
  const auto request = std::make_unique<preq_struct>();
  for (const auto& row : cases) {
    build_cdb(SCSI_WRITE_10, *request, row.lba, row.blocks);
    EXPECT_EQ(request->scsi_cdb[0], row.opcode);
    EXPECT_EQ(cdb_lba(*request), row.lba);
    EXPECT_EQ(cdb_blocks(*request), row.blocks);
  }
}

class BuildSgTest : public RequestCoreTest {
 protected:
  using piece = std::pair<uint64_t, uint32_t>;

  std::vector<piece> build(const std::vector<scatter_gather_element>& list, uint32_t offset,
                           uint32_t length, uint32_t first = 0, uint32_t strip = 0,
                           uint32_t skip = 0) {
    preq_struct& physical = request(0, 0);
    physical.logical->transfer.sg = physical.logical->transfer.simple_array;
    std::ranges::copy(list, physical.logical->transfer.sg);
    physical.logical->transfer.sg_count = static_cast<uint32_t>(list.size());
    physical_transfer& transfer = physical.transfer;
    transfer.sg_offset = offset;
    transfer.bytes_to_transfer = length;
    build_sg(physical, first, strip, skip);
    std::vector<piece> pieces;
    for (uint32_t i = 0; i < transfer.sg_count; i++) {
      const scatter_gather_element element =
          i < 64 ? transfer.sg[i] : transfer.sg_ptr->elements[i - 64];
      pieces.emplace_back(uint64_t{element.address}, uint32_t{element.length});
    }
    EXPECT_EQ(transfer.sg_ptr != nullptr, transfer.sg_count > 64);
    preq_free(&physical);
    return pieces;
  }
};

TEST_F(BuildSgTest, KeepsOneStripOfEveryRowAcrossTheElements) {
  const std::vector<scatter_gather_element> list = {
      {1000, 30}, {2000, 100}, {3000, 5}, {4000, 200}};
  EXPECT_THAT(build(list, 20, 112), ElementsAre(piece{1020, 10}, piece{2000, 100}, piece{3000, 2}));
  // The first piece ends with its element; the third strip begins in one and ends two further on.
  EXPECT_THAT(build(list, 20, 55, 10, 20, 35),
              ElementsAre(piece{1020, 10}, piece{2035, 20}, piece{2090, 10}, piece{3000, 5},
                          piece{4000, 5}, piece{4040, 5}));
}

TEST_F(BuildSgTest, ChainsWhatFindsNoRoomInTheRequest) {
  for (const uint32_t strips : {64, 65, 200}) {
    const std::vector<piece> pieces = build({{0x10000, 8000}}, 0, strips * 8, 8, 8, 24);
    ASSERT_EQ(pieces.size(), strips);
    for (uint32_t i = 0; i < strips; i++) EXPECT_EQ(pieces[i], piece(0x10000 + 32 * i, 8));
  }
}

TEST_F(BuildSgTest, PiecesWithoutMemoryGoToTheBitBucketAndAShortListLocksUp) {
  bit_bucket_buffer = reinterpret_cast<void*>(0x500000);
  EXPECT_THAT(build({{sg_no_memory, 140000}, {1000, 8}}, 100, 139908),
              ElementsAre(piece{0x500000, 65536}, piece{0x500000, 65536}, piece{0x500000, 8828},
                          piece{1000, 8}));
  const std::vector<scatter_gather_element> one_block = {{1000, 512}};
  EXPECT_THAT(locked_up_by([&] { build(one_block, 0, 1024); }), HasSubstr("build_sg"));
}

class InternalCommandTest : public RequestCoreTest {
 protected:
  uint8_t buffer[2048] = {};
};

TEST_F(InternalCommandTest, BuildsTheCdbAndTheListOfEachCommand) {
  const struct {
    internal_command_desc command;
    bytes cdb;
    uint32_t direction, elements, length;
  } cases[] = {
      {{.opcode = SCSI_REQ_SENSE, .length = 252}, {0x03, 0, 0, 0, 18, 0}, 2, 1, 18},
      {{.opcode = SCSI_START_UNIT, .options = 3}, {0x1B, 1, 0, 0, 1, 0}, 0, 0, 0},
      {{.opcode = SCSI_WRITE_10, .options = 3, .lba = 0x01020304, .length = 1024},
       {0x2A, 0, 1, 2, 3, 4, 0, 0, 6, 0},
       1,
       3,
       3072},
      {{.opcode = SCSI_WRITE_16,
        .options = 0x0B,
        .second_length = 512,
        .lba = 1ull << 32,
        .length = 1024},
       {0x8A, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 9, 0, 0},
       1,
       6,
       4608},
      {{.opcode = SCSI_VERIFY_10, .lba = 7, .length = 1 << 20},
       {0x2F, 0, 0, 0, 0, 7, 0, 8, 0, 0},
       0,
       0,
       0},
      {{.opcode = SCSI_SRV_ACTION_IN, .options = 0x10, .length = 32},
       {0x9E, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0},
       2,
       1,
       32},
      {{.opcode = SCSI_MODE_SELECT_6, .options = 1, .length = 37},
       {0x15, 0x11, 0, 0, 14, 0},
       1,
       1,
       14},
  };
  size_t next = 0;
  run_task(
      [&] {
        for (const auto& row : cases) {
          internal_command_desc command = row.command;
          command.buffer = command.second_buffer = buffer;
          EXPECT_EQ(run_internal_command(command), 0u);
        }
      },
      [&](preq_struct& request) {
        const auto& row = cases[next++];
        EXPECT_EQ(cdb_of(request), row.cdb);
        EXPECT_EQ(request.transfer.flags, row.direction) << next;
        EXPECT_EQ(request.transfer.sg_count, row.elements) << next;
        EXPECT_EQ(request.transfer.bytes_to_transfer, row.length) << next;
        finish();
      });
  EXPECT_EQ(next, std::size(cases));
}

TEST_F(InternalCommandTest, ReadsTheHeaderFirstAndThenAsMuchAsItAnnounces) {
  std::vector<uint32_t> asked;
  uint8_t growth = 0;
  uint8_t announced = 0;
  std::vector<std::vector<uint32_t>> passes;
  const auto read = [&](uint8_t opcode, uint8_t options, uint32_t length, uint8_t value) {
    announced = value;
    EXPECT_EQ(run_internal_command(
                  {.opcode = opcode, .options = options, .buffer = buffer, .length = length}),
              0u);
    passes.push_back(std::exchange(asked, {}));
  };
  run_task(
      [&] {
        read(SCSI_INQUIRY, 0, 96, 31);
        read(SCSI_INQUIRY, 0, 96, 200);
        read(SCSI_REPORT_LUNS, 0, 16, 24);
        read(SCSI_REPORT_LUNS, 0, 512, 24);
        read(SCSI_LOG_SENSE, 0x6F, 512, 12);
        read(SCSI_LOG_SENSE, 0x6F, 512, 12);
        growth = 10;
        read(SCSI_LOG_SENSE, 0x4D, 512, 10);
      },
      [&](preq_struct& request) {
        asked.push_back(request.transfer.bytes_to_transfer);
        buffer[3] = buffer[4] = announced;
        announced += growth;
        finish();
      });
  const std::vector<std::vector<uint32_t>> expected = {{6, 36}, {6, 96}, {16},           {16, 32},
                                                       {4, 16}, {16},    {4, 14, 24, 34}};
  EXPECT_EQ(passes, expected);
  EXPECT_THAT(text(),
              HasSubstr("D000 internal_command op=0x4D inconsistent header len (bc=44,sg=34)"));
}

TEST_F(InternalCommandTest, ASpunDownDriveIsStartedAndAwaitedBeforeTheCommandGoes) {
  drive_params[0].drive_spin_state = drive_spun_down;
  bytes opcodes;
  run_task(
      [&] {
        EXPECT_EQ(run_internal_command({.opcode = SCSI_READ_10, .buffer = buffer, .length = 512}),
                  0u);
      },
      [&](preq_struct& request) {
        opcodes.push_back(request.scsi_cdb[0]);
        // First it wants to be notified, then it is becoming ready.
        if (opcodes.size() > 4) return finish();
        finish(scsi_check_condition, sense_not_ready, 0x04, opcodes.size() <= 2 ? 0x11 : 0x01);
      });
  EXPECT_THAT(opcodes, ElementsAre(SCSI_START_UNIT, 0, 0, 0, 0, SCSI_READ_10));
  EXPECT_EQ(drive_params[0].drive_spin_state, drive_spinning);
}

TEST_F(InternalCommandTest, ADeviceWithoutAPathFailsItsCommandsUnlessAScanMayStillFindIt) {
  pal_device(0).Path[0].PALRootPtr = nullptr;
  uint32_t result = 0;
  run_task([&] { result = internal_test_unit_ready(0, nullptr); }, [](preq_struct&) {});
  EXPECT_EQ(result, FATAL_ERROR);
  EXPECT_THAT(text(), HasSubstr("QDR PALRootPtr is NULL"));

  discovery_in_progress = 1;
  schedule_physical_requests(&request(0, 7, req_physical_device));
  discovery_in_progress = 0;
  pal_device(0).Path[0].PALRootPtr = &pal_roots[0];
  restart_drive_queue(0);
  EXPECT_THAT(finish_all(), testing::ElementsAre(7));
}

TEST_F(InternalCommandTest, TheCheckAfterABusResetGoesOnceEvenIfTheNextResetEndsIt) {
  lreq_struct& check = *lreq_alloc();
  check.physical_count = 0;
  reset_logical_request = &check;
  pal_device(0).Flags |= device_takes_scsi;
  port_reset_complete(0);
  bus_reset[0].countdown = 8;
  IoPathVars.bus_reset_occurred = 1;
  finish(scsi_target_reset);
  OS_thread_sleep(1);
  bus_reset[0].countdown = 0;
  port_reset_complete(0);
  EXPECT_EQ(finish_all().size(), 1u);
  EXPECT_EQ(check.physical_count, 0u);
  EXPECT_FALSE(IoPathVars.bus_reset_occurred);
  reset_logical_request = nullptr;
}

TEST_F(InternalCommandTest, ASasDriveThatWaitsToBeStartedCountsAsReady) {
  uint32_t commands = 0;
  run_task([&] { EXPECT_EQ(test_unit_ready_with_retries(0, nullptr, true), 0u); },
           [&](preq_struct&) {
             commands++;
             finish(scsi_check_condition, sense_not_ready, 0x04, 0x02);
           });
  EXPECT_EQ(commands, 3u);
  EXPECT_THAT(text(), HasSubstr("000 first TUR failed. Retrying in 5 secs"));
}

}  // namespace
