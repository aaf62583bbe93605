// What becomes of a request that its drive has failed: the drive gets another try, or the unit's
// redundancy serves the request and repairs the block, or the drive goes.
#pragma once

#include <cstdint>

#include "src/resource/preq.h"

inline bool is_host_io(const preq_struct& request) {
  return request.code.originator_code == ORIG_HOST_IO;
}

// An error that the drive reports itself is an answer. Nor is there one to wait for if the request
// was never sent, since its member is missing.
inline bool was_not_answered(const preq_struct& failed) {
  return failed.iop_error != SMGR_ERR_NOT_SENT && failed.iop_error != SMGR_ERR_COMPLETION;
}

enum class progress : uint8_t {
  done,
  postponed,   // somebody else holds blocks that it needs, and may need this task to get on
  sent_again,  // the caller sends it, and the task doesn't wait for its drive
};

// For the ERROR tasks, under the stack lock, which it leaves while it waits. `driver_status` is the
// outcome if the result is `done`.
progress resolve_failed_request(preq_struct& request);
