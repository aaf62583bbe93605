// The history of lock-ups in the local NVRAM: a ring whose newest entry is followed by an empty
// one.
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/start.h"
#include "src/tasks/runtime/lockup.h"
#include "tests/support/machine_fixture.h"

namespace {

class LockupHistoryTest : public MachineTest {
 protected:
  // Sets up what recording depends on, above all local_nvram_loaded: without it an entry is
  // dropped, as the last test shows.
  LockupHistoryTest() {
    local_nvram_image = {};
    local_nvram_loaded = 1;
    startup_complete = 1;
    lockup_code = LOCKUP_FAULT_INJECTION;
  }
  ~LockupHistoryTest() override { lockup_code = 0; }

  // Uses the first `count` of the 16 entries and empties the rest; a code of 0 marks an empty
  // entry.
  void fill(uint32_t count) {
    for (uint32_t i = 0; i < 16; i++) log[i].code = i < count ? uint32_t{HAL_PCI_ERROR} : 0;
  }

  lockup_history_entry* const log = local_nvram_image.error_log;
};

TEST_F(LockupHistoryTest, TheNextEntryIsEmptied) {
  fill(4);
  // Entries 0 to 3 are in use, so the new one goes to 4. Entry 5 is filled beforehand to prove
  // that it gets cleared; otherwise the end of the ring would be lost.
  log[5].code = HAL_PCI_ERROR;
  lockup_history_record(0x12345678);
  EXPECT_EQ(log[4].code, LOCKUP_FAULT_INJECTION);
  EXPECT_EQ(log[4].register_high, 0x1234);
  EXPECT_EQ(log[4].register_low, 0x5678);
  EXPECT_EQ(log[4].firmware_version, 202);
  EXPECT_EQ(log[5].code, 0u);

  // The new entry takes the last place, 15, so the empty one after it wraps round to 0.
  fill(15);
  lockup_history_record(0);
  EXPECT_EQ(log[15].code, LOCKUP_FAULT_INJECTION);
  EXPECT_EQ(log[0].code, 0u);
}

TEST_F(LockupHistoryTest, MemoryErrorsAreRecordedOnce) {
  lockup_code = DLOCKUP_MEMORY_CORR_ERR;
  lockup_history_record(0);
  lockup_history_record(0);
  EXPECT_EQ(log[0].code, DLOCKUP_MEMORY_CORR_ERR);
  EXPECT_EQ(log[1].code, 0u);
}

TEST_F(LockupHistoryTest, NothingIsRecordedBeforeTheImageIsLoaded) {
  local_nvram_loaded = 0;
  lockup_history_record(0);
  EXPECT_EQ(log[0].code, 0u);
}

}  // namespace
