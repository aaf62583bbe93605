#include "src/hw/oob_msg/kivo_channel.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "hal_ostrel/misc/dma/dma.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "project_ostrel/start.h"
#include "src/bkgnd/pause.h"
#include "src/bmic/controller_reset.h"
#include "src/cli/command_line.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/hw/board/board.h"
#include "src/hw/oob_msg/mailbox.h"
#include "src/resource/lreq.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/deferred_work.h"

hal_mem_region kivo_shared_memory;
kivo_channel_record kivo_channel;
ciss_cmd kivo_command;

namespace {

constexpr uint32_t status_channel_ready = 0x077F0001;
constexpr uint32_t status_no_address = 0x077F0000;
constexpr uint32_t long_hold = 120 * ticks_per_second;
constexpr uint32_t transfer_flags = 0x402;  // for an engine in hardware

CommandList_struct fetched_command;
uint32_t fetched_ownership;
dma_xfer_status transfer;
uint32_t long_own_holds;     // polls that found the mailbox ours for very long
uint32_t failed_hand_backs;  // commands without a place for their error information

constexpr uint32_t high(uint64_t address) { return static_cast<uint32_t>(address >> 32); }
constexpr uint32_t low(uint64_t address) { return static_cast<uint32_t>(address); }

uint16_t own_identity() { return local_nvram_image.extented_pci_slot; }

// The shared memory.

uint64_t segment_size() { return uint64_t{kivo_shared_memory.size_kib} * 1024; }

constexpr bool lies_within(uint64_t address, uint64_t length, uint64_t start, uint64_t size) {
  return address >= start && address - start <= size && length <= size - (address - start);
}
// The memory at this bus address is all shared.
bool is_shared(uint64_t address, uint64_t length) {
  return lies_within(address, length, kivo_shared_memory.second_address, segment_size());
}
uint8_t* shared_memory_at(uint64_t address) {
  return reinterpret_cast<uint8_t*>(kivo_shared_memory.virtual_address) +
         (address - kivo_shared_memory.second_address);
}

void write_status(uint32_t status) {
  if (cfg_table) write_interlocked(cfg_table->kivo_status, status);
}

uint32_t ticks_of(uint32_t setting) {
  const uint32_t value = setting & 0xFFFF;
  return value ? std::max(value * ticks_per_second / 256, 1u) : 0;
}

// A command is being fetched or run: its record, its list and its mailbox stay as they are.
bool is_busy() {
  return kivo_channel.kivo_command_fetch_stage != kivo_stage::idle ||
         kivo_channel.kivo_command_outstanding;
}

void use_mailbox(uint64_t address) {
  kivo_channel.host_address = address;
  kivo_channel.ownership_address = address + mailbox_ownership_offset;
}

void kivo_alloc_command() {
  if (is_busy()) return;
  if (!kivo_channel.kivo_cmd_parent) write_status(status_channel_ready);
  fetched_command = {};
  kivo_command = {.command_list = &fetched_command,
                  .error = {},
                  .host_address = reinterpret_cast<CommandList_struct*>(kivo_channel.host_address),
                  .bad_request = 0,
                  .next = nullptr};
  kivo_channel.kivo_cmd_parent = &kivo_command;
  kivo_channel.kivo_cmd = &fetched_command;
  kivo_channel.ownership_ptr = &fetched_ownership;
}

// Any place outside the shared memory would still be polled when the request has ended, and what
// lies there by then would be run. False: there is no mailbox.
bool find_mailbox_for(const lreq_struct& request) {
  if (request.request_type & req_task_waits) {  // from the debug line
    if (!is_busy()) use_mailbox(0);
    return false;
  }
  const auto address = reinterpret_cast<uint64_t>(request.host_object.transport.data->host_address);
  const uint64_t aligned = address & ~uint64_t{3};
  if (!is_busy() &&
      lies_within(aligned, mailbox_size, kivo_shared_memory.virtual_address, segment_size())) {
    use_mailbox(aligned);
  }
  return kivo_channel.host_address != 0;
}

// The transfer runs, and completes, inside this call, which leaves the stack lock for the
// completion. False: it could not start.
bool start_transfer(kivo_stage stage, uint64_t source, void* destination, uint32_t length,
                    void (*completion)(dma_xfer_status*)) {
  kivo_channel.kivo_command_fetch_stage = stage;
  transfer = {};
  transfer.sequence_count = 1;
  transfer.callback = completion;
  return HAL_API_DMA_SimpleMove(transfer_flags, source, reinterpret_cast<uint64_t>(destination),
                                length, &transfer) == 0;
}

void wait_for_next_interval() {
  kivo_channel.last_kivo_command_fetch_time = OS_time_get();
  kivo_channel.kivo_command_fetch_stage = kivo_stage::idle;
}

constexpr uint32_t seconds(uint32_t ticks) { return ticks / ticks_per_second; }

// Tells once of an owner that keeps the mailbox for very long, and once of its end.
void watch_long_hold(uint16_t owner, bool ours, uint32_t now) {
  kivo_channel_record& channel = kivo_channel;
  const uint32_t held = now - channel.prev_owner_change_time;
  const bool same_interval = channel.prev_fetch_interval == channel.kivo_command_fetch_interval;
  const bool same_owner = owner == channel.prev_owner;
  if (same_interval && held >= long_hold && !channel.is_owner_timeout) {
    if (!same_owner) {
      log_alert(
          "Ownership of shared memory with Kivo was held for %u sec by owner 0x%X, new owner = "
          "0x%0X\n",
          seconds(held), channel.prev_owner, owner);
    } else if (!ours) {
      channel.is_owner_timeout = 1;
      log_alert("Ownership of shared memory with Kivo has been held for %u sec by owner 0x%X\n",
                seconds(held), owner);
    }
  }
  if (same_owner && !ours && same_interval) return;
  if (channel.is_owner_timeout) {
    log_info(
        "Ownership of shared memory with Kivo has finally been released after %u sec by owner "
        "0x%X, new owner = 0x%X\n",
        seconds(held), channel.prev_owner, owner);
  }
  channel.is_owner_timeout = 0;
  channel.prev_owner_change_time = now;
  channel.prev_owner = owner;
  channel.prev_fetch_interval = channel.kivo_command_fetch_interval;
}

void note_own_hold(uint32_t now) {
  kivo_channel_record& channel = kivo_channel;
  if (!channel.is_owner) {
    channel.is_owner = 1;
    channel.ownership_start_time = now;
    long_own_holds = failed_hand_backs = 0;
    return;
  }
  const uint32_t held = now - channel.ownership_start_time;
  if (held < long_hold || long_own_holds++) return;
  log_alert("Ownership of shared memory with Kivo has been held for %u sec by this controller\n",
            seconds(held));
}

void kivo_ownership_fetched(dma_xfer_status*) {
  stack_lock_guard lock;
  if (kivo_channel.kivo_command_fetch_stage != kivo_stage::ownership_fetch) return;
  const uint32_t now = OS_time_get();
  const uint16_t identity = own_identity();
  mailbox_ownership owners = mailbox_ownership::in(fetched_ownership);
  const bool ours = owners.owner == identity;
  if (ours && owners.previous_owner == identity) {
    log_alert("Ownership is the same! Setting previous owner to Kivo.\n");
    owners.previous_owner = mailbox_ownership::management_processor;
  }
  kivo_channel.cached_ownership = owners.word();
  watch_long_hold(owners.owner, ours, now);
  if (!ours) return wait_for_next_interval();
  note_own_hold(now);
  kivo_channel.kivo_command_fetch_stage = kivo_stage::owned;
}

void kivo_command_fetched(dma_xfer_status*) {
  {
    stack_lock_guard lock;
    if (kivo_channel.kivo_command_fetch_stage != kivo_stage::command_fetch) return;
    kivo_channel.kivo_command_outstanding = 1;
    kivo_channel.periodic_sampling_command_ready_for_parse = 1;
  }
  request_deferred_work();
}

void note_transfer_start(const char* success) {
  if (const uint32_t failures = std::exchange(kivo_channel.dma_error_count, 0)) {
    log_info(success, failures);
  }
}

void fetch_ownership() {
  const kivo_channel_record& channel = kivo_channel;
  const uint32_t waited = OS_time_get() - channel.last_kivo_command_fetch_time;
  if (waited < channel.kivo_command_fetch_interval) return;
  const uint64_t address = channel.ownership_address;
  if (start_transfer(kivo_stage::ownership_fetch, address, &fetched_ownership,
                     sizeof fetched_ownership, kivo_ownership_fetched)) {
    return note_transfer_start(
        "Share memory fetch of ownership was finally successful after %u attempts\n");
  }
  if (!kivo_channel.dma_error_count++) {
    log_alert("Fetch of shared memory ownership was not successful (hostaddr=0x%X_%08X)\n",
              high(address), low(address));
  }
  wait_for_next_interval();
}

void fetch_command() {
  const uint64_t address = kivo_channel.host_address;
  constexpr uint32_t length = sizeof(mailbox_command);
  if (start_transfer(kivo_stage::command_fetch, address, &fetched_command, length,
                     kivo_command_fetched)) {
    return note_transfer_start("Kivo command fetch was finally successful after %u attempts\n");
  }
  if (!kivo_channel.dma_error_count++) {
    log_alert("Fetch of Kivo command from host failed (hostaddr=0x%X_%08X, bytes=0x%X)\n",
              high(address), low(address), length);
  }
  kivo_channel.kivo_command_fetch_stage = kivo_stage::owned;
}

bool may_poll() {
  return !background_pause_requested_by_host && kivo_channel.kivo_command_fetch_interval != 0 &&
         !kivo_channel.kivo_command_outstanding && !kivo_channel.flush_command_outstanding &&
         !controller_reset_in_progress;
}

// The fetched list can't be chained, and its data must lie in the shared memory.
bool is_well_formed(const CommandList_struct& list) {
  if (list.sg_count != list.sg_total || list.sg_count > 1) return false;
  if (list.sg_count == 0) return true;
  const scatter_gather_element& data = list.sg[0];
  return !(data.extension & sg_chain) && is_shared(data.address, data.length);
}

// Leaves out the bytes among which the ownership word may stand.
void write_error_information(const error_information& error, uint64_t address, uint32_t length) {
  constexpr uint32_t behind = ownership_in_error + sizeof(uint32_t);
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&error);
  uint8_t* const there = shared_memory_at(address);
  length = std::min<uint32_t>(length, sizeof error);
  memcpy(there, bytes, std::min(length, ownership_in_error));
  if (length > behind) memcpy(there + behind, bytes + behind, length - behind);
}

