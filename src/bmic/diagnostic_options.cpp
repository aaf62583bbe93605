#include "src/bmic/diagnostic_options.h"

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "src/base/byte_order.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

// One of them outlives the start.
bool set_diags_options(uint32_t options) {
  const bool override_has_changed =
      (IoPathVars.diags_options ^ options) & diags_override_queue_depth;
  IoPathVars.diags_options = options;
  ris_update_honor_fua();
  if (override_has_changed) {
    uint32_t flags = local_nvram_image.hal.more_nvram_flags & ~more_nvram_flag_override_qdepth;
    if (options & diags_override_queue_depth) flags |= more_nvram_flag_override_qdepth;
    local_nvram_image.hal.more_nvram_flags = flags;
  }
  static bool override_is_saved = true;
  return save_setting(override_has_changed, override_is_saved);
}

handler_result bmic_set_diags_options(lreq_struct& request) {
  le32 options;
  if (!fetch(request, options, sense_medium_failed)) return handler_result::done;
  return set_diags_options(options) ? good(request) : refuse(request, sense_medium_failed);
}

handler_result bmic_sense_diags_options(lreq_struct& request) {
  const le32 options(IoPathVars.diags_options);
  return reply(request, options);
}
