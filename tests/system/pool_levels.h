// How full the stack's pools are, as its debug command line tells.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "host/driver/controller.h"

struct pool_levels {
  // None when the stack gives no answer.
  static std::optional<pool_levels> of(host::Controller& life);

  // What the pools lack of these levels once the background rests; empty when nothing.
  std::string missing_from(host::Controller& life) const;

  std::map<std::string, uint64_t> available;
};
