// The console as the host's configuration tool and disk driver.
#pragma once

#include "host/console/session.h"

namespace console {

void create_command(session& session, words& line);
void spare_command(session& session, words& line);
void delete_command(session& session, words& line);
void sync_command(session& session, words& line);
void accept_command(session& session, words& line);
void wait_command(session& session, words& line);
void read_command(session& session, words& line);
void write_command(session& session, words& line);
void check_command(session& session, words& line);

}  // namespace console
