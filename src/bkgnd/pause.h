// How others stop the background task's work for a while.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/parse/command_handler.h"
#include "src/tasks/intake/rest_limit.h"

// Call it before changing the configuration, or to get the drives quiet. Returns when the
// background task is at rest. False: the limit was over first.
bool bkgnd_pause_for_config(const rest_limit& limit = {});
// Once for each pause, also for one that wasn't reached: the background goes on when nobody needs
// it paused any more.
void bkgnd_resume_after_config();

class background_rest {
 public:
  explicit background_rest(const rest_limit& limit = {})
      : reached_(bkgnd_pause_for_config(limit)) {}
  ~background_rest() { bkgnd_resume_after_config(); }
  background_rest(const background_rest&) = delete;
  background_rest& operator=(const background_rest&) = delete;
  bool is_reached() const { return reached_; }

 private:
  bool reached_;
};

// The host's own pause: by command, or before it changes its power state.
void bkgnd_set_host_pause(bool on);
// The background has acknowledged the host's pause, or can't because it waits for the caller.
bool bkgnd_rests_for_host();

// The background task's side, once a cycle: acknowledges what is asked for. True: it has to pause.
bool bkgnd_acknowledge_pause();

// Somebody waits for the background to pause, so a long step ends early.
bool bkgnd_is_asked_to_pause();
// The same, until the background does pause.
bool bkgnd_pause_is_awaited();

// Guarded by the stack lock.
extern interlocked<uint32_t> background_pause_requested_by_kx;  // configuration changes under way
extern interlocked<uint8_t> background_pause_requested_by_host;
extern interlocked<uint8_t> background_paused_by_kx;  // acknowledged
extern interlocked<uint8_t> background_paused_by_host;
extern uint8_t disabled_background_paused;  // a removal holds host I/O
extern uint8_t background_paused;           // for any of these, or the cache's power-up flush

enum hotplug_hold : uint8_t {
  hotplug_held_back = 0x01,     // events of devices are dropped
  hotplug_event_missed = 0x80,  // an event was dropped
};
extern interlocked<uint8_t> disable_hotplug_events;
extern uint32_t sep_scan;  // a scan has made the rescan needless; nothing here sets it

handler_result host_background_suspend(lreq_struct& request);
handler_result host_background_resume(lreq_struct& request);
