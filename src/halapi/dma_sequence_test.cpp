/*
 * Exercises the DMA engine with chains of operations that share one status record. Each data
 * buffer is set to a pattern and XORed into a result buffer, and the engine or the processor then
 * compares the result with a parity worked out beforehand. An iteration takes its request and
 * buffers, submits the chain, waits until the record's count of open operations is back at zero,
 * evaluates and gives back what it took. With samereq or static_buffers the request or the buffers
 * are taken once and kept for the whole run.
 */
#include "src/halapi/dma_sequence_test.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "hal_ostrel/misc/dma/dma.h"
#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/random.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"
#include "src/tasks/runtime/lockup.h"

namespace {

uint64_t address_of(const void* memory) { return reinterpret_cast<uint64_t>(memory); }

struct test_buffer {
  uint64_t pattern;  // what it is filled with
  uint8_t* data;
  xrram_node* node;
  uint8_t* source;  // holds the pattern when pattern fills aren't wanted
};

class sequence_test {
 public:
  explicit sequence_test(const dma_sequence_test_params& params);
  ~sequence_test();
  // A copy would keep spans into the buffers of the other object and free the same memory twice.
  sequence_test(const sequence_test&) = delete;
  sequence_test& operator=(const sequence_test&) = delete;

  bool run();

 private:
  bool make_sources();
  void take_request();
  void free_request();
  void take_buffers(uint32_t blocks);
  void free_buffers();
  void spoil_buffers();

  bool run_iteration(uint64_t iteration);
  bool submit_all();
  bool initialise(const test_buffer& buffer);
  void wait();
  bool evaluate(uint64_t iteration);
  void report_buffers();

  template <class Operation>
  bool submit(const char* name, Operation operation);
  bool fill(const test_buffer& buffer, uint64_t pattern);
  bool copy(const void* source, uint8_t* destination);
  bool xor_into_result(const test_buffer& buffer, bool last);
  uint32_t gather(const void* source, uint8_t* destination);

  uint32_t number_of(const test_buffer& buffer) const {
    return static_cast<uint32_t>(&buffer - buffers_);
  }

  // Must outlive the test. The spans below are initialised from it and from buffers_, so both have
  // to stay declared ahead of them.
  const dma_sequence_test_params& params_;
  test_buffer buffers_[most_dma_test_buffers + 1] = {};
  // With 3 buffers this spans 4: data in 0 to 2, the result in 3. The number of data buffers must
  // not exceed most_dma_test_buffers, or the spans leave the array.
  const std::span<test_buffer> all_{buffers_, params_.buffers + 1};
  const std::span<test_buffer> data_ = all_.first(params_.buffers);
  test_buffer& result_ = all_.back();
  uint64_t expected_;  // in the result
  // physical_ and record_ point into this request and may be used only while it is held.
  lreq_struct* logical_ = nullptr;
  preq_struct* physical_ = nullptr;
  dma_xfer_status* record_ = nullptr;
  uint32_t bytes_ = 0;  // of each buffer in this iteration
  random_numbers random_;
};

sequence_test::sequence_test(const dma_sequence_test_params& params) : params_(params) {
  constexpr uint64_t fixed_pattern = 0x5A5A5A5A5A5A5A5A;
  constexpr uint64_t both_halves = 0x0000000100000001;
  uint64_t sum = 0;
  for (test_buffer& buffer : data_) {
    // A dynamic pattern gives buffer n the bits n and n + 32, so a buffer left out of the parity
    // shows by its bit. Fixed patterns cancel in pairs: an even number of buffers sums to 0.
    buffer.pattern = params.dynamic_pat ? both_halves << number_of(buffer) : fixed_pattern;
    sum ^= buffer.pattern;
  }
  // Three dynamic buffers sum to 0x0000000700000007. With always_zero the result starts at the sum
  // and must end at 0; otherwise it starts at 0 and must end at the sum.
  result_.pattern = params.always_zero ? sum : 0;
  expected_ = result_.pattern ^ sum;
}

sequence_test::~sequence_test() {
  // An early end, samereq or static_buffers can leave memory held after the last iteration, so it
  // is given back here.
  free_buffers();
  free_request();
  for (const test_buffer& buffer : all_)
    if (buffer.source) __mem_free(LPRAM, buffer.source);
}

// Sources have the full size, so shorter iterations copy just their beginning. On failure those
// already made stay with their buffers for the destructor.
bool sequence_test::make_sources() {
  const uint32_t size = params_.size * block_size;
  for (test_buffer& buffer : all_) {
    buffer.source = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, size));
    if (!buffer.source) return false;
    for (uint32_t at = 0; at < size; at += sizeof buffer.pattern) {
      memcpy(buffer.source + at, &buffer.pattern, sizeof buffer.pattern);
    }
  }
  return true;
}

