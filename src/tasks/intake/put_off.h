// Some commands need all drives: they save the configuration, set the drives up anew, or bring all
// of the host's I/O to rest. One sick disk would have them hold everybody up. So each is put off
// until all drives have answered a question and the MANAGEMENT task has nothing to do, for 80
// seconds at most. A drive that hasn't answered once by then is given up, unless a unit needs it,
// and beside one that answers slowly, or that the event task still sets up, a scan is refused. The
// commands keep their order; all others go on. A shutdown ends the waiting, and a reset of all
// drives has the commands fail. All of this is for the PARSE task.
#pragma once

struct lreq_struct;

// For a request that isn't for a unit. True: it comes back from take_put_off_command.
[[nodiscard, gnu::noinline]] bool put_off(lreq_struct& request);
bool has_put_off_commands();
// The next one whose time has come, or null.
lreq_struct* take_put_off_command();
// Once that has ended.
void begin_next_wait();
// The next one, whether its time has come or not.
lreq_struct* take_put_off_command_back();
// For the command that was taken last, if it scans the devices. Each drive gets some 35 commands
// then, and all units rest: for half a minute or more if a drive takes over a second for each.
bool scan_would_take_long();
