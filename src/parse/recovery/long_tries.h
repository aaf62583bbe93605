// Some disks try for a minute to read a bad block. That is longer than a command may take, so it
// times out, and so does what waits behind it. The disk is not dead: after its reset it serves
// everything else.
#pragma once

#include <cstdint>

struct preq_struct;  // src/resource/preq.h

enum class time_out_cause : uint8_t {
  drive,  // it reads nothing at all
  block,  // the request is now one that failed with a medium error there, and the block is listed
  another_read,  // it doesn't answer now, but may try for long at what somebody else reads
  unknown,       // it reads all of the blocks now
};
// For the ERROR task, and a request that has timed out. The units' reads of the drive wait
// meanwhile, for half a minute if it is dead.
time_out_cause find_time_out_cause(preq_struct& request);
