#include "src/cli/text_ring.h"

#include <cstring>

namespace {

constexpr uint32_t ring_size = 163840;

char sob_buffer[ring_size];
text_ring_reader sob_readers[2] = {{.crlf = 1}, {.crlf = 1}};
spin_lock sob_lock;

char health_log_buffer[ring_size];
text_ring_reader health_log_readers[1];
spin_lock health_log_lock;

class ring_guard {
 public:
  explicit ring_guard(const text_ring& ring) : lock_(ring.lock) {
    if (lock_) OS_spin_lock_acquire(lock_);
  }
  ~ring_guard() {
    if (lock_) OS_spin_lock_release(lock_);
  }
  ring_guard(const ring_guard&) = delete;
  ring_guard& operator=(const ring_guard&) = delete;

 private:
  spin_lock* const lock_;
};

uint32_t smaller(uint32_t a, uint32_t b) { return a < b ? a : b; }

// The text from the ring's total back to `position`, as far as it is still held.
uint32_t held_since(const text_ring& ring, uint32_t position) {
  return smaller(ring.total - position, ring.count);
}

uint32_t index_of(const text_ring& ring, uint32_t bytes_before_end) {
  return (ring.write_index + ring.size - bytes_before_end) % ring.size;
}

void copy_from(const text_ring& ring, uint32_t index, char* destination, uint32_t length) {
  const uint32_t first = smaller(length, ring.size - index);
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
  ring_guard guard(ring);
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
  const uint32_t first = smaller(length, ring.size - ring.write_index);
  memcpy(ring.buffer + ring.write_index, text, first);
  memcpy(ring.buffer, text + first, length - first);
  ring.write_index = (ring.write_index + length) % ring.size;
  ring.count += length;
  ring.total += length;
}

uint32_t text_ring_available(text_ring& ring, uint32_t reader) {
  if (!ring.enabled) return 0;
  ring_guard guard(ring);
  if (ring.reader_count == 0) return ring.total;
  return reader < ring.reader_count ? held_since(ring, ring.readers[reader].total) : 0;
}

uint32_t text_ring_read(text_ring& ring, uint32_t reader, char* destination, uint32_t room) {
  if (!ring.enabled || reader >= ring.reader_count || room == 0 || !destination) return 0;
  ring_guard guard(ring);
  text_ring_reader& self = ring.readers[reader];
  const uint32_t unread = held_since(ring, self.total);
  if (unread == 0) return 0;
  self.started = 1;
  // Text discarded since the last read is lost to this reader.
  self.total = ring.total - unread;
  self.read_index = index_of(ring, unread);
  return text_ring_copy_out(ring, self, destination, room, smaller(room, unread));
}

text_range text_ring_held(text_ring& ring) {
  ring_guard guard(ring);
  return {ring.total - ring.count, ring.total};
}

uint32_t text_ring_copy(text_ring& ring, text_range& range, char* destination, uint32_t room) {
  ring_guard guard(ring);
  const uint32_t held = held_since(ring, range.begin);
  const uint32_t begin = ring.total - held;
  const auto left = static_cast<int32_t>(range.end - begin);
  if (left <= 0) return 0;
  const uint32_t length = smaller(room, static_cast<uint32_t>(left));
  copy_from(ring, index_of(ring, held), destination, length);
  range.begin = begin + length;
  return length;
}
