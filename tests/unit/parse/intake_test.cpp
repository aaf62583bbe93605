// How host commands are taken in: queue, order, shortage.
#include "src/tasks/intake/intake.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/resource/alloc_waiters.h"
#include "src/tasks/completion/logical_completion.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/parse_task.h"
#include "src/tasks/intake/submit.h"
#include "src/tasks/io_path.h"
#include "tests/unit/parse/host_path_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Six zero bytes; opcode 0 is TEST UNIT READY, which needs no data.
const bytes test_unit_ready(6);
// The same command with its last byte set, by which the accept hook of a test below tells the
// requests it has to hold.
const bytes held = {0, 0, 0, 0, 0, 1};

class IntakeTest : public HostPathTest {
 protected:
  void submit(const bytes& cdb) { SubmitCissRequest(make(cdb).list, 0, 0, 0); }

  // The intake runs beside the test until it has nothing left to do.
  void start_intake() {
    machine.spawn("PARSE", [this] { machine.call_stack(parse_host_commands); });
  }
};

TEST_F(IntakeTest, WithoutARecordTheHostIsTold) {
  // Uses up every record without running the intake, so nothing completes yet. The next command is
  // then answered during its submission, with bit 1 in its tag for the error.
  for (uint32_t i = 0; i < ciss_cmd_count; i++) submit(test_unit_ready);
  EXPECT_THAT(completed, IsEmpty());
  sent& late = make(test_unit_ready);
  SubmitCissRequest(late.list, 0, 0, 0);
  EXPECT_THAT(completed, ElementsAre((ciss_cmd_count + 1) * 4 + 2));
  EXPECT_EQ(late.answer().command_status, command_no_record);

  parse_host_commands();
  // The refused command is already among the completed ones, which makes one more than there are
  // records. That a further command gets through shows that the records have come back.
  EXPECT_EQ(completed.size(), ciss_cmd_count + 1);
  submit(test_unit_ready);
  parse_host_commands();
  EXPECT_EQ(completed.size(), ciss_cmd_count + 2);
}

TEST_F(IntakeTest, TheNextCommandMayTakeARecordAtOnce) {
  static CommandList_struct* next;
  static decltype(os_services::OS_spin_lock_release) release;
  lreq_struct* request = accept(make(test_unit_ready));
  next = make(test_unit_ready).list;
  // Submits the next command at the very moment the lock of the record list is let go, when the
  // record just freed can be taken again. The variable is cleared before the submission, which
  // takes and releases locks itself and would otherwise start another one. If completion still
  // read the freed record, the host would get tag 8 instead of 4.
  release = std::exchange(os_service_table.OS_spin_lock_release, [](spin_lock* lock) {
    release(lock);
    const bool record_freed = lock == &IoPathVars.cmd_list_spin_lock && next;
    if (record_freed) SubmitCissRequestNoByPass(std::exchange(next, nullptr));
  });
  logical_request_complete(request);
  os_service_table.OS_spin_lock_release = release;
  EXPECT_THAT(completed, ElementsAre(4));
}

TEST_F(IntakeTest, SomeRequestsAreLeftToOthers) {
  std::vector<lreq_struct*> taken;
  while (lreq_free_count() > most_requests_left_to_others + 6) taken.push_back(lreq_alloc());
  submit(test_unit_ready);
  submit(test_unit_ready);
  // The wait has a timeout of only 1 and must succeed, so the event has to be set already: by the
  // submissions the first time, by the release of a request the second time.
  const auto sleep_and_go_on = [] {
    uint32_t seen;
    EXPECT_EQ(OS_event_flags_get(&IoPathVars.parse_events, event_parse, event_wait, &seen, 1), 0u);
    parse_host_commands();
  };
  sleep_and_go_on();
  EXPECT_THAT(completed, IsEmpty());
  EXPECT_GT(alloc_logical_stall_c2, 0u);

  // One request more than the reserve is enough for both commands, because the first gives it back
  // before the second needs it.
  lreq_free(taken.back());
  sleep_and_go_on();
  EXPECT_THAT(completed, ElementsAre(4, 8));
}

