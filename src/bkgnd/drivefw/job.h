// The flash of one drive. The stack knows no drive's way of taking firmware: it plays the
// request's list of instructions. All of this runs in the background task.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/interlocked.h"
#include "src/bkgnd/drivefw/store.h"

struct lreq_struct;
struct xrram_node;

// What the drives of a pass share that are of one model and get the same revision. The list and
// the image come from the same request, and are loaded together or not at all.
struct ddff_model {
  bool in_use;
  char vendor_id[8];
  char product_id[16];
  char target_revision[4];
  std::span<ddff_instruction> instructions;
  std::span<uint8_t> image;
  xrram_node* image_node;

  bool matches(const ddff_descriptor& request) const;
  // Frees the list and the image.
  void unload();
};

struct ddff_job {
  uint32_t drive;
  bool list_only;
  bool pauses_before_reissue;
  interlocked<uint8_t> command_outstanding;  // cleared by the command's completion
  uint32_t current;                          // instruction
  uint32_t attempts;                         // made for it
  uint32_t due_time;                         // in ticks
  const ddff_model* model;
  lreq_struct* request;
  // For the data of commands that might change it, so that the image stays as it was checked.
  uint8_t* scratch;
  xrram_node* scratch_node;

  bool finished() const { return current >= model->instructions.size(); }
};

enum class ddff_start_result : uint8_t {
  started,
  unreadable,  // the header is no longer valid, or the image can't be read
  out_of_memory,
  not_in_this_pass,
  host_io,
  postponed,
};
// `unit` is the one through which the drive was chosen. Sets `job` when it has started.
ddff_start_result ddff_flash_drive(uint32_t drive, uint32_t unit, ddff_header_buffer& buffer,
                                   std::span<ddff_model> models, ddff_job*& job);

// The job waits neither for its command nor for its due time.
bool ddff_job_is_due(const ddff_job& job);
enum class ddff_retries : uint8_t { as_listed, none };
// Judges the current instruction and starts what comes next.
void ddff_execute_command(ddff_job& job, ddff_retries retries, ddff_header_buffer& buffer);
// Frees a finished job, makes the drive ready for its units, and stores the outcome.
void ddff_end_job(ddff_job* job, ddff_header_buffer& buffer);

// False while the host wants the redundancy kept and one of the drive's units lacks some.
bool ddff_redundancy_is_whole(uint32_t drive);

// Somebody needs the background at rest, or the tasks are to stop.
bool ddff_must_make_way();
// Watches for two seconds. If the host wants the drives, postpones the flash and returns false.
bool ddff_host_stays_quiet();
