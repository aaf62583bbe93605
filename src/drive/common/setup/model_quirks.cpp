// Drive models whose early firmware has known faults. Declared in identify.h.
#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "project_ostrel/locks.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/identify.h"
#include "src/event/event_log.h"

namespace {

struct model_quirk {
  const char* model;  // the beginning of the product identification
  char min_fw[sizeof(drive_params_entry::min_fw) + 1];
  uint8_t model_flags;
  uint8_t firmware_flags;  // drive_firmware_flag, for firmware below `min_fw`
};

constexpr model_quirk model_quirks[] = {
    {"VH0500QA", "KRA4", 0, 0},
    {"VH2000QB", "KRB2", 0, firmware_no_write_cache},
    {"VS0480QC", "KRC7", 0, 0},
};

bool old_firmware_reported[std::size(model_quirks)];  // guarded by the stack lock

}  // namespace

void drive_check_model_quirks(uint32_t drive) {
  stack_lock_guard lock;
  if (!drive_or_non_disk_present(drive)) return;
  drive_params_entry& entry = drive_params[drive];
  entry.bad_drive_model_flags = entry.bad_drive_fw_flags = 0;
  memset(entry.min_fw, 0, sizeof entry.min_fw);

  const model_quirk* const quirk = std::ranges::find_if(model_quirks, [&](const model_quirk& row) {
    return text_starts_with(entry.inquiry.product_id, row.model);
  });
  if (quirk == std::end(model_quirks)) return;
  entry.bad_drive_model_flags = quirk->model_flags;
  memcpy(entry.min_fw, quirk->min_fw, sizeof entry.min_fw);
  if (memcmp(entry.inquiry.product_revision, entry.min_fw, sizeof entry.min_fw) >= 0) return;

  entry.bad_drive_fw_flags = quirk->firmware_flags | firmware_is_old;
  if (std::exchange(old_firmware_reported[quirk - model_quirks], true)) return;
  _log_event(event_drive_firmware_old,
             {reinterpret_cast<uintptr_t>(quirk->model), reinterpret_cast<uintptr_t>(quirk->min_fw),
              drive, drive_location(drive)});
}