TEST_F(IntakeTest, ARequestThatIsReleasedBeforeTheIntakeSleepsIsNotMissed) {
  static lreq_struct* taken;
  static decltype(os_services::OS_atomic_exchange) exchange;
  while (lreq_free_count() > most_requests_left_to_others + 6) taken = lreq_alloc();
  submit(test_unit_ready);
  // Releases a request just before the flag that shows the intake as awake is cleared. The intake
  // has by then found no request, and whoever releases one still sees it running, so it has to
  // look again after clearing the flag. A single call must therefore complete the command.
  exchange = std::exchange(
      os_service_table.OS_atomic_exchange, [](volatile uint32_t* word, uint32_t value) {
        const bool goes_to_sleep = word == IoPathVars.parse_task_triggered.word() && value == 0;
        if (goes_to_sleep) lreq_free(std::exchange(taken, nullptr));
        return exchange(word, value);
      });
  parse_host_commands();
  os_service_table.OS_atomic_exchange = exchange;
  EXPECT_THAT(completed, ElementsAre(4));
}

TEST_F(IntakeTest, WithALimitItWaitsForAShareOfTheOutstandingCommands) {
  struct row {
    uint32_t limit;
    uint32_t outstanding;
    uint32_t awaited;  // completions; 0: none
  };
  // Below a limit of 40 there is no wait, even with 60 outstanding. At 40, exactly 40 outstanding
  // are still allowed, while 41 make the intake wait for 5 completions. The share does not grow in
  // step with the limit: at 400 it is 20, not 50.
  for (const row& expected : {row{39, 60, 0}, row{40, 40, 0}, row{40, 41, 5}, row{400, 500, 20}}) {
    SCOPED_TRACE(expected.limit);
    IoPathVars.max_lreqs_to_submit = expected.limit;
    IoPathVars.logical_io_submitted = expected.outstanding;
    IoPathVars.logical_io_completed = 0;
    submit(test_unit_ready);
    start_intake();
    uint32_t completions = 0;
    host_object completed_one = {};
    // Completes one command at a time, and only while the intake says that it is waiting, so the
    // number counted is exactly what it waited for.
    while (IoPathVars.parse_task_triggered) {
      OS_thread_relinquish();
      if (!IoPathVars.parse_suspend_reqs) continue;
      complete_host_request(completed_one);
      completions++;
    }
    machine.join_spawned();
    EXPECT_EQ(completions, expected.awaited);
  }
}

TEST_F(IntakeTest, ARequestThatMustWaitHoldsBackLaterOnes) {
  static std::vector<lreq_struct*> waiting;
  waiting.clear();
  // A nonzero sequence count keeps a request from going on. The hook sets it before the intake
  // gets the request back, so there is no moment at which a held one could slip through.
  IoPathVars.transport.accept = [](ciss_cmd& command) {
    lreq_struct* request = ciss_accept_command(command);
    if (request->CmdCdb[5]) {
      request->Cache_XOR_Status.sequence_count = 1;
      waiting.push_back(request);
    }
    return request;
  };
  submit(test_unit_ready);
  submit(held);
  submit(test_unit_ready);
  submit(held);
  submit(test_unit_ready);
  start_intake();
  OS_thread_sleep(10);
  EXPECT_THAT(completed, ElementsAre(4));
  // Tag 8 goes on and lets 12 follow, but 16 is held too and keeps 20 back.
  OS_atomic_exchange(&waiting[0]->Cache_XOR_Status.sequence_count, 0);
  OS_thread_sleep(10);
  EXPECT_THAT(completed, ElementsAre(4, 8, 12));
  // The status is set before the count drops to 0, since the intake may go on at once. The error
  // shows as bit 1 in the tag: 16 + 2 = 18.
  waiting[1]->status = SMGR_ERR_COMPLETION;
  OS_atomic_exchange(&waiting[1]->Cache_XOR_Status.sequence_count, 0);
  machine.join_spawned();
  EXPECT_THAT(completed, ElementsAre(4, 8, 12, 18, 20));
}

TEST_F(IntakeTest, QuietMeansNoOtherCommandIsOutstanding) {
  lreq_struct* own = accept(make(test_unit_ready));
  // Three commands are outstanding and complete one by one. If the caller's own request is among
  // them, the wait must end with one left, or it would wait for itself; if it is not counted, all
  // three must be done.
  for (const bool counted : {true, false}) {
    own->host_object.io_not_counted = !counted;
    IoPathVars.logical_io_submitted = 3;
    IoPathVars.logical_io_completed = 0;
    machine.spawn("drives", [] {
      for (int i = 0; i < 3; i++) {
        OS_thread_sleep(10);
        OS_atomic_increment(&IoPathVars.logical_io_completed);
      }
    });
    quiesce_logical_io(own, false);
    EXPECT_EQ(outstanding_logical_io(), counted ? 1u : 0u);
    // The last completion may come after the wait has ended, and must not fall into the next pass,
    // which resets the counts.
    machine.join_spawned();
  }
}

