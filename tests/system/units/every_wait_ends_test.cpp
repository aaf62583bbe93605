// Whatever the host and its tools have the controller do at the same time, each command ends, and
// the units that have nothing to do with it go on.
#include "src/base/management_codes.h"
#include "tests/system/fixtures/messages.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;

namespace {

class EveryWaitEndsTest : public UnitTest {
 protected:
  explicit EveryWaitEndsTest(const server_options& options = server_with_disks(4))
      : UnitTest(options) {
    start();
  }
};

// Each copy has a block that the other one serves. The second pair stays bad whatever is written.
TEST_F(EveryWaitEndsTest, AVerifyOfAMirrorWhoseCopiesAreBothDamaged) {
  create({.level = raid_level::raid1, .members = {0, 1}, .strip = 512});
  write(0, 1024);
  const command verify = {.lun = unit_lun(0), .cdb = {0x2F, 0, 0, 0, 0, 0, 0, 2, 0, 0}};
  for (const bool for_good : {false, true}) {
    for (const unsigned disk : {0, 1}) {
      const uint64_t block = 100 + 100 * disk;
      server.drive(disk).make_unreadable({block});
      if (!for_good) continue;
      server.drive(disk).add_rule({.opcodes = ata_reads,
                                   .first = block,
                                   .count = 1,
                                   .times = always,
                                   .error = error_uncorrectable});
    }
    const nanoseconds begun = now();
    const reply answer = controller->run(verify);
    EXPECT_LT(now() - begun, 10s);
    EXPECT_EQ(answer.sense_key(), for_good ? 0xE : 1);
  }
}

}  // namespace
