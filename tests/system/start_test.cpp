/*
 * Starts a controller on a server, prints its log and the kernel's threads, and stops it again.
 */
#include <gtest/gtest.h>

#include "host/driver/controller.h"

namespace {

TEST(StartTest, Starts) {
  host::Server server;
  host::Controller controller(server);
  EXPECT_TRUE(controller.start());
  puts(controller.log().c_str());
  puts(server.kernel().threads().c_str());
  EXPECT_TRUE(controller.stop());
  puts(controller.new_log().c_str());
}

}  // namespace
