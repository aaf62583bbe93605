// The pools on the debug command line.
#include "src/cli/command_groups.h"
#include "src/cli/command_line.h"
#include "src/cli/globals.h"
#include "src/resource/leak_test.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/rom_layout.h"
#include "src/resource/xrram.h"
#include "tests/support/pool_fixture.h"

using testing::HasSubstr;
using testing::Not;

// Runs debug commands on small pools and compares the text they print with the state of the pools.
// run hands a command its words and returns what it printed; show_struct sends an address through
// the show group by the same route. Output gathers in text(), and reading it also empties it, so a
// read before a command drops what came earlier. The expected counts include 21 logical and 64
// physical requests that are already taken when a test begins.
class DisplayTest : public PoolTest {
 protected:
  DisplayTest() : PoolTest(simulated(), true) { cli_command_running = true; }
  ~DisplayTest() override { cli_command_running = false; }

  std::string run(cli_handler command, std::vector<std::string> words = {}) {
    // The words belong to this call, so the pointers into them stay valid and writable while the
    // command runs. The command's own name is not among them.
    std::vector<char*> argv;
    for (std::string& word : words) argv.push_back(word.data());
    text();
    command(static_cast<uint32_t>(argv.size()), argv.data());
    return text();
  }
  std::string show_struct(const char* what, const std::string& address) {
    return run([](uint32_t argc, char** argv) { cli_group_dispatch("show", argc, argv); },
               {what, address});
  }
  static std::string address_of(const void* record) {
    return std::to_string(reinterpret_cast<uintptr_t>(record));
  }
};

TEST_F(DisplayTest, ThePoolTableHasARowForEachPool) {
  xrram_node* node;
  // 24 sectors of 512 bytes are the 12 KiB in use, and the other 500 KiB are one piece.
  // Percentages are cut off, not rounded: 21 of 64 is 32.8 and shows as 32.
  XRRAM_Alloc(24, &node, 1);
  mem_show_pool_info();
  EXPECT_THAT(text(), HasSubstr("LPRAM         0        0        0    0%, frags=0\n"
                                "SHRAM      4092        0     4092    0%, frags=0\n"
                                "XRRAM       512       12      500    2%, large=500KiB\n"
                                "LREQS        64       21       43   32%, frags=0\n"
                                "PREQS       196       64      132   32%, frags=0\n"
                                "deferred_free_lpram_head = 0x0000000000000000\n"
                                "CLI Cmd List element_size=40 available=415 slots_used=3 stalls=0 "
                                "nulls=0\n\n"));
}

TEST_F(DisplayTest, OnlyRecordsOfThePoolsAreShown) {
  // A proper record outside the pool must be refused just like the bare number 0x10; zero gets a
  // message of its own.
  lreq_struct stray = {};
  const std::string usage = " Usage: show lreq_struct <address of logical request>\n";
  EXPECT_THAT(show_struct("lreq_struct", address_of(&stray)), HasSubstr(usage));
  EXPECT_THAT(show_struct("lreq_struct", "0x10"), HasSubstr(usage));
  EXPECT_THAT(show_struct("lreq_struct", "0"), HasSubstr("ptr is NULL\n"));
  EXPECT_THAT(show_struct("lreq_struct", address_of(&lreq_pool_records()[5])),
              HasSubstr("Logical request 0"));
  EXPECT_THAT(run(cli_show_preq_struct, {address_of(&stray)}),
              HasSubstr(" Usage: show preq_struct <address of physical request>\n"));
  preq_struct& request = preq_pool_records()[5];
  request.code.originator_code = ORIG_RIS_REQUEST;
  const std::string shown = run(cli_show_preq_struct, {address_of(&request)});
  EXPECT_THAT(shown, HasSubstr("CLI print physical\nPhysical Request: 0"));
  EXPECT_THAT(shown, HasSubstr("ORIG_RIS_REQUEST\n"));
  EXPECT_THAT(shown, HasSubstr("next.free or next.wait_dma"));
  EXPECT_THAT(shown, HasSubstr("KCQ=0:FF:FF\n"));
}

TEST_F(DisplayTest, RequestPoolsAreListed) {
  EXPECT_THAT(run(cli_show_lreq_pool), HasSubstr("Allocated: 21\nFree: 43\n"));
  const std::string physicals = run(cli_show_preq_pool);
  EXPECT_THAT(physicals, HasSubstr("Physical Request Pool (size=196)\n"));
  EXPECT_THAT(physicals, HasSubstr("Allocated: 64\nFree: 132\n"));
}

