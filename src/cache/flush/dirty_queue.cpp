/*
 * Keeps the order in which dirty lines are flushed: per unit a linked list in order of arrival and
 * a red-black tree by line number, and for all units one ring of priority lines. A line is in at
 * most one of the two queues, as each way into one first takes it out of the other. The links live
 * in the line table, where dq_node leads from a line to its tree node and dq_prev and dq_next form
 * the list. Tree nodes come from a pool that dirtyq_init has to hand over before the first
 * insertion.
 */
#include "src/cache/flush/dirty_queue.h"

#include <algorithm>
#include <utility>

#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/runtime/lockup.h"

namespace {

// The sorted queues are red-black trees. The stack lock guards all of this.
dirtyq_node nil_node;
constexpr dirtyq_node* nil = &nil_node;  // black; stands for every missing child and parent
// Null until dirtyq_init makes them nil, so the tree can't be walked before that.
dirtyq_node* roots[unit_count];
dirtyq_node* free_nodes;
uint32_t nodes_in_use;
bool initialised;

// The two mirror images of every step are one piece of code.
enum side : bool { left, right };
side other(side one) { return one == left ? right : left; }
dirtyq_node*& child(dirtyq_node* node, side which) {
  return which == left ? node->left : node->right;
}
side side_of(const dirtyq_node* node) { return node == node->parent->left ? left : right; }

// The tree stores no keys but reads them from the line table, so a line's tag must not change
// while it is queued.
uint64_t number_of(uint32_t line) { return tag_number(cache.line_table[line].tag); }
uint32_t unit_of(uint32_t line) { return tag_unit(cache.line_table[line].tag); }

// Not for nil, whose own left link is null and would not end the loop.
dirtyq_node* lowest(dirtyq_node* node) {
  while (node->left != nil) node = node->left;
  return node;
}

// Sets the parent even when `by` is nil, because balance_after_removal climbs from there.
void replace(dirtyq_node*& root, dirtyq_node* node, dirtyq_node* by) {
  (node->parent == nil ? root : child(node->parent, side_of(node))) = by;
  by->parent = node->parent;
}

// The node goes down on that side.
void rotate(dirtyq_node*& root, dirtyq_node* node, side down) {
  dirtyq_node* const rising = child(node, other(down));
  dirtyq_node* const inner = child(rising, down);
  child(node, other(down)) = inner;
  // nil is shared by the whole tree, so its parent is left alone here.
  if (inner != nil) inner->parent = node;
  replace(root, node, rising);
  child(rising, down) = node;
  node->parent = rising;
}

void balance_after_insertion(dirtyq_node*& root, dirtyq_node* node) {
  // The root is black and so is nil, so a red parent is never the root and the grandparent is a
  // real node.
  while (node->parent->red) {
    dirtyq_node* const grandparent = node->parent->parent;
    const side outer = side_of(node->parent);
    dirtyq_node* const uncle = child(grandparent, other(outer));
    // With a red uncle, recolouring is enough here, but the grandparent may now clash with its own
    // parent, so the loop goes on two levels up.
    grandparent->red = true;
    if (uncle->red) {
      node->parent->red = uncle->red = false;
      node = grandparent;
      continue;
    }
    // An inner grandchild is first turned into an outer one; otherwise the rotation at the
    // grandparent would only move the two red nodes to the other side.
    if (side_of(node) != outer) {
      node = node->parent;
      rotate(root, node, outer);
    }
    node->parent->red = false;
    rotate(root, grandparent, other(outer));
  }
  // Recolouring may have reached the root and made it red.
  root->red = false;
}

// The paths through `node` lack a black node. It may be nil, whose parent is then set.
void balance_after_removal(dirtyq_node*& root, dirtyq_node* node) {
  while (node != root && !node->red) {
    dirtyq_node* const parent = node->parent;
    // This works for nil too: the black node that was removed had a real sibling, so only one
    // child of the parent is nil.
    const side near = side_of(node);
    const side far = other(near);
    // A red sibling is rotated up, which gives the node a black sibling for the cases below.
    if (child(parent, far)->red) {
      std::swap(parent->red, child(parent, far)->red);
      rotate(root, parent, near);
    }
    dirtyq_node* sibling = child(parent, far);
    if (!sibling->left->red && !sibling->right->red) {
      // Now both sides lack a black node, so the shortage moves up to the parent. If that is red,
      // the loop ends and blackening it makes up for the loss.
      sibling->red = true;
      node = parent;
      continue;
    }
    if (!child(sibling, far)->red) {
      std::swap(sibling->red, child(sibling, near)->red);
      rotate(root, sibling, far);
      sibling = child(parent, far);
    }
    // The far nephew turns black and replaces the black node that its side gives up in the
    // rotation. That settles the shortage, and setting node to the root ends the loop.
    sibling->red = parent->red;
    parent->red = child(sibling, far)->red = false;
    rotate(root, parent, near);
    node = root;
  }
  node->red = false;
}

void put_on_free_list(dirtyq_node* node) {
  *node = {.parent = free_nodes, .line = no_line};
  free_nodes = node;
}

void release_node(dirtyq_node* node) {
  put_on_free_list(node);
  nodes_in_use--;
}

dirtyq_node* take_node() {
  // dirtyq_init supplies line_count nodes and a line holds at most one. Without a pool the list is
  // empty from the start.
  if (!free_nodes) {
    debug_printf(0, "DQ: no free nodes\n");
    lock_up(LOCKUP_REQ_INVALID_INTERNAL, {"RBTNodeAlloc", "dirty_queue", __LINE__});
  }
  nodes_in_use++;
  return std::exchange(free_nodes, free_nodes->parent);
}

void remove_sorted(uint32_t line) {
  const uint32_t unit = unit_of(line);
  dirtyq_node* node = std::exchange(cache.line_table[line].dq_node, nullptr);
  if (node->left != nil && node->right != nil) {
    dirtyq_node* const successor = lowest(node->right);
    node->line = successor->line;
    cache.line_table[node->line].dq_node = node;
    node = successor;
  }
  dirtyq_node* const heir = node->left != nil ? node->left : node->right;
  replace(roots[unit], node, heir);
  // Taking out a red node leaves the number of black nodes on every path as it was.
  if (!node->red) balance_after_removal(roots[unit], heir);
  release_node(node);
  cache.unit[unit].sorted_dq_len--;
}

// The recursion is no deeper than twice the logarithm of the number of lines.
void release_tree(dirtyq_node* node) {
  if (node == nil) return;
  // The children go first, since release_node overwrites the links.
  release_tree(node->left);
  release_tree(node->right);
  cache.line_table[node->line].dq_node = nullptr;
  release_node(node);
}

// A line that is off the list links to itself; no_line in dq_prev marks the head, which is on it.
bool on_simple_list(uint32_t line) { return cache.line_table[line].dq_prev != line; }

void dirtyq_unlink_simple(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  cache_unit& unit = cache.unit[unit_of(line)];
  const uint32_t before = std::exchange(entry.dq_prev, line);
  const uint32_t after = std::exchange(entry.dq_next, line);
  uint32_t& link = before == no_line ? unit.dq_head : cache.line_table[before].dq_next;
  // Checked before the link is changed, so that a damaged list stops here rather than losing
  // lines.
  require(link == line, LOCKUP_REQ_INVALID_LIST_TYPE);
  link = after;
  (after == no_line ? unit.dq_tail : cache.line_table[after].dq_prev) = before;
  unit.simple_dq_len--;
  cache.simple_dirty_list_length--;
}

}  // namespace

