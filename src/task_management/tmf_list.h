// What the rest of this room needs of the list of outstanding functions.
#pragma once

#include "src/task_management/task_management.h"

// What the host is told of a message that failed: the offending field is its opcode.
constexpr uint16_t message_request_failed = 0x1801;

// For a function that could not be sent; `entry` may be null. False: the entry has been finished
// meanwhile, and its request with it.
[[nodiscard]] bool tmf_withdraw(tmf_entry* entry, uint32_t device, tmf_type type);

void tmf_list_show(uint32_t argc, char** argv);
