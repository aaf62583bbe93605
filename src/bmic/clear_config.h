// Returns the controller to an unconfigured state.
#pragma once

#include <cstdint>

#include "src/base/byte_order.h"
#include "src/cli/print/field_desc.h"
#include "src/parse/command_handler.h"

enum clear_action : uint32_t {
  clear_units = 0x01,        // all of them, and then the same as clear_metadata
  clear_metadata = 0x02,     // of every free drive that isn't exposed to the host
  clear_local_nvram = 0x04,  // back to the factory's settings
  clear_after_look = 0x10,   // a single drive is searched for a configuration first
};
// Whoever gives the number of a drive means that one alone: only its metadata is cleared. As no
// unit is deleted then, clear_units without clear_metadata is refused beside a number.
constexpr uint32_t clear_every_drive = 0xFFFFFFFF;

struct clear_parameters {
  le32 action_bits;  // clear_action
  le32 drive;
};
static_assert(sizeof(clear_parameters) == 8);
FIELD_TABLE(clear_parameters, FIELD(action_bits), FIELD(drive));

enum class clear_result : uint8_t {
  cleared,
  refused,     // nothing was cleared
  incomplete,  // a drive or the NVRAM could not be written
};

// For the PARSE task. `own` is the command that asks for it.
clear_result clear_controller_config(const lreq_struct& own, uint32_t actions, uint32_t drive);

handler_result bmic_clear_config(lreq_struct& request);
void cli_test_clear_config(uint32_t argc, char** argv);
