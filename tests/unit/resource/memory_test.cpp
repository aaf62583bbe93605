// Memory by pool number, and pools of equal elements.
#include "src/resource/memory.h"

#include <sys/mman.h>

#include <numeric>

#include "project_ostrel/locks.h"
#include "src/resource/xrram.h"
#include "src/tasks/runtime/lockup.h"
#include "tests/support/pool_fixture.h"

using testing::HasSubstr;

// Covers allocation by pool number, the fallback between pools, aligned blocks, the layout of a
// segment and pools of equal elements. take_all_lpram empties LPRAM, after which an allocation
// there returns null, waits or goes to another pool, depending on the call. Requests that must not
// be made run inside locked_up_by, whose text names the lockup.
class MemoryTest : public PoolTest {
 protected:
  std::vector<void*> take_all_lpram() {
    std::vector<void*> blocks;
    // Sizes fall from 1 MiB by fours down to 1, which uses up small gaps as well. The loop must
    // end before 0, as a request for nothing locks up.
    for (uint64_t size = 1 << 20; size; size /= 4) {
      while (void* block = __mem_alloc(LPRAM, false, size)) blocks.push_back(block);
    }
    return blocks;
  }
};

TEST_F(MemoryTest, LpramGivesNullOrWaits) {
  std::vector<void*> blocks = take_all_lpram();
  EXPECT_EQ(__mem_alloc(LPRAM, false, 16), nullptr);
  void* got = nullptr;
  start(task_PARSE, [&] {
    // The task holds the stack lock when it asks. The allocation has to give the lock up while it
    // waits, or the release below could not get in, and must hold it again on return.
    stack_lock_guard guard;
    got = __mem_alloc(LPRAM, true, 1 << 20);
    EXPECT_EQ(OS_stack_lock_not_held(), 0u);
  });
  OS_thread_sleep(100);
  EXPECT_EQ(got, nullptr);
  OS_stall_us(5000);  // between its tries
  const uint32_t before = OS_timestamp();
  {
    // This scope has to end before join, because the waiter needs the lock to return.
    stack_lock_guard the_waiter_is_outside;
    EXPECT_LT(OS_timestamp() - before, 100u);
    __mem_free(LPRAM, blocks[0]);
  }
  join();
  EXPECT_NE(got, nullptr);
}

TEST_F(MemoryTest, AnyPoolTakesWhatIsLeft) {
  any_pool_buffer buffer;
  void* block = mem_alloc_any_pool(100, &buffer);
  EXPECT_EQ(buffer.pool, LPRAM);
  __mem_free(buffer.pool, block);
  take_all_lpram();
  block = mem_alloc_any_pool(100, &buffer);
  EXPECT_EQ(buffer.pool, SHRAM);
  __mem_free(buffer.pool, block);
  EXPECT_NE(mem_alloc_any_pool(1000, &buffer), nullptr);
  // With a lockup code set, the transfer heap serves as well, and gives all of its 1024 sectors
  // for 1000 bytes.
  lockup_code = LOCKUP_FAULT_INJECTION;
  EXPECT_NE(mem_alloc_any_pool(1000, &buffer), nullptr);
  EXPECT_EQ(buffer.pool, XRRAM);
  EXPECT_EQ(buffer.node->size, 1024u);
  EXPECT_EQ(mem_alloc_any_pool(64 << 20, &buffer), nullptr);
  EXPECT_EQ(buffer.pool, 0u);
}

TEST_F(MemoryTest, AlignedBlocksRememberTheirStart) {
  for (const uint64_t alignment : {8, 32, 4096}) {
    void** const block = static_cast<void**>(mem_alloc_aligned(LPRAM, false, 100, alignment));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % alignment, 0u);
    memset(block, 1, 100);
    // The word in front of an aligned block holds the start of the allocation, which is what has
    // to be freed.
    __mem_free(4, block[-1]);
  }
  EXPECT_EQ(text(), "");
  // 24 is no power of two: the call reports it and still returns a block aligned to 8.
  EXPECT_EQ(reinterpret_cast<uintptr_t>(mem_alloc_aligned(LPRAM, false, 100, 24)) % 8, 0u);
  EXPECT_THAT(text(), HasSubstr("Wrong alignment requested size=0x64, align=0x18, pool=1"));
}