void dirtyq_init(uint32_t line_count, dirtyq_node* pool) {
  std::ranges::fill(roots, nil);
  for (cache_unit& unit : cache.unit) {
    unit.dq_head = unit.dq_tail = no_line;
    unit.simple_dq_len = unit.sorted_dq_len = 0;
  }
  cache.simple_dirty_list_length = 0;
  cache.pfl_in = cache.pfl_out = 0;
  free_nodes = nullptr;
  nodes_in_use = 0;
  initialised = pool != nullptr;
  // Counts down so that pool[0] is handed out first. The queue fields of the lines themselves are
  // not reset here.
  for (uint32_t i = pool ? line_count : 0; i-- > 0;) put_on_free_list(&pool[i]);
}

bool dirtyq_initialised() { return initialised; }

uint32_t dirtyq_length() { return nodes_in_use + cache.simple_dirty_list_length; }

dirtyq_node* dirtyq_insert(uint32_t line) {
  cache_line_entry& entry = cache.line_table[line];
  if (entry.dq_node) return entry.dq_node;
  if (on_simple_list(line)) dirtyq_unlink_simple(line);

  const uint32_t unit = unit_of(line);
  dirtyq_node* parent = nil;
  dirtyq_node** place = &roots[unit];
  while (*place != nil) {
    parent = *place;
    place = &child(parent, number_of(line) < number_of(parent->line) ? left : right);
  }
  dirtyq_node* const node = entry.dq_node = *place = take_node();
  *node = {.left = nil, .right = nil, .parent = parent, .red = true, .line = line};
  balance_after_insertion(roots[unit], node);
  cache.unit[unit].sorted_dq_len++;
  return node;
}

void dirtyq_remove(uint32_t line) {
  if (on_simple_list(line)) {
    dirtyq_unlink_simple(line);
  } else if (cache.line_table[line].dq_node) {
    remove_sorted(line);
  }
}

void dirtyq_append_simple(uint32_t line) {
  // A line that is already on the list thereby moves to its end.
  dirtyq_remove(line);
  cache_line_entry& entry = cache.line_table[line];
  cache_unit& unit = cache.unit[unit_of(line)];
  entry.dq_prev = std::exchange(unit.dq_tail, line);
  entry.dq_next = no_line;
  (entry.dq_prev == no_line ? unit.dq_head : cache.line_table[entry.dq_prev].dq_next) = line;
  unit.simple_dq_len++;
  cache.simple_dirty_list_length++;
}

void dirtyq_drop_unit(uint32_t unit) {
  if (!initialised) return;
  release_tree(std::exchange(roots[unit], nil));
  cache.unit[unit].sorted_dq_len = 0;
}

uint32_t dirtyq_line_after(uint32_t unit, uint64_t number) {
  dirtyq_node* found = nil;
  for (dirtyq_node* node = roots[unit]; node != nil;) {
    const bool above = number_of(node->line) > number;
    if (above) found = node;
    node = child(node, above ? left : right);
  }
  return (found != nil ? found : lowest(roots[unit]))->line;
}

void push_priority_flush_line(uint32_t line) {
  if (line == no_line) return;
  cache.line_table[line].flags |= Priority;
  const uint32_t next = (cache.pfl_in + 1) % priority_flush_ring_size;
  // One slot stays empty, since pfl_in equal to pfl_out means an empty ring. Nothing here keeps a
  // line from being entered twice.
  if (next != cache.pfl_out) cache.priority_flush_line[std::exchange(cache.pfl_in, next)] = line;
}