void sequence_test::take_request() {
  logical_ = lreq_alloc();
  logical_->wake_id = params_.wake_id;
  physical_ = lreq_take_embedded_preq(*logical_);
  record_ = &physical_->wcxc_transfer_status;
}

void sequence_test::free_request() {
  lreq_free(logical_);
  logical_ = nullptr;
}

void sequence_test::take_buffers(uint32_t blocks) {
  for (test_buffer& buffer : all_) {
    buffer.data = static_cast<uint8_t*>(XRRAM_Alloc(blocks, &buffer.node, 1));
  }
}

void sequence_test::free_buffers() {
  for (test_buffer& buffer : all_) {
    // Clearing the node lets this run twice, as at the end of an iteration and again in the
    // destructor.
    if (xrram_node* node = std::exchange(buffer.node, nullptr)) XRRAM_Free(node);
  }
}

// The next iteration must not pass on what this one has left.
void sequence_test::spoil_buffers() {
  for (const test_buffer& buffer : all_) {
    if (params_.no_pattern_fill)
      memset(buffer.data, number_of(buffer) % 2 ? 0xCC : 0x33, bytes_);
    else
      fill(buffer, 0xDEADBEEFDEADBEEF);
  }
}

// The engine may be done when the operation returns, so it is counted before.
template <class Operation>
bool sequence_test::submit(const char* name, Operation operation) {
  {
    stack_lock_guard lock;
    record_->sequence_count++;
  }
  if (operation() == 0) return true;
  debug_printf(0, "DMA %s Failed to submit!\n", name);
  // A refused operation won't count itself down, so that is done here; wait() could otherwise wait
  // for it without end.
  stack_lock_guard lock;
  record_->sequence_count--;
  return false;
}

bool sequence_test::fill(const test_buffer& buffer, uint64_t pattern) {
  return submit("Fill", [&] {
    return HAL_API_DMA_PatternFill(record_->sequence_num, pattern, pattern, address_of(buffer.data),
                                   bytes_, record_);
  });
}

bool sequence_test::copy(const void* source, uint8_t* destination) {
  return submit("Copy", [&] {
    if (params_.dma_sendcdb) return gather(source, destination);
    return HAL_API_DMA_SimpleMove(record_->sequence_num, address_of(source),
                                  address_of(destination), bytes_, record_);
  });
}

// Copies with a list of pieces, the first one of 1 to 8 blocks.
uint32_t sequence_test::gather(const void* source, uint8_t* destination) {
  // The pieces are listed in the request's own memory, so the list outlasts this call.
  scatter_gather_element(&list)[preq_sg_elements] = physical_->transfer.sg;
  uint32_t count = 0;
  uint32_t piece = (random_.next(OS_timestamp()) % 8 + 1) * block_size;
  // 8192 bytes with a first piece of 1024 are split into 1024, 4096 and 3072. The step adds the
  // piece just listed before it resets the size to 4096.
  for (uint32_t done = 0; done < bytes_; done += piece, piece = 4096) {
    const uint32_t left = bytes_ - done;
    // The last slot takes the whole rest, however long, so the list can't overflow.
    piece = count + 1 == preq_sg_elements ? left : std::min(piece, left);
    list[count++] = {address_of(source) + done, piece, 0};
  }
  record_->context = address_of(destination);
  scatter_gather_element whole = {address_of(destination), bytes_, 0};
  const dma_sg_move_request request = {.kind = 1,
                                       .flags = record_->sequence_num,
                                       .byte_count = bytes_,
                                       .source_count = count,
                                       .source = list,
                                       .destination_count = 1,
                                       .destination = &whole,
                                       .status = record_};
  return HAL_API_DMA_SgMove(&request);
}

