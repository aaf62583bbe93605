// A PAL root: the boundary between the array firmware and whatever carries commands to devices. The
// stack has one, with a virtual adapter, itself a PAL_ROOT, for each of the host's AHCI
// controllers.
#pragma once

#include <cstdint>

#include "src/base/interlocked.h"
#include "src/pal/virtual/adapter_calls.h"
#include "src/pal/virtual_pal.h"

struct PALPhyReq;  // src/resource/preq.h
struct pal_manager;
struct VM_TASK;

constexpr uint32_t controller_phy_limit = 26;

enum pal_status : uint32_t {
  pal_success = 0,
  pal_failed = 1,
  pal_resource_busy = 2,
  pal_no_device = 3,
  pal_bad_task_id = 4,
  pal_queue_full = 5,
  pal_reset_busy = 6,
  pal_invalid = 7,
};

const char* pal_status_name(uint32_t status);

enum adapter_state : uint8_t {
  adapter_reset_finished = 0,
  adapter_in_bus_reset = 2,
};

constexpr uint32_t protocol_virtual = 3;

// `Flags` of a root.
enum root_flag : uint32_t {
  root_may_have_missed_devices = 0x1,  // discovery waits for DiscoveryMissedDevices to reach 0
  root_reset_needs_no_check = 0x2,     // its drives aren't asked after this bus reset
  root_phy_baselines_stale = 0x4,      // the next check of phy errors takes new ones
  root_discovery_disabled = 0x8,
};

enum scan_result : uint32_t {
  scan_done = 0,
  scan_done_with_changes = 1,
  scan_done_quietly = 2,
  scan_spinup_hold = 3,
  scan_topology_error = 4,
  scan_misbehaving_expander = 5,
};

// Pools of AllocMemory and FreeMemory.
constexpr uint32_t pal_general_pool = 0;  // LPRAM
constexpr uint32_t pal_dma_pool = 1;      // SHRAM

// The caller names the phy, GetPhyErrorCounters fills the counters.
struct phy_error_counters {
  uint8_t phy;
  uint8_t flags;
  uint8_t spare[2];
  uint32_t InvalidDwordCount;
  uint32_t RunningDisparityErrorCount;
  uint32_t LossOfDwordSync;
  uint32_t PhyResetProblem;
};
static_assert(sizeof(phy_error_counters) == 20);

struct adapter_phy_request {
  uint32_t phy_map;
  uint16_t flags;
  uint8_t max_link_rate;
  uint8_t reserved_10;
  uint8_t phy_setting_index;
};
constexpr uint16_t phy_request_only_without_link = 0x4000;

// The host's driver gets a pointer to this record, and may know where its fields lie. So new ones
// go to its end.
struct PAL_ROOT {
  uint8_t RootIndex;
  uint8_t AdapterState;  // adapter_state
  uint8_t ChipRev;
  uint8_t NumMsixVectors;
  uint64_t MemBaseAddr;
  uint64_t WWN;
  PAL_ROOT* ProtocolRootPtr;  // the first virtual adapter
  uint8_t PLRev[16];
  char PLOptionRomRev[16];
  uint32_t PhyEnable;
  pal_manager* PALMGR;
  uint8_t MinSupportedLinkRate;
  uint8_t MaxSupportedLinkRate;
  uint8_t reserved_2[2];
  uint16_t reserved_350;
  uint16_t DevIndex;
  uint8_t DiscoveryMissedDevices;  // devices still being brought up after the scan
  uint32_t Flags;                  // root_flag
  uint32_t Protocol;
  void* PALDataBuffer;  // of an adapter: its driver's state

