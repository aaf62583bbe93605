// The platform part of a physical request: what the device layer fills and reads while it has the
// command.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/cli/print/field_desc.h"

struct PAL_ROOT;     // src/pal/pal_root.h
struct preq_struct;  // src/resource/preq.h

// `RequestType`: one bit per kind, which isn't 1 << `p_request_type` of the physical request.
enum pal_request_type : uint32_t {
  PAL_REQ_TYPE_SAS = 1,
  PAL_REQ_TYPE_SMP = 2,
  PAL_REQ_TYPE_ADAPTER = 4,
  PAL_REQ_TYPE_ATA_PASSTHRU = 8,
};

struct PALPhyReq {
  PAL_ROOT* PALRootPtr;  // the adapter's while it has the request
  uint32_t RequestType;
  preq_struct* UserCmdPtr;  // the request that embeds this record
  uint64_t Handle;          // the device: the adapter's own handle while it has the request
  uint16_t PLErr;
  uint8_t EER_Status;
  uint8_t Retried;
  void* TsHandle;  // keeps the stack's handle meanwhile
  void* pMdl;
  PALPhyReq* NextSubmit;
  PALPhyReq* NextComplete;
};
static_assert(offsetof(PALPhyReq, Handle) == 24);
static_assert(offsetof(PALPhyReq, TsHandle) == 40);
static_assert(sizeof(PALPhyReq) == 72);

const char* pal_req_type_name(const void* type, uint32_t size, uint32_t depth);
FIELD_TABLE(PALPhyReq, FIELD(PALRootPtr), FIELD(RequestType).suffix(pal_req_type_name),
            FIELD(UserCmdPtr), FIELD(Handle), FIELD(PLErr), FIELD(EER_Status), FIELD(Retried),
            FIELD(TsHandle), FIELD(pMdl), FIELD(NextSubmit), FIELD(NextComplete));
