// Where a physical request comes back from its root.
#pragma once

#include <cstdint>

struct PAL_ROOT;     // src/pal/pal_root.h
struct PALPhyReq;    // src/resource/preq.h
struct preq_struct;  // src/resource/preq.h

// From any thread, with or without the stack lock. Takes back what the submission has counted,
// restarts the drive's queue and hands the request to the core.
uint32_t PAL_API_CompletePhysicalRequest(PAL_ROOT* adapter, PALPhyReq* request);

// Says nothing about errors that are to be expected.
void PAL_API_LogRequestError(preq_struct& request);
void PAL_API_DumpSense(const preq_struct& request);
