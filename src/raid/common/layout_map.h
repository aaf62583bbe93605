// GET_RAID_LAYOUT_MAP: tells the host a unit's geometry and the drive at each place of it.
#pragma once

#include "src/parse/command_handler.h"

handler_result get_raid_layout_map(lreq_struct& request);