  // Operations. An empty slot holds null.
  void (*slot0)();
  void* (*AllocMemory)(uint32_t pool, uint64_t size);
  void (*FreeMemory)(uint32_t pool, void* block);
  void* (*TranslateAddress)(void* address);
  void (*slot4)();
  uint32_t (*IssueRequest)(void* request);
  void (*slot6)();
  void (*LockupReport)(uint32_t code, uint32_t detail);
  void (*LockupHalt)();
  uint32_t (*PALInit)(PAL_ROOT* root, uint32_t zero);
  void (*slot10)();
  uint32_t (*PLConfig)(void* configuration);
  uint32_t (*SubmitRequest)(PAL_ROOT* root, PALPhyReq* request);
  uint32_t (*Interrupt)(PAL_ROOT* root, uint64_t message);
  uint32_t (*ScanDevices)(PAL_ROOT* root);  // scan_result
  uint32_t (*AbortTask)(uint32_t root_index, uint64_t handle, uint16_t lun, PALPhyReq* request);
  uint32_t (*AbortTaskSet)(uint32_t root_index, uint64_t handle, uint32_t tag);
  uint32_t (*ResetLU)(uint32_t root_index, uint64_t handle, uint64_t lun);
  uint32_t (*ResetTarget)(uint32_t root_index, uint64_t handle);
  void (*slot19)();
  uint32_t (*ResetAllPorts)(uint32_t root_index);
  uint32_t (*SoftResetChip)(PAL_ROOT* root);
  void (*slot22)();
  uint32_t (*ScanPort)(PAL_ROOT* root, uint32_t root_index, PAL_ROOT** roots);
  uint32_t (*RemoveHandle)(PAL_ROOT* root, uint64_t handle);
  uint32_t (*SgpioNotify)(PAL_ROOT* root, uint64_t handle);
  void (*slot26)();
  uint32_t (*HandleSwap)(uint32_t root_index, uint64_t handle, uint64_t* new_handle);
  void (*slot28)();
  uint32_t (*AllocRequest)();
  void (*DumpAdapterInfo)(PAL_ROOT* root);
  void (*OneSecTimer)(PAL_ROOT* root);
  void (*PLEventHandler)(PAL_ROOT* root, void* event);
  void (*ShutdownAdapter)(uint32_t root_index);
  void (*DisableAdapter)(uint32_t root_index);
  void (*EnableAdapter)(uint32_t root_index);
  void (*slot36)();
  void (*CSMIGetPhyInfo)(PAL_ROOT* root, void* buffer);
  uint32_t (*GetPhyErrorCounters)(PAL_ROOT* root, phy_error_counters* counters);
  uint32_t (*PALSetAdapterPhy)(uint32_t zero, const adapter_phy_request* request);
  uint32_t (*DeviceITNexusReset)(uint32_t root_index, uint64_t handle);
  uint32_t (*ClearTaskSet)(uint32_t root_index, uint64_t handle, uint32_t tag);
  uint32_t (*QueryTask)(uint32_t root_index, uint64_t handle, void* request, void* context);
  uint32_t (*QueryTaskSet)(uint32_t root_index, uint64_t handle, uint32_t tag);
  uint32_t (*QueryAsyncEvent)(uint32_t root_index, uint64_t handle);
  uint32_t (*GetDeviceData)(uint64_t handle, void* buffer);
  uint32_t (*PALSetAccelAccess)(PAL_ROOT* root, uint64_t handle, uint32_t enable);
  uint32_t (*PALGetAccelAccess)(PAL_ROOT* root, uint64_t handle);
  uint32_t (*PALGetAccelIOCount)(PAL_ROOT* root, uint64_t handle);
  uint32_t (*PALAccelIORcvd)(PAL_ROOT* root);
  uint32_t (*GetDeviceInfo)(PAL_ROOT* root, uint64_t handle, host_bus_location* location,
                            void* context);
  // How the root knows a request that is out.
  void (*GetRequestInfo)(const PALPhyReq* request, uint64_t handle, uint32_t* context,
                         uint16_t* iost_tag, uint8_t* ncq_tag);
  void (*RequestTimeout)(PAL_ROOT* root, PALPhyReq* request);

  uint32_t InvalidDwordCount[controller_phy_limit];
  uint32_t InvalidDwordTime[controller_phy_limit];
  uint32_t RunningDisparityErrorCount[controller_phy_limit];
  uint32_t LastErrorCheckTime[controller_phy_limit];
  uint32_t ErrorLimit[controller_phy_limit];
  uint32_t PhyStsChgdMap;
  uint32_t PhySettingPendingMap;
  uint32_t ErrorEventGeneratedMap;

  // Of a virtual adapter.
  uint32_t vBoardID;
  PAL_ROOT* pParentRoot;
  void* pPsaContext;  // the host's adapter context
  PAL_ROOT* pNext;
  adapter_up_calls vcallout;
  adapter_call_ins vCallIn;
  uint8_t bVirtualRootFlag;
  interlocked<uint8_t> ready;  // set by its driver: it takes interrupts
  VM_TASK* vm_task;
  uint8_t task_per_device;          // its driver may start a worker for each device
  uint32_t register_window_length;  // at MemBaseAddr
  host_bus_location bus_location;

  // Of the root: so many commands for one device do all its adapters take. 0: there is no limit.
  uint16_t CommandsPerDevice;
};

constexpr uint32_t pal_root_limit = 1;
extern PAL_ROOT pal_roots[pal_root_limit];

void PAL_CO_Init(uint32_t index);
uint32_t PAL_CO_IssueRequest(void* request);
void PAL_CO_SetMemBARVirtAddr();
// Like hal_mem_alloc, but a lock-up for more than the whole shared heap.
void* PAL_CO_AllocMemory(uint32_t pool, uint64_t size);

// Sets up the root's virtual operations and takes in the host's adapters.
uint32_t PALInit_VM(PAL_ROOT* root, uint32_t zero);
