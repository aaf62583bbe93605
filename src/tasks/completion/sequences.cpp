// Operations of several steps, such as the reads and then the writes of a parity update. Each
// request of a step names the first request of the next one, the head, as its `sequence`; the head
// counts them in `sequence_count`. A request that is its own sequence owes an unlock of the stripe
// instead.
#include "project_ostrel/locks.h"
#include "src/base/intrusive.h"
#include "src/cli/print/debug_print.h"
#include "src/core/queues/schedule.h"
#include "src/core/read_write_cdb.h"
#include "src/core/stripe_locks/stripe_lock.h"
#include "src/tasks/completion/physical_completion.h"
#include "src/tasks/runtime/lockup.h"

namespace {

using request_chain = intrusive_queue<preq_struct, &preq_struct::next_request>;

void pay_unlock(const preq_struct& request) {
  unlock_stripe(unit_number_of(request), request.stripe_index);
}

void report_to_head(const preq_struct& member, preq_struct& head) {
  const uint16_t move_status = member.wcxc_transfer_status.status;
  if (member.driver_status == 0 && move_status == 0) return;
  stack_lock_guard lock;
  fold_physical_status(member);
  if (has_failed(member)) mark_not_sent(head);
  head.wcxc_transfer_status.status |= move_status;
}

[[noreturn]] void refuse_to_resequence(const char* complaint) {
  debug_printf(0, "FAILED: RPWF: %s\n", complaint);
  lock_up(LOCKUP_REQ_INVALID_PHYSICAL_OP, {"resequence_parity_writes_first", "complete", __LINE__});
}

// A read that the parity needed has failed. The ERROR task makes the parity anew, and only then do
// the data writes go. Returns the parity writes.
preq_struct* resequence_parity_writes_first(preq_struct& head) {
  request_chain parity_writes = {};
  request_chain data_writes = {};
  head.operation_type = DISK_OPERATION;
  for (preq_struct& write : request_chain{&head}) {
    const uint8_t operation = write.operation_type;
    if (!is_drive_write(write) || (operation != DISK_OPERATION && operation < RECOVER_OPERATION)) {
      refuse_to_resequence("Unanticipated operation type found in sequence!");
    }
    (write.drive == write.parity_drive ? parity_writes : data_writes).push_back(write);
  }
  if (parity_writes.empty() || data_writes.empty()) {
    refuse_to_resequence("Didn't find both parity & data writes!!");
  }

  preq_struct& first_data_write = *data_writes.head;
  first_data_write.sequence_count = 0;
  first_data_write.code.stripe_operation = 0;
  for (preq_struct& write : parity_writes) {
    if (write.sequence == &write) pay_unlock(write);  // the data writes keep the stripe locked
    write.sequence = &first_data_write;
    write.operation_type = RECOVER_OPERATION;
    first_data_write.sequence_count++;
  }
  return parity_writes.head;
}

// False: the step that the head begins can't be taken.
bool start_next_step(const preq_struct& last_member, preq_struct& head) {
  if (const uint16_t move_status = head.wcxc_transfer_status.status) {
    debug_printf(0, "DMA operation failed: preq=%08p sequence=%08p; type=%08X  status=%04X\n",
                 &last_member, &head, request_type_of(last_member), move_status);
    head.driver_status = FATAL_ERROR;
  }
  if (has_failed(head)) return false;
  if (head.operation_type == RECOVER_OPERATION_POTENTIAL) {
    head.driver_status = RETRY | FATAL_ERROR;
    fold_physical_status(head);
    return false;
  }
  const bool parity_first = head.operation_type == RECOVER_OPERATION;
  schedule_physical_requests(parity_first ? resequence_parity_writes_first(head) : &head);
  return true;
}

void dma_step_done(void* context) {
  auto& request = *static_cast<preq_struct*>(context);
  if (dma_sequence_complete(request)) queue_physical_completion(request);
}

// A request can't be given up while data moves in its buffer. True: the end of that move takes the
// last member up again, to fail the rest of the chain.
bool wait_for_data_of(preq_struct& moving, preq_struct& last_member) {
  stack_lock_guard lock;
  dma_xfer_status& record = moving.wcxc_transfer_status;
  if (record.sequence_count == 0) return false;
  last_member.sequence = &moving;
  moving.sequence_count = 1;
  moving.driver_status = FATAL_ERROR;
  continue_after_dma(record, dma_step_done, last_member);
  return true;
}

bool fail_next_step(preq_struct& last_member, preq_struct& head) {
  for (preq_struct& request : request_chain{&head}) {
    if (wait_for_data_of(request, last_member)) return false;
    mark_not_sent(request);
    physical_post_process(request);
  }
  return true;
}

[[gnu::noinline]] bool end_member_of_step(preq_struct& member, preq_struct& head) {
  report_to_head(member, head);
  if (OS_atomic_decrement(&head.sequence_count) != 0) return true;
  return start_next_step(member, head) || fail_next_step(member, head);
}

}  // namespace

bool dma_sequence_complete(preq_struct& request) {
  if (request.sequence != &request) return end_member_of_step(request, *request.sequence);
  pay_unlock(request);
  return true;
}
