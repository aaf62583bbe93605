// The debug commands that belong to no other room.
#pragma once

// The periodic statistics line, when it is due.
void cli_bump_stats();
