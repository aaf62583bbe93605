// The microcontrollers of backplanes and the cables of external connectors, each on a bus of its
// own: what no host command of a simulated server reaches.
#include "host/hardware/backplane.h"
#include "src/drive/common/drive_leds.h"
#include "src/encl/common/managed_cables.h"
#include "src/encl/i2c_backplane/carrier.h"
#include "src/encl/i2c_backplane/microcontroller_protocol.h"
#include "src/encl/i2c_backplane/tarvo.h"
#include "src/encl/i2c_backplane/transfers.h"
#include "src/hw/board/board.h"
#include "tests/support/stack_state.h"
#include "tests/unit/i2c/i2c_fixture.h"

using host::microcontroller_firmware;

namespace {

constexpr uint32_t box = 0;
constexpr uint8_t bus = 5, carrier_at = 0xD0, tarvo_at = 0xC0;

class MicrocontrollerTest : public I2cTest {
 protected:
  MicrocontrollerTest() {
    build({.device = host::logic_device_kind::qvd4_fet});
    device->bus(bus).attach(carrier_at, carrier);
    device->bus(bus).attach(tarvo_at, tarvo);
    start();
    reset_stack_state();
    drive_leds_initialize();
    backplane_transfers_initialize();
    // The flash functions are given the box and no bus; this entry ties box 0 to bus 5, where both
    // devices were attached.
    bp_i2c_bus_numbers[box] = bus;
  }

  bool flash_carrier(const std::string& image, bool force = false) {
    return yarrow_carrier_pic_flash(carrier_at, box, image.data(),
                                    static_cast<uint32_t>(image.size()), force);
  }
  bool flash_tarvo(const std::string& image) {
    return tarvo_backplane_pic_flash(box, image.data(), static_cast<uint32_t>(image.size()));
  }

  host::drive_carrier carrier;
  host::tarvo_microcontroller tarvo{{}};
};

TEST_F(MicrocontrollerTest, TakesNewerFirmware) {
  EXPECT_TRUE(flash_carrier(microcontroller_firmware(carrier_type_1_image_tag, 9)));
  EXPECT_EQ(carrier.version(), 9);
  // An older image isn't an error: the call succeeds and leaves version 9 in place.
  EXPECT_TRUE(flash_carrier(microcontroller_firmware(carrier_type_1_image_tag, 7)));
  EXPECT_EQ(carrier.version(), 9) << "only force brings an older one";
  EXPECT_TRUE(flash_carrier(microcontroller_firmware(carrier_type_1_image_tag, 7), true));
  EXPECT_EQ(carrier.version(), 7);
  std::string image = microcontroller_firmware(carrier_type_1_image_tag, 10);
  image.replace(carrier_type_1_image_tag.size(), 2, "  ");  // not every image has "0x" there
  EXPECT_TRUE(flash_carrier(image));
  EXPECT_EQ(carrier.version(), 10);

  EXPECT_TRUE(flash_tarvo(microcontroller_firmware(tarvo_backplane_image_tag, 9)));
  EXPECT_EQ(tarvo.version(), 9);
  // Newer, but tagged for another backplane, so it is refused and the version stays.
  EXPECT_FALSE(flash_tarvo(microcontroller_firmware(tarvo_5_bay_image_tag, 10)));
  EXPECT_EQ(tarvo.version(), 9);
}

TEST_F(MicrocontrollerTest, StaysInItsApplicationForAnImageThatIsSpoilt) {
  const std::string for_carrier = microcontroller_firmware(carrier_type_1_image_tag, 9);
  const std::string for_tarvo = microcontroller_firmware(tarvo_backplane_image_tag, 9);
  const size_t last_of_carrier = for_carrier.find(":000000FF");
  // Lengths of 0, 7, 14 and so on cut the image at changing places in its records. Each cut has to
  // be found before the device is sent to its boot loader, where a failed flash would leave it.
  for (size_t length = 0; length < last_of_carrier + 10; length += 7) {
    const std::string image = for_carrier.substr(0, length);  // its end is the end of the memory
    EXPECT_FALSE(flash_carrier({image.begin(), image.end()})) << length;
  }
  for (size_t length = 0; length < for_tarvo.size() - 4; length += 7)
    EXPECT_FALSE(flash_tarvo(for_tarvo.substr(0, length))) << length;
  std::string wrong_byte = for_carrier;
  // Flips the lowest bit of one character shortly before the last record, so that the length is
  // right and only the content is wrong.
  wrong_byte[last_of_carrier - 6] ^= 1;
  EXPECT_FALSE(flash_carrier(wrong_byte));
  EXPECT_FALSE(carrier.in_boot_loader());
  EXPECT_FALSE(tarvo.in_boot_loader());
}

TEST_F(MicrocontrollerTest, IsLeftInItsBootLoaderOnlyByARecordThatFailsThreeTimes) {
  const std::string image = microcontroller_firmware(carrier_type_1_image_tag, 9);
  carrier.refuse_records(2);
  EXPECT_TRUE(flash_carrier(image));
  // Two refusals are made good by the third try; three use up the tries of one record. Force is
  // needed now because version 9 is already there.
  carrier.refuse_records(3);
  EXPECT_FALSE(flash_carrier(image, true));
  EXPECT_TRUE(carrier.in_boot_loader());
  // Version 9 goes in again without force: a device stuck in its boot loader has to take an image
  // whatever version it had.
  EXPECT_TRUE(flash_carrier(image)) << "the boot loader takes the next image without a key";
  EXPECT_FALSE(carrier.in_boot_loader());
}

// As the cable in the selected connector answers.
struct cable : host::i2c_device {
  bool start(bool reading) override {
    offset_due_ = !reading;
    return true;
  }
  bool write(uint8_t byte) override {
    // The first byte after a start for writing is the offset; those that follow are data. A start
    // for reading leaves the offset alone, so reads go on from where the write before them set it.
    if (std::exchange(offset_due_, false)) {
      at_ = byte;
    } else {
      selections++;
      lower[at_++] = byte;
    }
    return true;
  }
  uint8_t read() override {
    const uint8_t at = at_++;
    // Offsets from 128 up show one of four pages, chosen by the byte at 127. With 2 in that byte,
    // offset 195 reads upper[2][67]; the modulo keeps the page index within the array.
    return at < 128 ? lower[at] : upper[lower[127] % 4][at - 128];
  }

