// The power may go at any moment.
#include <malloc.h>

#include <random>

#include "tests/system/fixtures/controller_fixture.h"

#if defined(__SANITIZE_ADDRESS__)
extern "C" size_t __sanitizer_get_current_allocated_bytes();
#endif

namespace {

using namespace host;

size_t allocated_bytes() {
#if defined(__SANITIZE_ADDRESS__)
  return __sanitizer_get_current_allocated_bytes();
#else
  return mallinfo2().uordblks;
#endif
}

class PowerTest : public ControllerTest {};

TEST_F(PowerTest, ALifeLeavesNothingBehindWhereverItEnds) {
  std::minstd_rand random(simulated().seed);
  size_t allocated = 0;
  for (int life = 0; life < 100; ++life) {
    load();
    server.kernel().cut_power_at_call(1 + random() % 30'000);
    controller->start();
    while (server.kernel().powered()) sleep_for(std::chrono::minutes(1));
    controller.reset();
    if (life == 20) allocated = allocated_bytes();
  }
  EXPECT_LT(allocated_bytes(), allocated + 10'000);
  start();
}

}  // namespace
