#include "tests/support/machine_fixture.h"

class ServicesTest : public MachineTest {};

TEST_F(ServicesTest, AnEventIsKeptUntilAWaitConsumesIt) {
  event_group group;
  ASSERT_EQ(OS_event_flags_create(&group, "group"), 0u);
  uint32_t seen = 99;
  OS_event_flags_set(&group, 17, event_set);
  EXPECT_EQ(OS_event_flags_get(&group, 17, event_wait, &seen, no_time_limit), 0u);
  EXPECT_EQ(seen, 17u);
  EXPECT_EQ(OS_event_flags_get(&group, 17, event_wait, &seen, 100), host_timed_out);
}
