#include "src/cache/io/transfer.h"

#include <algorithm>
#include <cstring>

#include "src/base/management_codes.h"
#include "src/cache/cache_regions.h"
#include "src/cache/host_requests.h"
#include "src/cache/io/request_lines.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/print/debug_print.h"
#include "src/resource/memory.h"
#include "src/tasks/intake/command_list.h"
#include "src/tasks/runtime/lockup.h"

namespace {

// Flags of a move and of its list's elements, for an engine in hardware.
constexpr uint32_t move_from_cache = 0x001;
constexpr uint32_t move_to_cache = dma_sg_into_destination;
constexpr uint32_t source_in_write_region = 0x020;
constexpr uint32_t destination_in_write_region = 0x040;
constexpr uint32_t regions_mixed = 0x100;
constexpr uint32_t last_in_write_region = 0x200;

constexpr lockup_place split_transfer = {"xfer_split_cache_data", "cache_transfer", __LINE__};

// The last write line and the first read line are neighbours only by their indexes.
bool follows(uint32_t before, uint32_t line) {
  return line == before + 1 && line != cache.num_write_cache_lines;
}

uint32_t count_runs(std::span<const uint32_t> lines) {
  uint32_t runs = 1;
  for (size_t i = 1; i < lines.size(); i++) runs += !follows(lines[i - 1], lines[i]);
  return runs;
}

// Calls take(line, block, bytes) for each run of the request's blocks that is one piece of memory.
template <class Take>
void for_each_run(const lreq_struct& request, std::span<const uint32_t> lines, Take take) {
  uint32_t offset = request.first_offset;
  uint32_t left = request.block_count;
  for (size_t first = 0, next = 1; first < lines.size(); first = next++) {
    while (next < lines.size() && follows(lines[next - 1], lines[next])) next++;
    const uint32_t room = static_cast<uint32_t>(next - first) * blocks_per_line - offset;
    const uint32_t blocks = std::min(left, room);
    take(lines[first], offset, blocks * block_size);
    left -= blocks;
    offset = 0;
  }
}

uint32_t write_region_flag(transfer_direction direction) {
  return direction == transfer_direction::to_cache ? destination_in_write_region
                                                   : source_in_write_region;
}

uint32_t direction_flag(transfer_direction direction) {
  return direction == transfer_direction::to_cache ? move_to_cache : move_from_cache;
}

// The host's list has bus addresses, so its side is always the mapping of the command's data.
void cache_copy_memory(uint8_t* lines, uint32_t length, transfer_direction direction,
                       dma_xfer_status& record) {
  void* host = OS_map_command_buffer(record.context, command_data_buffer, 0);
  if (!host) {
    record.status |= dma_fatal_error;
    return;
  }
  const bool to_cache = direction == transfer_direction::to_cache;
  void* source = to_cache ? host : lines;
  void* destination = to_cache ? lines : host;
  if (!(record.flags & CACHE_DMA_PCI_WC)) {
    memcpy(destination, source, length);
    return;
  }
  record.sequence_count = 1;
  HAL_API_DMA_SimpleMove(direction_flag(direction) | write_region_flag(direction),
                         reinterpret_cast<uint64_t>(source),
                         reinterpret_cast<uint64_t>(destination), length, &record);
}

void move_one_piece(lreq_struct& request, transfer_direction direction) {
  if (request.transfer.sg[0].address == sg_no_memory) return;
  const uint32_t line = request.cache_index_list[0];
  dma_xfer_status& record = request.Cache_XOR_Status;
  record.flags |= CACHE_DMA_LAST_XFER | (is_write_line(line) ? CACHE_DMA_PCI_WC : 0);
  cache_copy_memory(cache_line_memory(line, request.first_offset), request.block_count * block_size,
                    direction, record);
}

void check_list_lengths(const lreq_struct& request) {
  const uint32_t host_count = request.transfer.sg_count;
  if (host_count > max_transfer_elements) {
    debug_printf(0,
                 "SXCD: Host request SG limit exceeds limit=0x%x, logical SGs=0x%x, blocks=0x%x\n",
                 max_transfer_elements, host_count, request.block_count);
    lock_up(LOCKUP_REQ_INVALID_INTERNAL, split_transfer);
  }
  if (count_runs(lines_of(request)) > cache_sg_elements) {
    debug_printf(0, "SXCD: No room for cache SGs: avail=0x%x, logical SGs=0x%x, blocks=0x%x\n",
                 cache_sg_elements, host_count, request.block_count);
    lock_up(LOCKUP_REQ_INVALID_INTERNAL, split_transfer);
  }
}

void xfer_split_cache_data(lreq_struct& request, transfer_direction direction) {
  check_list_lengths(request);
  logical_transfer& transfer = request.transfer;
  uint32_t count = 0;
  scatter_gather_element* last_write_piece = nullptr;
  bool has_read_lines = false;
  for_each_run(request, lines_of(request), [&](uint32_t line, uint32_t block, uint32_t bytes) {
    scatter_gather_element& piece = transfer.cache_array[count++];
    piece = {reinterpret_cast<uint64_t>(cache_line_memory(line, block)), bytes, 0};
    if (is_write_line(line)) {
      piece.extension = write_region_flag(direction);
      last_write_piece = &piece;
    } else {
      has_read_lines = true;
    }
  });

  dma_sg_move_request& move = transfer.move;
  move = {.kind = 1,
          .flags = direction_flag(direction),
          .byte_count = request.block_count * block_size,
          .source_count = count,
          .source = transfer.cache_array,
          .destination_count = transfer.sg_count,
          .destination = transfer.sg,
          .status = &request.Cache_XOR_Status};
  if (direction == transfer_direction::to_cache) {
    std::swap(move.source, move.destination);
    std::swap(move.source_count, move.destination_count);
  }
  if (last_write_piece) {
    last_write_piece->extension |= last_in_write_region;
    move.flags |= write_region_flag(direction) | (has_read_lines ? regions_mixed : 0);
  }
  request.Cache_XOR_Status.sequence_count = 1;
  HAL_API_DMA_SgMove(&move);
}

}  // namespace

