// Units whose data moves to a new layout. No command asks for that, so the tests put the request
// into the stored image.
#include <gmock/gmock.h>

#include "tests/system/fixtures/module_fixture.h"
#include "tests/system/fixtures/random_load.h"
#include "tests/system/fixtures/stored_copy.h"

using namespace host;
using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

// Byte offsets into the image that StoredCopy reads and patches, most of them relative to another
// offset. running_at is the byte right behind queue_count_at, so a write to the count must stay
// one byte wide, as in queue().
constexpr uint32_t queue_count_at = signature_at + 4344;
constexpr uint32_t running_at = queue_count_at + 1;
constexpr uint32_t old_layouts_at = signature_at + 4608;
constexpr uint32_t direction_at = entry_at(0) + 69;
constexpr uint32_t old_slot_at = entry_at(0) + 100;
constexpr uint32_t cache_status_at = 4620;
constexpr uint32_t layout_length = 1776;

constexpr unit_state expanding{10}, needs_expand{12};
constexpr const char* ended_well = "U00 Transformation ended, reason=0x00";

// Divides evenly in each layout used here: a member holds 9216 blocks in a mirror, 4608 in a RAID
// 5 of three and 3072 in a RAID 5 of four.
constexpr uint64_t blocks = 9216;
const unit_layout mirror = {.level = raid_level::raid1, .members = {0, 1}, .blocks = blocks};
const unit_layout raid5_of_3 = {.level = raid_level::raid5, .members = {0, 1, 2}, .blocks = blocks};
const unit_layout raid5_of_4 = {
    .level = raid_level::raid5, .members = {0, 1, 2, 3}, .blocks = blocks};

// upward gives the end at which the move begins. From three to four RAID 5 members, unit block
// 6000 goes from about member block 3000 to about 2000, so writing from the bottom stays behind
// the reading. From RAID 5 to a mirror the target lies ahead of the source, and the move must
// begin at the top.
struct transformation {
  unit_layout from;
  unit_layout to;
  bool upward = true;
};

// Builds the stored image of a unit that is waiting for its move. It is a template so that the
// same steps serve stacks with and without cache memory.
template <class Fixture>
class WithQueuedUnit : public Fixture {
 protected:
  using Fixture::Fixture;

  // Leaves the stack stopped. The stack itself makes both records; the one with all the drives
  // comes last, so that each of them has an image.
  void queue(const transformation& move, const std::function<void()>& fill) {
    // The layout with fewer members is made first, whichever end of the move it is; with equal
    // counts that is the old one. From four disks to a mirror, the mirror's record is taken first,
    // without data, and the four-disk unit is then made and filled.
    const bool grows = move.to.members.size() >= move.from.members.size();
    const std::vector<uint8_t> first = record_of(
        grows ? move.from : move.to, grows ? fill : [] {});
    this->start();
    // When the unit grows, its data was written before this. The move will read it from the disks,
    // so it has to outlast both the removal and the creation of the second unit.
    ASSERT_TRUE(this->unit().remove().good());
    const std::vector<uint8_t> second =
        record_of(grows ? move.to : move.from, grows ? [] {} : fill);
    patch(grows ? move.to.members : move.from.members, [&](StoredCopy& copy) {
      // Whatever order they were made in, the record of the old layout goes to old_layouts_at and
      // that of the new one takes the unit's own place.
      std::ranges::copy(grows ? first : second, &copy.bytes[old_layouts_at]);
      std::ranges::copy(grows ? second : first, &copy.bytes[unit_at(0)]);
      copy.set(old_slot_at, 1, 0);
      copy.set(direction_at, 1, move.upward);
      copy.set(queue_count_at, 1, 1);
    });
  }
  void patch(const drive_set& drives, const std::function<void(StoredCopy&)>& change) {
    for (const unsigned drive : drives) patch_copies(this->server.drive(drive), change);
  }
  std::vector<uint8_t> ability() {
    // Filled with 0xEE, so that a byte the controller leaves out of its reply can't pass for a
    // zero.
    const buffer data(std::vector<uint8_t>(118, 0xEE));
    EXPECT_TRUE(this->controller->run(management_command(BMIC_SENSE_EXP_ABILITY, 0, data)).good());
    return data.bytes(118);
  }