TEST_F(DisplayTest, ListsThatDontMatchTheirBlocksAreReported) {
  lreq_struct* const request = lreq_alloc();
  request->request_type = req_unit;
  // Two blocks are 1024 bytes, which 1000 + 24 match. Setting the second length to 0 below leaves
  // 1000, and the request counts as an error.
  request->block_count = 2;
  request->transfer.sg = request->transfer.simple_array;
  request->transfer.sg_count = 2;
  request->transfer.simple_array[0].length = 1000;
  request->transfer.simple_array[1].length = 24;
  // Of the 22 requests in use, this one is analyzed and the 21 taken beforehand are skipped.
  const std::string summary = "Logicals Qualified (analyzed + skipped)=22 (1 + 21).  Errors=";
  const auto checked = [this] {
    text();
    check_sg_data(0);
    return text();
  };
  EXPECT_EQ(checked(), summary + "0.\n");
  request->transfer.simple_array[1].length = 0;
  EXPECT_THAT(checked(), testing::AllOf(HasSubstr("check_sg_data() error LREQ=0"),
                                        testing::EndsWith(summary + "1.\n")));
}

TEST_F(DisplayTest, TheGlobalsCountEveryFreeRequest) {
  // A trip out and back in each pool must leave the free counts at 43 and 132.
  lreq_free(lreq_alloc());
  preq_free(preq_alloc());
  const std::string globals = run(cli_show_globals);
  EXPECT_THAT(globals, HasSubstr("  logical_list_index               = 0x0000002B = 43 "));
  EXPECT_THAT(globals, HasSubstr("  physicals_for_alloc_remaining    = 0x00000084 = 132 "));
}

TEST_F(DisplayTest, TheTransferHeapIsShownAndChecked) {
  xrram_node* node[3];
  for (auto& each : node) XRRAM_Alloc(8, &each, 1);
  // Freeing the middle block leaves two busy ones of 8 sectors, together 8192 bytes. The four
  // descriptors fit these two, the gap between them and the rest of the heap.
  XRRAM_Free(node[1]);
  const std::string all = run(cli_show_xrram_pool);
  EXPECT_THAT(all, HasSubstr("Total free XRRAM:     516096 bytes,     1008 sect, 124 desc\n"
                             "Total busy XRRAM:       8192 bytes,       16 sect, 4 desc\n"
                             "Total XRRAM pool:     524288 bytes,     1024 sect, 128 desc\n"));
  EXPECT_THAT(all, Not(HasSubstr("***")));
  node[0]->end--;
  EXPECT_THAT(run(cli_show_xrram_pool, {"2"}), HasSubstr("inconsistent end_addr!\n"));
  // Undoes the damage, so that later work on the heap finds this block consistent.
  node[0]->end++;
}

TEST_F(DisplayTest, TheRomTableIsEmpty) {
  EXPECT_THAT(run(cli_show_rom_table), testing::EndsWith("  ---  ----------  ----------\n"));
  EXPECT_THAT(run(cli_show_rlot), HasSubstr("RLOT_num_items"));
}

TEST_F(DisplayTest, TheLeakTestGivesEverythingBack) {
  const uint32_t logicals = lreq_free_count();
  const uint32_t physicals = preq_free_count();
  std::string output;
  int served = 0;
  start(task_BKGND, [&] { output = run(cli_test_leak_memory, {"all", "length=2"}); });
  start(task_PARSE, [&] {
    OS_thread_sleep(50);  // everything is taken
    lreq_free(lreq_alloc());
    served++;
  });
  OS_thread_sleep(100);
  // The other task asked at 50 and still waits, since the leak test holds the requests; it is
  // served once they come back.
  EXPECT_EQ(served, 0);
  join();
  EXPECT_EQ(served, 1);
  EXPECT_THAT(output, HasSubstr("LREQS        64       64        0  100%, frags=0\n"));
  EXPECT_THAT(output, HasSubstr("XRRAM       512      512        0  100%, large=0KiB\n"));
  EXPECT_THAT(output, HasSubstr(" Setting elevate background priority to false\n"));
  EXPECT_EQ(lreq_free_count(), logicals);
  EXPECT_EQ(preq_free_count(), physicals);
  // 1024 sectors in one piece show that the blocks were merged again, which a count of free
  // sectors would not. The 32 MiB block asks the same of LPRAM.
  EXPECT_EQ(XRRAM_Largest_Free(), 1024u);
  EXPECT_NE(__mem_alloc(LPRAM, false, 32 << 20), nullptr);
}
