// What the levels make of their members: the unit's state, the next rebuild, the copy to read.
#include "src/raid/common/members.h"

#include <gmock/gmock.h>

#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/core/queues/drive_queue.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/raid1.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/commands/drive_order.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"
#include "tests/unit/raid/raid_fixture.h"

using testing::ElementsAre;

namespace {

// Builds small units from short words that give each member's state, then calls the methods of the
// unit's level and the read selection on them. unit_of turns the words into drive states, a spare
// map and failure predictions; the tests compare the unit's state, the rebuild chosen, the order
// of members or the drive read. Some results pass through globals such as rebuild_state and sa,
// which a test has to set or clear itself.
constexpr uint16_t first_spare = 10;

class MembersTest : public RaidFixture {
 protected:
  // The options and queue counts are globals that outlive the fixture; left set, they would steer
  // the reads of the next test.
  ~MembersTest() override {
    IoPathVars.diags_options = 0;
    for (drive_queue_struct& queue : drive_queues) queue.outstanding = 0;
  }

  // A word for each member: its state (good, failed, rebuilding; p: good, but predicts its
  // failure), then that of its substitute if it has one. Member n's is drive first_spare + n.
  logical_cfg& unit_of(raid_level level, const std::vector<std::string>& members) {
    std::vector<uint16_t> map(members.size());
    for (uint16_t i = 0; i < map.size(); i++) map[i] = i;
    logical_cfg& unit = image.add_unit(
        0, level, map, {.copies = static_cast<uint8_t>(level == raid_mirror ? 2 : 3)});
    const auto state = [](char letter) {
      return letter == 'f' ? drive_failed : letter == 'r' ? drive_rebuilding : drive_good;
    };
    for (const uint16_t i : map) {
      unit.drive_state[i] = state(members[i].front());
      drives[i].predictive_failure_logged = members[i].front() == 'p';
      // Two letters give the member a substitute: "fr" for member 1 means that drive 1 has failed
      // and drive 11 is rebuilding. With one letter the map points back to the member, and the
      // next line writes the same state again.
      global_spare_map[i] = members[i].size() == 2 ? first_spare + i : i;
      unit.drive_state[global_spare_map[i]] = state(members[i].back());
    }
    // Clears the parity flag, which volume_status may have set in an earlier case.
    unit.surface = {};
    return unit;
  }
};

TEST_F(MembersTest, TheirStatesDecideTheUnitsStateAndTheNextRebuild) {
  constexpr uint16_t none = no_rebuild_drive;
  // Copies of a mirror lie half the map apart: of four members, 0 pairs with 2 and 1 with 3, so
  // losing 0 and 3 only degrades the unit while losing 0 and 2 fails it. A raid_5 row with a
  // target but no source is a rebuild from the other members.
  const struct {
    raid_level level;
    std::vector<std::string> members;
    volume_state state;
    uint16_t target = none, source = none;
    bool data_lost = false;
  } cases[] = {
      {raid_0, {"g", "f"}, volume_FAILED},
      {raid_0, {"g", "pr"}, volume_NEEDS_PS_REBUILD, 11, 1},
      {raid_0, {"rg", "g"}, volume_NEEDS_PS_REBUILD, 0, 10},
      {raid_0, {"fr", "pr"}, volume_FAILED},
      {raid_mirror, {"f", "g", "g", "f"}, volume_DEGRADED},
      {raid_mirror, {"f", "g", "f", "g"}, volume_FAILED},
      {raid_mirror, {"fg", "g"}, volume_OK},
      {raid_mirror, {"f", "g", "g", "r"}, volume_NEEDS_REBUILD, 3, 1},
      {raid_mirror, {"fr", "fg"}, volume_NEEDS_REBUILD, 10, 11},
      {raid_mirror, {"pr", "g"}, volume_NEEDS_PS_REBUILD, 10, 1},
      {raid_mirror, {"pr", "f"}, volume_NEEDS_PS_REBUILD, 10, 0},
      {raid_mirror, {"fr", "f"}, volume_FAILED},
      {raid_n_way_mirror, {"r", "f", "g"}, volume_NEEDS_REBUILD, 0, 2},
      {raid_5, {"g", "f", "g"}, volume_DEGRADED},
      {raid_5, {"g", "fr", "g"}, volume_NEEDS_REBUILD, 11},
      {raid_5, {"rg", "f", "g"}, volume_NEEDS_REBUILD, 0, 10},
      {raid_5, {"pr", "f", "g"}, volume_NEEDS_PS_REBUILD, 10, 0},
      {raid_5, {"pr", "r", "g"}, volume_NEEDS_REBUILD, 1},
      {raid_5, {"f", "f", "g"}, volume_FAILED},
      {raid_5, {"fr", "r", "g"}, volume_FAILED},
      {.level = raid_5, .members = {"f", "r", "g"}, .state = volume_DEGRADED, .data_lost = true},
      {.level = raid_5, .members = {"rg", "r", "f"}, .state = volume_DEGRADED, .data_lost = true},
      {.level = raid_5, .members = {"rg", "r", "r"}, .state = volume_DEGRADED, .data_lost = true},
      {.level = raid_5, .members = {"r", "r", "g"}, .state = volume_OK, .data_lost = true},
      {.level = raid_0, .members = {"r", "g"}, .state = volume_OK, .data_lost = true},
  };
  for (const auto& each : cases) {
    SCOPED_TRACE(testing::PrintToString(std::pair(int{each.level}, each.members)));
    logical_cfg& unit = unit_of(each.level, each.members);
    bool data_lost = false;
    EXPECT_EQ(raid_methods_of(unit).volume_status(unit, data_lost, true), each.state);
    EXPECT_EQ(data_lost, each.data_lost);
    if (each.state == volume_FAILED || each.data_lost) continue;
    // Reset because a rebuild from parity expects no source and an earlier case may have left one.
    // The target is not reset: a case that expects none relies on the choice to write that itself.
    rebuild_state.source_drive = none;
    raid_methods_of(unit).choose_rebuild_drives(unit);
    EXPECT_EQ(rebuild_state.drive_rebuilding, each.target);
    EXPECT_EQ(rebuild_state.source_drive, each.source);
  }
}

TEST_F(MembersTest, ParityCountsAsMadeOnlyWhenItAloneDefinesAMember) {
  // What matters is whether a good drive still holds the member: in "rg" it is substitute 11, in
  // "pr" drive 1 itself. The first pair is spelled out to give the braced list its type.
  for (const auto& [member, initialised] :
       {std::pair("f", true), {"fr", true}, {"rg", false}, {"pr", false}}) {
    logical_cfg& unit = unit_of(raid_5, {"g", member, "g"});
    bool data_lost = false;
    raid_methods_of(unit).volume_status(unit, data_lost, true);
    EXPECT_EQ(unit.surface.status, initialised ? surface_initialised : 0) << member;
  }
}

TEST_F(MembersTest, ACheckOfThreeCopiesThatCannotStartStillEnds) {
  logical_cfg& unit = unit_of(raid_n_way_mirror, {"f", "g", "g"});
  unit.surface.status = surface_initialised;
  const raid_methods& methods = raid_methods_of(unit);
  surface_unit_record& scan = sa.vol[0];
  // Three copies take two sub-operations, and the assertion ties this number to the method's own
  // answer. The failed start then has to bring the outstanding count back to 0 itself.
  scan.outstanding_sub_operations = 2;
  ASSERT_EQ(methods.check_sub_operations(unit, nullptr), scan.outstanding_sub_operations);
  surface_operations_outstanding = 1;

  EXPECT_EQ(methods.check_range(0, unit.offset_to_data, 8, check_timing::asynchronous),
            range_check_failed);
  EXPECT_EQ(surface_operations_outstanding, 0u);
  EXPECT_TRUE(scan.error_encountered);
  scan = {};
}

TEST_F(MembersTest, ANewUnitTakesThemBoxByBoxAndPairsTheKinds) {
  logical_cfg& unit = unit_of(raid_mirror, {"g", "g", "g", "g", "g", "g"});
  for (uint32_t i = 0; const uint8_t box : {1, 0xFF, 1, 2, 0xFF, 1}) drives[i++].box_index = box;
  const auto order = [&] { return std::vector(unit.members().begin(), unit.members().end()); };
  reorder_drive_map(unit);
  // Drive 3 is alone in box 2, 1 and 4 share 0xFF, and 0, 2 and 5 share box 1. The pairs are 3 and
  // 0, 1 and 2, 4 and 5, each across two box values.
  EXPECT_THAT(order(), ElementsAre(3, 1, 4, 0, 2, 5));

  drives[0].rpm = drives[4].rpm = drives[5].rpm = rpm_solid_state;
  unit.more_unit_flags = unit_hybrid_mirror;
  reorder_drive_map(unit);
  // Solid-state drives 4, 0 and 5 fill the first half and the others the second, so each pair has
  // one of either kind. Within both halves the earlier order survives.
  EXPECT_THAT(order(), ElementsAre(4, 0, 5, 3, 1, 2));
}

TEST_F(MembersTest, SolidStateCopiesTakeTurnsWhileTheyAreGood) {
  logical_cfg& unit = unit_of(raid_n_way_mirror, {"g", "g", "g"});
  unit.drive_type_mix_allowance = mix_sata;
  drives[0].rpm = drives[2].rpm = rpm_solid_state;
  const auto reads = [&] {
    std::string chosen;
    for (int i = 0; i < 4; i++) chosen += std::to_string(raid1_select_read_drive(0, 0, 8, unit));
    return chosen;
  };
  EXPECT_EQ(reads(), "0202");
  unit.drive_state[0] = drive_failed;
  EXPECT_EQ(reads(), "2222");
  IoPathVars.diags_options = diags_read_second_copy;
  EXPECT_EQ(reads(), "1111");
  IoPathVars.diags_options = diags_read_first_copy;
  // Drive 0 has failed, so asking for the first copy leads to drive 2, as it did without an
  // option.
  EXPECT_EQ(reads(), "2222");
}

TEST_F(MembersTest, ASequentialReadStaysOnItsCopyUntilThatIsMuchBusier) {
  const logical_cfg& unit = unit_of(raid_mirror, {"g", "g"});
  drive_queues[0].outstanding = 2;
  EXPECT_EQ(raid1_select_read_drive(0, 5000, 8, unit), 1);
  drive_queues[1].outstanding = 6;
  // The first read ended at 5000 + 8, so this one is sequential. Six outstanding against two are
  // not enough to leave drive 1; seven are.
  EXPECT_EQ(raid1_select_read_drive(0, 5008, 8, unit), 1);
  drive_queues[1].outstanding = 7;
  EXPECT_EQ(raid1_select_read_drive(0, 5016, 8, unit), 0);
}

}  // namespace
