// What to do about a command that failed: send it again, reset the drive, or give the drive up.
#pragma once

struct logical_cfg;  // src/ris/logical_cfg.h
struct preq_struct;  // src/resource/preq.h

// For the ERROR task, under the stack lock; `own` is its own physical request and `unit` may be
// null. True: the error stands (`driver_status` FATAL_ERROR). False: settled (NON_FATAL_ERROR).
bool process_errors(preq_struct& request, const logical_cfg* unit, preq_struct& own);
