// Makes one flush out of a dirty line and those that follow it. The caller holds the stack lock.
#pragma once

#include <cstdint>

struct lreq_struct;

// Fills the request in, all but the list of a write, and puts its lines, which are in
// flush_line_list, under flush. False when the flush was abandoned to let it grow: the request is
// then as good as before.
bool build_flush(lreq_struct& request, uint32_t line);

// The real line with the unit's next line number, or no_line.
uint32_t following_line(uint32_t line);
