#include "src/cli/print/text_ring.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"

namespace {

constexpr uint32_t ring_size = 163840;

char sob_buffer[ring_size];
text_ring_reader sob_readers[2] = {{.crlf = 1}, {.crlf = 1}};
spin_lock sob_lock;

char health_log_buffer[ring_size];
text_ring_reader health_log_readers[1];
spin_lock health_log_lock;

// The text from the ring's total back to `position`, as far as it is still held.
uint32_t held_since(const text_ring& ring, uint32_t position) {
  return std::min(ring.total - position, ring.count);
}

uint32_t index_of(const text_ring& ring, uint32_t bytes_before_end) {
  return (ring.write_index + ring.size - bytes_before_end) % ring.size;
}

void copy_from(const text_ring& ring, uint32_t index, char* destination, uint32_t length) {
  const uint32_t first = std::min(length, ring.size - index);
  memcpy(destination, ring.buffer + index, first);
  memcpy(destination + first, ring.buffer, length - first);
}

// Copies up to a line feed or the limit, and moves the reader past what it got.
uint32_t text_ring_copy_out(const text_ring& ring, text_ring_reader& reader, char* destination,
                            uint32_t room, uint32_t limit) {
  copy_from(ring, reader.read_index, destination, limit);
  uint32_t consumed = limit;
  uint32_t stored = limit;
  if (const void* found = memchr(destination, '\n', limit)) {
    const auto text = static_cast<uint32_t>(static_cast<const char*>(found) - destination);
    consumed = stored = text + 1;
    if (reader.crlf && text + 2 <= room) {
      destination[text] = '\r';
      destination[text + 1] = '\n';
      stored = text + 2;
    } else if (reader.crlf && text > 0) {
      consumed = stored = text;  // the line feed waits until there is room for both
    }
  }
  reader.read_index = (reader.read_index + consumed) % ring.size;
  reader.total += consumed;
  return stored;
}

}  // namespace

text_ring sob_ring = {.enabled = 1,
                      .active = 1,
                      .overwrite = 1,
                      .size = ring_size,
                      .reader_count = 2,
                      .buffer = sob_buffer,
                      .readers = sob_readers,
                      .lock = &sob_lock};
text_ring health_log_ring = {.enabled = 1,
                             .active = 1,
                             .overwrite = 1,
                             .size = ring_size,
                             .reader_count = 1,
                             .buffer = health_log_buffer,
                             .readers = health_log_readers,
                             .lock = &health_log_lock};

void text_ring_write(text_ring& ring, uint32_t length, const char* text) {
  if (!ring.active || !ring.enabled || !ring.buffer) return;
  spin_guard guard(ring.lock);
  if (ring.size - ring.count < length) {
    if (!ring.overwrite) return;
    if (length > ring.size) {  // only its end can be held
      text += length - ring.size;
      ring.total += length - ring.size;
      length = ring.size;
    }
    ring.count = ring.size - length;
    ring.oldest = index_of(ring, ring.count);
  }
  const uint32_t first = std::min(length, ring.size - ring.write_index);
  memcpy(ring.buffer + ring.write_index, text, first);
  memcpy(ring.buffer, text + first, length - first);
  ring.write_index = (ring.write_index + length) % ring.size;
  ring.count += length;
  ring.total += length;
}

uint32_t text_ring_read(text_ring& ring, uint32_t reader, char* destination, uint32_t room) {
  if (!ring.enabled || reader >= ring.reader_count || room == 0 || !destination) return 0;
  spin_guard guard(ring.lock);
  text_ring_reader& self = ring.readers[reader];
  const uint32_t unread = held_since(ring, self.total);
  if (unread == 0) return 0;
  self.started = 1;
  // Text discarded since the last read is lost to this reader.
  self.total = ring.total - unread;
  self.read_index = index_of(ring, unread);
  return text_ring_copy_out(ring, self, destination, room, std::min(room, unread));
}

text_range text_ring_held(text_ring& ring) {
  spin_guard guard(ring.lock);
  return {ring.total - ring.count, ring.total};
}

uint32_t text_ring_copy(text_ring& ring, text_range& range, char* destination, uint32_t room) {
  spin_guard guard(ring.lock);
  const uint32_t held = held_since(ring, range.begin);
  const uint32_t begin = ring.total - held;
  const auto left = static_cast<int32_t>(range.end - begin);
  if (left <= 0) return 0;
  const uint32_t length = std::min(room, static_cast<uint32_t>(left));
  copy_from(ring, index_of(ring, held), destination, length);
  range.begin = begin + length;
  return length;
}
