// What the host is told of a physical request that did not end well.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

// Folds the status into the logical request. The host's own command to a device also gets the
// device's status and sense data.
void passthru_error_info(const preq_struct& request);

void cli_set_verbose_tseer_output(uint32_t argc, char** argv);
