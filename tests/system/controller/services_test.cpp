// The services' debug commands, and the setting that outlives the stack.
#include <gmock/gmock.h>

#include "tests/system/fixtures/controller_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ServicesTest : public ControllerTest {};

TEST_F(ServicesTest, ADisabledServiceStaysStopped) {
  start();
  EXPECT_THAT(controller->cli("services show"), HasSubstr("0) Task Management -- Stopped \n"));
  controller->cli("services disable 0");
  EXPECT_THAT(server.local_nvram().read_back(302, 4), ElementsAre(0x80, 0, 0, 0));

  restart_after_power_cut();
  EXPECT_THAT(controller->cli("services show"),
              HasSubstr("0) Task Management -- Stopped (NVRAM Disable)\n"));
  EXPECT_THAT(controller->cli("services start 0"),
              HasSubstr("Skipping start of service 0 Task Management, disabled in nvram\n"));

  controller->cli("services enable 0");
  EXPECT_THAT(server.local_nvram().read_back(302, 4), ElementsAre(0, 0, 0, 0));
  EXPECT_THAT(controller->cli("services start 0"), HasSubstr("  Task Management has started\n"));
}

TEST_F(ServicesTest, CommandsTellWhatTheyExpect) {
  start();
  const struct {
    const char* line;
    const char* answer;
  } cases[] = {
      {"services start", "   Usage: services start <service id> [time_s] [params]\n0) Task"},
      {"services start 1", "Attempting to start unsupported service index 1\n"},
      {"services start 0 5 speed=3", "  No extra parameters\n"},
      {"services stop", "   Usage: services stop <service id>\n"},
      {"services stop 0", "Service 0 is already stopped\n"},
      {"services stop 7", "Unsupported service index 7\n"},
      {"services restart 0", "Failed to restart service 0\n"},
      {"services status 7", "Unsupported service index 7\n0) Task"},
      {"services status 0", "Task Management is Stopped\n  NVRAM Bitmap: 0x80\n"},
  };
  for (const auto& [line, answer] : cases) {
    EXPECT_THAT(controller->cli(line), HasSubstr(answer)) << line;
  }
  EXPECT_THAT(controller->cli("services show"), HasSubstr("Stopped"));
}

}  // namespace
