/*
 * Plays the host for tests of the command path, and stands in for the tasks that would normally
 * move a command along. A test makes a command with its own memory and hands it to accept, which
 * submits it, takes it from the queue and turns it into a request or completes it as refused.
 * Completed tags are collected in order, and error data lands in the buffer of the command that
 * the tag leads to.
 */
#include "tests/unit/parse/host_path_fixture.h"

#include <cstring>

#include "host/kernel/memory.h"
#include "project_ostrel/start.h"
#include "src/cli/command_groups.h"
#include "src/resource/memory.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/submit.h"
#include "src/tasks/io_path.h"
#include "tests/support/stack_state.h"

namespace {

constexpr uint64_t segment_size = 8 << 20;
constexpr uint32_t list_elements = 600;
// The completion hook is a plain function pointer and cannot capture the fixture, so it finds the
// current test's list through this pointer.
std::vector<uint32_t>* completed_tags;

}  // namespace

error_information HostPathTest::sent::answer() const {
  error_information result;
  std::memcpy(&result, error, sizeof result);
  return result;
}

bytes HostPathTest::sent::sense_data() const {
  // A command that has had no error written still has its zeroed buffer, so the length is 0 and
  // the result is empty.
  const error_information found = answer();
  return {found.sense, found.sense + found.sense_length};
}

HostPathTest::HostPathTest(const host::machine_options& options) : MachineTest(options) {
  reset_stack_state();
  segment_ = host::hand_out_memory(segment_size);
  EXPECT_TRUE(mem_use_segment(segment_, segment_size));
  EXPECT_EQ(MEM_Init(), 0u);

  completed_tags = &completed;
  host_service_table.HOST_complete_command = [](void*, uint32_t tag) {
    completed_tags->push_back(tag);
  };
  machine.find_command_buffer = [this](uint64_t tag, uint32_t kind) -> void* {
    // Tags are 4, 8, 12 and so on: tag 8 gives 8 / 4 - 1 = 1, the second command. The division
    // also drops the two low bits.
    sent& command = *sent_.at(tag / 4 - 1);
    return kind == command_error_buffer ? command.error : command.data.data();
  };
  OS_event_flags_create(&IoPathVars.parse_events, "PARSE");
  EXPECT_EQ(ciss_transport.initialise(), 0u);
  host_transport_select(transport_ciss);
  // Takes away what was printed during the start, so that a test sees only its own output.
  text();
}

HostPathTest::~HostPathTest() {
  for (auto& command : sent_) host::take_back_memory(command->list);
  machine.cut_power();
  host::take_back_memory(segment_);
}

HostPathTest::sent& HostPathTest::make(const bytes& cdb, size_t data_length) {
  sent& command = *sent_.emplace_back(std::make_unique<sent>());
  command.list = static_cast<CommandList_struct*>(host::hand_out_memory(
      offsetof(CommandList_struct, sg) + list_elements * sizeof(scatter_gather_element)));
  command.data.resize(data_length);
  command.list->tag = sent_.size() * 4;
  command.list->error_length = sizeof command.error;
  std::memcpy(command.list->cdb, cdb.data(), cdb.size());
  if (data_length) {
    const auto address = reinterpret_cast<uint64_t>(command.data.data());
    set_elements(command, {{address, static_cast<uint32_t>(data_length), 0}}, 1);
  }
  return command;
}

void HostPathTest::set_elements(sent& command, const std::vector<scatter_gather_element>& elements,
                                uint16_t total) {
  command.list->sg_count = static_cast<uint8_t>(elements.size());
  command.list->sg_total = total;
  // An empty vector may have no memory at all, and memcpy must not be given a null pointer.
  if (elements.empty()) return;
  std::memcpy(reinterpret_cast<uint8_t*>(command.list) + offsetof(CommandList_struct, sg),
              elements.data(), elements.size() * sizeof elements[0]);
}

lreq_struct* HostPathTest::accept(sent& command) {
  SubmitCissRequestNoByPass(command.list);
  // The record just submitted is expected at the front, so the queue must be empty when accept is
  // called. Only an accepted command is counted in cmds; a refused one has gone back to the host
  // by the time null is returned.
  ciss_cmd* record = IoPathVars.cmd_request_q.pop_front();
  if (lreq_struct* request = ciss_accept_command(*record)) {
    ++IoPathVars.cmds;
    return request;
  }
  if (record->bad_request) BadReq(*record);
  ciss_complete_command(*record);
  return nullptr;
}