void report_hand_back(const CommandList_struct& list, bool error_is_written) {
  const uint32_t now = OS_time_get();
  const uint64_t address = list.error_address;
  const uint8_t code = list.cdb[6];
  if (!error_is_written) {
    if (!failed_hand_backs++) {
      log_alert(
          "Problem returning shared memory ownership to Kivo, address=0x%X%08X, XferLen=%u, "
          "cmd=0x%X\n",
          high(address), low(address), list.error_length, code);
    }
    return;
  }
  const uint32_t held = now - kivo_channel.ownership_start_time;
  if (held >= long_hold) {
    log_alert(
        "Ownership of shared memory with Kivo held for extended time. ownership_time=%u sec, "
        "cmd=0x%X\n",
        seconds(held), code);
  }
  if (const uint32_t failures = std::exchange(failed_hand_backs, 0)) {
    log_info(
        "Returning ownership of shared memory to Kivo after %u attempts, address=0x%X%08X, "
        "XferLen=%u, cmd=0x%X\n",
        failures, high(address), low(address), list.error_length, code);
  }
}

// Writes right addresses into a mailbox that lacks them.
void check_mailbox_addresses(mailbox_segment& segment, uint64_t bus_address) {
  mailbox_command& command = segment.command;
  const uint64_t error = bus_address + offsetof(mailbox_segment, error);
  const uint64_t tag = bus_address + offsetof(mailbox_segment, command);
  const uint64_t data = bus_address + offsetof(mailbox_segment, data);
  const uint32_t wrong = uint32_t{command.error_address != error} |
                         uint32_t{command.tag != tag} << 1 |
                         uint32_t{command.data_address != data} << 2;
  if (!wrong) return;
  debug_printf(0, "Kivo address validation failed, status=%x\n", wrong);
  debug_printf(0, "Re-assigning transfer addresses for host communication\n");
  command.error_address = error;
  command.error_length = sizeof segment.error;
  command.tag = tag;
  command.data_address = data;
}

