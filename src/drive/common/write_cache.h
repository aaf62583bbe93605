// The drives' own write caches. They are on for members only when the configuration asks for it or
// while the drive is being rebuilt, and are left as found on drives that belong to the host.
#pragma once

#include <cstdint>
#include <span>

#include "src/drive/common/drive_params.h"

struct logical_cfg;  // src/ris/logical_cfg.h
struct lreq_struct;  // src/resource/lreq.h
struct mode_page;    // src/drive/common/setup/drive_pages.h

// As last read or set.
inline bool drive_cache_is_on(uint32_t drive) {
  return drive_params[drive].write_cache_status & write_cache_is_enabled;
}

// Call it before a command that may turn the cache on, and once more when that has ended: somebody
// may have read the old state meanwhile, and flushes must not skip the drive.
inline void drive_expect_cache_on(drive_params_entry& drive) {
  drive.write_cache_status |= write_cache_is_enabled;
}

// Asks a drive whether its cache is off: some accept the command for that, and leave it on. False,
// too, when the drive doesn't answer. `page` receives the answer.
bool drive_says_cache_is_off(uint32_t drive, lreq_struct* request, mode_page& page);
// A member's cache is on, and a power cut takes what it holds. A drive that is being rebuilt
// doesn't count: its cache is flushed before the unit relies on it.
bool unit_needs_flushes(const logical_cfg& unit);

// Held while a drive is asked about its cache and its cache is set. These commands leave the stack
// lock, and of two tasks at once one could record as off what the other has just turned on: flushes
// would skip the drive.
class write_cache_turn {
 public:
  // Waits until nobody else holds it. The PAL_EVENT and ERROR tasks can't wait, since the holder's
  // commands may need them to end: they go without, and mark the drive to be looked at once more.
  explicit write_cache_turn(uint32_t drive);
  ~write_cache_turn();
  write_cache_turn(const write_cache_turn&) = delete;
  write_cache_turn& operator=(const write_cache_turn&) = delete;
  explicit operator bool() const { return taken_; }

 private:
  uint32_t drive_;
  bool taken_;
};

// All of the following wait for the drives.

// Sets a configured drive's cache as the configuration asks, and only reads any other's state. True
// when this has updated the queue depth, too. Without a buffer or a request it takes its own.
bool drive_set_write_cache(uint32_t drive, std::span<uint8_t> buffer = {},
                           lreq_struct* request = nullptr);
void drive_set_write_cache_all();
// Call it under the stack lock, right before new drive_cfg_flags are stored. A host's flush
// succeeds while its data is still in the controller's cache. In a drive's own cache, a power cut
// would take that data later: so it is written out before the drives' caches are turned on.
void drive_prepare_for_cfg_flags(uint32_t flags);
// The same before the host sets a drive's mode pages itself, or a drive gets new firmware. Flushes
// go to the drive from now on.
void drive_prepare_for_own_cache(uint32_t drive);
// For drives that were reset, and so may have returned to their defaults.
void drive_recheck_write_cache();

// Has the drive write its cache to the medium. Returns the command's status; after a failure data
// may still be in the cache.
uint32_t drive_synchronize_cache(uint32_t drive);
// Does so with the members of a unit, and sets their caches anew. Ignores failures.
void array_synchronize_member_caches(uint32_t unit);