uint8_t* cache_line_memory(uint32_t line, uint32_t block) {
  uint8_t* start = is_write_line(line)
                       ? config_start + uint64_t{line} * line_size
                       : rc_start + uint64_t{line - cache.read_cache_begin} * line_size;
  return start + block * block_size;
}

uint64_t cache_line_address(const lreq_struct& request, uint32_t line, uint32_t block) {
  const uint8_t* memory = cache_line_memory(line, block);
  if (!(request.request_type & (req_flush | req_write_region))) {
    return reinterpret_cast<uint64_t>(memory);
  }
  return is_write_line(line) ? cache_memory_base + (memory - config_start)
                             : OS_virt_to_phys(memory);
}

void cache_build_sg_list(lreq_struct& request, const uint32_t* list) {
  const uint32_t end = request.first_offset + request.block_count;
  const std::span lines(list, (end + blocks_per_line - 1) / blocks_per_line);
  if (std::ranges::any_of(lines, is_write_line)) request.request_type |= req_write_region;

  logical_transfer& transfer = request.transfer;
  transfer.sg_count = count_runs(lines);
  transfer.sg = transfer.simple_array;
  if (transfer.sg_count > inline_sg_elements) {
    stack_lock_pause outside;
    transfer.sg = static_cast<scatter_gather_element*>(
        __mem_alloc(LPRAM, true, transfer.sg_count * sizeof(scatter_gather_element)));
  }
  scatter_gather_element* next = transfer.sg;
  for_each_run(request, lines, [&](uint32_t line, uint32_t block, uint32_t bytes) {
    *next++ = {cache_line_address(request, line, block), bytes, 0};
  });
}

// The engine does every move inside the call that submits it.
bool cache_transfer_data(lreq_struct& request, transfer_direction direction) {
  stack_lock_pause outside;
  dma_xfer_status& record = request.Cache_XOR_Status;
  record = {.flags = CACHE_DMA_WAIT,
            .context = request.host_object.transport.data->command_list->tag};
  if (request.transfer.sg_count == 1 && count_runs(lines_of(request)) == 1) {
    move_one_piece(request, direction);
  } else {
    xfer_split_cache_data(request, direction);
  }
  return record.status <= last_good_status;
}

void cache_begin_transfer(lreq_struct& request) {
  const bool writes = request.command == BMIC_WRITE;
  for (const uint32_t line : lines_of(request)) {
    cache_line_entry& entry = cache.line_table[line];
    ++(writes ? entry.dma_writes_pending : entry.dma_reads_pending);
    cache.line_usage[line] |= writes ? DMA_Wr : DMA_Rd;
  }
  cache.dma_requests_pending++;
}

void cache_end_transfer(lreq_struct& request) {
  dma_xfer_status& record = request.Cache_XOR_Status;
  // Only the return of a good request releases the lines by itself.
  if (record.status != 0) complete_cache_dma(request);
  record.flags = (record.flags & ~CACHE_DMA_WAIT) | CACHE_DMA_NO_WAIT;
  record.callback_sub = hal_lreq_dma_callback;
  cache_no_dma_wait_complete(&record);
}
