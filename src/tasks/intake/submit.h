// How host commands enter the stack: on any thread of the host's, several at once.
#pragma once

#include <cstdint>

struct CommandList_struct;

void SubmitCissRequest(CommandList_struct* command, uint64_t ignored, uint64_t completion1,
                       uint64_t completion2);
// Queues the command for the PARSE task.
void SubmitCissRequestNoByPass(CommandList_struct* command);
// Queues a command that the bypass had and couldn't serve. It goes before those in the queue.
void submit_second_try(CommandList_struct& command);