void start_polling(uint32_t options) {
  kivo_channel_record& channel = kivo_channel;
  const uint32_t old_interval = channel.kivo_command_fetch_interval;
  if (options & 0xFFFF) kivo_alloc_command();
  channel.bkgnd_sampling_control |= options;
  channel.periodic_sampling_control = options;
  if (cfg_table) write_interlocked(cfg_table->kivo_polling, options & 0xFFFF);
  const uint32_t interval = ticks_of(options);
  channel.kivo_command_fetch_interval = interval;
  if (interval == old_interval) return;
  debug_printf(0, "Kivo cmd polling intvl=%u.%03usec hostaddr=%X%08X\n",
               interval / ticks_per_second, interval % ticks_per_second * 10,
               high(channel.host_address), low(channel.host_address));
}

// The server's option ROM, which may start the polling at a boot, goes by this flag.
void keep_polling_disabled(bool disabled) {
  if (cli_refused_in_forced_context()) return;
  uint8_t& flags = local_nvram_image.hal.nvram_flags;
  flags = disabled ? flags | nvram_flag_kivo : flags & ~nvram_flag_kivo;
  save_local_nvram(local_nvram_image);
}

void kivo_restore_polling() {
  stack_lock_guard lock;
  kivo_channel_record& channel = kivo_channel;
  const uint64_t stored =
      uint64_t{local_nvram_image.kivo_addr_h} << 32 | local_nvram_image.kivo_addr_l;
  if (channel.host_address || !is_shared(stored, mailbox_size)) return;
  use_mailbox(reinterpret_cast<uint64_t>(shared_memory_at(stored)));
  kivo_alloc_command();
  const uint32_t interval = channel.kivo_command_fetch_interval = ticks_per_second;
  debug_printf(0, "Restoring Kivo command polling interval=%u.%03u seconds, hostaddr=0x%X%08X.\n",
               interval / ticks_per_second, interval % ticks_per_second * 10,
               high(channel.host_address), low(channel.host_address));
}

}  // namespace

