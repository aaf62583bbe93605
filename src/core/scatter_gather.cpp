/*
 * Moves data between a flat buffer and the list of a logical request. A list with host addresses
 * takes a path of its own, where the processor copies after it has translated each address or
 * mapped the command's whole buffer. For other lists copy_sg_data() has each piece copied by the
 * processor or moved by the DMA engine, and either waits for the move or counts it on the caller's
 * record. The walk over the pieces is shared, and keeps the buffer in step with the list.
 */
#include "src/core/scatter_gather.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/dma/dma.h"
#include "project_ostrel/locks.h"
#include "src/bmic/performance_statistics.h"
#include "src/hw/oob_msg/kivo_channel.h"
#include "src/resource/lreq.h"
#include "src/tasks/io_path.h"

namespace {

// Calls move(address, length, offset in the range) for each piece of the range that has memory, in
// the order of the list. The range ends with the list.
template <class Move>
void for_each_piece(const lreq_struct& request, uint64_t offset, uint32_t length, Move move) {
  const scatter_gather_element* list = request.transfer.sg;
  uint32_t done = 0;
  for (uint32_t i = 0; i < request.transfer.sg_count && done < length; i++) {
    const scatter_gather_element entry = list[i];
    // With two entries of 4096 bytes, offset 5000 and length 4000, the first entry is skipped and
    // leaves offset 904. The second gives 3192 bytes, and the walk ends there, 808 bytes short,
    // without an error.
    if (offset >= entry.length) {
      offset -= entry.length;
      continue;
    }
    const uint32_t piece = std::min(entry.length - static_cast<uint32_t>(offset), length - done);
    // A piece without memory still counts as done, so that the next one keeps its place in the
    // buffer.
    if (entry.address != sg_no_memory) move(entry.address + offset, piece, done);
    done += piece;
    offset = 0;
  }
}

void copy_bytes(void* list_side, uint8_t* buffer, uint32_t length, uint32_t options) {
  if (options & copy_to_list) {
    memcpy(list_side, buffer, length);
  } else {
    memcpy(buffer, list_side, length);
  }
}

// The list holds the host's addresses: the host maps the command's data for us.
uint32_t copy_sg_data_cpu(lreq_struct& request, uint8_t* buffer, uint32_t length, uint32_t offset,
                          uint32_t options) {
  const ciss_cmd* command = request.host_object.transport.data;
  if (!command) return dma_fatal_error;
  if (came_through_mailbox(command)) {
    for_each_piece(request, offset, length, [&](uint64_t address, uint32_t piece, uint32_t done) {
      copy_bytes(OS_phys_to_virt(address), buffer + done, piece, options);
    });
    return 0;
  }
  // The mapping is used as one contiguous block, so `offset` applies to it directly and the list
  // only tells the length. An offset at or past the end copies nothing and is no error.
  const uint64_t there = sg_data_length(request);
  if (there <= offset || length == 0) return 0;
  void* data = OS_map_command_buffer(command->command_list->tag, command_data_buffer, 0);
  if (!data) return dma_fatal_error;
  // The minimum is taken in 64 bits, as the list's total may need them. It is never above
  // `length`, so the cast loses nothing.
  const auto room = static_cast<uint32_t>(std::min<uint64_t>(length, there - offset));
  copy_bytes(static_cast<uint8_t*>(data) + offset, buffer, room, options);
  return 0;
}

// Lists of requests with a line in the write region have bus addresses, for read lines too.
uint64_t processor_address(const lreq_struct& request, uint64_t address) {
  if (!(request.request_type & req_write_region)) return address;
  return reinterpret_cast<uint64_t>(OS_phys_to_virt(address));
}

uint32_t move_and_wait(uint32_t flags, uint64_t source, uint64_t destination, uint32_t length) {
  const uint32_t start = IoPathVars.pms_running ? OS_timestamp() : 0;
  dma_xfer_status record = {};
  // The record can live on the stack only because dma_wait keeps the call here until the move is
  // over.
  record.sequence_count = 1;
  HAL_API_DMA_SimpleMove(flags | dma_wait, source, destination, length, &record);
  if (start) pms_dma_waited(OS_timestamp() - start);
  return record.status;
}

void submit_move(uint32_t flags, uint64_t source, uint64_t destination, uint32_t length,
                 dma_xfer_status& record) {
  {
    stack_lock_guard lock;
    // Counted before the move is submitted, so that its completion can't come ahead of the count.
    record.sequence_count++;
  }
  HAL_API_DMA_SimpleMove(flags | record.sequence_num, source, destination, length, &record);
}

}  // namespace

uint64_t sg_data_length(const lreq_struct& request) {
  uint64_t length = 0;
  for (uint32_t i = 0; i < request.transfer.sg_count; i++) length += request.transfer.sg[i].length;
  return length;
}

uint32_t copy_sg_data(lreq_struct& request, void* buffer, uint32_t length, uint32_t offset,
                      uint32_t options, dma_xfer_status* record) {
  auto* bytes = static_cast<uint8_t*>(buffer);
  if (request.request_type & req_host_addresses) {
    return copy_sg_data_cpu(request, bytes, length, offset, options);
  }
  const uint32_t flags = options & copy_by_xor ? uint32_t{dma_xor} : 0;
  uint32_t status = 0;
  for_each_piece(request, offset, length, [&](uint64_t address, uint32_t piece, uint32_t done) {
    if (options & copy_by_processor) {
      copy_bytes(reinterpret_cast<void*>(processor_address(request, address)), bytes + done, piece,
                 options);
      return;
    }
    auto source = reinterpret_cast<uint64_t>(bytes + done);
    uint64_t destination = processor_address(request, address);
    // The addresses were set up for a copy to the list. Swapped, they make the buffer the
    // destination, which is then also where an XOR lands.
    if (!(options & copy_to_list)) std::swap(source, destination);
    if (options & copy_asynchronously) {
      // This needs a `record`, and the buffer must last until the moves are over. Their failures
      // don't show in the returned status.
      submit_move(flags, source, destination, piece, *record);
    } else {
      // A failed move doesn't stop the walk; its bits stay in the status while later pieces are
      // still moved.
      status |= move_and_wait(flags, source, destination, piece);
    }
  });
  return status;
}