 private:
  // Creates a unit, runs fill on it, shuts the stack down and cuts the unit's record out of the
  // image. It reads drive 0, so each layout passed to it must have that drive as a member.
  std::vector<uint8_t> record_of(const unit_layout& layout, const std::function<void()>& fill) {
    if (!this->controller || !this->controller->running()) this->start();
    this->create(layout);
    fill();
    this->controller.reset();
    const StoredCopy copy(this->server.drive(0));
    return {&copy.bytes[unit_at(0)], &copy.bytes[unit_at(0) + layout_length]};
  }
};

using WithoutCacheMemoryTest = WithQueuedUnit<UnitTest>;

// Without cache memory the move can't begin, and the unit has to go on serving the host from its
// old layout.
TEST_F(WithoutCacheMemoryTest, AQueuedUnitStaysInItsOldLayoutAndAHalfMovedOneFails) {
  RandomLoad load({.blocks = blocks});
  queue({raid5_of_3, raid5_of_4}, [&] { ASSERT_TRUE(load.fill(*controller)); });
  // Older firmware leaves out the counts of parity groups.
  patch(raid5_of_4.members, [](StoredCopy& copy) { copy.set(old_layouts_at + 1584, 3, 0); });
  start();
  std::vector<uint8_t> expected(118);
  expected[0] = 0x10;
  std::ranges::copy(std::array{0x36, 0, 0x40, 0, 0x76, 0, 0, 0, 0x36, 0, 0, 0, 0x40},
                    &expected[40]);
  EXPECT_EQ(ability(), expected);
  EXPECT_EQ(unit().state(), needs_expand) << log_tail();
  ASSERT_TRUE(load.run(*controller, 100));
  // Even a request that differs from the unit's layout in nothing but the cache setting is refused
  // while the move is queued.
  unit_layout uncached = *unit().layout();
  uncached.cached = false;
  EXPECT_FALSE(unit().create(uncached).good());
  EXPECT_TRUE(load.verify(*controller)) << "the record has the new layout already";
  EXPECT_THAT(controller->cli("show bkgnd"), HasSubstr("expand_disable_code     = 0x10"));

  stop();
  // Now the image claims that the move had already begun, though no memory holds its state. Nobody
  // can tell which blocks are where, so the unit must fail instead of returning wrong data.
  patch(raid5_of_4.members, [](StoredCopy& copy) { copy.set(running_at, 1, 1); });
  // The end of the move is logged at the first start alone. At the second one the unit is still
  // failed, but without that line.
  for (const bool first_start : {true, false}) {
    start();
    EXPECT_EQ(controller->log().find("Transformation ended, reason=0x02") != std::string::npos,
              first_start);
    EXPECT_EQ(unit().state(), unit_state::failed);
    EXPECT_FALSE(holds(0, 1));
  }
}

// Parity that was never made must not be used for a partial write. The fill touches just the last
// 384 blocks, so the zone of block 384 counts as unused and the rebuild passes it by.
TEST_F(WithoutCacheMemoryTest, AWriteToAZoneThatTheRebuildOfAQueuedUnitHasSkippedIsSafe) {
  unit_layout wider = raid5_of_4;
  wider.strip = 256;
  queue({raid5_of_4, wider}, [&] { write(blocks - 384, 384); });
  start();
  server.drive(1).unplug();
  ASSERT_TRUE(controller->wait_for_log("Fail device: D001")) << log_tail();
  server.drive(1).replace();
  // Gives the new disk contents that don't match the parity in its whole share of 3072 blocks. If
  // the write below updated the parity from what it finds there, block 384 would come back wrong
  // once drive 0 is gone.
  server.drive(1).overwrite(block{0}, pattern(0, blocks / 3, 9));
  ASSERT_TRUE(controller->wait_for_log("Ending rebuild U00 D001 status=0x0")) << log_tail();
  write(384, 1, 2);
  server.drive(0).unplug();
  sleep_for(2s);
  EXPECT_TRUE(holds(384, 1, 2));
}

