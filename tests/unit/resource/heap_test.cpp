// The heaps in host memory segment 0.
#include <set>

#include "project_ostrel/poison.h"
#include "src/resource/memory.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "tests/support/pool_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;

// Checks how the shared and transfer heaps split, merge and run out, and who gets a block first
// when tasks wait for one. HeapWaitTest fills the transfer heap, starts tasks that want a block
// and releases some of the blocks held; served_ then tells who got one. Its steps end with a short
// sleep, so that the tasks reach their wait, or wake from it, before the test looks.
class HeapTest : public PoolTest {
 protected:
  using PoolTest::PoolTest;
};

TEST_F(HeapTest, SharedBlocksFollowEachOtherAndMergeAgain) {
  EXPECT_EQ(SHRAM_Avail(), 0x3FF000u);
  // A block costs its size rounded up to 8, plus 8 more: 16 for one byte and 8 for none.
  auto* first = static_cast<uint8_t*>(SHRAM_Alloc(1));
  EXPECT_EQ(SHRAM_Avail(), 0x3FF000u - 16);
  auto* second = static_cast<uint8_t*>(SHRAM_Alloc(0));
  auto* third = static_cast<uint8_t*>(SHRAM_Alloc(24));
  EXPECT_EQ(second - first, 16);
  EXPECT_EQ(third - second, 8);
  SHRAM_Free(first);
  SHRAM_Free(third);
  // Freed last, this block has free neighbours on both sides. Taking the whole heap in one block
  // afterwards proves the merge, which the count alone would not.
  SHRAM_Free(second);
  EXPECT_EQ(SHRAM_Avail(), 0x3FF000u);
  void* everything = SHRAM_Alloc(0x3FF000 - 8);
  EXPECT_EQ(SHRAM_Alloc_No_Wait(0), nullptr);
  SHRAM_Free(everything);
}

#if defined(__SANITIZE_ADDRESS__)
TEST_F(HeapTest, TheSanitizerKnowsWhichBlocksAreFree) {
  xrram_node* node;
  void* const blocks[] = {SHRAM_Alloc(64), XRRAM_Alloc_No_Wait(1, &node)};
  for (void* block : blocks) EXPECT_FALSE(__asan_address_is_poisoned(block));
  SHRAM_Free(blocks[0]);
  XRRAM_Free(node);
  for (void* block : blocks) EXPECT_TRUE(__asan_address_is_poisoned(block));
}
#endif

TEST_F(HeapTest, HandsOutWholeBlocksWhenDescriptorsRunOut) {
  std::vector<void*> blocks;
  // At 16 bytes each these blocks need only 32768 bytes, yet nothing is left: with no descriptor
  // for the remainder, the last block keeps it.
  for (int i = 0; i < 2048; i++) blocks.push_back(SHRAM_Alloc(8));
  EXPECT_EQ(SHRAM_Avail(), 0u) << "the last block is all the rest";
  for (void* block : blocks) SHRAM_Free(block);
  EXPECT_EQ(SHRAM_Avail(), 0x3FF000u);
}

TEST_F(HeapTest, AWishBeyondTheHeapFailsAtOnce) {
  // Must return although it may wait: the size rounds up to the whole heap, with no room for the
  // extra 8. The next two sizes would turn small if cut to 32 bits or rounded up past 64.
  EXPECT_EQ(__mem_alloc(SHRAM, true, 0x3FF000 - 7), nullptr);
  EXPECT_EQ(__mem_alloc(SHRAM, false, uint64_t{1} << 32), nullptr);
  EXPECT_EQ(__mem_alloc(SHRAM, false, UINT64_MAX), nullptr);
  xrram_node* node;
  EXPECT_EQ(XRRAM_Alloc_No_Wait(1025, &node), nullptr);
  // 0x800000 sectors of 512 bytes are 2^32 bytes, which a 32-bit byte count would see as 0.
  EXPECT_EQ(XRRAM_Alloc_No_Wait(0x800000, &node), nullptr);
  EXPECT_THAT(locked_up_by([&] { XRRAM_Alloc(0x800000, &node, 1); }),
              HasSubstr("=LOCKUP_XRRAM_INVALID_XFER_SIZE"));
}

