// Watching SAS disks: self tests, the client's log page, pages of temperatures, and their listings.
#include <gmock/gmock.h>

#include <numeric>
#include <ranges>

#include "tests/system/fixtures/sas_adapter.h"
#include "tests/system/fixtures/unit_fixture.h"

using namespace host;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

constexpr uint8_t inquiry = 0x12, send_diagnostic = 0x1D, log_select = 0x4C, log_sense = 0x4D;
constexpr uint8_t temperature_page = 0x0D, client_page = 0x0F, self_test_page = 0x10,
                  exceptions_page = 0x2F;
constexpr uint8_t in_progress = 0x0F;
constexpr uint8_t phy = 4;  // and so the drive's index

// A disk that answers log sense, log select and send diagnostic from its own fields and leaves
// other commands to sas_disk. Tests change these fields between commands, and the controller sees
// the new state the next time it asks.
struct logging_disk : sas_disk {
  using sas_disk::sas_disk;

  sas_answer serve(const bytes& cdb, const bytes& data_out) override {
    // The mask drops the two page control bits that LOG SENSE keeps above the page code, so every
    // kind of values gets the same answer.
    if (cdb[0] == log_sense) return log_page(cdb[2] & 0x3F);
    if (cdb[0] == ::inquiry && cdb[2] == 0x80 && hides_serial_number)
      return {.sense = {5, 0x24, 0}};
    if (cdb[0] == log_select) {
      client_log = data_out;
    } else if (cdb[0] == send_diagnostic) {
      // Nothing in the disk ends the self test. The byte stays at in_progress until a test
      // overwrites it.
      self_test_result() = in_progress;
    } else {
      return sas_disk::serve(cdb, data_out);
    }
    return {};
  }

  // Page 0 lists the map's keys in ascending order, 0x0F and 0x10 at first. A stored page may be
  // empty and is then a bare header; one that is not in the map is refused with sense data.
  sas_answer log_page(uint8_t code) {
    bytes page = {code, 0, 0, 0};
    if (code == 0) {
      for (const uint8_t listed : std::views::keys(parameters)) page.push_back(listed);
    } else if (parameters.contains(code)) {
      page.insert(page.end(), parameters[code].begin(), parameters[code].end());
    } else {
      return {.sense = {5, 0x24, 0}};
    }
    // The length excludes the four header bytes and has one byte here, so parameters must stay
    // within 255 bytes.
    page[3] = static_cast<uint8_t>(page.size() - 4);
    return {page};
  }
  // The page must keep at least five bytes, and replacing its contents invalidates the reference.
  uint8_t& self_test_result() { return parameters[self_test_page][4]; }

  std::map<uint8_t, bytes> parameters = {{client_page, {}}, {self_test_page, bytes(20)}};
  bytes client_log;
  bool hides_serial_number = false;
};

class SasMonitoringTest : public UnitTest {
 protected:
  SasMonitoringTest() : UnitTest(server_with_disks(1)) {}

  // The disk is plugged between load and start, so the controller finds it while starting. A
  // second call builds a new adapter around the same disk object, which keeps its state.
  sas_adapter::link& start_with_disk() {
    load();
    sas.emplace(*controller);
    sas_adapter::link& link = sas->plug(disk, nullptr, phy);
    EXPECT_TRUE(controller->start()) << log_tail();
    return link;
  }
  sas_adapter::link& start_and_fail_disk() {
    sas_adapter::link& link = start_with_disk();
    // The 4 is the drive's index, and the 5 comes back as the reason in the record on the disk.
    controller->cli("test fail_drive 4 5");
    return link;
  }