  uint8_t lower[128] = {};
  uint8_t upper[4][128] = {};
  unsigned selections = 0;

 private:
  uint8_t at_ = 0;
  bool offset_due_ = false;
};

TEST_F(MicrocontrollerTest, CablesAreReadByTheirKind) {
  cable attached;
  device->bus(1).attach(0, attached);
  hw_board.external_connector_count = 2;
  managed_cable& record = mancab_cable_record[1];
  record = {};
  EXPECT_TRUE(mancab_read_cable_data(1)) << "there is no cable";
  // With two connectors only 0 and 1 are valid.
  EXPECT_FALSE(mancab_read_cable_data(2));

  attached.upper[0][147 - 128] = 0x9F;
  attached.upper[0][195 - 128] = 0x80;  // it has page 2, and not page 1
  // Page 1 gets a 7 too, so the 0 at index 0 of further_upper_pages, which stands for page 1,
  // shows that this page wasn't read.
  attached.upper[1][0] = attached.upper[2][0] = attached.upper[3][0] = 7;
  record.cable_state = cable_present;
  ASSERT_TRUE(mancab_read_cable_data(1)) << text();
  EXPECT_EQ(record.kind, cable_optical);
  EXPECT_EQ(record.further_upper_pages[0][0], 0);
  EXPECT_EQ(record.further_upper_pages[1][0], 7);
  EXPECT_EQ(record.further_upper_pages[2][0], 7);

  attached.upper[0][147 - 128] = 0xA0;
  // Puts page 0 back, so that offset 147 shows the value just set.
  attached.lower[127] = 0;
  ASSERT_TRUE(mancab_read_cable_data(1));
  EXPECT_EQ(record.kind, cable_passive_copper);
  attached.selections = 0;
  ASSERT_TRUE(mancab_read_cable_data(1));
  EXPECT_EQ(attached.selections, 0u) << "passive copper has no pages to select";

  // Starts as 9 to show that the refused access sets it to 0, although the call returns true.
  uint8_t value = 9;
  hw_board.global_connector_info.mancab_interface = 2;
  text();
  EXPECT_TRUE(mancab_cpld_read(13, value));
  EXPECT_EQ(value, 0);
  EXPECT_THAT(text(), testing::HasSubstr("Invalid CPLD register address access (0xD + 4)"));
}

}  // namespace
