// Setting, sensing, disabling and showing the cache.
#include "tests/system/fixtures/cache_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

using CacheSettingsTest = CacheTest;

const std::vector<uint8_t> enabled = {1, 0, 0, 0, 0, 0};

bool refused(const reply& answer) {
  return answer.command_status == 1 && answer.sense_key() == 3 && answer.asc() == 0x11;
}

TEST_F(CacheSettingsTest, TheFirstRestartGivesTheCacheTheWholeReadRegion) {
  start();
  EXPECT_EQ(sense(8, 1), bytes{1});
  EXPECT_EQ(state(), bytes(6));
  EXPECT_TRUE(refused(set_cache({})));
  create({.level = raid_level::raid1, .members = {0, 1}});
  EXPECT_EQ(sense(8, 1), bytes{1});

  restart();
  EXPECT_THAT(controller->log(),
              AllOf(HasSubstr("HAL RAM Not Found"), HasSubstr("Pre-initializing Cache..."),
                    HasSubstr("PASSED: Cache Controller Initialization"),
                    HasSubstr("Configuring cache: Write=0 MiB, Read=64 MiB"),
                    HasSubstr("DirtyQ: numLines=0x1000, MemBytes=131072")));
  const std::map<size_t, bytes> expected = {
      {4, {0x40, 0, 0, 0, 0, 0x0D, 1, 0x15, 1}},
      {16, {0x25, 1, 0, 0, 0x40, 0}},
      {24, {0x0D, 1, 0, 0}},
      {32, {1, 0, 0, 0, 0, 0, 0x40, 0}},
      {215, {0x0C, 0, 0x0A, 0x40, 0}},
      {230, {0x1C}},
      {265, bytes(20)},
  };
  for (const auto& [offset, value] : expected) {
    EXPECT_EQ(sense(offset, value.size()), value) << "at " << offset;
  }
}

TEST_F(CacheSettingsTest, SizesFromTheDrivesThatExceedTheMemoryLeaveTheCacheUnconfigured) {
  start_with_cache();
  for (const auto& [offset, size] : {std::pair{read_memory_at, 65}, {write_memory_at, 16}}) {
    ASSERT_TRUE(set_cache({}).good());
    restart_with_stored_size(offset, size);
    EXPECT_EQ(sense(8, 1), bytes{1}) << offset;
    EXPECT_TRUE(holds(0, 1024));
  }
}

TEST_F(CacheSettingsTest, TheCacheStartsAgainWithTheHardware) {
  start_with_cache();
  lead_stream_up_to(384);
  hits(384, 64);
  constexpr uint8_t restart_cache_action = 22;
  ASSERT_TRUE(
      controller->write_management(BMIC_FLUSH_CACHE, {1, restart_cache_action, 0, 0}).good());
  EXPECT_THAT(controller->new_log(), HasSubstr("Uninitializing cache..."));
  EXPECT_EQ(state(), enabled);
  lead_stream_up_to(384);
  EXPECT_FALSE(hits(384, 64));
  EXPECT_TRUE(hits(384, 64));

  // Tables that a disable has left over would not fit another size of memory.
  ASSERT_TRUE(set_cache({{8, 1}}).good());
  ASSERT_TRUE(
      controller->write_management(BMIC_FLUSH_CACHE, {1, restart_cache_action, 0, 0}).good());
  controller->new_log();
  ASSERT_TRUE(set_cache({}).good());
  EXPECT_THAT(controller->new_log(), HasSubstr("DirtyQ: numLines=0x1000"));
  EXPECT_EQ(state(), enabled);
}

