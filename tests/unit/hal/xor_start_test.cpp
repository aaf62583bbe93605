// The start of the engine: its self-test, and the cache's memory that it looks for.
#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/misc/dma/dma.h"
#include "src/cache/cache_regions.h"
#include "src/cache/data_preservation.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "tests/support/pool_fixture.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// XOR_Init runs against an adapter table made up by the fixture, and the tests read the outcome
// from the log and from the variables that describe the cache's regions. The table has one read
// cache of 64 MiB in its second segment, with the first left blank. An argument of 0 starts the
// engine and 1 starts it again. The table is global, so the destructor empties it for whoever
// comes next.
class XorStartTest : public PoolTest {
 protected:
  XorStartTest() {
    expected_cache_signature = nullptr;
    hal_host_adapter_table = {};
    hal_host_adapter_table.segment_count = 2;
    hal_host_adapter_table.segment[1] = {.virtual_address = 0x10000000,
                                         .size = 64 << 20,
                                         .second_address = 0x20000000,
                                         .type = segment_read_cache};
  }
  ~XorStartTest() override { hal_host_adapter_table = {}; }
};

TEST_F(XorStartTest, TheReadRegionHoldsTheCachesConfiguration) {
  EXPECT_EQ(XOR_Init(0), 0u);
  EXPECT_THAT(text(), AllOf(HasSubstr("Initializing XRRAM, DMA/XOR Engine, PSWC...\n"),
                            HasSubstr("XOR Verify: "), HasSubstr("PASSED!\n"),
                            HasSubstr("HAL RAM Not Found\n"), Not(HasSubstr("wcxc_ram"))));
  EXPECT_EQ(rc_size, 64u << 20);
  EXPECT_EQ(reinterpret_cast<uint64_t>(rc_start), 0x10000000u);
  EXPECT_EQ(config_start, rc_start);
  EXPECT_EQ(XRRAM_Free_Sectors(), 1024u);

  const uint32_t left = SHRAM_Avail();
  // A second start must reuse what the first one allocated, so the free shared memory stays the
  // same.
  EXPECT_EQ(XOR_Init(1), 0u);
  EXPECT_THAT(text(), HasSubstr("Re-initializing XRRAM, DMA/XOR Engine, PSWC...\n"));
  EXPECT_EQ(SHRAM_Avail(), left);
}

TEST_F(XorStartTest, AWriteRegionIsReportedButNotUsed) {
  hal_host_adapter_table.extra_region_offered = 1;
  hal_host_adapter_table.extra_region_second_address = 0x30000000;
  hal_host_adapter_table.driver_interface_version = extra_region_version;
  EXPECT_EQ(XOR_Init(0), 0u);
  EXPECT_EQ(XOR_Init(1), 0u);
  EXPECT_THAT(text(),
              AllOf(HasSubstr("Found 512 MiB of cache memory\n"),
                    HasSubstr("wcxc_ram_start = 0x30000000\n"),
                    HasSubstr("wcxc_ram_size  = 0x20000000\n"), HasSubstr("HAL RAM Not Found\n")));
  // The region of 0x20000000 bytes, 512 MiB, shows up in the log, but its size stays 0 and the
  // configuration remains at the start of the read region.
  EXPECT_EQ(wcxc_size, 0u);
  EXPECT_EQ(backup_power_state, backup_power_good);
  EXPECT_EQ(config_start, rc_start);
}

}  // namespace