bool sequence_test::xor_into_result(const test_buffer& buffer, bool last) {
  uint32_t flags = record_->sequence_num | dma_xor;
  // With cpu_verify no pattern check follows, so this XOR ends the chain. The shuffled order
  // passes false and doesn't get the flag.
  if (last && params_.cpu_verify && params_.nowait) flags |= dma_wait;
  return submit("XOR", [&] {
    return HAL_API_DMA_SimpleMove(flags, address_of(buffer.data), address_of(result_.data), bytes_,
                                  record_);
  });
}

bool sequence_test::initialise(const test_buffer& buffer) {
  if (params_.no_pattern_fill) return copy(buffer.source, buffer.data);
  const test_buffer& first = data_.front();
  // With fixed patterns the later data buffers are copied from the first, which must therefore be
  // queued before them. The result has a value of its own and is filled directly.
  const bool like_first = !params_.dynamic_pat && &buffer != &first && &buffer != &result_;
  return like_first ? copy(first.data, buffer.data) : fill(buffer, buffer.pattern);
}

bool sequence_test::submit_all() {
  // The result comes first because each XOR builds on what it holds.
  bool submitted = initialise(result_);
  for (const test_buffer& buffer : data_) {
    submitted &= initialise(buffer);
    // Shuffled, the order is set up 0, XOR 0, set up 1, XOR 1; otherwise all buffers are set up
    // before the first XOR.
    if (params_.shuffle) submitted &= xor_into_result(buffer, false);
  }
  if (!params_.shuffle) {
    for (const test_buffer& buffer : data_) {
      submitted &= xor_into_result(buffer, &buffer == &data_.back());
    }
  }
  // After a failed submission the parity can't be relied on, so no check is queued for it.
  if (!submitted || params_.cpu_verify) return submitted;
  return submit("Pattern Check", [&] {
    return HAL_API_DMA_PatternCheck(record_->sequence_num, expected_, expected_,
                                    address_of(result_.data), bytes_, record_);
  });
}

void sequence_test::wait() {
  if (!params_.nowait) return hal_dma_wait_physical(physical_, record_);
  while (read_interlocked(record_->sequence_count) != 0) OS_stall_us(1);
  // Whoever counted the last operation down may still have the record in hand.
  stack_lock_guard lock;
}

uint64_t word_at(const test_buffer& buffer, uint32_t offset) {
  uint64_t word;
  memcpy(&word, buffer.data + offset, sizeof word);
  return word;
}

constexpr uint32_t none = UINT32_MAX;

uint32_t first_difference(const test_buffer& buffer, uint64_t expected, uint32_t bytes) {
  for (uint32_t at = 0; at < bytes; at += sizeof expected)
    if (word_at(buffer, at) != expected) return at;
  return none;
}

uint32_t last_difference(const test_buffer& buffer, uint64_t expected, uint32_t bytes) {
  // Steps back before it reads: 4096 bytes start at offset 4088. The length must be a multiple of
  // 8, or the offset would wrap below 0.
  for (uint32_t at = bytes; at > 0;) {
    at -= sizeof expected;
    if (word_at(buffer, at) != expected) return at;
  }
  return none;
}

void report_difference(const test_buffer& buffer, uint32_t offset, uint64_t expected) {
  debug_printf(0, "  Data mismatch: %016llX != %016llX\n", word_at(buffer, offset), expected);
  debug_printf(0, "  Mismatch at offset %u into buffer ", offset);
}

// The block with the difference.
void dump_around(const test_buffer& buffer, uint32_t offset) {
  const uint32_t start = offset / block_size * block_size;
  cli_hex_dump(buffer.data + start, block_size,
               dump_based_offset | dump_no_text | uint64_t{start} << 8);
}

// Looks at the result first and then at the inputs, which the XORs only read: a wrong input points
// at its fill or copy, good ones at a later step.
void sequence_test::report_buffers() {
  debug_printf(0, "  Error Was mismatched Pattern - Checking parity buffer\n");
  if (const uint32_t at = last_difference(result_, expected_, bytes_); at != none) {
    report_difference(result_, at, expected_);
    debug_printf(0, "Result (Expected: %016llX, is parity buffer)\n", expected_);
    dump_around(result_, at);
  }
  debug_printf(0, "  Error Was mismatched Pattern - Checking input buffers\n");
  for (const test_buffer& buffer : data_) {
    const uint32_t at = first_difference(buffer, buffer.pattern, bytes_);
    if (at == none) continue;
    report_difference(buffer, at, buffer.pattern);
    debug_printf(0, "%u (Expected: %016llX, is data buffer)\n", number_of(buffer), buffer.pattern);
    dump_around(buffer, at);
  }
  for (const test_buffer& buffer : data_) {
    debug_printf(0, " Buffer[%u] = %p\n", number_of(buffer), buffer.data);
  }
}