TEST_F(CacheSettingsTest, ARefusedSettingLeavesTheCacheWorking) {
  start_with_cache();
  struct {
    std::map<size_t, uint8_t> fields;
    size_t size;
    const char* complaint;
  } cases[] = {
      {{{4, 1}, {24, 32}}, 32, "Invalid: Requested read size=1 MiB.  Minimum size=2 MiB"},
      {{{4, 16}, {6, 16}}, 32, "Cache Cfg Buf Invalid: batt count=0, "},
      {{{4, 65}}, 32, "Requested size=65 MiB, Maximum size=64 MiB"},
      {{{8, 2}}, 32, "Disable flag = 0x02"},
      {{{9, 32}, {20, 64}}, 39, "Offset to ECDU map is invalid"},
      {{{9, 32},
        {20, 64},
        {32, 255},
        {33, 255},
        {34, 255},
        {35, 255},
        {36, 255},
        {37, 255},
        {38, 255},
        {39, 255}},
       40,
       "Cache won't initialize"},
      {{{9, 32},
        {15, 2},
        {20, 64},
        {24, 32},
        {28, 1},
        {32, 255},
        {33, 255},
        {34, 255},
        {35, 255},
        {36, 255},
        {37, 255},
        {38, 255},
        {39, 255}},
       40,
       "Cache won't initialize"},
  };
  uint64_t block = 0;
  for (const auto& [fields, size, complaint] : cases) {
    EXPECT_TRUE(refused(set_cache(fields, size))) << complaint;
    EXPECT_THAT(controller->new_log(), HasSubstr(complaint));
    EXPECT_EQ(state(), enabled);
    EXPECT_EQ(sense(15, 1), bytes(1)) << "its flags stay";
    EXPECT_EQ(sense(28, 4), bytes(4)) << "its flags stay";
    lead_stream_up_to(block += 512);
    EXPECT_FALSE(hits(block, 64));
    EXPECT_TRUE(hits(block, 64)) << complaint;
  }
  expect_cache_at_rest();
}