void kivo_channel_setup() {
  if (!kivo_shared_memory.virtual_address) {
    debug_printf(0, "Kivo command polling not yet turned ON!\n");
    return;
  }
  constexpr uint32_t usual_polling = 6000;
  stack_lock_guard lock;
  auto& segment = *reinterpret_cast<mailbox_segment*>(kivo_shared_memory.virtual_address);
  const uint64_t bus_address = kivo_shared_memory.second_address;
  kivo_channel.kivo_host_virt_addr = kivo_shared_memory.virtual_address;
  debug_printf(0, "Configuring Kivo periodic sampling using %s method:\n", "host");
  debug_printf(0, "   phys=%llx virt=%p size=%x psc=%x\n", bus_address, &segment, segment_size(),
               usual_polling);
  if (segment_size() < sizeof segment ||
      memcmp(segment.signature, mailbox_signature, sizeof segment.signature) != 0) {
    debug_printf(0, "Unknown Kivo signature 0x%x\n",
                 +from_bytes<le32>(reinterpret_cast<const uint8_t*>(segment.signature)));
    return;
  }
  debug_printf(0, "Found valid Kivo sig. SlotMap=0x%x. TXsize=%d\n", +segment.slot_map,
               +segment.transfer_size);
  check_mailbox_addresses(segment, bus_address);
  if (!is_busy()) use_mailbox(reinterpret_cast<uint64_t>(&segment.command));
  start_polling(usual_polling);
}

void kivo_set_polling(uint32_t options, const lreq_struct& request) {
  stack_lock_guard lock;
  if (!find_mailbox_for(request)) {
    log_alert("PSC: Invalid host address (0x%X%08X), disabling Kivo cmd fetching...\n", 0, 0);
    write_status(status_no_address);
    options = 0;
  }
  start_polling(options);
}

void kivo_polling_setting(uint16_t setting) {
  stack_lock_guard lock;
  if (kivo_channel.kivo_cmd_parent) kivo_channel.kivo_command_fetch_interval = ticks_of(setting);
}

