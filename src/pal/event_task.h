// Arrivals, removals and other events of devices. Adapters post them from where nothing may wait;
// the PAL_EVENT task handles them.
#pragma once

#include <cstdint>

#include "project_ostrel/services.h"

struct PAL_DEVICE_DESCRIPTOR;  // src/pal/devices/descriptor.h
struct lreq_struct;            // src/resource/lreq.h

enum pal_event_type : uint8_t {
  pal_event_arrival = 1,
  pal_event_removal = 2,
  pal_event_rescan = 3,
  pal_event_path_lost = 4,  // one of several
  pal_event_check_redundant_paths = 5,
  pal_event_device_failed = 6,
  pal_event_bae = 7,  // a broadcast asynchronous event
  pal_event_freeze = 8,
  pal_event_unfreeze = 9,
  pal_event_phy_status = 10,
  pal_event_rf_mode = 11,
  pal_event_new_path = 12,
  pal_event_first_of_controller = 13,
  pal_event_last_of_controller = 21,
  pal_event_expander_back = 0x80,  // from RF mode; the manager posts it to its own task
  pal_event_retry_drive = 0x81,    // that has failed, after a sleep; likewise
};

enum pal_event_status : uint8_t {
  pal_event_discarded = 0x1,
  pal_event_holds_host_io = 0x2,  // a removal that counts among the pending ones
};

constexpr uint8_t phy_event_start = 0x80;  // of RF mode, or of a broadcast

struct PALMGR_EVT {
  uint8_t type;  // pal_event_type
  uint8_t root_index;
  uint8_t status;   // pal_event_status; the manager's
  uint64_t handle;  // or no_handle
  union {
    uint8_t bytes[24];
    struct {
      uint8_t phy;
      uint8_t flags;
      uint16_t status;  // phy_link_status
      uint64_t attached_handle;
    } phy;
    struct {
      uint32_t location;  // box << 8 | bay
      uint32_t device;
      uint32_t path;
    } path_lost;
  } detail;
  PAL_DEVICE_DESCRIPTOR* device;  // of an arrival; read only while it is being posted
};
static_assert(sizeof(PALMGR_EVT) == 48);

// With the handle of the device's active path.
PALMGR_EVT event_of_device(pal_event_type type, uint32_t device);

// Does what can't wait and queues a copy for the rest. Takes the stack lock, and may leave it
// meanwhile.
void PAL_MGR_SetEvent(const PALMGR_EVT& event);

// For the task itself: the device that it is adding comes behind the events that wait.
void postpone_arrival(uint32_t device);

// Also while the task is at work on the last one.
bool pal_events_are_pending();

// For a rescan, which has the devices to itself. Pause in the same hold of the stack lock in which
// no event was pending; those that come meanwhile are handled afterwards.
void pause_event_task();
void resume_event_task();

extern event_group pal_events;
extern lreq_struct* pal_event_lreq;  // reserved for the task's commands

void PAL_MGR_EventTask(uintptr_t);
