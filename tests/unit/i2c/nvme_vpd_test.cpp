/*
 * Builds images of a drive's vital product data in memory and checks what nvme_vpd_dump_details()
 * prints about them. ipmi_layout() makes an image with one multirecord and valid checksums,
 * details_layout() one with a linked list of capabilities, and with() changes bytes in either.
 * print() passes the image on and returns the log. Damaged images matter as much as good ones:
 * records too long for the data, and lists that lead outside it or in a circle.
 */
#include "hal_ostrel/i2c/nvme_vpd.h"

#include <gmock/gmock.h>

#include <numeric>

#include "tests/support/machine_fixture.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

using bytes = std::vector<uint8_t>;

// Overwrites in place and never grows the data, so the caller must leave room for all of it.
void put(bytes& data, size_t offset, const bytes& what) {
  std::copy(what.begin(), what.end(), data.begin() + offset);
}

// The value that brings the sum of the bytes to zero in eight bits.
uint8_t checksum(const uint8_t* first, size_t count) {
  return static_cast<uint8_t>(-std::accumulate(first, first + count, 0));
}

// A drive with one record of this type and length at offset 8.
bytes ipmi_layout(uint8_t type, uint8_t length) {
  bytes data(256);
  // The 1 in byte 5 places the records at 1 * 8 = offset 8, and 0xFE closes the header: 1 + 1 +
  // 0xFE = 0x100.
  put(data, 0, {1, 0, 0, 0, 0, 1, 0, 0xFE});
  // 0x82 has the top bit set for the last record and 2 as its version, printed as EOL=1 Version=2.
  put(data, 8, {type, 0x82, length});
  for (size_t i = 13; i < 13u + length && i < data.size(); i++) data[i] = static_cast<uint8_t>(i);
  // A record that runs past the image gets no data checksum, as its bytes aren't all there.
  if (13u + length <= data.size()) data[11] = checksum(&data[13], length);
  // Covers bytes 8 to 11, the data checksum among them, so it has to be computed last.
  data[12] = checksum(&data[8], 4);
  return data;
}

// The other layout, with capabilities from this offset on.
bytes details_layout(uint8_t capabilities) {
  bytes data(256);
  put(data, 5, {'S', 'N', '1'});
  data[75] = capabilities;
  return data;
}

// Takes the data by value, so calls can be nested to make several changes.
bytes with(bytes data, size_t offset, const bytes& what) {
  put(data, offset, what);
  return data;
}

class NvmeVpdTest : public MachineTest {
 protected:
  std::string print(const bytes& data) {
    // Exactly as long as the data, so that a read behind its end is seen.
    const bytes exact = data;
    nvme_vpd_dump_details(exact.data(), exact.size());
    return text();
  }
};

TEST_F(NvmeVpdTest, PrintsTheRecordsOfTheIpmiLayout) {
  EXPECT_THAT(print(ipmi_layout(0x0C, 11)),
              AllOf(HasSubstr("VPD is in IPMI format.\n"),
                    HasSubstr(" Multirecord ID=0xC: NVMe PCIe Port RecID\n"),
                    HasSubstr(" EOL=1 Version=2 Length=11"), HasSubstr("PcieLinkWidth")));
  EXPECT_THAT(print(ipmi_layout(0x0B, 20)), HasSubstr("**End of buffer**\n"));
  EXPECT_THAT(print(ipmi_layout(0x55, 4)), HasSubstr("VPD Multirecord raw data:\n"));
  // The record would end at 13 + 250 = 263, behind the 256 bytes.
  EXPECT_THAT(print(ipmi_layout(0x0B, 250)),
              HasSubstr("Multi-record not mapped or invalid length 250\n"));
  // Byte 20 is part of the record's data and held 20, so its checksum no longer fits.
  EXPECT_THAT(print(with(ipmi_layout(0x0C, 11), 20, {0})), HasSubstr(" checksums FAIL!"));
}

TEST_F(NvmeVpdTest, WalksTheCapabilitiesOfTheDetailsLayout) {
  EXPECT_THAT(print(details_layout(0)),
              AllOf(HasSubstr("SN1"), HasSubstr("No VPD Capabilities\n")));
  // Bytes 2 and 3 link to the next entry, and zero ends the list. The limits are low byte first,
  // in sixteenths of a degree: 0x0460 is 1120, or 70C, and 0x1FF0 is -16 in 13 bits, or -1C.
  const bytes temperature = {0xA2, 0, 0, 0, 1, 0x36, 0, 0, 0x60, 0x04, 0xF0, 0x1F};
  EXPECT_THAT(print(with(with(details_layout(80), 80, {1, 0, 100, 0}), 100, temperature)),
              HasSubstr("  Type=01 Addr=36\n"
                        "[00:00:00]   Warning temp=0x0460(70C) Over temp=0x1ff0(-1C)\n"));
  // Lists that end in nothing, near the end, or never.
  EXPECT_THAT(print(with(details_layout(80), 80, {1, 0, 0, 2})), HasSubstr("Cap ID not mapped\n"));
  // The header fits, but a temperature entry of 12 bytes would end at 262.
  EXPECT_THAT(print(with(details_layout(250), 250, {0xA2, 0, 0, 0})),
              HasSubstr("Cap ID not mapped\n"));
  EXPECT_THAT(print(with(details_layout(254), 254, {0xA2, 0})), HasSubstr("Cap ID not mapped\n"));
  // 80 links to 90 and 90 back to 80; the dump has to return all the same.
  EXPECT_THAT(print(with(with(details_layout(80), 80, {1, 0, 90, 0}), 90, {2, 0, 80, 0})),
              Not(HasSubstr("mapped")));
  bytes cut = details_layout(80);
  // Cuts off byte 75, which tells where the capabilities begin.
  cut.resize(60);
  EXPECT_THAT(print(cut), HasSubstr("VPD Capabilties not mapped\n"));
}

}  // namespace
