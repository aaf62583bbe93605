#include "hal_ostrel/misc/dma/dma.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "hal_ostrel/hw/adapter_table.h"
#include "hal_ostrel/misc/dma/bulk_memory.h"
#include "hal_ostrel/misc/dma/lfsr.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/runtime/lockup.h"

spin_lock xor_spin_lock;

namespace {

constexpr uint32_t pattern_size = sizeof(memory_pattern);

uint8_t* memory_at(uint64_t address) { return reinterpret_cast<uint8_t*>(address); }

void check_addresses(uint64_t source, uint64_t destination) {
  if (source != 0 && destination != 0) return;
  debug_printf(0, "HalDmaSoftMove: Address of 0!!!  src_addr is 0x%p, dest_addr is 0x%p\n",
               memory_at(source), memory_at(destination));
  constexpr lockup_place reported_place = {"HalDmaSoftMove", "hal_dma", 373};
  lock_up(LOCKUP_MEM_ILLEGAL_DMA_SG_LIST, reported_place);
}

void move_bytes(uint64_t source, uint64_t destination, uint32_t count) {
  check_addresses(source, destination);
  memmove(memory_at(destination), memory_at(source), count);
}

// True when this was the last operation. Moves hold the stack lock for it. Fills and checks don't,
// so their callers let no other thread work on the record meanwhile.
bool count_down(dma_xfer_status& status) {
  return status.sequence_count != 0 && --status.sequence_count == 0;
}

void wait_for_all(const dma_xfer_status& status) {
  while (read_interlocked(status.sequence_count) != 0) {
    if (in_crash_mode())
      OS_thread_sleep(1);
    else
      OS_stall_us(1);
  }
}

// A list that ends too early, or a buffer that the host can't map just now, leaves data unmoved:
// that must not look like success.
void move_list(const dma_sg_move_request& request) {
  if (request.byte_count == 0) return;
  const bool to_list = request.flags & dma_sg_into_destination;
  const scatter_gather_element* list = to_list ? request.destination : request.source;
  const uint32_t count = to_list ? request.destination_count : request.source_count;
  const auto buffer = reinterpret_cast<uint64_t>(
      OS_map_command_buffer(request.status->context, command_data_buffer, 0));
  uint32_t done = 0;
  for (uint32_t i = 0; buffer && list && done < request.byte_count; i++) {
    if (count != 0 ? i == count : list[i].length == 0) break;
    const uint32_t length = std::min(list[i].length, request.byte_count - done);
    const uint64_t part = buffer + done;
    if (length != 0 && list[i].address != sg_no_memory) {
      move_bytes(to_list ? part : list[i].address, to_list ? list[i].address : part, length);
    }
    done += length;
  }
  if (done < request.byte_count) request.status->status |= dma_fatal_error;
}

void move_or_xor(uint32_t flags, uint64_t source, uint64_t destination, uint32_t count) {
  if (!(flags & dma_xor)) return move_bytes(source, destination, count);
  check_addresses(source, destination);
  spin_guard lock(xor_spin_lock);
  HalDmaSoftXor(memory_at(destination), memory_at(source), count);
}

}  // namespace

void hal_dma_complete(dma_xfer_status* status) {
  void (*callback)(dma_xfer_status*) = nullptr;
  {
    stack_lock_guard lock;
    if (count_down(*status)) callback = std::exchange(status->callback, nullptr);
  }
  // Without a callback the record may be gone by now.
  if (!callback) return;
  stack_lock_pause outside;
  callback(status);
}

void HalDmaSoftXor(void* destination, const void* source, uint64_t count) {
  auto* to = static_cast<uint8_t*>(destination);
  const auto* from = static_cast<const uint8_t*>(source);
  const auto distance = static_cast<uint64_t>(to > from ? to - from : from - to);
  if (distance >= count || distance == 0) {
    const void* sources[] = {destination, source};
    return HalDmaSoftParity(destination, sources, count);
  }
  // Each word of the source may have been a destination before.
  for (uint64_t at = 0; at + sizeof(uint64_t) <= count; at += sizeof(uint64_t)) {
    uint64_t words[2];
    memcpy(&words[0], to + at, sizeof words[0]);
    memcpy(&words[1], from + at, sizeof words[1]);
    words[0] ^= words[1];
    memcpy(to + at, &words[0], sizeof words[0]);
  }
}

