// The sequence test finds what the engine gets wrong.
#include "src/halapi/dma_sequence_test.h"

#include "hal_ostrel/misc/dma/dma.h"
#include "src/cli/command_line.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"
#include "tests/support/pool_fixture.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Sets up the lock that the DMA code takes and the global flag that affects its output. The flag
// is put back for later tests.
class DmaSequenceTest : public PoolTest {
 protected:
  DmaSequenceTest() {
    OS_spin_lock_init(&xor_spin_lock);
    cli_command_running = true;  // no time in front of the lines
  }
  ~DmaSequenceTest() override { cli_command_running = false; }

  std::string run(const dma_sequence_test_params& params, uint32_t expected_result) {
    // Drops what was printed earlier, so that the text returned belongs to this run alone.
    text();
    EXPECT_EQ(DMA_SequenceTest(params), expected_result);
    return text();
  }
};

constexpr dma_sequence_test_params usual = {.iterations = 3, .buffers = 4, .size = 9};

TEST_F(DmaSequenceTest, PassesWithEveryOptionAndFreesWhatItTook) {
  using params = dma_sequence_test_params;
  constexpr bool params::*options[] = {
      &params::shuffle,     &params::nowait,          &params::samereq,     &params::static_buffers,
      &params::dynamic_pat, &params::cpu_verify,      &params::always_zero, &params::dma_sendcdb,
      &params::random_size, &params::no_pattern_fill, &params::lockup};
  const uint32_t requests = lreq_free_count();
  // Any two of them together.
  for (const auto one : options) {
    for (const auto other : options) {
      // Where one and other are the same, the option is tested alone. lockup can be among them
      // because it has no effect as long as no error is found.
      params test = usual;
      test.*one = test.*other = true;
      EXPECT_THAT(run(test, 0), testing::EndsWith("Finished DMA test\n"));
    }
  }
  EXPECT_EQ(lreq_free_count(), requests);
  EXPECT_EQ(XRRAM_Largest_Free(), 1024u);
}

TEST_F(DmaSequenceTest, RefusesMoreMemoryThanThereIs) {
  dma_sequence_test_params test = usual;
  // Four buffers and the result make five, and 5 * 205 is 1025, one more than the 1024 that are
  // free in an empty heap.
  test.size = 205;
  EXPECT_THAT(run(test, 1), HasSubstr("Aborting, unable to allocate memory\n"));
}

// Kept outside the test because the replacement below must be a plain function pointer, so its
// lambda can't capture anything.
decltype(os_services::OS_spin_lock_acquire) acquire;

TEST_F(DmaSequenceTest, NamesTheBufferThatWentBad) {
  // Buffers come one after the other from the start of the heap.
  static uint8_t* word_of_buffer_3;
  word_of_buffer_3 = shared_memory.transfer_start + 3 * 9 * 512 + 1000;
  acquire = os_service_table.OS_spin_lock_acquire;
  // The byte is spoilt each time the lock is taken, after the buffers were filled but before the
  // parity is made. Buffer 3 then holds EE in place of 08, and the parity becomes 01 ^ 02 ^ 04 ^
  // EE = E9 where 0F is expected. Both are reported, and buffer 2 isn't.
  os_service_table.OS_spin_lock_acquire = [](spin_lock* lock) {
    if (lock == &xor_spin_lock) *word_of_buffer_3 = 0xEE;
    acquire(lock);
  };
  dma_sequence_test_params test = usual;
  test.dynamic_pat = true;
  EXPECT_THAT(
      run(test, 1),
      AllOf(HasSubstr("\nIteration 0: Found Error in Background DMA check sequence! status=0020, "
                      "offset=00000000, size of op=4608\n"),
            HasSubstr("  Data mismatch: 0000000F000000E9 != 0000000F0000000F\n"),
            HasSubstr("  Mismatch at offset 1000 into buffer Result (Expected: 0000000F0000000F, "
                      "is parity buffer)\n 0x0200:0F 00 00 00 0F 00"),
            HasSubstr("  Data mismatch: 00000008000000EE != 0000000800000008\n"),
            HasSubstr("  Mismatch at offset 1000 into buffer 3 (Expected: 0000000800000008, is "
                      "data buffer)\n"),
            HasSubstr(" Buffer[3] = "), Not(HasSubstr("into buffer 2"))));

  // The spoiling service is still in place, so the processor's own check has the same error to
  // find.
  test.cpu_verify = true;
  EXPECT_THAT(run(test, 1), HasSubstr("into buffer Result (Verify - Expected: 0000000F0000000F"));
  // A run that fails must give back its memory as well.
  EXPECT_EQ(XRRAM_Largest_Free(), 1024u);

  test.lockup = true;
  // Called directly, since run() expects a result and this call is to end in a lockup.
  EXPECT_THAT(locked_up_by([&] { DMA_SequenceTest(test); }), HasSubstr("LOCKUP_CLI_FORCED_LOCKUP"));
}

}  // namespace
