#include "src/tasks/completion/host_io_count.h"

#include "project_ostrel/locks.h"
#include "src/cache/host_requests.h"
#include "src/raid/common/geometry.h"
#include "src/resource/lreq.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t large_write = 64;  // blocks

interlocked<uint32_t>& host_requests_of(const lreq_struct& request) {
  return IoPathVars.io_vars[request.unit].active_host_request_count;
}

bool is_large_mirror_write(const lreq_struct& request) {
  return request.block_count >= large_write &&
         is_mirror_level(request.volume_data->fault_tolerance_mode);
}

}  // namespace

void count_host_read(lreq_struct& request) {
  request.request_type |= req_counted_read;
  OS_atomic_increment(&IoPathVars.active_host_read_count);
  OS_atomic_increment(&host_requests_of(request));
  if (request.request_type & req_host) request.callback = host_read_done_accounting;
}

void count_host_write(lreq_struct& request) {
  request.request_type |= req_counted_write;
  OS_atomic_increment(&host_requests_of(request));
  if (!(request.request_type & req_host)) return;
  request.callback = host_write_done_accounting;
  if (is_large_mirror_write(request)) {
    OS_atomic_add(&IoPathVars.active_large_block_write_thru_raid1_vol, request.block_count);
  }
}

callback_result host_read_done_accounting(lreq_struct* request, void*, uint8_t) {
  OS_atomic_decrement(&host_requests_of(*request));
  if (OS_atomic_decrement(&IoPathVars.active_host_read_count) == 0) {
    IoPathVars.last_host_read_completion_time = OS_timestamp();
  }
  return callback_result::answer_host;
}

callback_result host_write_done_accounting(lreq_struct* request, void*, uint8_t) {
  // Also while the cache is disabled: it may be enabled again before it has been emptied.
  drop_clean_cache_blocks(*request);
  if (is_large_mirror_write(*request)) {
    OS_atomic_add(&IoPathVars.active_large_block_write_thru_raid1_vol, -request->block_count);
  }
  if (request->lreq_flags & lreq_write_through) {
    OS_atomic_decrement(&IoPathVars.active_write_thru_cache_vol);
    request->lreq_flags &= static_cast<uint8_t>(~lreq_write_through);
  }
  OS_atomic_decrement(&host_requests_of(*request));
  return callback_result::answer_host;
}

void uncount_host_io(lreq_struct& request) {
  if (request.callback != host_read_done_accounting &&
      request.callback != host_write_done_accounting) {
    return;  // its issuer takes it off the count; until then no dispatch counts it again
  }
  request.callback(&request, request.private_, request.status);
  request.callback = nullptr;
  request.callback2 = nullptr;
  request.request_type &= ~(req_counted_read | req_counted_write);
}
