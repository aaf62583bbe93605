// How host commands enter the stack: on any thread of the host's, several at once.
#pragma once

#include <cstdint>

struct CommandList_struct;
struct preq_struct;  // src/resource/preq.h

void SubmitCissRequest(CommandList_struct* command, uint64_t ignored, uint64_t completion1,
                       uint64_t completion2);
// Queues the command for the PARSE task.
void SubmitCissRequestNoByPass(CommandList_struct* command);
// Queues a command that the bypass had and couldn't serve. It goes before those in the queue.
void submit_second_try(CommandList_struct& command);
// The request serves a command that the bypass has tried before.
bool is_second_try(const preq_struct& request);
