// MESSAGE_REQ: the messages by which the host aborts commands, and resets and scans devices.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_message_req(lreq_struct& request);
bool is_device_scan(const lreq_struct& request);
