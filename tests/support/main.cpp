#include <gmock/gmock.h>

int main(int count, char** arguments) {
  testing::InitGoogleMock(&count, arguments);
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the simulated clock has a watchdog thread
  return RUN_ALL_TESTS();
}