// Has cache memory with a power source, so moves can run, and the memory outlives cut_power().
class TransformationTest : public WithQueuedUnit<ModuleTest> {
 protected:
  TransformationTest() : WithQueuedUnit(module_options{.mib = 64, .power_source = true}) {
    module.offer(8);
  }

  void queue_filled(const transformation& move) {
    queue(move, [&] { ASSERT_TRUE(load.fill(*controller)); });
  }
  // start() would wait for the background task, which these tests hold up.
  void start_without_waiting() {
    ControllerTest::load();
    ASSERT_TRUE(controller->start()) << log_tail();
  }
  // Stops the move at a chosen point: the rule is set before the start, so that the first matching
  // command can't slip through. The block is counted on the member, not in the unit: 800 on a RAID
  // 5 of four belongs to the stripe row around unit block 2400. It gives up after 1000 waits of 10
  // ms.
  void start_until_held(unsigned drive, const std::vector<uint8_t>& opcodes,
                        uint64_t member_block) {
    server.drive(drive).add_rule(
        {.opcodes = opcodes, .first = member_block, .count = 1, .action = rule_action::hold});
    start_without_waiting();
    for (int i = 0; i < 1000 && !server.drive(drive).held(); i++) sleep_for(10ms);
    ASSERT_EQ(server.drive(drive).held(), 1u) << log_tail();
  }
  void await_end(const char* line = ended_well) {
    ASSERT_TRUE(controller->wait_for_log(line)) << log_tail();
  }

  RandomLoad load{{.blocks = blocks}};
};

// The fill runs on the second unit to be made, just before the stack stops, so unit 1 and its
// unwritten data are still there when the move is queued. The data can't leave the cache until
// drive 3 is back, and the move must not take the memory before that.
TEST_F(TransformationTest, TheMoveWaitsUntilTheCacheHoldsNoDataOfAFailedUnit) {
  queue({raid5_of_3, mirror, false}, [&] {
    ASSERT_TRUE(load.fill(*controller));
    create({.level = raid_level::raid0, .members = {3}}, 1);
    ASSERT_TRUE(controller->write_management(BMIC_SET_CACHE, std::vector<uint8_t>(32)).good());
    sleep_for(10s);
    write(0, 8, 1, 1);
    server.drive(3).unplug();
  });
  start();
  sleep_for(10s);
  EXPECT_EQ(unit().state(), needs_expand);
  controller->cut_power();
  server.drive(3).plug();
  start();
  EXPECT_TRUE(holds(0, 8, 1, 1));
  await_end();
  EXPECT_TRUE(load.verify(*controller));
}

class MoveTest : public TransformationTest, public testing::WithParamInterface<transformation> {};

TEST_P(MoveTest, DataStaysRightUnderLoadAndAfterwards) {
  const transformation& move = GetParam();
  queue_filled(move);
  // Catches the first iteration in either direction. Downward it covers the end of the unit, and
  // in the mirror member block 8192 is unit block 8192, within the last 1024 of 9216.
  start_until_held(0, ata_writes, move.to.first_block + (move.upward ? 0 : 8192));
  EXPECT_EQ(unit().state(), expanding);
  server.drive(0).release();
  // The load begins within the first iteration, and its requests drive the move on.
  ASSERT_TRUE(load.run(*controller, 200)) << log_tail();
  ASSERT_TRUE(load.drain(*controller));
  await_end();
  EXPECT_TRUE(load.verify(*controller));

  restart();
  EXPECT_EQ(unit().state(), unit_state::ok);
  EXPECT_EQ(unit().layout()->members, move.to.members);
  // Disks that the new layout no longer uses must lose their image: after the move to the mirror,
  // drives 0 and 1 have an intact one and drives 2 and 3 don't.
  for (unsigned drive = 0; drive < 4; drive++) {
    EXPECT_EQ(bool(StoredCopy(server.drive(drive)).intact()), drive < move.to.members.size());
  }
  // With a disk gone, the data has to come from the new mirror copies or parity, which proves that
  // the move wrote those correctly too.
  if (move.to.level != raid_level::raid0) pull(0);
  EXPECT_TRUE(load.verify(*controller));
}

