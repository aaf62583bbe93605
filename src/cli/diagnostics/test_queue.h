// The embedded diagnostics: lists of tests that the host has queued.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/diagnostics/results.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

// The host's lists consist of these.
struct diag_test_entry {
  uint8_t test_id;
  uint8_t resvd0;
  le16 sub_test_id;  // a bit for each sub-test
  le32 iteration;
};
static_assert(sizeof(diag_test_entry) == 8);
FIELD_TABLE(diag_test_entry, FIELD(test_id).suffix(diags_test_id_formatter), FIELD(resvd0),
            FIELD(sub_test_id), FIELD(iteration));

// Keeps the request until its list has run.
handler_result diags_queue_execute(lreq_struct& request);

// Runs the queued lists, unless the background task, which calls it, has to rest.
void diags_run_queue();

// For tests and debug commands that take long, between two passes and about once a second: others
// may need the background task to rest, and wait for that. False: the stack stops or goes to sleep,
// and the caller has to end.
bool diags_may_go_on();
// The same; the result of a test that has to end tells so.
bool diags_may_go_on(diag_result& result);
