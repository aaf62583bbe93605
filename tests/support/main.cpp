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

// The debug displays print records that others are changing: a snapshot that may be torn is all
// that they promise. The report of a lock-up takes no locks, as one may be held for good.
extern "C" const char* __tsan_default_suppressions() {
  return "race:cli_print_field\n"
         "race:show_everything\n";
}