void kivo_note_request() {
  stack_lock_guard lock;
  if (!is_busy()) kivo_channel.last_kivo_command_fetch_time = OS_time_get();
}

void kivo_channel_poll() {
  if (!may_poll()) return;
  stack_lock_guard lock;
  if (std::exchange(kivo_channel.command_check_running, 1)) return;
  switch (kivo_channel.kivo_command_fetch_stage) {
    case kivo_stage::idle:
      fetch_ownership();
      break;
    case kivo_stage::owned:
      fetch_command();
      break;
    case kivo_stage::ownership_fetch:
    case kivo_stage::command_fetch:
      break;
  }
  kivo_channel.command_check_running = 0;
}

bool kivo_take_command() {
  kivo_channel.periodic_sampling_command_ready_for_parse = 0;
  kivo_command.error = {};
  kivo_command.bad_request = 0;
  kivo_command.resumes = host_resumes;
  if (is_well_formed(fetched_command)) return true;
  kivo_command.bad_request = bad_request_refused;
  return false;
}

bool is_mailbox_command(const CommandList_struct* list) { return list == &fetched_command; }

void* kivo_command_data() {
  return fetched_command.sg_count ? shared_memory_at(fetched_command.sg[0].address) : nullptr;
}

void kivo_return_ownership() {
  BadReq(kivo_command);
  const CommandList_struct& list = fetched_command;
  const bool error_is_written =
      list.error_length != 0 && is_shared(list.error_address, list.error_length);
  if (error_is_written) {
    write_error_information(kivo_command.error, list.error_address, list.error_length);
  }
  stack_lock_guard lock;
  kivo_channel_record& channel = kivo_channel;
  report_hand_back(list, error_is_written);
  channel.last_completion_time = OS_time_get();
  channel.is_owner = 0;
  const mailbox_ownership before = mailbox_ownership::in(channel.cached_ownership);
  const mailbox_ownership after = {before.previous_owner, own_identity()};
  // From here on the mailbox may change.
  write_interlocked(*reinterpret_cast<uint32_t*>(channel.ownership_address), after.word());
  channel.kivo_command_fetch_stage = kivo_stage::idle;
  channel.kivo_command_outstanding = 0;
}

void kivo_polling_pause() { kivo_channel.flush_command_outstanding = 1; }

void kivo_polling_enable() {
  stack_lock_guard lock;
  kivo_channel_record& channel = kivo_channel;
  const uint32_t now = OS_time_get();
  if (now - channel.last_flush_command_time > channel.kivo_command_fetch_interval &&
      !channel.kivo_command_outstanding) {
    channel.last_kivo_command_fetch_time = now;
  }
  channel.last_flush_command_time = now;
  channel.flush_command_outstanding = 0;
}

void cli_set_kivo(uint32_t argc, char** argv) {
  const auto is = [&](uint32_t index, const char* word) {
    return argc > index && strcmp(argv[index], word) == 0;
  };
  if (is(0, "enable")) {
    kivo_polling_enable();
    kivo_restore_polling();
    keep_polling_disabled(false);
  } else if (is(0, "disable")) {
    kivo_polling_pause();
    if (is(1, "persistent")) keep_polling_disabled(true);
  } else {
    debug_printf(0, "  Usage: set kivo <parameters>\n");
    debug_printf(0, "  Usage: set kivo enable\n");
    debug_printf(0, "  Usage: set kivo disable\n");
    debug_printf(0, "  Usage: set kivo disable persistent\n");
    kivo_channel_show(0, nullptr);
  }
  stack_lock_guard lock;
  const bool enabled = !kivo_channel.flush_command_outstanding && kivo_channel.host_address;
  debug_printf(0, "Kivo communication is %s\n", enabled ? "enabled" : "disabled");
  if (strncmp(hw_board.vendor_id, server_brand, strlen(server_brand)) != 0) {
    debug_printf(0, "Kivo is not supported on non-KRV boards\n");
  }
}

void kivo_channel_show(uint32_t, char**) {
  stack_lock_guard lock;
  debug_printf(0, "PCI slot = %u, current_time = %u\n", own_identity(), OS_time_get());
  cli_print_record(kivo_channel);
}
