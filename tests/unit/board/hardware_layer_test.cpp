// What the hardware layer makes of the host's tables.
#include <gmock/gmock.h>

#include <cstring>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/hw/hal_adapter.h"
#include "hal_ostrel/hw/hal_interrupts.h"
#include "hal_ostrel/hw/memory_regions.h"
#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/hw/pci_link.h"
#include "src/hw/board/board_id.h"
#include "tests/support/machine_fixture.h"

using testing::HasSubstr;

namespace {

class HardwareLayerTest : public MachineTest {
 protected:
  HardwareLayerTest() { host = {}; }

  // Members are initialized before the constructor's body runs, so the body above can already
  // clear the table through this reference. The table is global and would otherwise keep the
  // values of the test before.
  host_adapter_table& host = hal_host_adapter_table;
};

TEST_F(HardwareLayerTest, MemoryRegions) {
  host.segment_count = 4;
  const uint32_t types[] = {segment_shared, segment_read_cache, segment_management_processor,
                            segment_read_cache};
  // Each segment gets its own address, 1 to 4, so that the results show which one was returned. 1
  // << 20 bytes are the 1024 KiB expected below.
  for (uint32_t i = 0; i < 4; i++)
    host.segment[i] = {.virtual_address = i + 1,
                       .size = 1 << 20,
                       .reserved = 0,
                       .second_address = 100,
                       .type = types[i],
                       .extra = 7};
  host.extra_region_offered = 1;
  host.extra_region_address = 5;

  // Regions 0 to 3 follow the segments and region 4 is the extra one. A shared segment comes back
  // without its second address, and a segment that is turned down leaves an empty region, so the
  // later ones keep their indexes.
  const struct {
    uint64_t address;
    uint32_t size_kib;
    uint32_t flags;
    uint64_t second_address;
  } expected[] = {{1, 1024, 0, 0},
                  {2, 1024, 0, 100},
                  {3, 1024, region_management_processor, 100},
                  {0, 0, 0, 0},   // only the second segment may be a read cache
                  {0, 0, 0, 0}};  // the extra region of a driver that the stack doesn't know
  uint8_t count;
  hal_mem_region region;
  for (uint32_t i = 0; i < std::size(expected); i++) {
    EXPECT_EQ(HAL_API_GetMemRegion(i, &count, &region), 0u);
    EXPECT_EQ(region.virtual_address, expected[i].address) << i;
    EXPECT_EQ(region.size_kib, expected[i].size_kib) << i;
    EXPECT_EQ(region.flags, expected[i].flags) << i;
    EXPECT_EQ(region.second_address, expected[i].second_address) << i;
  }
  // Past the last region the call fails but still tells the count: 4 segments and the extra one.
  EXPECT_EQ(HAL_API_GetMemRegion(5, &count, &region), 1u);
  EXPECT_EQ(count, 5);

  // From this driver version on, the extra region is believed. The host gives only its address;
  // the size comes out as 512 MiB.
  host.driver_interface_version = extra_region_version;
  HAL_API_GetMemRegion(4, &count, &region);
  EXPECT_EQ(region.virtual_address, 5u);
  EXPECT_EQ(region.size_kib, 512u * 1024);

  // A count of 200 is cut to the 4 segments of the table, which with the extra region gives 5
  // again.
  host.segment_count = 200;
  HAL_API_GetMemRegion(0, &count, &region);
  EXPECT_EQ(count, 5) << "the table has room for 4 segments";
}

// Writes capabilities at their offsets; the rest of the header is zero.
void set_capabilities(pci_header& header, uint8_t first,
                      const std::vector<std::pair<uint8_t, std::vector<uint8_t>>>& list) {
  header = {};
  // This status bit says that the capabilities pointer is valid.
  header.status = pci_status_capabilities;
  header.capabilities = first;
  for (const auto& [offset, bytes] : list)
    memcpy(reinterpret_cast<uint8_t*>(&header) + offset, bytes.data(), bytes.size());
}

TEST_F(HardwareLayerTest, PciCapabilities) {
  pci_header& header = host.adapter.pci;
  // The bytes not set stay zero, among them the pointer to the next capability, so the list ends
  // here.
  std::vector<uint8_t> express(0x34);
  express[0] = 0x10;
  express[0x12] = 0x43;  // 4 lanes, speed 3
  // The second link status register, at 0x32, is the last one in these 0x34 bytes.
  express[0x32] = 1;
  pci_config_info info;

  // The list starts at 0x40 with power management (id 1), whose next pointer leads to 0x80. Its
  // two bytes 0x34, 0x12 are little-endian and read 0x1234.
  set_capabilities(header, 0x40, {{0x40, {1, 0x80, 0x34, 0x12}}, {0x80, express}});
  hal_get_pci_info(&info);
  EXPECT_EQ(info.power_capabilities, 0x1234);
  EXPECT_EQ(info.express.link_status, 0x43);
  EXPECT_EQ(info.link_status2, 1);
  EXPECT_EQ(info.second_express.link_status, 0);

  // A list that bites its tail, and a capability cut off by the end of the header.
  set_capabilities(header, 0x40, {{0x40, {5, 0x48}}, {0x48, {9, 0x40}}});
  // The walk goes from 0x40 to 0x48 and back to 0x40. It has to give up by itself, or this call
  // never returns.
  hal_get_pci_info(&info);
  EXPECT_EQ(info.express.id, 0);
  // At 0xF0 the id is inside the header but the rest of the structure isn't. At 0xFE only id and
  // next pointer fit, and at 0xFF not even the pointer.
  for (const uint8_t offset : {0xF0, 0xFE, 0xFF}) {
    set_capabilities(header, offset, {{offset, {0x10}}});
    hal_get_pci_info(&info);
    EXPECT_EQ(info.express.id, 0);
  }
}

TEST_F(HardwareLayerTest, PciLink) {
  // Four lanes at speed 3. The log shows the raw 3940MB/s, while pci_bandwidth keeps the lower
  // 3160, which is 790 for each lane.
  pci_show_link(1, 4, 3, 0);
  EXPECT_THAT(text(), HasSubstr("PCI dev rev=1 ln=4 rate=8.0GT/s(3940MB/s) de-emp=-6.0dB\n"));
  EXPECT_EQ(pci_bandwidth, 3160u);
  // A speed that isn't in the table must leave no bandwidth from the call before.
  pci_show_link(1, 4, 5, 1);
  EXPECT_THAT(text(), HasSubstr("unknown (5) "));
  EXPECT_EQ(pci_bandwidth, 0u);
}

TEST_F(HardwareLayerTest, WithoutALogicDeviceInterruptsAreReportedTenTimes) {
  for (const uint32_t board : {board_qvd5, board_8_0_split}) {  // the first without its registers
    host.board_value = board;
    EXPECT_EQ(hal_device_init(), 1u);
  }
  EXPECT_EQ(hal_adapter.kind, hal_device_none);
  // Drops what the two failed initializations printed.
  text();
  EXPECT_EQ(hal_msix_interrupt(nullptr, 0, 0, 0), 0u);
  EXPECT_EQ(text(), "") << "an interrupt routine may not print";
  // The routine only notes the interrupt; this call, made outside of it, prints what was noted.
  hal_report_stray_interrupts();
  EXPECT_THAT(text(), HasSubstr("Unknown adapter for MSI-X!"));
  // Twelve interrupts come and ten lines are printed. The MSI-X one reported before doesn't use up
  // one of the ten.
  for (int i = 0; i < 12; i++) EXPECT_EQ(hal_line_interrupt(nullptr, 0, 0, 0), 0u);
  hal_report_stray_interrupts();
  EXPECT_EQ(lines().size(), 10u);
}

}  // namespace
