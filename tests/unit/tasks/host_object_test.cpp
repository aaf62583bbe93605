
/*
 * Prints a host object and compares the text: its own fields first, then, for a CISS transport,
 * the command that its data pointer leads to. Any other kind of transport must not be shown as a
 * CISS command.
 */
#include "src/resource/lreq.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/host_transport.h"
#include "tests/unit/cli/cli_fixture.h"

namespace {

using HostObjectTest = CliTest;

TEST_F(HostObjectTest, ShowsTheCommandBehindIt) {
  ciss_cmd command = {};
  // In little-endian order these bytes appear in a dump as 61 62 63 64, which is easy to find.
  command.error.residual = 0x64636261;
  host_object object = {};
  object.type = transport_ciss;
  object.transport.data = &command;
  // The expected text stops before the pointer's value, which differs from run to run.
  const std::string fields =
      "host object =\n"
      "    type                             = 0x00000001 = 1        CISS\n"
      "    io_not_counted                   = 0x00       = 0       \n"
      "    pms_running                      = 0x00       = 0       \n"
      "    pms_time_stamp                   = 0x00000000 = 0       \n"
      "    transport:\n"
      "      data                             = ";
  const std::string shown = printed([&] { print_host_object(&object, sizeof object, 1); });
  EXPECT_EQ(shown.substr(0, fields.size()), fields);
  EXPECT_NE(shown.find("private                          = "), std::string::npos);
  const size_t dump = shown.find("CISS Transport Data = \n");
  ASSERT_NE(dump, std::string::npos);
  // The search starts at the dump's heading, so the same bytes printed earlier wouldn't count.
  EXPECT_NE(shown.find(" 61 62 63 64 ", dump), std::string::npos) << "the whole command follows";

  object.type = transport_oob;
  EXPECT_EQ(printed([&] { print_host_object(&object, sizeof object, 0); }).find("CISS"),
            std::string::npos);
}

}  // namespace