constexpr lockup_place engine_found_mismatch = {"DMA_SequenceTest", "dma_sequence_test", 635};
constexpr lockup_place processor_found_mismatch = {"DMA_SequenceTest", "dma_sequence_test", 650};

bool sequence_test::evaluate(uint64_t iteration) {
  // An error status is judged before the data, with or without cpu_verify; the buffers are dumped
  // just for a data mismatch.
  if (record_->status != 0) {
    debug_printf(0,
                 "\nIteration %u: Found Error in Background DMA check sequence! status=%04X, "
                 "offset=%08X, size of op=%u\n",
                 iteration, record_->status, record_->offset_to_first_mismatch, bytes_);
    if (record_->status & dma_data_mismatch) {
      report_buffers();
      if (params_.lockup) lock_up(LOCKUP_CLI_FORCED_LOCKUP, engine_found_mismatch);
    }
    return false;
  }
  if (!params_.cpu_verify) return true;
  const uint32_t at = last_difference(result_, expected_, bytes_);
  if (at == none) return true;
  report_difference(result_, at, expected_);
  debug_printf(0, "Result (Verify - Expected: %016llX, is parity buffer)\n", expected_);
  dump_around(result_, at);
  if (params_.lockup) lock_up(LOCKUP_CLI_FORCED_LOCKUP, processor_found_mismatch);
  return false;
}

bool sequence_test::run_iteration(uint64_t iteration) {
  // With size 8 the remainder is 0 to 7 and 0 stands for the full 8, so an iteration has 1 to 8
  // blocks. The size must not be 0, as it is the divisor.
  const uint32_t some = params_.random_size ? random_.next(OS_timestamp()) % params_.size : 0;
  const uint32_t blocks = some ? some : params_.size;
  bytes_ = blocks * block_size;
  if (!params_.samereq) take_request();
  record_->status = 0;
  record_->offset_to_first_mismatch = 0;
  // Tags the operations' flags with their request; the lower half belongs to the engine.
  record_->sequence_num = static_cast<uint32_t>(address_of(physical_)) << 16;
  if (!params_.static_buffers) take_buffers(blocks);

  const bool submitted = submit_all();
  // Waits even after a failed submission, because operations already queued still use the buffers
  // and the request.
  wait();
  const bool passed = submitted && evaluate(iteration);

  if (params_.static_buffers)
    spoil_buffers();
  else
    free_buffers();
  if (!params_.samereq) free_request();
  return passed;
}

bool sequence_test::run() {
  // Bounds the largest iteration with the result counted in: 3 buffers of 64 blocks need 4 * 64 =
  // 256. take_buffers relies on it.
  const uint64_t wanted = (params_.buffers + 1) * params_.size;
  if (wanted > shared_memory.transfer_sectors || (params_.no_pattern_fill && !make_sources())) {
    debug_printf(0, "Aborting, unable to allocate memory\n");
    return false;
  }
  if (params_.samereq) take_request();
  if (params_.static_buffers) take_buffers(params_.size);
  if (params_.samereq || params_.static_buffers) sleep_ticks(50);

  // Once the loop is reached, a failed iteration alone makes the run fail; an abort or a stop by
  // the diagnostics ends it with true.
  for (uint64_t i = 0; i < params_.iterations && !cli_abort_output; i++) {
    if (!run_iteration(i)) return false;
    if (i % 32 != 31) continue;
    sleep_ticks(1);
    if (!diags_may_go_on()) break;
  }
  return true;
}

}  // namespace

uint32_t DMA_SequenceTest(const dma_sequence_test_params& params) {
  // The temporary is destroyed at the end of this statement, so its memory is given back before
  // the message is printed.
  const bool passed = sequence_test(params).run();
  debug_printf(0, "Finished DMA test\n");
  return passed ? 0 : 1;
}
