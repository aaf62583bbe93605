#include <gmock/gmock.h>
#include <malloc.h>

int main(int count, char** arguments) {
  // Freed memory stays with the process: fresh pages cost more than anything that a test does.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  testing::InitGoogleMock(&count, arguments);
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the simulated clock has a watchdog thread
  return RUN_ALL_TESTS();
}
