// The embedded diagnostics: lists of tests that the host has queued.
#pragma once

// Runs them. In the background task only.
void diags_run_queue();
// There is a list to run.
bool diags_queue_ready();
