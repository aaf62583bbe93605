// Some commands bring all of the host's I/O to rest, and would hold everybody up for as long as one
// sick disk keeps a command. So they are put off until the drives have ended the host's commands
// that they have now, for a minute at most. Whatever isn't for a unit keeps its place behind them.
// All of this is for the PARSE task.
#pragma once

struct lreq_struct;

// For a request that isn't for a unit. True: it comes back from take_put_off_command.
[[nodiscard, gnu::noinline]] bool put_off(lreq_struct& request);
bool has_put_off_commands();
// The next one whose time has come, or null.
lreq_struct* take_put_off_command();
