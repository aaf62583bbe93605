// The CISS transport: host commands in command lists, and the records that hold them.
#pragma once

#include <cstdint>

#include "src/tasks/intake/command_list.h"
#include "src/tasks/intake/host_transport.h"

extern const host_transport_row ciss_transport;

// Turns the command into a logical request. Null: the command has been answered, or `bad_request`
// says why it is refused; either way it is ready to be completed.
lreq_struct* ciss_accept_command(ciss_cmd& command);
// Refuses the command as invalid: tells the host where it went wrong, and the log.
void ciss_refuse_command(ciss_cmd& command, uint16_t code, uint32_t value, const char* text);

// The stack stops for good: what waits to be taken in and what still comes is answered with an
// error.
void ciss_refuse_commands_for_good();

// Whether the stack has a host command, not answered yet, for which `test(list)` is true. The test
// runs under a spin lock.
bool ciss_search_commands(bool (*test)(const CommandList_struct& list, const void* context),
                          const void* context);
template <class Test>
bool ciss_holds_command(const Test& test) {
  return ciss_search_commands(
      [](const CommandList_struct& list, const void* context) {
        return (*static_cast<const Test*>(context))(list);
      },
      &test);
}

// Whether the stack still has one for the same unit that came before this command. The bypass may
// have another that it has not handed back.
bool ciss_holds_older_command(const ciss_cmd& command);

// For commands without a logical request.
host_object host_object_of(ciss_cmd& command);

// Gives a command with bad-request flags the command status and sense data that they stand for.
void BadReq(ciss_cmd& command);
// Writes error information, if any, and returns the command to the host.
void ciss_complete_command(ciss_cmd& command);
// Only the return: the command list is the host's again.
void ciss_hand_back(uint64_t tag);
