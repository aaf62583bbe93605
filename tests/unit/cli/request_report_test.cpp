#include "src/cli/request_report.h"

#include "project_ostrel/services.h"
#include "src/cli/print/status_names.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/request_status.h"
#include "src/tasks/io_path.h"
#include "tests/unit/cli/cli_fixture.h"

namespace {

class RequestReport : public CliTest {
 protected:
  RequestReport() {
    request->logical = owner.get();
    request->iop_error = SMGR_ERR_COMPLETION;
    request->iop_scsi_status = scsi_check_condition;
  }

  std::string age_after(uint32_t timestamps) {
    request->collected.start_time_collected = 1;
    request->start_time = OS_timestamp() - timestamps;
    char age[12];
    EXPECT_TRUE(request_age_text(*request, age));
    return age;
  }
  std::string sense_line(std::initializer_list<uint8_t> sense) {
    std::copy(sense.begin(), sense.end(), sense_bytes(*request));
    return printed([this] { log_sense_data(*request); });
  }

  const std::unique_ptr<lreq_struct> owner = std::make_unique<lreq_struct>();
  const std::unique_ptr<preq_struct> request = std::make_unique<preq_struct>();
};

TEST_F(RequestReport, TellsTheAge) {
  char age[12];
  request_age_text(*request, age);
  EXPECT_STREQ(age, "");
  EXPECT_EQ(age_after(123456000), "Age:1234.5s");
  EXPECT_EQ(age_after(99999), "Age:0000.9s");
  EXPECT_EQ(age_after(1234500000), "Age:<345.0s") << "the first digit runs on past nine";
}

TEST_F(RequestReport, TellsWhatFailed) {
  owner->unit = 7;
  owner->request_type = req_host;
  request->scsi_cdb[0] = 0x28;
  request->PALPhyReq.PLErr = 0x1A;
  request->iop_sense_key = 0xF1;
  char address[9];
  bounded_snprintf(address, sizeof address, "%08x", request.get());
  EXPECT_EQ(printed([this] { log_physical_request_error(*request, 3, 0); }),
            "Recovered [host] PR=0x" + std::string(address) +
                " D003 U007 Op=28 PLErr=1a IopErr=04 S=02 \n");
  owner->unit = controller_unit;
  owner->request_type = 0;
  request->iop_sense_key = sense_medium_error;
  EXPECT_EQ(printed([this] { log_physical_request_error(*request, 3, 0); }),
            "Fatal [ctrl] PR=0x" + std::string(address) + " D003 Op=28 PLErr=1a IopErr=04 S=02 \n");
}

TEST_F(RequestReport, ReadsBothFormatsOfSenseData) {
  EXPECT_EQ(sense_line({0xF0, 0, 0x03, 0x12, 0x34, 0x56, 0x78, 10, 0, 0, 0, 0, 0x11, 0x01}),
            " KCQ=3:11:01\ninfo = 0x12345678 = 305419896\n");
  EXPECT_EQ(sense_line({0x70, 0, 0x05, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x24, 0x00}), " KCQ=5:24:00\n");
  EXPECT_EQ(
      sense_line({0xF2, 0x0B, 0x47, 0x03, 0, 0, 0, 12, 0, 10, 0x80, 0, 1, 0, 0, 0, 0, 0, 0, 2}),
      " KCQ=B:47:03\ninfo = 0x100000000000002 = 72057594037927938\n");
  request->iop_scsi_status = scsi_busy;
  EXPECT_EQ(sense_line({0x70}), " KCQ=0:FF:FF\n");
}

TEST(StatusNames, ReadFieldsOfEveryWidth) {
  const uint8_t field[8] = {0x28, 1, 2, 3};
  for (uint32_t width = 0; width < 9; ++width) {
    const bool readable = width == 1 || width == 2 || width == 4 || width == 8;
    EXPECT_STREQ(scsi_status_name(field, width), readable ? "Queue Full" : "Unknown");
  }
  const uint8_t underflow = SMGR_ERR_UNDERFLOW, none = 0x99;
  EXPECT_STREQ(request_status_name(&underflow, 1), "Completion With Underflow");
  EXPECT_STREQ(request_status_name(&none, 1), "Unknown");
}

}  // namespace