INSTANTIATE_TEST_SUITE_P(
    Layouts, MoveTest,
    testing::Values(
        transformation{raid5_of_3, raid5_of_4}, transformation{mirror, raid5_of_3},
        transformation{
            raid5_of_4,
            {.level = raid_level::raid5, .members = {0, 1, 2, 3}, .strip = 256, .blocks = blocks}},
        transformation{{.members = {0}, .blocks = blocks},
                       {.level = raid_level::raid1, .members = {0, 1, 2, 3}, .blocks = blocks}},
        transformation{raid5_of_4, mirror, false}),
    [](const auto& each) { return std::to_string(each.index); });

// Cuts the power once while an iteration is written and once while one is read. The log tells them
// apart: step 1 writes again what the memory holds, step 0 reads the source again.
TEST_F(TransformationTest, PowerCutsLoseNothing) {
  queue_filled({raid5_of_3, raid5_of_4});
  for (unsigned drive = 0; drive < 4; drive++)
    server.drive(drive).at_power_loss(unflushed::scattered);
  // The first iteration overwrites its own source, and the other members have taken their part.
  start_until_held(3, ata_writes, 0);
  sleep_for(50ms);
  controller->cut_power();
  server.drive(3).clear_rules();
  module.offer(64);

  // The third iteration is being read, and the host has written behind it.
  start_until_held(1, ata_reads, 2688);
  EXPECT_THAT(controller->log(), HasSubstr("Resuming U00 transformation at LBA 0x0 (step 1)\n"));
  // An iteration covers 2304 blocks here, so the third begins at 4608 (0x1200). The first write
  // ends at 4599, in the part that has moved; the second lies ahead, still in the old layout. Both
  // must survive the cut and the rest of the move.
  write(4000, 600, 7);
  write(8000, 600, 7);
  controller->cut_power();
  server.drive(1).clear_rules();

  start();
  EXPECT_THAT(controller->log(), HasSubstr("Resuming U00 transformation at LBA 0x1200 (step 0)\n"));
  await_end();
  EXPECT_TRUE(holds(0, 4000) && holds(4000, 600, 7) && holds(4600, 3400) && holds(8000, 600, 7) &&
              holds(8600, 616));
  EXPECT_TRUE(xor_is_zero({0, 1, 2, 3}, 0, blocks / 3));
}

// The background task asks the PARSE task for the test, and that one waits for blocks to be moved.
TEST_F(TransformationTest, TheMoveGoesOnAfterATestThatIsTypedMeanwhile) {
  queue_filled({raid5_of_3, raid5_of_4});
  start_until_held(0, ata_writes, 0);
  controller->cli("bmic 0x42 count=0xd1 cdb[9]=1 test_id=12 sub_test_id=1 iteration=1", 10ms);
  // Reads blocks 2048 to 2559, across the end of the first iteration at 2304, so that a host
  // request is waiting too while the move is held.
  const pending_reply read = controller->begin(unit().read_command(2048, buffer(512 * 512)));
  sleep_for(50ms);
  server.drive(0).release();
  await_end();
  controller->await(read);  // good or busy
  EXPECT_TRUE(load.verify(*controller));
}

struct absence {
  const char* name;
  transformation move;
  drive_set missing;
};
// Member block and unit block are the same in both layouts, so the new data lands exactly on the
// old.
const transformation mirrored = {{.members = {0}, .blocks = blocks}, mirror};

