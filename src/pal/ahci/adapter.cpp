#include "src/pal/ahci/adapter.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "hal_ostrel/hw/adapter_table.h"
#include "src/cli/print/debug_print.h"
#include "src/hw/board/board_id.h"
#include "src/pal/ahci/devices.h"
#include "src/pal/ahci/issue.h"
#include "src/pal/ahci/looks.h"
#include "src/pal/ahci/port.h"
#include "src/pal/ahci/recovery.h"
#include "src/pal/ahci/state.h"
#include "src/pal/virtual/os_glue.h"

using namespace hba;

namespace {

uint32_t adapter_count;  // set-up and clean-up only

// Which drive is behind which port

constexpr uint16_t in_order[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13};
constexpr std::span<const uint16_t> numbers(size_t first, size_t count) {
  return std::span(in_order).subspan(first, count);
}

// An empty map: the board is unknown.
std::span<const uint16_t> ports_of_drives(uint32_t board_ports) {
  static constexpr uint16_t split_6_4[] = {0, 1, 2, 3, 0, 1, 2, 3, 4, 5};
  static constexpr uint16_t split_8_6[] = {0, 1, 2, 3, 4, 5, 6, 7, 0, 1, 2, 3, 4, 5};
  switch (board_architecture) {
    case architecture_6_4_split:
      return split_6_4;
    case architecture_8_6_split:
      return split_8_6;
    case architecture_8_0_split:
    case architecture_amd:
      return numbers(0, 8);
  }
  return numbers(0, board_ports == 6 ? 6 : 0);
}

std::span<const uint16_t> drives_of_ports(uint32_t board_ports) {
  static constexpr uint16_t first_of_6_4[] = {0, 1, 2, 3, 8, 9};
  switch (board_architecture) {
    case architecture_6_4_split:
      return board_ports == 6 ? first_of_6_4 : numbers(4, board_ports == 4 ? 4 : 0);
    case architecture_8_6_split:
      return board_ports == 8 ? numbers(0, 8) : numbers(8, board_ports == 6 ? 6 : 0);
  }
  return ports_of_drives(board_ports);
}

std::span<const uint16_t> known_or_default(std::span<const uint16_t> map, uint32_t board_id) {
  if (!map.empty()) return map;
  debug_printf(0, "Ahci Error! Unknown drive map! Protocol= %d. Board=0x08%x\n",
               hal_host_adapter_table.host_software_type, board_id);
  return numbers(0, 6);
}

// The adapter's registers

uint32_t ports_of_board(const AhciPalState& state) {
  const board_id_entry* const row = board_find_id(state.adapter->vBoardID);
  return row ? row->port_count : 0;
}

char letter_of(const AhciPalState& state) {
  return static_cast<char>('A' + state.controller_index);
}

// Sets PI if it is empty, as it may be again after the adapter has lost its power.
uint32_t find_implemented_ports(AhciPalState& state) {
  const uint32_t board_id = state.adapter->vBoardID;
  uint32_t ports = (state.read(CAP) & NP) + 1;
  if (ports > ahci_port_limit) {
    debug_printf(0, "Limiting Ahci HBA to %d ports from %d ports\n", ahci_port_limit, ports);
    ports = ahci_port_limit;
  }
  uint32_t implemented = state.read(PI);
  if (implemented == 0) {
    ports = std::min(ports, ports_of_board(state));
    implemented = bit(ports) - 1;
    state.write(PI, implemented);
    debug_printf(
        0, "PI register is not set. Overriding based on board ID. Board=0x%x. PI=0x%x. Max=%d\n",
        board_id, implemented, ports);
  }
  debug_printf(0, "Ahci Init %c: Board=0x%x Ports= %d(%x)\n", letter_of(state), board_id, ports,
               implemented);
  if (const uint32_t status = state.read(IS))
    debug_printf(0, "Non-zero interrupt status at init! IS=%x\n", status);
  return implemented;
}

void add_port(AhciPalState& state, uint8_t number) {
  AhciPort& port = state.ports[number];
  port.state = &state;
  port.registers = state.ABAR + port_registers(number);
  port.number = number;
  port.name[0] = letter_of(state);
  port.name[1] = static_cast<char>('0' + number);
  port.implemented = true;
  state.port_count++;
}

void limit_queues_of_stack(PAL_ROOT& root, uint32_t slots) {
  const uint32_t others = root.CommandsPerDevice ? root.CommandsPerDevice : slot_count;
  root.CommandsPerDevice = static_cast<uint16_t>(std::min(others, slots));
}

bool AhciInitHba(AhciPalState& state) {
  constexpr uint32_t register_window = 5;
  PAL_ROOT* const adapter = state.adapter;
  const board_id_entry* const row = board_find_id(adapter->vBoardID);
  state.controller_index = row && row->first_controller ? 0 : 1;

  uint32_t length = 0;
  state.ABAR = static_cast<uint8_t*>(
      VPAL_OS_GetMemBARVirtAddr(adapter->pPsaContext, adapter, register_window, &length));
  if (!state.ABAR) {
    debug_printf(0, "\nAHCI Memory BAR is NULL!\n\n");
    return false;
  }
  const uint32_t capabilities = state.read(CAP);
  if (!(capabilities & S64A)) {
    // The host's data may be anywhere.
    debug_printf(0, "Ahci Error! The HBA can't reach memory above 4 GiB\n");
    return false;
  }
  state.slots = first_slots(command_slots(capabilities));
  limit_queues_of_stack(*adapter->pParentRoot, command_slots(capabilities));
  state.queues_commands = capabilities & SNCQ;
  const uint32_t implemented = find_implemented_ports(state);
  for (uint8_t number = 0; number < ahci_port_limit; number++)
    if (implemented & bit(number)) add_port(state, number);

  const uint32_t board_ports = ports_of_board(state);
  state.drive_port_map = known_or_default(ports_of_drives(board_ports), adapter->vBoardID);
  state.port_drive_map = known_or_default(drives_of_ports(board_ports), adapter->vBoardID);
  return true;
}

// A link that sleeps can't tell that its device was pulled.
void keep_links_awake(AhciPalState& state) {
  uint32_t fixed_ports = 0;
  for (AhciPort& port : state.ports) {
    if (!port.implemented) continue;
    const uint32_t command = port.read(PxCMD);
    if (!(command & (HPCP | ESP))) {
      fixed_ports |= bit(port.number);
      continue;
    }
    if (state.read(CAP) & SALP && command & ALPE) port.clear(PxCMD, ALPE);
    port.write(PxSCTL, (port.read(PxSCTL) & ~IPM) | IPM_always_active);
  }
  if (fixed_ports) debug_printf(0, "HBA has non-hotplug ports: 0x%x\n", fixed_ports);
}

bool has_lost_power(const AhciPalState& state) {
  return std::ranges::any_of(state.ports, [](const AhciPort& port) {
    return port.implemented && !knows_its_memory(port);
  });
}

// With the adapter lock held.
void AhciStartHba(AhciPalState& state) {
  if (!(state.read(GHC) & AE)) state.write(GHC, AE);
  for (AhciPort& port : state.ports)
    if (port.implemented) AhciInitPort(port);
  state.enabled = true;
  state.write(GHC, AE | IE);
  keep_links_awake(state);
}

// Memory, the DPC and the timers

// Zeroed; `size` includes the room for the alignment. Null only for 0: no memory is a lock-up.
template <class Record>
Record* allocate_dma_area(PAL_ROOT& adapter, dma_area& area, size_t size) {
  area = {size ? adapter.AllocMemory(pal_dma_pool, size) : nullptr, static_cast<uint32_t>(size)};
  if (!area.block) return nullptr;
  memset(area.block, 0, size);
  const uintptr_t to_boundary = -reinterpret_cast<uintptr_t>(area.block) % alignof(Record);
  return reinterpret_cast<Record*>(static_cast<uint8_t*>(area.block) + to_boundary);
}

bool make_command_lists(AhciPalState& state) {
  constexpr size_t for_a_port = 2 * sizeof(command_list) + sizeof(received_fises);
  auto* list = allocate_dma_area<command_list>(*state.adapter, state.command_lists,
                                               state.port_count * for_a_port);
  if (!list) {
    debug_printf(0, "Pal Init: Unable to allocate AHCI dma mem.\n");
    return false;
  }
  auto* received = reinterpret_cast<received_fises*>(list + state.port_count);
  for (AhciPort& port : state.ports) {
    if (!port.implemented) continue;
    port.command_list = list++;
    port.received = received++;
  }
  return true;
}

bool make_command_tables(AhciPalState& state) {
  constexpr size_t for_a_port = (slot_count + 1) * sizeof(command_table);
  auto* table = allocate_dma_area<command_table>(
      *state.adapter, state.command_tables, state.port_count * for_a_port + alignof(command_table));
  if (!table) {
    debug_printf(0, "Pal Init: Unable to allocate AHCI command list.\n");
    return false;
  }
  const auto next_slot = [&table](uint8_t number) {
    command_table* const own = table++;
    return AhciSlot{.table = own, .table_address = OS_virt_to_phys(own), .number = number};
  };
  for (AhciPort& port : state.ports) {
    if (!port.implemented) continue;
    for (uint8_t number = 0; number < slot_count; number++) port.slots[number] = next_slot(number);
    port.recovery_slot = next_slot(0);
  }
  return true;
}

bool make_dpc(AhciPalState& state) {
  state.dpc_record = {state.controller_index, &state};
  debug_printf(0, "DPC Creation (%d): ", 1);
  if (PAL_OS_CreateDpc(&state.dpc, AhciDpc, reinterpret_cast<uintptr_t>(&state.dpc_record),
                       state.dpc_record.id) != 0) {
    debug_printf(0, "Pal Init: Unable to Init DPC.\n");
    return false;
  }
  debug_printf(0, "0x%x  \n", state.dpc_record.id);
  return true;
}

bool make_timer(AhciPalState& state, timer_object*& place, const char* name,
                timer_routine routine) {
  if (spin_guard guard(state.lock); place) return true;
  timer_object* timer = nullptr;
  if (PAL_OS_CreateTimer(&timer, name, routine, state.controller_index, 0, 0, 0) != 0) return false;
  if (spin_guard guard(state.lock); !place) place = std::exchange(timer, nullptr);
  if (timer) PAL_OS_DeleteTimer(timer);  // another task was quicker
  return true;
}

bool make_timers(AhciPalState& state) {
  return make_timer(state, state.comreset_timer, "ComReset", ComResetTimerRoutine1) &&
         make_timer(state, state.command_list_timer, "CommandListTimer", CommandListTimerRoutine);
}

void AhciStopTimers(AhciPalState& state) {
  timer_object* timers[2];
  {
    spin_guard guard(state.lock);
    timers[0] = std::exchange(state.comreset_timer, nullptr);
    timers[1] = std::exchange(state.command_list_timer, nullptr);
  }
  for (timer_object* timer : timers)
    if (timer) PAL_OS_DeleteTimer(timer);
}

void AhciFreePalState(AhciPalState& state) {
  PAL_ROOT& adapter = *state.adapter;
  for (void* block : {state.command_tables.block, state.command_lists.block})
    if (block) adapter.FreeMemory(pal_dma_pool, block);
  if (state.dpc) release_host_object(state.dpc);
  adapter.FreeMemory(pal_general_pool, &state);
}

bool AhciInitPal(PAL_ROOT& adapter) {
  void* const memory = adapter.AllocMemory(pal_general_pool, sizeof(AhciPalState));
  if (!memory) return false;
  AhciPalState& state = *new (memory) AhciPalState();
  state.adapter = &adapter;
  OS_spin_lock_init(&state.lock);
  VPAL_OS_GetAdapterLocation(adapter.pPsaContext, &adapter, &state.bus_location);

  if (!AhciInitHba(state) || !make_command_lists(state) || !make_dpc(state) ||
      !make_command_tables(state) || !make_timers(state) || !publish_state(state)) {
    debug_printf(0, "AhciInitPal FAILED! Status = 0x%x.\n\n", pal_failed);
    AhciStopTimers(state);
    AhciFreePalState(state);
    return false;
  }
  adapter.MemBaseAddr = reinterpret_cast<uintptr_t>(state.ABAR);
  with_adapter_lock(state, [&] { AhciStartHba(state); });
  debug_printf(0, "Pool sizes: Command=%d, Dma=%d, Dpc=%d\n", state.command_tables.size,
               state.command_lists.size, uint32_t{sizeof state.dpc_record});
  return true;
}

// The call-ins

void ask_host(PAL_ROOT& adapter, host_adapter_operation operation, uintptr_t a = 0,
              uintptr_t b = 0) {
  const host_adapter_context* const context = adapter_host_context(adapter.pPsaContext);
  if (!context) return;
  if (context->interface == host_interface_routines)
    context->control(operation, context->host, a, b);
  else if (context->interface == host_interface_service)
    context->service(operation, context->host, a, b);
}

// No interrupt tells of the end of commands that are out. The next enable fails them, for a retry.
void AhciDisableAdapter(PAL_ROOT* adapter) {
  const state_in_use state(adapter);
  if (!state) return;
  AhciStopTimers(*state);
  {
    spin_guard guard(state->lock);
    state->enabled = false;
    state->write(GHC, AE);
  }
  AhciStopTimers(*state);  // the heartbeat may have made new ones
}

void AhciEnableAdapter(PAL_ROOT* adapter) {
  const state_in_use state(adapter);
  if (!state) return;
  make_timers(*state);
  with_adapter_lock(*state, [&] {
    // A reset now could cut off a disk that writes its new firmware.
    if (state->enabled && !has_lost_power(*state)) return;
    find_implemented_ports(*state);
    AhciStartHba(*state);
  });
}

bool AhciDevicesAreStarting(PAL_ROOT* adapter) {
  const state_in_use state(adapter);
  return state && any_is_awaited(*state);
}

bool lacks_timers(AhciPalState& state) {
  spin_guard guard(state.lock);
  return state.enabled && !(state.comreset_timer && state.command_list_timer);
}

// What the host has refused, timers at a wake-up or memory for a new device, it may grant later.
void AhciOneSecTimer(PAL_ROOT* adapter) {
  const state_in_use state(adapter);
  if (!state) return;
  if (lacks_timers(*state) && make_timers(*state) && !state->enabled)
    AhciStopTimers(*state);  // it was disabled meanwhile
  look_at_due_ports(*state);
  look_for_unknown_devices(*state);
  AhciIsr(adapter, 0);  // an interrupt may have got lost
}

void AhciCleanupGlobals(PAL_ROOT* adapter) {
  AhciDisableAdapter(adapter);
  auto* const state = static_cast<AhciPalState*>(adapter->PALDataBuffer);
  if (state) {
    withdraw_state(*state);
    release_stale_handles(*state);
    // No FIS and no data may arrive in memory that has been given back.
    for (AhciPort& port : state->ports)
      if (port.implemented) AhciShutDownPort(port);
  }
  ask_host(*adapter, host_operation_disconnect_interrupt);
  VPAL_OS_ReleaseAdapter(adapter->pPsaContext, adapter);
  if (state) AhciFreePalState(*state);
  if (--adapter_count == 0) debug_printf(0, "AhciCleanupGlobals\n");
}

// The operations

uint32_t AhciGetDeviceInfo(PAL_ROOT* adapter, uint64_t, host_bus_location* location, void*) {
  const state_in_use state(adapter);
  if (!state) return pal_failed;
  *location = state->bus_location;
  return pal_success;
}

uint32_t PAL_AHCI_AllocRequest() {
  debug_printf(0, "PAL_AHCI_AllocRequest Function deprecated!\n");
  return 0;
}

constexpr auto AhciNotSupported = [](auto...) -> uint32_t { return pal_failed; };
constexpr auto stub_return_zero = [](auto...) -> uint32_t { return 0; };
constexpr auto stub_do_nothing = [](auto...) {};

void fill_operations(PAL_ROOT& adapter) {
  adapter.SubmitRequest = AhciSubmitRequest;
  adapter.ScanDevices = PAL_AHCI_ScanDevice;
  adapter.RemoveHandle = AhciRemoveHandle;
  adapter.AllocRequest = PAL_AHCI_AllocRequest;
  adapter.GetDeviceInfo = AhciGetDeviceInfo;
  adapter.AbortTaskSet = AhciAbortTaskSet;
  adapter.ResetLU = AhciNotSupported;
  adapter.ResetAllPorts = AhciNotSupported;
  adapter.SoftResetChip = AhciNotSupported;
  adapter.ScanPort = AhciNotSupported;
  adapter.AbortTask = stub_return_zero;
  adapter.SgpioNotify = stub_return_zero;
  adapter.PALSetAdapterPhy = stub_return_zero;
  adapter.GetPhyErrorCounters = stub_return_zero;
  adapter.DumpAdapterInfo = stub_do_nothing;
  adapter.OneSecTimer = AhciOneSecTimer;
  adapter.PLEventHandler = stub_do_nothing;
  adapter.CSMIGetPhyInfo = stub_do_nothing;
  adapter.vCallIn = {.clean_up = AhciCleanupGlobals,
                     .disable = AhciDisableAdapter,
                     .enable = AhciEnableAdapter,
                     .reset_target = AhciResetTarget,
                     .interrupt = AhciIsr,
                     .devices_are_starting = AhciDevicesAreStarting};
}

}  // namespace

void AhciInitAdapter(PAL_ROOT* adapter, void* context) {
  adapter->pPsaContext = context;
  ask_host(*adapter, host_operation_prepare);
  ask_host(*adapter, host_operation_enable);
  ask_host(*adapter, host_operation_connect_interrupt, reinterpret_cast<uintptr_t>(AhciIsr),
           reinterpret_cast<uintptr_t>(adapter));
  fill_operations(*adapter);
  if (adapter_count++ == 0) debug_printf(0, "Ahci Compile: Atomic Bal DPC Across HBA Col Comp \n");
  debug_printf(0, AhciInitPal(*adapter) ? "AhciInitPal PASSED\n\n" : "AhciInitPal FAILED!!\n");
  adapter->ready = 1;
}
