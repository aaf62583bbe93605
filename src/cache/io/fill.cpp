// A fill is a host's read that is widened to whole lines and sent to the drives with the lines as
// its buffer. At its completion it gets its own shape back, and the host its part of the data.
#include <algorithm>
#include <cstring>

#include "src/bmic/performance_statistics.h"
#include "src/cache/io/request_lines.h"
#include "src/cache/io/roads.h"
#include "src/cache/io/transfer.h"
#include "src/cache/lines/allocation.h"
#include "src/resource/memory.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/io_path.h"

namespace {

// The list itself is copied only where it lies in the request.
void copy_list(logical_transfer& to, const logical_transfer& from, const lreq_struct& request) {
  to.sg = from.sg;
  to.sg_count = from.sg_count;
  if (from.sg == request.transfer.simple_array || request.request_type & req_coalesced) {
    memcpy(to.simple_array, from.simple_array, sizeof to.simple_array);
  }
}

uint8_t take_save_slot() {
  while (true) {
    for (uint8_t slot = 0; slot < sg_save_slots; slot++) {
      if (cache.saved_transfer[slot].sg_count != 0) continue;
      cache.waiting_for_sg_structure = 0;
      return slot;
    }
    cache.waiting_for_sg_structure = 1;
    sleep_ticks(1);
  }
}

void save_host_request(lreq_struct& request) {
  request.org_host_block = request.block;
  request.org_host_count = request.block_count;
  request.org_offset = request.first_offset;
  request.org_line_count = request.line_count;
  request.sg_save_index = take_save_slot();
  copy_list(cache.saved_transfer[request.sg_save_index], request.transfer, request);
}

uint32_t leading_valid_lines(const lreq_struct& request) {
  const auto lines = lines_of(request);
  const auto partial = std::ranges::find_if(
      lines, [](uint32_t line) { return cache.line_table[line].V_bits != all_blocks; });
  return static_cast<uint32_t>(partial - lines.begin());
}

// The request missed, so at least one of its lines is left to be read.
void become_fill(lreq_struct& request) {
  const uint32_t skipped = leading_valid_lines(request);
  // Before anything that may leave the lock: these keep the lines and the tables as they are.
  cache_lock_fill(request);
  cache.read_ahead_requests_pending++;
  save_host_request(request);
  request.first_line_index = request.cache_index_list[0];
  request.cache_fill_req = nullptr;
  request.request_type = (request.request_type & ~req_host_addresses) | req_cache;
  request.block = (request.cache_tag + skipped) * blocks_per_line;
  request.block_count = (request.line_count - skipped) * blocks_per_line;
  request.first_offset = 0;
  cache_build_sg_list(request, request.cache_index_list + skipped);
  if (IoPathVars.pms_running) pms_cache_filled(request.unit, request.block_count);
}

}  // namespace

uint8_t go_to_drives(lreq_struct& request, cache_failure failure) {
  return wait_or_fail(request, find_unwritten_data(request, extent::blocks), failure);
}

uint8_t cache_fill_lines(lreq_struct& request, const logical_cfg& unit, uint32_t listed) {
  const bool has_room = cache_make_room(request, listed, line_kind::read);
  cache_unlock_lines(request, listed);
  if (!has_room) return go_to_drives(request, failed_without_room);

  const obstacle found = find_unwritten_data(request, extent::whole_lines);
  if (found == obstacle::stuck_line) return failed_fill;
  if (found != obstacle::none) return go_to_drives(request, failed_beside_dirty_data);
  // The unit may end inside the last line. Nothing there is dirty, so the drives can be read.
  if ((request.cache_tag + request.line_count) * blocks_per_line <= unit.blocks_on_volume) {
    become_fill(request);
  }
  return cache_passes;
}

void restore_host_request(lreq_struct& request) {
  request.block = request.org_host_block;
  request.block_count = request.org_host_count;
  request.first_offset = request.org_offset;
  request.line_count = request.org_line_count;
  if (request.transfer.sg_count > inline_sg_elements) mem_free_sg_list(request.transfer.sg);
  request.request_type = (request.request_type & ~req_write_region) | req_host_addresses;
  stack_lock_guard lock;
  logical_transfer& saved = cache.saved_transfer[request.sg_save_index];
  copy_list(request.transfer, saved, request);
  saved.sg_count = 0;
}
