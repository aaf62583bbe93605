// Many tasks want more than the pools have.
#include <algorithm>
#include <random>
#include <vector>

#include "project_ostrel/locks.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "tests/support/pool_fixture.h"

namespace {

constexpr uint32_t logicals_left = 1;
constexpr uint32_t shared_left = 4096;
constexpr uint32_t sectors = 64;
constexpr uint32_t uses_in_a_gust = 3;

// Those that may wait.
constexpr task_id tasks[] = {task_PARSE, task_BKGND, task_SERVICES, task_MANAGEMENT, task_IDLE};

struct counts {
  uint32_t logicals = lreq_free_count();
  uint32_t physicals = preq_free_count();
  uint32_t shared = SHRAM_Avail();
  uint32_t transfer = XRRAM_Free_Sectors();
  uint32_t largest_transfer = XRRAM_Largest_Free();

  bool operator==(const counts&) const = default;
};

class Storm : public PoolTest {
 protected:
  Storm(const host::machine_options& options, uint32_t physicals_left)
      : PoolTest(options, true, sectors) {
    while (lreq_free_count() > logicals_left) lreq_alloc();
    while (preq_free_count() > physicals_left) preq_alloc();
    SHRAM_Alloc(SHRAM_Avail() - shared_left - 8);
  }

  void blow(uint32_t gusts, uint64_t seed) {
    const counts before;
    for (const task_id task : tasks) {
      start(task, [=, this] {
        std::mt19937_64 random(seed * 64 + task);
        for (uint32_t i = 0; i < gusts; i++) {
          for (uint32_t uses = 0; uses < uses_in_a_gust; uses++) use_a_pool(random);
          wait_for_calm();
        }
      });
    }
    join();
    EXPECT_TRUE(counts() == before) << "seed " << seed;
  }

  // Plenty and shortage in turn: the first task wants all physical requests at once, the others one
  // at a time. It would wait for ever for one that a processor still keeps at hand.
  void ebb_and_flow(uint32_t tides, uint64_t seed) {
    const counts before;
    for (const task_id task : tasks) {
      start(task, [=, this] {
        std::mt19937_64 random(seed * 64 + task);
        for (uint32_t i = 0; i < tides; i++) {
          if (task == tasks[0]) {
            std::vector<preq_struct*> all(before.physicals);
            std::ranges::generate(all, preq_alloc);
            std::ranges::for_each(all, preq_free);
          } else {
            for (uint64_t uses = random() % 40; uses > 0; uses--) preq_free(preq_alloc());
          }
          wait_for_calm();
        }
      });
    }
    join();
    EXPECT_TRUE(counts() == before) << "seed " << seed;
  }

 private:
  // Until everybody has come this far. Whoever was overlooked would stay so: nobody else releases
  // anything.
  void wait_for_calm() {
    const uint32_t arrived = ++arrived_;
    const auto all = static_cast<uint32_t>(std::size(tasks));
    const uint32_t awaited = (arrived + all - 1) / all * all;
    while (arrived_ < awaited) OS_thread_sleep(1);
  }

  // Holds what it got for a while; releases inside the stack lock as often as not.
  template <class Item, class Release>
  static void hold(std::mt19937_64& random, Item item, Release release) {
    if (random() % 4 == 0) OS_thread_sleep(random() % 3);
    if (random() % 2) return release(item);
    stack_lock_guard guard;
    release(item);
  }

  static void use_a_pool(std::mt19937_64& random) {
    switch (random() % 6) {
      case 0:
        return hold(random, lreq_alloc(), lreq_free);
      case 1:
        return hold(random, preq_alloc(), preq_free);
      case 2:
        return hold(random, SHRAM_Alloc(random() % (shared_left - 8)), SHRAM_Free);
      case 3: {
        xrram_node* node;
        const uint32_t shares = 1 + random() % 2;
        XRRAM_Alloc(1 + random() % sectors, &node, shares);
        if (shares == 2) XRRAM_Free(node);
        return hold(random, node, XRRAM_Free);
      }
      case 4:
        return hold(random, __mem_alloc(LPRAM, true, 1 + random() % 1000),
                    [](void* block) { __mem_free(LPRAM, block); });
      default:
        // Ends somebody's wait for something that has nothing to do with the pools.
        return wake_suspended_task(tasks[random() % std::size(tasks)]);
    }
  }

  std::atomic<uint32_t> arrived_ = 0;
};

// Not a fixture: each round needs a machine of its own.
class SimulatedStorm : public Storm {
 public:
  explicit SimulatedStorm(uint64_t seed) : Storm({.seed = seed}, 1), seed_(seed) {}
  void TestBody() override { blow(20, seed_); }

 private:
  const uint64_t seed_;
};

TEST(StormTest, NobodySleepsForEver) {
  const uint64_t first = simulated().seed;
  for (uint64_t seed = first; seed < first + 1000 && !testing::Test::HasFailure(); seed++) {
    SimulatedStorm(seed).TestBody();
  }
}

class TideTest : public Storm {
 protected:
  TideTest() : Storm(simulated(), 40) {}
};

TEST_F(TideTest, ARequestReleasedAsTheShortageBeginsIsFound) {
  ebb_and_flow(3000, simulated().seed);
}

class WallClockStormTest : public Storm {
 protected:
  WallClockStormTest() : Storm(on_wall_clock(), 1) {}
};

TEST_F(WallClockStormTest, NobodySleepsForEver) { blow(50, 1); }

}  // namespace
