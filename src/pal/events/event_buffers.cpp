#include "src/pal/event_buffers.h"

#include "src/drive/common/expanders.h"
#include "src/pal/event_task.h"
#include "src/resource/lreq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/ris/image/ris_metadata.h"
#include "src/tasks/runtime/task_table.h"

pal_event_buffers pal_event_buffer;

namespace {

uint8_t* take_sectors(uint32_t count) {
  xrram_node* node;  // not needed: the buffer stays
  return static_cast<uint8_t*>(XRRAM_Alloc(count, &node, 1));
}

uint8_t* take_bytes(uint32_t size) { return static_cast<uint8_t*>(SHRAM_Alloc(size)); }

}  // namespace

void pal_event_take_buffers() {
  pal_event_buffer = {
      .transfer = take_sectors(32),
      .large_transfer = take_sectors(128),
      .tray_data = take_bytes(250),
      .dual_domain_discovery = take_bytes(smp_buffer_size),
  };
  pal_event_lreq = lreq_alloc();
  // A new drive's configuration is read beside the copy that it is compared with.
  XRRAM_Set_Aside(task_PAL_EVENT, 2 * ris_image_sectors + 64);
  SHRAM_Set_Aside(task_PAL_EVENT, 128 * 1024);
}
