// The management commands that change units outside SET_CONFIG. Each saves the image.
#pragma once

#include "src/parse/command_handler.h"

handler_result bmic_label_unit(lreq_struct& request);
handler_result bmic_fail_drive(lreq_struct& request);
// The user takes the responsibility for a unit that failed, or for the abnormal state.
handler_result bmic_bypass_unit_state(lreq_struct& request);
// The user takes a unit as it is, although drives with its data were exchanged.
handler_result bmic_accept_media(lreq_struct& request);
// Splits a mirror into two units, or joins two into one.
handler_result bmic_split_resync(lreq_struct& request);
handler_result bmic_reorder_units(lreq_struct& request);
