// The software bypass: a read or write that lies on one drive and needs no parity goes there at
// once, on the host's thread, without a logical request.
#pragma once

struct CommandList_struct;  // src/tasks/intake/command_list.h
struct preq_struct;         // src/resource/preq.h

// True: the bypass has the command, and may have completed it already.
[[nodiscard]] bool bypass_submit(CommandList_struct& command);
// Answers the host; a command that failed goes the ordinary way instead.
void complete_bypass_request(preq_struct& request);
