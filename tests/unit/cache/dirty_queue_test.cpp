/*
 * Checks the queues of dirty cache lines: a plain list and a balanced tree sorted by tag number
 * for each unit, and the ring of lines to flush first. The fixture lends its own line table and
 * tree nodes to the global cache. Random steps then move lines in and out of the tree while a
 * std::map does the same, and after each step length, successor and balance are compared. Dropping
 * the unit afterwards shows whether all nodes come back.
 */
#include "src/cache/flush/dirty_queue.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "src/cache/cache.h"

namespace {

constexpr uint32_t line_count = 600;
constexpr uint32_t unit = 5;

class DirtyQueueTest : public testing::Test {
 protected:
  DirtyQueueTest() {
    for (uint32_t line = 0; line < line_count; line++) {
      // Numbers that 32 bits can't tell apart, or put in order.
      lines[line] = {.tag = make_tag(unit, uint64_t{line * 7 % line_count} << 31), .dq_prev = line};
    }
    cache.line_table = lines.data();
    dirtyq_init(line_count, nodes.data());
  }
  // The cache must let go of both arrays before they are destroyed with the fixture.
  ~DirtyQueueTest() override {
    dirtyq_init(0, nullptr);
    cache.line_table = nullptr;
  }

  // The same on every path, or the tree is out of balance. The nil node has no children.
  int black_height(const dirtyq_node* node) {
    // Only the nil node lacks a left child, so this ends each path.
    if (!node->left) return 1;
    EXPECT_EQ(lines[node->line].dq_node, node);
    EXPECT_FALSE(node->red && (node->left->red || node->right->red));
    const int height = black_height(node->left);
    EXPECT_EQ(black_height(node->right), height);
    return height + !node->red;
  }

  std::vector<cache_line_entry> lines{line_count};
  std::vector<dirtyq_node> nodes{line_count};
};

TEST_F(DirtyQueueTest, TheSortedQueueStaysInOrderAndInBalance) {
  std::mt19937 random(1);
  std::map<uint64_t, uint32_t> sorted;
  // Stops at the first failure, since later steps would only repeat it.
  for (int step = 0; step < 5000 && !HasFailure(); step++) {
    const uint32_t line = random() % line_count;
    const uint64_t number = tag_number(lines[line].tag);
    if (random() % 2) {
      dirtyq_insert(line);
      sorted[number] = line;
    } else {
      // Either way the line leaves the tree: removed altogether or moved to the plain list. It may
      // also not have been in the tree at all.
      random() % 2 ? dirtyq_remove(line) : dirtyq_append_simple(line);
      sorted.erase(number);
    }
    ASSERT_EQ(cache.unit[unit].sorted_dq_len, sorted.size());
    if (sorted.empty()) continue;
    // After the highest number the search goes on at the lowest.
    const auto next = sorted.upper_bound(number);
    EXPECT_EQ(dirtyq_line_after(unit, number),
              (next == sorted.end() ? sorted.begin() : next)->second);
    // Climbs from the lowest line's node; the root is the one whose parent is nil.
    const dirtyq_node* root = lines[sorted.begin()->second].dq_node;
    while (root->parent->left) root = root->parent;
    black_height(root);
  }

  dirtyq_drop_unit(unit);
  uint32_t listed = 0;
  for (uint32_t line = cache.unit[unit].dq_head; line != no_line; line = lines[line].dq_next)
    listed++;
  EXPECT_GT(listed, 0u);
  EXPECT_EQ(dirtyq_length(), listed);
  // Needs all 600 nodes at once, which works only if dropping the unit gave back every node it
  // held. Lines in the plain list have to leave it.
  for (uint32_t line = 0; line < line_count; line++) dirtyq_insert(line);
  EXPECT_EQ(cache.unit[unit].sorted_dq_len, line_count) << "nodes were lost";
  EXPECT_EQ(cache.unit[unit].dq_head, no_line);
}

TEST_F(DirtyQueueTest, AFullPriorityRingOnlyMarksTheLine) {
  for (uint32_t line = 0; line < priority_flush_ring_size; line++) push_priority_flush_line(line);
  EXPECT_EQ(cache.pfl_in, 511u);
  EXPECT_EQ(cache.priority_flush_line[510], 510u);
  EXPECT_TRUE(lines[511].flags & Priority);
}

}  // namespace