void HalDmaSoftParity(void* destination, std::span<const void*> sources, uint64_t count) {
  const auto itself = std::find(sources.begin(), sources.end(), destination);
  if (itself != sources.end()) std::swap(*itself, sources.front());
  bulk_xor(static_cast<uint8_t*>(destination), sources,
           count / sizeof(uint64_t) * sizeof(uint64_t));
}

void HalDmaSoftMove(uint32_t flags, uint64_t source, uint64_t destination, uint32_t count,
                    dma_xfer_status* status) {
  move_or_xor(flags, source, destination, count);
  if (!(flags & dma_no_completion)) hal_dma_complete(status);
}

uint32_t HalSwPatternFill(uint32_t flags, uint64_t pattern_high, uint64_t pattern_low,
                          uint64_t destination, uint32_t count, dma_xfer_status* status) {
  if ((pattern_high | pattern_low) != 0 && count % pattern_size != 0) {
    constexpr lockup_place reported_place = {"HalSwPatternFill", "hal_dma", 673};
    lock_up(HAL_BAD_DMA_CDB, reported_place);
  }
  bulk_fill(memory_at(destination), {pattern_low, pattern_high}, count);
  count_down(*status);
  if (flags & dma_wait) wait_for_all(*status);
  return 0;
}

uint32_t HAL_API_DMA_SimpleMove(uint32_t flags, uint64_t source, uint64_t destination,
                                uint32_t count, dma_xfer_status* status) {
  {
    stack_lock_pause outside;
    move_or_xor(flags, source, destination, count);
  }
  if (!(flags & dma_no_completion)) hal_dma_complete(status);
  return 0;
}

uint32_t HAL_API_DMA_SgMove(const dma_sg_move_request* request) {
  {
    stack_lock_pause outside;
    move_list(*request);
  }
  hal_dma_complete(request->status);
  return 0;
}

uint32_t HAL_API_DMA_PatternFill(uint32_t flags, uint64_t pattern_high, uint64_t pattern_low,
                                 uint64_t destination, uint32_t count, dma_xfer_status* status) {
  stack_lock_pause outside;
  return HalSwPatternFill(flags, pattern_high, pattern_low, destination, count, status);
}

uint32_t HAL_API_DMA_PatternCheck(uint32_t, uint64_t pattern_high, uint64_t pattern_low,
                                  uint64_t buffer, uint32_t count, dma_xfer_status* status) {
  stack_lock_pause outside;
  if (count % pattern_size != 0) {
    constexpr lockup_place reported_place = {"HAL_API_DMA_PatternCheck", "hal_dma", 745};
    lock_up(HAL_BAD_DMA_CDB, reported_place);
  }
  if (!bulk_matches(memory_at(buffer), {pattern_low, pattern_high}, count)) {
    status->status |= dma_data_mismatch;
  }
  if (count_down(*status) && status->callback) status->callback(status);
  return 0;
}

uint32_t HAL_API_DMA_ZeroFill(uint64_t destination, uint32_t count, dma_xfer_status* status,
                              uint32_t flags) {
  if (!OS_stack_lock_not_held()) flags |= dma_wait;
  return HAL_API_DMA_PatternFill(flags, 0, 0, destination, count, status);
}

uint32_t dma_not_supported(const char* function, uint32_t line) {
  debug_printf(0, "BUG IN HAL DMA! function=%s.\n  file=%s, line=%u\n", function,
               "hal_ostrel/misc/hal_dma", line);
  return 1;
}

uint32_t HAL_API_DMA_MulticastMove() { return dma_not_supported("HAL_API_DMA_MulticastMove", 760); }
