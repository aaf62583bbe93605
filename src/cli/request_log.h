// The log of completed logical requests.
#pragma once

struct lreq_struct;

// Called while lrequest_log_enabled of IoPathVars is set.
void log_lreq(const lreq_struct& request);
