// Commands for the server, its devices, and the controller as a whole.
#pragma once

#include "host/console/session.h"

namespace console {

void start_command(session& session, words& line);
void stop_command(session& session, words& line);
void quit_command(session& session, words& line);
void power_command(session& session, words& line);
void cmd_command(session& session, words& line);
void mailbox_command(session& session, words& line);
void cli_command(session& session, words& line);
void log_command(session& session, words& line);
void events_command(session& session, words& line);
void disk_command(session& session, words& line);
void eeprom_command(session& session, words& line);
void sleep_command(session& session, words& line);

// Hexadecimal lines, numbered from `first`.
void print_bytes(const std::vector<uint8_t>& bytes, size_t first = 0);

}  // namespace console
