#pragma once

#include <cstring>
#include <vector>

#include "host/driver/controller.h"
#include "src/event/event_log.h"

// The devices of the events "errors on a phy" that the host has not fetched yet.
inline std::vector<unsigned> phy_error_events(host::Controller& controller) {
  std::vector<unsigned> devices;
  while (true) {
    const host::buffer data(512);
    controller.run({.cdb = {0x26, 0, 0, 0, 0, 0x01, 0xD0, 2, 0, 0}, .data = data});
    event_record event;
    std::memcpy(&event, data.data(), sizeof event);
    if (event.event_class == 0) return devices;
    if (event.event_class == 2 && event.subclass == 6 && event.detail == 13) {
      devices.push_back(from_bytes<le16>(event.class_detail));
    }
  }
}