// The first iteration overwrites its own source: when the power goes, only the module has the data.
class AbsenceTest : public TransformationTest {
 protected:
  // Holds the write to drive 1 and gives the other members 50 ms to take theirs, so the cut leaves
  // the disks with a half-written iteration. The rule has to go before the next start, or it would
  // stop the resumed move as well. Callers wrap this in ASSERT_NO_FATAL_FAILURE because a failed
  // ASSERT leaves only the helper.
  void cut_power_within(const transformation& move) {
    queue_filled(move);
    start_until_held(1, ata_writes, 0);
    sleep_for(50ms);
    controller->cut_power();
    server.drive(1).clear_rules();
  }
  void plug(const drive_set& drives) {
    for (const unsigned drive : drives) server.drive(drive).plug();
  }
  void unplug(const drive_set& drives) {
    for (const unsigned drive : drives) server.drive(drive).unplug();
  }
  void start_for_a_while() {
    start();
    sleep_for(20s);
    stop();
  }
  // Of the unit on disk 3.
  bool is_posted(uint64_t number, uint8_t unit) {
    sleep_for(1s);
    write(0, 8, number, unit);
    return server.drive(3).dump(block{0}, 8) != pattern(0, 8, number);
  }
  void expect_to_resume() {
    start();
    expect_to_go_on();
  }
  // Disks that were away may have left the unit waiting for the host's consent, so that is given
  // first where the status asks for it.
  void expect_to_go_on() {
    if (unit().status().media_exchanged) {
      EXPECT_TRUE(unit().accept_media().good()) << log_tail();
    }
    await_end();
    EXPECT_TRUE(load.verify(*controller));
  }
};

class MissingDisksTest : public AbsenceTest, public testing::WithParamInterface<absence> {};

TEST_P(MissingDisksTest, AHalfMovedUnitOutlivesAStartWithoutItsDisks) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within(GetParam().move));
  unplug(GetParam().missing);
  start_for_a_while();
  plug(GetParam().missing);
  expect_to_resume();
}

// The sets are chosen by what each layout can bear. Without drives 2 and 3, the old RAID 5 of
// three lacks one member and is readable, while the new one lacks two. Without 0 and 1, both lack
// two. Without drive 0, the single-disk source is gone but its new mirror half is there.
INSTANTIATE_TEST_SUITE_P(
    Starts, MissingDisksTest,
    testing::Values(absence{"WithNoDisk", {raid5_of_3, raid5_of_4}, {0, 1, 2, 3}},
                    absence{"WithTooFewForTheNewLayout", {raid5_of_3, raid5_of_4}, {2, 3}},
                    absence{"WithTooFewForBothLayouts", {raid5_of_3, raid5_of_4}, {0, 1}},
                    absence{"WithTooFewForTheOldLayout", mirrored, {0}},
                    absence{"WithNoCopyOfAMirror", {mirror, raid5_of_3}, {0, 1}}),
    [](const auto& each) { return each.param.name; });

// Drive 3 gets a configuration of its own first. Starting with it alone makes the module meet a
// foreign configuration while it holds the only copy of an iteration, which must still be there
// when the right disks return.
TEST_F(AbsenceTest, AHalfMovedUnitOutlivesAStartOfItsModuleWithOtherDisks) {
  unplug({0, 1, 2});
  start();
  create({.members = {3}, .signature = 0x00077777});
  stop();
  unplug({3});
  plug({0, 1, 2});
  ASSERT_NO_FATAL_FAILURE(cut_power_within(mirrored));

  unplug({0, 1});
  plug({3});
  start_for_a_while();
  unplug({3});
  plug({0, 1});
  expect_to_resume();
}

TEST_F(AbsenceTest, NoMoveBeginsInMemoryThatHoldsAnotherConfigurationsData) {
  constexpr size_t configuration_signature = 4, record = 56;
  ASSERT_NO_FATAL_FAILURE(cut_power_within(mirrored));
  // Changes the signature in the module's memory, so that it no longer matches the disks. The
  // image is then set back to a move that hasn't begun, which would otherwise be free to start and
  // overwrite the memory.
  module.memory()[configuration_signature] ^= 1;
  patch(mirror.members, [](StoredCopy& copy) { copy.set(running_at, 1, 0); });
  const std::span<uint8_t> kept = module.memory().subspan(record);
  const std::vector<uint8_t> before(kept.begin(), kept.end());
  start_for_a_while();
  EXPECT_TRUE(std::ranges::equal(kept, before));
}

