// Some disks try for a minute to read a bad block. That is longer than a command may take, so it
// times out, and so does what waits behind it. The disk is not dead: after its reset it serves
// everything else.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

// While one exists, the units' commands to the drive wait. So when the drive doesn't answer the
// ERROR task, only commands that it had before can have held it up. Don't nest them: the end of the
// inner one lets the units' commands go.
class examination {
 public:
  explicit examination(uint32_t drive);
  examination(const examination&) = delete;
  ~examination();

 private:
  const uint32_t drive_;
};

enum class time_out_cause : uint8_t {
  drive,  // it reads nothing at all, or takes far too long again and again
  block,  // the request is now one that failed with a medium error there, and the block is listed
  another_read,  // it doesn't answer now, but may try for long at what somebody else reads
  unknown,       // it answers now
  none,          // it reads all of the blocks now, and the request has its data
  many_blocks,   // it reads them, but the command's time has run out
};
// For the ERROR task, and a request that has timed out, or has failed at a block that may be good.
// It isn't `recovery().own`: that one reads the blocks, into `work_buffer`. The units' commands to
// the drive wait meanwhile.
time_out_cause find_time_out_cause(preq_struct& request);

// A command has one budget of time, whoever tries it again: once that is spent, another copy
// serves it, or it fails. Those that wait for their turn spend nothing.
bool time_is_left_for(const preq_struct& request);
