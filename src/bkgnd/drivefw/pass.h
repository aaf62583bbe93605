// One pass of the flash: drives of at most two models, several at a time.
#pragma once

#include <cstdint>

#include "src/bkgnd/drivefw/job.h"
#include "src/pal/device_info.h"

struct ddff_pass {
  uint32_t waiting;                          // a bit for each drive that is still to be started
  uint64_t units_of_drive[MAX_BMIC_DRIVES];  // a bit for each that it is a member or a spare of
  ddff_job* jobs[MAX_BMIC_DRIVES];           // by drive
  ddff_model models[2];
};

// Returns when no job runs any more.
void ddff_flash_pass(ddff_pass& pass, ddff_header_buffer& buffer);
