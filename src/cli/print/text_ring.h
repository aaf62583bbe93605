// Rings of log text with any number of readers. A reader that falls behind goes on with the oldest
// text still held.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct text_ring_reader {
  uint32_t read_index = 0;
  uint32_t total = 0;   // bytes consumed or lost, on the scale of the ring's total
  uint8_t crlf = 0;     // deliver each line feed as a carriage return and a line feed
  uint8_t started = 0;  // has read at least once
};

struct text_ring {
  uint8_t enabled = 0;
  uint8_t active = 0;     // writes are accepted
  uint8_t overwrite = 0;  // when full, the oldest text gives way; otherwise the new text is dropped
  uint32_t oldest = 0;
  uint32_t write_index = 0;
  uint32_t count = 0;
  uint32_t size = 0;
  uint32_t total = 0;  // bytes ever written
  uint32_t reader_count = 0;
  char* buffer = nullptr;
  text_ring_reader* readers = nullptr;
  spin_lock* lock = nullptr;  // null: none
};

extern text_ring sob_ring;         // readers 0 and 1: the event notifiers
extern text_ring health_log_ring;  // reader 0: the health log

void text_ring_write(text_ring& ring, uint32_t length, const char* text);
// At most one line; returns the bytes stored, without a terminator.
uint32_t text_ring_read(text_ring& ring, uint32_t reader, char* destination, uint32_t room);

// A stretch of the log, on the scale of the ring's total.
struct text_range {
  uint32_t begin;
  uint32_t end;
};
text_range text_ring_held(text_ring& ring);
// Copies from the beginning of the range, skipping what is no longer held, and moves the beginning
// past it. Returns the bytes copied: 0 at the end.
uint32_t text_ring_copy(text_ring& ring, text_range& range, char* destination, uint32_t room);
