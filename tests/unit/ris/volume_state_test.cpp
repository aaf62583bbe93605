/*
 * Checks that missing drives don't fail a unit while a discovery is in progress, and that the
 * evaluation after the discovery does fail a unit whose member stayed away.
 */
#include "src/ris/state/volume_state.h"

#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/event/event_notifier.h"
#include "src/raid/common/raid_methods.h"
#include "src/ris/load/load_config.h"
#include "tests/support/pool_fixture.h"
#include "tests/support/test_image.h"

namespace {

class VolumeStateTest : public PoolTest {
 protected:
  VolumeStateTest() {
    init_event_notifier();
    drive_init();
    raid_methods_init();
    ris_state_checks_enabled = ~uint64_t{0};
  }
};

TEST_F(VolumeStateTest, MembersAreOnlyMissedOnceADiscoveryHasFilledTheTableAgain) {
  TestImage image;
  const logical_cfg& whole = image.add_unit(0, raid_0, {0, 1});
  const logical_cfg& torn = image.add_unit(1, raid_0, {2, 3});
  discovery_in_progress = 1;
  // All four drives look absent, as if the table had just been emptied. Evaluating now must not
  // change either unit.
  for (const uint32_t drive : {0, 1, 2, 3}) drive_params[drive].drive_present = 0;
  for (const uint32_t unit : {0, 1}) ris_evaluate_unit(unit, host_paths::leave);
  EXPECT_EQ(whole.volume_state, volume_OK);
  EXPECT_EQ(torn.volume_state, volume_OK);

  // Drive 3 stays absent. RAID 0 has no redundancy, so one lost member is enough to fail unit 1,
  // while unit 0 has both members back.
  for (const uint32_t drive : {0, 1, 2}) drive_params[drive].drive_present = 1;
  discovery_in_progress = 0;
  ris_evaluate_units_after_discovery();
  EXPECT_EQ(whole.volume_state, volume_OK);
  EXPECT_EQ(torn.volume_state, volume_FAILED);
}

}  // namespace
