#include "src/bmic/diagnostic_options.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

// One of them outlives the start.
void set_diags_options(uint32_t options) {
  const uint32_t changed = IoPathVars.diags_options ^ options;
  IoPathVars.diags_options = options;
  ris_update_honor_fua();
  if (!(changed & diags_override_queue_depth)) return;
  uint32_t flags = local_nvram_image.hal.more_nvram_flags & ~more_nvram_flag_override_qdepth;
  if (options & diags_override_queue_depth) flags |= more_nvram_flag_override_qdepth;
  local_nvram_image.hal.more_nvram_flags = flags;
  save_local_nvram(local_nvram_image);
}
