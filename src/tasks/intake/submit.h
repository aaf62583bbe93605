// How host commands enter the stack: on any thread of the host's, several at once.
#pragma once

#include <cstdint>

struct CommandList_struct;

void SubmitCissRequest(CommandList_struct* command, uint64_t ignored, uint64_t completion1,
                       uint64_t completion2);
// Queues the command for the PARSE task.
void SubmitCissRequestNoByPass(CommandList_struct* command);

// 1: reads and writes of suitable units go straight to their drive. Off in crash mode.
extern uint8_t sw_bypass_enabled;

void print_bypass_counts(bool clear);
