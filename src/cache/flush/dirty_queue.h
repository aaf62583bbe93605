// Every dirty line that isn't being flushed is in one of its unit's two queues: the simple list, in
// the order in which lines became dirty, or the sorted queue, a tree by line number. The caller
// holds the stack lock.
#pragma once

#include <cstdint>

struct dirtyq_node {
  dirtyq_node* left;
  dirtyq_node* right;
  dirtyq_node* parent;  // also links the free nodes
  uint16_t red;
  uint32_t line;
};
static_assert(sizeof(dirtyq_node) == 32);

// Empties all queues and the priority ring. Without a pool: the tables have been released.
void dirtyq_init(uint32_t line_count, dirtyq_node* pool);
// Lines in all queues.
uint32_t dirtyq_length();

bool dirtyq_initialised();

// Puts the line into the sorted queue, if it isn't there yet.
dirtyq_node* dirtyq_insert(uint32_t line);
// Both take the line out of whichever queue it is in, if any.
void dirtyq_remove(uint32_t line);
void dirtyq_append_simple(uint32_t line);
// Empties the unit's sorted queue. The lines stay Dirty_.
void dirtyq_drop_unit(uint32_t unit);
// The line of the unit's sorted queue with the lowest number above `number`; when there is none,
// the lowest of all. The queue must not be empty.
uint32_t dirtyq_line_after(uint32_t unit, uint64_t number);

// When the ring is full the line is only marked, and takes its turn with the others.
void push_priority_flush_line(uint32_t line);
