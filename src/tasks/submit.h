// How host commands enter the stack.
#pragma once

#include <cstdint>

struct CommandList_struct;

void SubmitCissRequest(CommandList_struct* command, uint64_t ignored, uint64_t completion1,
                       uint64_t completion2);
void SubmitCissRequestNoByPass(CommandList_struct* command);
