// The test of the power-on messages: it forges the replies from which the host derives them.
#pragma once

#include <cstdint>

void cli_postmsg_register();

// Before the reply to a management command is sent. Does nothing while no test is active.
void cli_postmsg_test_check(uint8_t command, void* reply);
// The same for SENSE_SURFACE, after each unit's fields are filled.
void cli_postmsg_test_check_surface(uint32_t unit, void* reply);
