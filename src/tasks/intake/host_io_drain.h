// Brings the host's I/O to rest before something changes that its commands rely on: the units, the
// drives, the power.
#pragma once

#include <cstdint>

#include "src/core/bypass/bypass.h"
#include "src/tasks/intake/rest_limit.h"

struct lreq_struct;

enum class cached_writes : uint8_t { keep, flush };

// For handlers, which keep the PARSE task from taking in further commands. While one exists that is
// at rest, no host command is under way but `own`, which may be null: neither in the ordinary way
// nor on the bypass, nor as the second try of what failed there. Only the host's commands to
// physical devices go on, and those of exclude_from_outstanding: waits for an event or a firmware's
// state, diagnostics, and resets of units that wait.
class host_io_drain {
 public:
  host_io_drain(const lreq_struct* own, cached_writes cached, const rest_limit& limit = {});
  // False: the limit was over first, and the handler has to give up.
  bool is_at_rest() const { return at_rest_; }
  // With cached_writes::flush: the cache could write everything, too.
  bool is_complete() const { return complete_; }

 private:
  bypass_pause no_new_commands_;
  bool complete_;
  bool at_rest_;
};

// For a reset of everything: once it is answered, the host may take back the memory of all earlier
// commands to units. Ends them all; those that no drain waits for go on. False: it takes too long.
bool end_host_commands(const lreq_struct* own);