// Only the allocation log reads what lies in front of a block.
TEST_F(MemoryTest, AHostMayKeepBlocksWithoutTheirSizes) {
  static char* pages;
  // The first page stays out of reach, so a read in front of a block at the start of the second
  // would fault. pages is static because functions in the service table cannot capture.
  pages = static_cast<char*>(mmap(nullptr, 8192, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  mprotect(pages + 4096, 4096, PROT_READ | PROT_WRITE);
  os_service_table.OS_byte_allocate = [](byte_pool*, void** block, uint64_t, uint32_t) {
    *block = pages + 4096;
    return uint32_t{0};
  };
  os_service_table.OS_byte_release = [](void* block) { return uint32_t{block != pages + 4096}; };
  void* const block = __mem_alloc(LPRAM, false, 4096);
  EXPECT_EQ(block, pages + 4096);
  __mem_free(LPRAM, block);
  munmap(pages, 8192);
}

TEST_F(MemoryTest, BadWishesLockUp) {
  EXPECT_THAT(
      locked_up_by([] { __mem_alloc(LPRAM, false, 0); }),
      testing::AllOf(HasSubstr("FAILED: malloc(0) from 0x0\n"), HasSubstr("=LOCKUP_MEM_BAD_ADDR")));
}

TEST_F(MemoryTest, TheTransferHeapIsOutOfReach) {
  EXPECT_THAT(locked_up_by([] { __mem_alloc(XRRAM, false, 512); }),
              testing::AllOf(HasSubstr("FAILED: Invalid memory pool (3) from 0x0\n"),
                             HasSubstr("=LOCKUP_MEM_BAD_ADDR")));
}

TEST_F(MemoryTest, ASegmentHoldsBothHeapsOrNone) {
  static uint8_t memory[512];
  constexpr uint64_t shared = 4 << 20;
  EXPECT_FALSE(mem_use_segment(nullptr, 64 << 20));
  EXPECT_FALSE(mem_use_segment(memory, shared));
  EXPECT_FALSE(mem_use_segment(memory, shared + 7 * 512));
  // Aligning the start to 512 can cost up to 511 bytes, so 9 sectors beyond the shared part leave
  // at least 8 whole ones. memory is far smaller than the sizes given, so nothing may be written
  // through it here.
  EXPECT_TRUE(mem_use_segment(memory, shared + 9 * 512));
  EXPECT_EQ(reinterpret_cast<uintptr_t>(shared_memory.transfer_start) % 512, 0u);
  EXPECT_GE(shared_memory.transfer_sectors, 8u);
}

class ElementPoolTest : public PoolTest {
 protected:
  std::string show() {
    text();
    mem_pool_print(pool);
    return text();
  }

  mem_pool* pool = mem_pool_create("Test elements", 0, 8, 3);
};

TEST_F(ElementPoolTest, HandsOutItsElementsLastToFirst) {
  char* last = static_cast<char*>(mem_pool_get(pool));
  EXPECT_EQ(mem_pool_get(pool), last - 8);
  EXPECT_EQ(mem_pool_get(pool), last - 16);
  EXPECT_EQ(mem_pool_get(pool), nullptr);
  EXPECT_THAT(show(), HasSubstr("Test elements element_size=8 available=0 slots_used=3 stalls=0 "
                                "nulls=1\n"));
  mem_pool_put(pool, last);
  // A second put of the same element must not count: one is available, not two.
  mem_pool_put(pool, last);
  EXPECT_THAT(show(), HasSubstr("available=1 slots_used=2"));
  EXPECT_EQ(mem_pool_get(pool), last);
}

TEST_F(ElementPoolTest, AWalkNeverLeadsToFreeElements) {
  void* const first = mem_pool_get(pool);
  void* const second = mem_pool_get(pool);
  void* const third = mem_pool_get(pool);
  // Elements are handed out from the highest address down, and the walk goes up: third, second,
  // first. Once first and second are free nothing follows, even when the walk stands on a freed
  // element.
  EXPECT_EQ(mem_pool_next_in_use(pool, third), second);
  mem_pool_put(pool, first);
  mem_pool_put(pool, second);  // where the walk stands
  EXPECT_EQ(mem_pool_next_in_use(pool, second), nullptr);
  EXPECT_EQ(mem_pool_next_in_use(pool, third), nullptr);
}