TEST_F(AbsenceTest, AUnitThatLosesItsDiskInTheMoveWaitsForItAndHoldsUpNoRebuild) {
  queue_filled(mirrored);
  start_until_held(1, ata_writes, 4608);
  // Drive 0 is the only source of what hasn't moved yet, so the unit fails in mid-move. The stack
  // keeps running until the disk returns, and the move must go on without a restart.
  server.drive(0).unplug();
  server.drive(1).release();
  wait_for(unit_state::failed);
  EXPECT_FALSE(holds(0, 1));
  create({.level = raid_level::raid1, .members = {2, 3}}, 1);
  write(0, 64, 1, 1);
  server.drive(3).replace();
  // Waits for degraded first: until the exchange is noticed the unit is still ok, and waiting for
  // ok alone could end before the rebuild has begun.
  wait_for(unit_state::degraded, 1);
  wait_for(unit_state::ok, 1);

  plug({0});
  sleep_for(20s);
  expect_to_go_on();
}

// The module's header, the image and the record of the move get the new signature one by one.
TEST_F(AbsenceTest, AHalfMovedUnitOutlivesPowerCutsWithinAChangeOfTheConfiguration) {
  constexpr uint64_t image = 16384;  // behind the units' blocks
  constexpr size_t record = 56, record_end = 264;
  ASSERT_NO_FATAL_FAILURE(cut_power_within(mirrored));
  unplug({0});
  start();
  create({.members = {3}, .signature = 1}, 1);
  const std::span<uint8_t> kept = module.memory().subspan(record, record_end - record);
  const std::vector<uint8_t> old_record(kept.begin(), kept.end());
  create({.members = {3}, .signature = 2}, 1);
  controller->cut_power();
  // Puts back the record from before signature 2, as if the power had gone after the header and
  // the image were changed but before the record was.
  std::ranges::copy(old_record, kept.begin());

  start();
  create({.members = {3}, .signature = 3}, 1);
  // The other half of the change: with the image writes held on both disks, the cut comes before
  // either has the image with signature 4.
  for (const unsigned drive : {1, 3}) {
    server.drive(drive).add_rule({.opcodes = ata_writes,
                                  .first = image,
                                  .count = reserved_blocks,
                                  .action = rule_action::hold});
  }
  const buffer next(configuration_buffer({.members = {3}, .signature = 4}));
  controller->begin(management_command(BMIC_SET_CONFIG, 1, next, true));
  while (!server.drive(3).held()) sleep_for(10ms);
  controller->cut_power();
  for (const unsigned drive : {1, 3}) server.drive(drive).clear_rules();

  start_for_a_while();
  plug({0});
  expect_to_resume();
}

TEST_F(AbsenceTest, TheCacheGetsItsMemoryBackWhenTheHostGivesTheUnitUp) {
  ASSERT_NO_FATAL_FAILURE(cut_power_within(mirrored));
  // Each of the three rounds begins with this same half-done move in memory. It is copied back
  // only while the stack is stopped.
  const std::vector<uint8_t> memory(module.memory().begin(), module.memory().end());
  unplug({0});
  start();
  create({.members = {3}}, 1);
  EXPECT_FALSE(is_posted(1, 1));
  EXPECT_TRUE(unit().remove().good());
  restart();
  EXPECT_TRUE(is_posted(2, 1)) << "it has deleted the unit";

  stop();
  std::ranges::copy(memory, module.memory().begin());
  unplug({1, 2, 3});
  server.drive(3).replace();
  start();
  create({.members = {3}, .signature = 0x00077777});
  restart();
  EXPECT_TRUE(is_posted(3, 0)) << "it has made a new configuration";

  stop();
  std::ranges::copy(memory, module.memory().begin());
  start();
  EXPECT_FALSE(is_posted(4, 0));
  ASSERT_TRUE(controller->write_management(BMIC_SET_CACHE, std::vector<uint8_t>(32)).good());
  EXPECT_TRUE(is_posted(5, 0)) << "it has set the cache";
  restart();
  EXPECT_TRUE(is_posted(6, 0));
}

