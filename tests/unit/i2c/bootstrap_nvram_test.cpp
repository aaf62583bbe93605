// The table of settings that the platform's makers wrote.
#include "hal_ostrel/misc/nvram/bootstrap_nvram.h"

#include "host/hardware/bootstrap_nvram.h"
#include "tests/unit/i2c/i2c_fixture.h"

using host::bootstrap_entry;
using testing::ElementsAre;
using testing::HasSubstr;
using bytes = std::vector<uint8_t>;

namespace {

class BootstrapNvramTest : public I2cTest {
 protected:
  void start_with(const std::vector<bootstrap_entry>& entries) {
    // Zeroes the whole device first, so that nothing of an earlier table is left behind the new
    // one. What start() logged is thrown away at the end, so that a test sees only its own
    // messages.
    boot.overwrite(0, bytes(8192));
    boot.overwrite(0, host::bootstrap_nvram(entries));
    start();
    text();
  }
  int32_t read(uint8_t id, uint32_t length) {
    // Holds 64 bytes, so length must not go above that.
    uint8_t buffer[64];
    return bootstrap_read_entry(buffer, length, id);
  }
};

constexpr uint32_t table = 264;

TEST_F(BootstrapNvramTest, EntriesAreReadWithTheirChecksum) {
  start_with({{21, {1, 2, 3, 4, 5}}, {14, {1}}});
  uint32_t size;
  // Five bytes of data make an entry of eight, so entry 14 follows at table + 8; its one byte
  // makes an entry of four.
  EXPECT_EQ(bootstrap_find_entry(14, &size), static_cast<int32_t>(table + 8));
  EXPECT_EQ(size, 4u);
  EXPECT_EQ(read(21, 8), bootstrap_ok);
  EXPECT_EQ(read(21, 9), bootstrap_too_small);
  EXPECT_EQ(read(11, 4), bootstrap_absent);

  boot.overwrite(table + 7, bytes{99});
  EXPECT_EQ(read(21, 8), bootstrap_bad_checksum);
  EXPECT_EQ(read(21, 7), bootstrap_ok) << "a part of an entry can't be checked";
}

TEST_F(BootstrapNvramTest, ATableWithoutAnEndEndsWithItsRoom) {
  start_with({});
  // Entries of 8 bytes up to the end of the table: the last one would touch it.
  for (uint32_t offset = table; offset < 1100; offset += 8)
    boot.overwrite(offset, bytes{2, static_cast<uint8_t>(offset < 1008 ? 5 : 6)});
  // Of the many entries with number 5 the first is found. Those with number 6 start at 1008, where
  // an entry of eight bytes would reach 1016; none of them may count.
  EXPECT_EQ(bootstrap_find_entry(5, nullptr), static_cast<int32_t>(table));
  EXPECT_EQ(bootstrap_find_entry(6, nullptr), -1);
}

TEST_F(BootstrapNvramTest, SettingsChangeWithTheirChecksum) {
  start_with(host::standard_bootstrap_entries());
  EXPECT_EQ(bootstrap_set_platform_image(true), misc_ctrl_platform_image);
  EXPECT_EQ(bootstrap_get_misc_ctrl(), misc_ctrl_platform_image);
  EXPECT_EQ(read(bootstrap_misc_ctrl, 28), bootstrap_ok);

  const int32_t mode = bootstrap_find_entry(bootstrap_sas_request_queue_mode, nullptr);
  bootstrap_set_sas_req_fqm(true);
  EXPECT_EQ(boot.read_back(mode, 4)[3], 1);
  EXPECT_EQ(read(bootstrap_sas_request_queue_mode, 4), bootstrap_ok);
  const uint32_t pages = boot.pages_written();
  // The value is the same as before, so no page may be written.
  bootstrap_set_sas_req_fqm(true);
  EXPECT_EQ(boot.pages_written(), pages);
}

TEST_F(BootstrapNvramTest, SettingsKeepTheirValuesWhileTheDeviceIsSilent) {
  start_with(host::standard_bootstrap_entries());
  // Both values are tried, so a getter that falls back on a fixed answer when reads fail is caught
  // by one of them.
  for (const bool on : {true, false}) {
    bootstrap_set_platform_image(on);
    bootstrap_set_sas_req_fqm(on);
    for (const bool silent : {false, true}) {
      if (silent) boot.refuse_reads();
      EXPECT_EQ(bootstrap_get_misc_ctrl(), on ? misc_ctrl_platform_image : 0);
      EXPECT_EQ(bootstrap_get_sas_req_fqm(), on);
    }
    boot.heal();
  }
}

TEST_F(BootstrapNvramTest, AnEmptyTableGetsTheEntriesOfADevelopmentPlatform) {
  start_with({});
  boot.overwrite(table, bytes(2000, 0xFF));  // as erased
  cli_fake_bootstrap_entries();
  const std::string log = text();
  EXPECT_THAT(log, HasSubstr("Will use in-band MUX solution\n"));
  EXPECT_THAT(log, HasSubstr("Done.  Status=0\n"));
  EXPECT_EQ(read(bootstrap_carrier_table, 36), bootstrap_ok);
  EXPECT_EQ(read(bootstrap_read_only_table, 8), bootstrap_ok);
  EXPECT_EQ(read(bootstrap_misc_ctrl, 28), bootstrap_ok);
  // The table needs an end after its new entries, or the erased 0xFF bytes behind them could pass
  // for an entry.
  EXPECT_EQ(bootstrap_find_entry(0xFF, nullptr), -1);

  cli_fake_bootstrap_entries();
  EXPECT_EQ(lines().size(), 2u) << "nothing was missing";
}

TEST_F(BootstrapNvramTest, ATableWithEntriesIsLeftAlone) {
  start_with({{14, {1}}});
  const bytes before = boot.read_back(0, 8192);
  cli_fake_bootstrap_entries();
  // One entry that is already there is enough to stop the fill, and not one of the 8192 bytes may
  // change.
  EXPECT_THAT(text(), HasSubstr("Error with fake_yarrow_carrier_entry! status=-1."));
  EXPECT_EQ(boot.read_back(0, 8192), before);
}

}  // namespace
