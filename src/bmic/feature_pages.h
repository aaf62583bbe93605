// SENSE_FEATURES: which optional features the controller has, as a chain of pages that say what
// they are and how long, so that a tool can skip those it doesn't know.
#pragma once

#include <cstdint>

#include "src/parse/command_handler.h"

handler_result bmic_sense_features(lreq_struct& request);
// For the debug command line.
void show_sense_feature_buffer(const lreq_struct& request, const void* buffer, uint32_t size);