// The write to block 100 falls into the iteration being held and can't finish until that has been
// written. Once answered, it must not be undone when the iteration is resumed from memory.
TEST_F(TransformationTest, AWriteThatHasWaitedForTheMoveSurvivesAPowerCut) {
  queue_filled({raid5_of_3, raid5_of_4});
  start_until_held(3, ata_writes, 0);
  const pending_reply waiting =
      controller->begin(unit().write_command(100, buffer(pattern(100, 8, 7))));
  sleep_for(1s);
  EXPECT_EQ(controller->commands_in_flight(), 1u);
  server.drive(3).release();
  ASSERT_TRUE(controller->await(waiting).good());
  // The first cut follows the answer directly, the later ones come 0, 300, 600 and up to 1800
  // microseconds after a start, to hit the resumption at different points.
  for (int cut = 0; cut < 8; cut++) {
    controller->cut_power();
    start_without_waiting();
    sleep_for(cut * 300us);
  }
  wait_for(unit_state::ok);
  EXPECT_TRUE(holds(0, 100) && holds(100, 8, 7) && holds(108, blocks - 108));
}

TEST_F(TransformationTest, AnUnreadableBlockStaysUnreadableAndNineFailTheUnit) {
  const transformation move = {{.members = {0}, .blocks = blocks},
                               {.members = {0, 1}, .blocks = blocks}};
  queue_filled(move);
  server.drive(0).make_unreadable(block{2200});
  server.drive(0).make_unreadable(block{7000}, 9);
  start_until_held(0, ata_reads, 6000);
  EXPECT_THAT(controller->log(), HasSubstr("Expansion encountered URE on U00 LBA=0x898\n"));
  // With strips of 128 blocks, unit block 2200 is block 24 of strip 17. Odd strips lie on drive 1,
  // there in row 8, which gives 8 * 128 + 24 = 1048. The move has to make the target unreadable
  // too, not fill it with invented data.
  EXPECT_FALSE(server.drive(1).readable(block{1048}));
  server.drive(0).release();
  await_end("U00 Transformation ended, reason=0x03");
  // 0x1B60 is 7008, the last of the nine bad blocks from 7000 on. The eight before it account for
  // the count, so the one at 2200 isn't in it.
  EXPECT_THAT(controller->log(),
              HasSubstr("expand_handle_read_ure ABORT U00 block=0x00001B60 expand_ure_count=8\n"));
  EXPECT_EQ(unit().state(), unit_state::failed);
  EXPECT_EQ(ability()[54], 2);
}

// The second writing comes from memory, not from the disk, so the knowledge of which blocks
// couldn't be read has to survive the power cut along with the data.
TEST_F(TransformationTest, UnreadableBlocksStayUnreadableWhenTheirIterationIsWrittenAgain) {
  queue_filled({{.members = {0}, .blocks = blocks}, raid5_of_3});
  for (const uint64_t bad : {0, 700}) server.drive(0).make_unreadable(block{bad});
  start_until_held(2, ata_writes, 0);
  controller->cut_power();
  server.drive(2).clear_rules();
  start();
  EXPECT_THAT(controller->log(), HasSubstr("at LBA 0x0 (step 1)"));
  await_end();
  for (const uint64_t bad : {0, 700}) {
    // Sense code 0x11 is an unrecovered read error; zeros or old data with a good status would
    // hide the loss.
    EXPECT_EQ(controller->run(unit().read_command(bad, buffer(512))).asc(), 0x11) << bad;
  }
  EXPECT_TRUE(holds(1, 699) && holds(701, blocks - 701));
}

TEST_F(TransformationTest, AMemberMayFailDuringTheMove) {
  queue_filled({raid5_of_3, raid5_of_4});
  start_until_held(1, ata_writes, 1000);
  std::vector<uint8_t> reply = ability();
  EXPECT_THAT((std::array{reply[0], reply[5], reply[8], reply[9], reply[53], reply[117]}),
              testing::ElementsAre(0x1F, 0x20, 0, 1, 1, 1));
  // Drive 1 belongs to both layouts, and each RAID 5 can do without one member, so the move ends
  // with a degraded unit and not a failed one.
  server.drive(1).unplug();
  await_end();
  EXPECT_EQ(unit().state(), unit_state::degraded);
  EXPECT_TRUE(load.verify(*controller));
}

