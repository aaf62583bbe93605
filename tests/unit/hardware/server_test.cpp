// The server's drives: where they are, and what a power cut does to them.
#include "host/driver/server.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "host/driver/controller.h"
#include "tests/support/ahci_driver.h"
#include "tests/support/clocks.h"

namespace {

using namespace host;
using namespace std::chrono_literals;

// Builds whole simulated servers from options and checks how drives, controllers, power and the
// driver stack fit together. Drives are numbered across the controllers in order, and tests reach
// them either directly through the server or through an ahci_driver that works on a port's
// registers. Power is cut and restored through the server's kernel, after which the registers and
// the disk's content show what survived.
TEST(ServerTest, DrivesFillThePortsOfItsControllers) {
  server_options options{.ahci = {{.board_id = board_8_6_split_a},
                                  {.board_id = board_8_6_split_b, .ports = 6, .implemented = 0x3C}},
                         .optical_drive = true};
  // Disks 0 to 7 fill the first controller. The mask 0x3C leaves the second one ports 2 to 5, so
  // disk 8 lands on port 2 and the optical drive on port 3.
  options.disks.resize(9);
  Server server(options);
  const host_adapter_table& table = server.adapter_table();
  ASSERT_EQ(table.secondary_count, 2);
  EXPECT_EQ(table.secondary[0].board_id, board_8_6_split_a);
  EXPECT_EQ(table.secondary[1].board_id, board_8_6_split_b);

  EXPECT_TRUE(server.ahci()[0]->port(7).attached());
  EXPECT_FALSE(server.ahci()[1]->port(1).attached()) << "the port isn't there";
  EXPECT_TRUE(server.ahci()[1]->port(2).attached());
  EXPECT_EQ(ahci_driver(*server.ahci()[1], 3).read(ahci::PxSIG), server.optical().signature());
  server.drive(8).unplug();
  EXPECT_FALSE(server.ahci()[1]->port(2).attached());
}

TEST(ServerTest, ControllersTellOfThePortsThatTheyHave) {
  const auto implemented = [](Server& server) {
    return register_read32(static_cast<char*>(server.ahci()[0]->registers()) + ahci::PI);
  };
  {
    Server small({.ahci = {{.ports = 6}}});
    EXPECT_EQ(implemented(small), 0x3Fu);
  }
  // A mask of 0 that is given outright is reported as it is, not worked out from the number of
  // ports. The disk is attached to port 0 all the same.
  Server silent({.ahci = {{.implemented = 0}}, .disks = {{}}});
  EXPECT_EQ(implemented(silent), 0u);
  EXPECT_TRUE(silent.ahci()[0]->port(0).attached());
}

TEST(ServerTest, DrivesAreUpWhenTheStackStarts) {
  Server server({.disks = {{}, {}}});
  // One drive hangs and the other is replaced while the power is off. Nothing here calls
  // power_on(), so both must be up once the Controller is made.
  server.drive(1).hang(sata_drive::cure::link_reset);
  server.kernel().cut_power();
  server.drive(0).replace();
  const Controller controller(server);
  for (unsigned port : {0, 1}) {
    EXPECT_EQ(ahci_driver(*server.ahci()[0], port).read(ahci::PxSSTS), 0x133u) << port;
    EXPECT_EQ(ahci_driver(*server.ahci()[0], port).read(ahci::PxTFD), 0x150u) << port;
  }
}

// Without a device layer that takes them, nothing happens.
TEST(ServerTest, TheStackGetsTheControllersWithItsRoot) {
  Server server;
  Controller controller(server);
  ASSERT_TRUE(controller.start());
  // An empty log would pass the second check too, so this one first asks for text that must be
  // there.
  EXPECT_THAT(controller.log(), testing::HasSubstr("Adapt. Instance:"));
  EXPECT_THAT(controller.log(), testing::Not(testing::HasSubstr("VM_CallInitRoutine failed")));
}

// A write on its way to the disk ends behind any of its blocks, and nobody hears of it.
TEST(ServerTest, APowerCutEndsAWriteAnywhere) {
  constexpr uint16_t blocks = 8;
  std::set<size_t> lengths;
  for (const uint64_t seed : seeds(60)) {
    Server server({.machine = {.seed = seed}, .disks = {{}}});
    // What has reached the disk survives, so only the moment of the cut decides how much of the
    // write is found.
    server.drive(0).at_power_loss(unflushed::survive);
    ahci_driver driver(*server.ahci()[0], 0);
    const buffer data(std::vector<uint8_t>(blocks * 512, 7));
    driver.start();
    driver.prepare(0, ata_fis(ata_write_dma, 0, blocks), data.data(), blocks * 512);
    driver.issue(1);
    sleep_for(10us);
    server.kernel().cut_power();

    const std::vector<uint8_t> found = server.drive(0).dump(block{0}, blocks);
    // The data is all 7 and the untouched disk all 0, so the first 0 marks where the write ended.
    // With three blocks written that is byte 1536, and the 2560 bytes behind it must all be 0.
    const auto end = std::find(found.begin(), found.end(), 0);
    EXPECT_EQ(std::count(end, found.end(), 0), found.end() - end);
    EXPECT_EQ((end - found.begin()) % 512, 0);
    lengths.insert((end - found.begin()) / 512);

    server.kernel().power_on();
    // The interrupted command must not be pending any more after the power returns.
    EXPECT_EQ(driver.read(ahci::PxCI), 0u);
    EXPECT_EQ(driver.read(ahci::PxTFD), 0x150u) << "the firmware has brought the drive up again";
  }
  // Between 0 and 8 blocks can arrive, which makes nine possible lengths; the seeds must hit at
  // least five.
  EXPECT_GE(lengths.size(), 5u);
}

}  // namespace
