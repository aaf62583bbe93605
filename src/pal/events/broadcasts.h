// Events that concern a root or a whole domain, and that the host may want to hear of.
#pragma once

#include "src/pal/event_task.h"

constexpr bool is_controller_event(uint8_t type) {
  return type >= pal_event_first_of_controller && type <= pal_event_last_of_controller;
}
constexpr bool is_broadcast(uint8_t type) {
  return type == pal_event_bae || type == pal_event_rf_mode || is_controller_event(type);
}

bool broadcasts_are_reported();
void handle_broadcast(const PALMGR_EVT& event);