TEST_F(TransformationTest, AUnitThatOnlyGrowsGetsAClearTailAndNoMove) {
  queue_filled({{.members = {0}, .blocks = blocks}, {.members = {0}, .blocks = 16384}});
  // Both records were made for units of their own.
  patch({0}, [](StoredCopy& copy) {
    // Gives the new record the identifier of the old one, so that both describe the same unit.
    std::copy_n(&copy.bytes[old_layouts_at + identifier_in_unit], 16,
                &copy.bytes[unit_at(0) + identifier_in_unit]);
  });
  server.drive(0).overwrite(block{14000}, pattern(14000, 2384));
  commands_to({0});
  start();
  await_end();
  EXPECT_EQ(commands_to({0}), command_counts{});
  EXPECT_TRUE(holds(14000, 336));
  // In zones of 2048 blocks, the last one runs from 14336 to 16383 and is cleared. Zones 5 and 6,
  // from 10240 to 14335, are only marked as unwritten, which gives 0x60, and the 336 blocks from
  // 14000 on keep what was put there.
  EXPECT_TRUE(server.drive(0).dump(block{14336}, 2048) == std::vector<uint8_t>(2048 * 512));
  EXPECT_EQ(StoredCopy(server.drive(0)).get(unwritten_zones_at(0), 2) & 0xFF, 0x60u);
  EXPECT_TRUE(load.verify(*controller));
}

TEST_F(TransformationTest, ZonesThatWereNeverUsedAreSkipped) {
  queue({mirror, raid5_of_3}, [&] { write(7000, 100); });
  patch({0, 1, 2}, [](StoredCopy& copy) { copy.set(drive_settings_at, 1, 0); });
  // Drive 2 isn't in the mirror, but it took part when the records were made. The result is
  // dropped here, so that only commands from the move count below.
  commands_to({2});
  start();
  await_end();
  // Two data strips to a row put member block 3072 at unit block 6144, and the only blocks ever
  // written begin at 7000, beyond it.
  EXPECT_EQ(commands_to({2}, 3072).writes, 0u);
  EXPECT_TRUE(holds(7000, 100));
  const StoredCopy copy(server.drive(0));
  EXPECT_EQ(copy.get(unit_at(0) + flags_in_unit) & 8, 8u);
  EXPECT_EQ(copy.get(unit_at(0) + surface_in_unit + 37) & 1, 0u)
      << "their parity is still to be made";
}

TEST_F(TransformationTest, AHostRequestDoesNotWaitForAMoveThatIsBlocked) {
  queue_filled({raid5_of_3, raid5_of_4});
  start_until_held(3, ata_writes, 800);
  controller->cut_power();
  server.drive(3).clear_rules();
  // The image and the module's NVRAM both say that the memory has had too many errors.
  constexpr uint8_t too_many_errors = 20;
  patch(raid5_of_4.members, [](StoredCopy& copy) {
    copy.set(cache_status_at, 1, copy.get(cache_status_at) | 0x02);
    copy.set(cache_status_at + 1, 1, too_many_errors);
  });
  std::vector<uint8_t> nvram(128);
  nvram[100] = too_many_errors;
  // Makes the two bytes add up to zero in eight bits: 20 + 236 = 256.
  nvram[127] = static_cast<uint8_t>(-too_many_errors);
  module.nvram().overwrite(0, nvram);
  start();
  EXPECT_THAT(controller->cli("show bkgnd"), HasSubstr("expand_disable_code     = 0x8"));
  // Block 2400 is in the second iteration, 2304 to 4607, whose data is only in the memory. The
  // host must get BUSY (0x08) at once, while the blocks before and behind it stay readable in the
  // new and the old layout.
  EXPECT_EQ(controller->run(unit().read_command(2400, buffer(512))).scsi_status, 0x08);
  EXPECT_TRUE(holds(0, 2304) && holds(4608, 4608));
}

}  // namespace