// Whoever has everybody rest gives up before the host does.
TEST_F(IntakeTest, AWaitForACommandThatNeverEndsIsGivenUp) {
  IoPathVars.logical_io_submitted = 1;
  const uint32_t begun = OS_time_get();
  EXPECT_FALSE(quiesce_logical_io(nullptr, false));
  EXPECT_NEAR(OS_time_get() - begun, 5 * ticks_per_minute, 10);
  EXPECT_THAT(text(), testing::HasSubstr("Gave up after all units have rested for 5 minutes"));
  IoPathVars.logical_io_submitted = 0;
}

TEST_F(IntakeTest, AfterALockupOnlyTheCommandLineIsServed) {
  submit(test_unit_ready);
  sent& line = make({0x27, 0, 0, 0, 0, 0, 0x6A}, 16);
  // Thirteen characters and the terminating zero.
  std::copy_n("//still there", 14, line.data.begin());
  SubmitCissRequest(line.list, 0, 0, 0);
  submit(test_unit_ready);
  text();

  parse_after_lockup();
  EXPECT_THAT(completed, IsEmpty()) << "the PARSE task gets its chance";
  // Several calls serve only tag 8. The commands around it are passed over but stay queued, in
  // order, until the normal intake runs and completes 4 and 12.
  parse_after_lockup();
  parse_after_lockup();
  EXPECT_THAT(completed, ElementsAre(8));
  EXPECT_THAT(text(), testing::HasSubstr("//still there\n"));

  parse_host_commands();
  EXPECT_THAT(completed, ElementsAre(8, 4, 12));
}

TEST_F(IntakeTest, ATransportShutsDownOnceItsCommandsAreComplete) {
  lreq_struct* request = accept(make(test_unit_ready));
  // The command must be counted as taken and as submitted, because its completion is what brings
  // the shutdown from 1, still busy, to 0. After that, new commands are answered as invalid.
  IoPathVars.cmds = 1;
  IoPathVars.logical_io_submitted = 1;
  EXPECT_EQ(host_transport_shutdown(), 1u);
  logical_request_complete(request);
  EXPECT_EQ(host_transport_shutdown(), 0u);

  sent& late = make(test_unit_ready);
  SubmitCissRequest(late.list, 0, 0, 0);
  parse_host_commands();
  EXPECT_EQ(late.answer().command_status, command_invalid);
}

TEST_F(IntakeTest, DiagnosticsMayHaveCommandsCompletedUnseen) {
  const bytes read_10 = {0x28};
  IoPathVars.diags_options = diags_complete_reads;
  submit(read_10);
  submit({0xEE});
  parse_host_commands();
  // The read is completed without an error and never reaches a unit, whereas the unknown opcode is
  // still refused, hence 8 + 2. With the second option even that one completes cleanly, and during
  // its submission: the intake is not run again.
  EXPECT_THAT(completed, ElementsAre(4, 8 + 2));
  IoPathVars.diags_options = diags_complete_everything;
  submit({0xEE});
  EXPECT_THAT(completed, ElementsAre(4, 10, 12));
}

TEST_F(IntakeTest, TheConfigurationTableFollowsTheHost) {
  for (const bool supported : {false, true}) {
    // The first flip takes the request bit away and the second brings it back. Setting up again
    // without a change prints nothing.
    cfg_table->host_request ^= 0x100;
    ciss_setup_cfg_table();
    EXPECT_THAT(lines(),
                ElementsAre(testing::EndsWith(supported ? "support enabled" : "disabled")));
    EXPECT_EQ(cfg_table->active_transport, supported ? 0x100 : 0);
    ciss_setup_cfg_table();
    EXPECT_THAT(lines(), IsEmpty());
  }
}

TEST_F(IntakeTest, ASettingAddsATransportToTheConfigurationTable) {
  local_nvram_image.hal.more_nvram_flags = more_nvram_flag_tseer;
  ciss_fill_cfg_table();
  EXPECT_EQ(cfg_table->transports_supported, 0x86000162);
  // The image is global and would carry the setting into later tests.
  local_nvram_image.hal.more_nvram_flags = 0;
}

}  // namespace
