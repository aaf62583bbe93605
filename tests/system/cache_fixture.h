// A mirror of two disks behind the read cache, and the cache's management commands.
#pragma once

#include <gmock/gmock.h>

#include <map>

#include "tests/system/stored_copy.h"
#include "tests/system/unit_fixture.h"

class CacheTest : public UnitTest {
 protected:
  using bytes = std::vector<uint8_t>;
  static constexpr uint8_t set_cache_code = 0xC0, sense_cache_code = 0xC1, flush_cache_code = 0xC2;

  explicit CacheTest(const host::server_options& options = server_with_disks(3))
      : UnitTest(options) {}

  // A new image has the cache off until the next start. The first blocks hold pattern 1.
  void start_with_cache(const host::unit_layout& layout = {.level = host::raid_level::raid1,
                                                           .members = {0, 1}},
                        uint64_t written = 4096) {
    start();
    create(layout);
    if (written) write(0, written);
    restart();
    constexpr uint8_t pause_background = 0x98;  // its reads would be counted with the host's
    controller->run(host::management_command(pause_background, 0));
  }

  // No command sets a region's size: each is taken whole, unless the image says otherwise.
  static constexpr uint32_t write_memory_at = 4608 + 4, read_memory_at = 4608 + 6;
  void restart_with_stored_size(uint32_t offset, uint16_t mib) {
    stop();
    for (const unsigned drive : {0, 1}) {
      patch_copies(server.drive(drive), [=](StoredCopy& copy) { copy.set(offset, 2, mib); });
    }
    start();
  }

  bytes sense(size_t offset, size_t count) {
    host::buffer data(293);
    EXPECT_TRUE(controller->read_management(sense_cache_code, data).good());
    return {data.data() + offset, data.data() + offset + count};
  }
  // The status word and the disable code.
  bytes state() { return sense(32, 6); }

  // `size` bytes, all 0 but these.
  host::reply set_cache(const std::map<size_t, uint8_t>& fields, size_t size = 32) {
    bytes data(size);
    for (const auto& [offset, value] : fields) data.at(offset) = value;
    return controller->write_management(set_cache_code, data);
  }

  uint64_t drive_reads() {
    uint64_t count = 0;
    for (unsigned drive = 0; drive < 3; drive++) {
      for (const uint8_t opcode : host::ata_reads) count += server.drive(drive).received(opcode);
    }
    return count;
  }

  // Sends one READ, checks its data, and says whether the cache served it.
  bool hits(uint64_t block, uint32_t count, uint64_t pattern = 1) {
    const uint64_t before = drive_reads();
    const host::buffer data(count * host::unit_block_size);
    EXPECT_TRUE(controller->run(unit().read_command(block, data)).good()) << log_tail();
    EXPECT_TRUE(data.bytes(data.size()) == host::pattern(block, count, pattern)) << "at " << block;
    return drive_reads() == before;
  }

  // Six reads make a stream of what follows them: the next read from `end` on is a fill.
  void lead_stream_up_to(uint64_t end) {
    for (uint64_t block = end - 6 * 64; block < end; block += 64) EXPECT_FALSE(hits(block, 64));
  }

  // A number that "show cache" has.
  uint64_t shown(const std::string& field) {
    const std::string text = controller->cli("show cache");
    const size_t at = text.find(field);
    EXPECT_NE(at, text.npos) << text;
    return at == text.npos ? 0 : std::stoull(text.substr(text.find('=', at) + 1), nullptr, 0);
  }

  // Nothing but the status line is in use, and the tables agree.
  void expect_cache_at_rest() {
    host::sleep_for(std::chrono::milliseconds(500));
    EXPECT_THAT(controller->cli("show cache_table lock=0xff"),
                testing::HasSubstr("usage!=0 lines             = 1\n"));
    EXPECT_THAT(controller->cli("show cache_check"),
                testing::HasSubstr("Checking cache integrity... OK"));
  }
};