TEST_F(CacheSettingsTest, WhatAShortSettingLacksCountsAsZero) {
  start_with_cache();
  EXPECT_TRUE(set_cache({{4, 16}}, 8).good());
  EXPECT_EQ(sense(4, 2), (bytes{0x40, 0})) << "the whole region is taken";
  EXPECT_TRUE(set_cache({{9, 32}, {20, 8}, {32, 0x02}}, 33).good());
  EXPECT_EQ(sense(269, 8), (bytes{2, 0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(CacheSettingsTest, AnExcludedUnitIsReadFromItsDrives) {
  start_with_cache();
  lead_stream_up_to(384);
  hits(384, 64);
  ASSERT_TRUE(set_cache({{9, 32}, {20, 64}, {24, 32}, {32, 1}}, 40).good());
  for (int life = 0; life < 2; life++, restart()) {
    EXPECT_EQ(sense(269, 8), (bytes{1, 0, 0, 0, 0, 0, 0, 0}));
    lead_stream_up_to(384);
    EXPECT_FALSE(hits(384, 64));
    EXPECT_FALSE(hits(384, 64));
  }
}

TEST_F(CacheSettingsTest, AUnitOnTheDirectPathMustBeExcluded) {
  start_with_cache({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  EXPECT_TRUE(refused(set_cache({})));
  EXPECT_THAT(controller->new_log(), HasSubstr("enabled on U00 since accelerated IO enabled."));
}

TEST_F(CacheSettingsTest, ANewUnitHasTheCacheThoughTheLastOneOfItsNumberHadNone) {
  start_with_cache({.level = raid_level::raid1, .members = {0, 1}, .cached = false});
  ASSERT_TRUE(unit().remove().good());
  create({.level = raid_level::raid1, .members = {0, 1}});
  write(0, 4096);
  EXPECT_EQ(sense(269, 8), bytes(8));
  lead_stream_up_to(384);
  hits(384, 64);
  EXPECT_TRUE(hits(384, 64));

  // Its own setting outlives a change of its size, and gives way to the direct path.
  ASSERT_TRUE(set_cache({{9, 32}, {20, 64}, {24, 32}, {32, 1}}, 40).good());
  unit_layout layout = *unit().layout();
  for (const bool cached : {true, false, true}) {
    const bool was_excluded = cached && layout.cached;
    layout.cached = cached;
    create(layout);
    EXPECT_EQ(sense(269, 1), bytes{!cached || was_excluded});
  }
}

// Reads that cross a strip border take the ordinary road; the small write takes the direct path.
TEST_F(CacheSettingsTest, TheFirstRestartSparesAUnitThatWasPutOnTheDirectPath) {
  start();
  create({.level = raid_level::raid0, .members = {0, 1}});
  write(0, 4096);
  controller->cli("test aio raid unit=0 enable=1");
  restart();
  ASSERT_THAT(controller->cli("show aio_config"), HasSubstr("U00 allowed:1, enabled:1"));
  write(0, 4096);
  constexpr uint64_t seventh = 64 + 6 * 512;
  for (uint64_t block = 64; block <= seventh; block += 512) hits(block, 512);
  for (uint64_t block = seventh; block < seventh + 512; block += 64) write(block, 64, 2);
  EXPECT_FALSE(hits(seventh, 512, 2));
}

TEST_F(CacheSettingsTest, TheUserDisablesTheCacheAndEnablesItEmpty) {
  start_with_cache();
  lead_stream_up_to(384);
  hits(384, 64);
  ASSERT_TRUE(set_cache({{8, 1}}).good());
  EXPECT_THAT(controller->new_log(), HasSubstr("Cache disabled at user request"));
  EXPECT_EQ(sense(8, 1), bytes{1});
  EXPECT_FALSE(hits(384, 64));
  restart();
  EXPECT_EQ(sense(8, 1), bytes{1});

  bytes settings = sense(0, 293);  // as he has just read them
  settings[8] = 0;
  ASSERT_TRUE(controller->write_management(BMIC_SET_CACHE, settings).good()) << log_tail();
  EXPECT_EQ(state(), enabled);
  lead_stream_up_to(384);
  EXPECT_FALSE(hits(384, 64));
  EXPECT_TRUE(hits(384, 64));
}

TEST_F(CacheSettingsTest, FlushCacheDisablesItUntilTheNextOne) {
  start_with_cache();
  lead_stream_up_to(384);
  hits(384, 64);
  bytes parameters(32);
  parameters[0] = 1;
  ASSERT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, parameters).good());
  EXPECT_THAT(controller->new_log(),
              AllOf(HasSubstr("DDR Cache starting shutdown! 0 lines remaining"),
                    HasSubstr("DDR Cache has no dirty data - Invalidate")));
  EXPECT_EQ(state(), (bytes{2, 0, 0, 0, 2, 0}));
  write(384, 64, 2);

  ASSERT_TRUE(controller->write_management(BMIC_FLUSH_CACHE, bytes(32)).good());
  EXPECT_EQ(state(), enabled);
  EXPECT_FALSE(hits(384, 64, 2));
  expect_cache_at_rest();
}

TEST_F(CacheSettingsTest, DisableCodesComeAndGoButPermanentOnesAreReportedUntilARestart) {
  start_with_cache();
  const std::pair<const char*, bytes> steps[] = {
      {"3", {2, 0, 0, 0, 3, 0}},
      {"-2", enabled},
      {"18", {4, 0, 0, 0x40, 18, 0}},
      {"-2", {4, 0, 0, 0, 18, 0}},
  };
  for (const auto& [code, expected] : steps) {
    controller->cli(std::string("cache set_disable_code ") + code);
    EXPECT_EQ(state(), expected) << code;
  }
  restart();
  for (const std::string code : {"34", "-3", "off"}) {
    EXPECT_THAT(controller->cli("cache set_disable_code " + code),
                HasSubstr("Invalid disable code."));
  }
  EXPECT_EQ(state(), enabled);
}

TEST_F(CacheSettingsTest, TheBypassLimitIsBoundedAndKept) {
  start();
  const auto limits = [](const std::string& value) {
    return AllOf(HasSubstr("Stored big block bypass limit:" + value + "\n"),
                 HasSubstr("Cache big block bypass limit:" + value + "\n"));
  };
  controller->cli("set big_block_bypass 40");
  restart();
  EXPECT_THAT(controller->cli("set big_block_bypass"), limits("40"));
  controller->cli("set big_block_bypass 100");
  EXPECT_THAT(controller->cli("set big_block_bypass"), limits("65"));
}

TEST_F(CacheSettingsTest, TheDisplaysShowWhatWasFilled) {
  start_with_cache();
  lead_stream_up_to(384);
  hits(384, 64);
  write(384, 4, 2);
  EXPECT_THAT(controller->cli("show cache"),
              AllOf(HasSubstr("Read cache configured"),
                    HasSubstr("U00:     1        1      0        0  0x000000001A0  0x000000001A0"),
                    HasSubstr("(of 4224 total lines)"), Not(HasSubstr("Inconsistent"))));
  EXPECT_THAT(controller->cli("show cache_table lba=420"),
              AllOf(HasSubstr("BLOCK 0x1A4 SPECIFIED (tag 0xD)"),
                    HasSubstr(" U00              1A0 FFFFFFFF 00000000 "),
                    Not(HasSubstr(" U00              180 ")), Not(HasSubstr("integrity"))));
  EXPECT_THAT(controller->cli("show cache_table"),
              AllOf(HasSubstr("read_cache_line indices    = 0x0 - 0xFFE"),
                    HasSubstr("Checking cache integrity... OK")));
}

}  // namespace