TEST_F(HeapTest, ATransferBlockIsFreeWhenItsLastHolderReleasesIt) {
  xrram_node* shared;
  xrram_node* node[3];
  // With two holders, the first release frees nothing. The second frees 8 sectors, but the three
  // blocks behind keep that gap apart from the rest, so the largest piece is 968.
  XRRAM_Alloc(8, &shared, 2);
  for (auto& each : node) XRRAM_Alloc(16, &each, 1);
  XRRAM_Free(shared);
  EXPECT_EQ(XRRAM_Free_Sectors(), 1024u - 8 - 48);
  XRRAM_Free(shared);
  EXPECT_EQ(XRRAM_Free_Sectors(), 1024u - 48);
  EXPECT_EQ(XRRAM_Largest_Free(), 1024u - 56);
  XRRAM_Free(node[1]);
  XRRAM_Free(node[0]);
  XRRAM_Free(node[2]);
  EXPECT_EQ(XRRAM_Largest_Free(), 1024u);
  EXPECT_THAT(locked_up_by([&] { XRRAM_Free(shared); }),
              HasSubstr("=LOCKUP_XRRAM_ZERO_FREE_COUNT"));
}

// As when a disk answers late, and others promptly meanwhile.
TEST_F(HeapTest, LastingBlocksBetweenShortLivedOnesLeaveRoomForALargeOne) {
  constexpr uint32_t times = 40, lasting_sectors = 4, brief_sectors = 16;
  for (uint32_t i = 0; i < times; i++) {
    xrram_node *brief, *lasting;
    XRRAM_Alloc(brief_sectors, &brief, 1);
    XRRAM_Alloc(lasting_sectors, &lasting, 1);
    XRRAM_Free(brief);
  }
  // 1024 - 16 - 160 = 848: each brief block reuses the same gap, and the lasting ones lie side by
  // side behind it.
  EXPECT_EQ(XRRAM_Largest_Free(), 1024 - brief_sectors - times * lasting_sectors);
}

class HeapWaitTest : public HeapTest {
 protected:
  using HeapTest::HeapTest;

  // Takes the whole transfer heap in blocks of these sizes.
  void fill(std::initializer_list<uint32_t> sectors) {
    for (uint32_t size : sectors) XRRAM_Alloc(size, &held_.emplace_back(), 1);
    ASSERT_EQ(XRRAM_Free_Sectors(), 0u);
  }
  void release(std::initializer_list<size_t> indexes) {
    for (size_t index : indexes) XRRAM_Free(held_[index]);
    OS_thread_sleep(1);
  }
  // Tasks that want a block and keep it.
  void want(task_id task, uint32_t sectors) {
    start(task, [this, task, sectors] {
      xrram_node* node;
      XRRAM_Alloc(sectors, &node, 1);
      served_.insert(task);
    });
    OS_thread_sleep(1);
  }

  std::vector<xrram_node*> held_;
  std::set<task_id> served_;
};

TEST_F(HeapWaitTest, OneReleaseServesTheOldestWaitersWhileTheyFit) {
  fill({924, 100});
  want(task_PARSE, 60);
  want(task_SERVICES, 40);
  want(task_BKGND, 1);
  // These 100 sectors serve 60 and 40 exactly, so the third task, which wants 1, has to stay.
  release({1});
  EXPECT_THAT(served_, ElementsAre(task_PARSE, task_SERVICES));
  release({0});
  EXPECT_EQ(served_.size(), 3u);
}

TEST_F(HeapWaitTest, AYoungerWaiterDoesNotOvertakeALargerOlderOne) {
  fill({8, 900, 100, 16});
  want(task_PARSE, 100);
  want(task_SERVICES, 8);
  release({0});
  EXPECT_TRUE(served_.empty()) << "the oldest wants more than this";
  release({2});
  EXPECT_EQ(served_.size(), 2u) << "the second fits into what was free before";
}

TEST_F(HeapWaitTest, ATaskThatOthersWaitForHasMemoryOfItsOwn) {
  XRRAM_Set_Aside(task_ERROR, 64);
  // 960 is 1024 less the 64 set aside. fill expects no free sectors after it, so the reserve is
  // not counted as free.
  fill({960});
  want(task_BKGND, 1);
  want(task_ERROR, 64);
  EXPECT_THAT(served_, ElementsAre(task_ERROR));
  release({0});
  EXPECT_EQ(served_.size(), 2u);
}

// Not a fixture: the order of the two depends on the seed.
class WokenAtOnce : public HeapWaitTest {
 public:
  explicit WokenAtOnce(uint64_t seed) : HeapWaitTest({.seed = seed}) {}
  void TestBody() override {
    fill({8, 900, 100, 16});
    want(task_PARSE, 100);
    want(task_SERVICES, 8);
    // Both blocks are free before the test sleeps. If the younger task cut its 8 sectors from the
    // block of 100, 92 would remain there and the older could not be served.
    release({2, 0});
    EXPECT_EQ(served_.size(), 2u) << "the younger took its part from the other's block";
  }
};

TEST(HeapTurnTest, AWokenWaiterKeepsItsRoom) {
  for (const uint64_t seed : seeds(20)) WokenAtOnce(seed).TestBody();
}