  logging_disk disk{0x5000'0000'0000'3000};
  logging_disk new_disk{0x5000'0000'0000'5000};
  // Declared after the disks, so it is destroyed before the ones that were plugged into it.
  std::optional<sas_adapter> sas;
};

TEST_F(SasMonitoringTest, AFailedDiskGetsItsRecordAndIsStoppedWhenItHasTestedItself) {
  start_and_fail_disk();
  // Four header bytes and nine parameters of 256 bytes: 4 + 9 * 256 = 2308.
  ASSERT_EQ(disk.client_log.size(), 2308u);
  const bytes& log = disk.client_log;
  // The page length is 0x0900 = 2304, which is 2308 without the header. Each parameter has four
  // bytes of its own header, and 0xFC = 252 bytes of the record follow.
  EXPECT_THAT(bytes(&log[0], &log[8]), ElementsAre(0x0F, 0, 9, 0, 0, 0, 0x83, 0xFC));
  bytes page;
  for (size_t piece = 0; piece < 9; piece++) {
    EXPECT_EQ(log[4 + 256 * piece + 1], piece);
    page.insert(page.end(), &log[8 + 256 * piece], &log[8 + 256 * piece] + 252);
  }
  EXPECT_EQ(page[82], 5) << "the reason";
  EXPECT_THAT(bytes(&page[104], &page[107]), ElementsAre(20, 64, 0));
  // The record carries a checksum: its 9 * 252 = 2268 bytes add up to a multiple of 256.
  EXPECT_EQ(std::accumulate(page.begin(), page.end(), 0) % 256, 0);

  sleep_for(1min);
  EXPECT_TRUE(disk.spinning);
  EXPECT_THAT(controller->cli("test unfail_drive 4"), HasSubstr("still waiting for D004"));
  // Until now the disk had to keep spinning and could not be unfailed. Any stop from here on
  // follows from the finished test.
  disk.self_test_result() = 0;
  sleep_for(5s);
  EXPECT_FALSE(disk.spinning);
  EXPECT_THAT(controller->cli("show dev_paths"), HasSubstr("D004 SAS   01|00 0x00000080\n"));
}

TEST_F(SasMonitoringTest, ASelfTestGetsThreeMinutes) {
  start_and_fail_disk();
  // The result stays at in_progress, so only the time limit can stop the disk: not yet after 175
  // s, but by 185 s.
  sleep_for(175s);
  EXPECT_TRUE(disk.spinning);
  sleep_for(10s);
  EXPECT_FALSE(disk.spinning);
}

TEST_F(SasMonitoringTest, TheEndOfASelfTestDoesNotStopTheNextDiskInTheBay) {
  sas_adapter::link& link = start_and_fail_disk();
  ASSERT_EQ(disk.self_test_result(), in_progress);
  ASSERT_TRUE(controller->run({.cdb = {0x27, 0, 0, 0, 0, 0, 0x98, 0, 0, 0}}).good());
  sas->pull(link);
  sleep_for(2s);
  // The new disk takes the same phy, and its own result byte is 0. A watch left over from the old
  // disk would read that as a finished test and stop the wrong drive.
  sas->plug(new_disk, nullptr, phy);
  sleep_for(2s);
  ASSERT_TRUE(controller->run({.cdb = {0x27, 0, 0, 0, 0, 0, 0x99, 0, 0, 0}}).good());
  sleep_for(20s);
  EXPECT_THAT(controller->cli("drive show_type"), HasSubstr("D004, Type: SAS, Present:Drive"));
  EXPECT_TRUE(new_disk.spinning);
}

TEST_F(SasMonitoringTest, AnUnansweredInquiryDoesNotCostADiskItsHistory) {
  constexpr uint8_t MON_PERF = 0xA0, SET_MP_DELAY = 0x62;
  constexpr uint32_t service_time_at = 68;
  start_with_disk();
  create({.members = {phy}, .cached = false});
  ASSERT_TRUE(controller->write_management(SET_MP_DELAY, {1, 0}).good());  // minutes
  sleep_for(90s);
  disk.hides_serial_number = true;
  sleep_for(2min);
  controller->cut_power();

  // The serial number is readable again before the restart. The record read below must have
  // outlived both the two minutes without it and the power cut.
  disk.hides_serial_number = false;
  start_with_disk();
  buffer record(256);
  ASSERT_TRUE(controller->read_management(MON_PERF, record, {phy, 0, 0x02}).good());
  EXPECT_GE(record.data()[service_time_at], 2);
}

TEST_F(SasMonitoringTest, TemperaturesComeFromEitherPage) {
  disk.parameters[temperature_page] = {0, 0, 0, 2, 0, 35, 0, 1, 0, 2, 0, 55};
  disk.parameters[exceptions_page] = bytes(10);  // the stack remembers this page's length
  start_with_disk();
  // The rows build on each other, since each replaces one page and leaves the other. The first
  // exceptions page has no temperature, so 35 and 55 come from the temperature page. In the second
  // row the limit is cut off and 60 is shown instead. In the last, 0xFF is no reading, and the
  // maximum stays 46 although the page offers 99.
  const struct {
    uint8_t page;
    bytes parameters;
    const char* shown;
  } readings[] = {
      {exceptions_page, {0, 0, 0, 2, 0, 0}, " D004  035     055       035 "},
      {temperature_page, {0, 0, 0, 2, 0, 38, 0, 1}, " D004  038     060       038 "},
      {exceptions_page, {0, 0, 0, 5, 0, 0, 41, 50, 45}, " D004  041     050       045 "},
      {exceptions_page, {0, 0, 0, 6, 0, 0, 42, 50, 46, 58}, " D004  042     058       046 "},
      {exceptions_page,
       {0, 0, 0, 6, 0x0B, 0x01, 43, 50, 46, 58},
       "(SN=            SAS12288) (temp=43C, limit=58C, max=46C): Over heated (Due to SCSI "
       "error)\n"},
      {exceptions_page,
       {0, 0, 0, 6, 0, 0, 0xFF, 50, 99, 58},
       "max=46C): Failed to read temperature"},
  };
  for (const auto& reading : readings) {
    disk.parameters[reading.page] = reading.parameters;
    EXPECT_THAT(controller->cli("drive temp_check 4"), HasSubstr(reading.shown));
  }
}

TEST_F(SasMonitoringTest, ListingsShowADiskBehindTwoExpanders) {
  sas_expander near{0x5000'0000'0000'1000}, far{0x5000'0000'0000'2000};
  far.phys[6].vacant = true;
  start_with_disk();
  sas_adapter::link& first = sas->plug(near, nullptr, 5);
  // The inner call runs first and yields the far expander's link, so the disk hangs off that
  // expander's phy 4.
  sas->plug(new_disk, &sas->plug(far, &first, 7), 4);
  sleep_for(15s);
  EXPECT_THAT(controller->cli("show dev_path_detail 18"),
              HasSubstr("2I -> Box 01, IOM1 (D026) -> Box 02, IOM1 (D025) -> D018 SAS\n"));
  const std::string listing = controller->cli("show devices");
  // Each string is a run of adjoining lines, looked for on its own, so the text between the runs
  // is free to change. The vacant phy 6 is the V in AAAAAAVA and the single one in the last total.
  for (const char* const lines : {
           "\n***** Discovered Devices flags=0x0f01 *****\n"
           "Device[Dead] [BoxIndex]Port:BoxOnPort:Bay\n"
           "    Path|Paths             ,Type    ,Vendor  ,Product         ,Rev     \n"
           "D000  p0|0x1 [??] 1I:00:001,SATA HDD,ATA     ,SIMULATED DISK  ,SIM1    \n",
           "D026  p0|0x1 [01] 2I:01:255,EXP     ,SIMSAS  ,EXPANDER        ,0200    \n",
           ",C000000001040000,RAID \n",
           "D004  p0|0x1,SAS12288            ,5000000000003000,Unknown FF,10K,",
           "Device                   :012345678901234567890123456789\n"
           "D025  p0|0x1 [08] 2I:02:255,AAAAAAVA\n"
           "              Link Errors,        \n",
           "D031 (Controller)        ,A000AA00000000000000000000\n",
           "Total        6 Gbps (A) phys =   18\n",
           "Total        Vacant (V) phys =    1\n",
       }) {
    EXPECT_THAT(listing, HasSubstr(lines));
  }
}

}  // namespace
