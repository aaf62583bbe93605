// What keeps the cache's memory alive without power.
#pragma once

#include <cstdint>

struct pswc_flash_status {
  uint32_t pswc_status;
  uint32_t restore_time;
  uint8_t erase_status;
  uint8_t backup_status;
  uint8_t restore_status;
  uint8_t reserved;
  uint8_t valid_status;
  uint8_t reserved_13[3];
};
static_assert(sizeof(pswc_flash_status) == 16);

// The hooks of the hardware behind it, null where there is none.
struct data_preservation_hooks {
  uint32_t dp_type;  // 2: after each disarming the backend needs a dp_release
  void (*dp_set_backup)(uint32_t on);
  void (*dp_release)();
  bool (*dp_query)(uint32_t code);
  bool (*dp_ready)(uint32_t code);  // it can hold the memory now
  void (*dp_report)(uint32_t code, uint32_t value);
  uint32_t (*dp_backend_status)();
  void (*dp_notify)(uint32_t code);
  bool (*dp_power_ok)();
  bool (*dp_alt_ready)();
  void (*dp_fill_info)(uint32_t code, void* scratch);
  // Both return 0 for success.
  uint32_t (*gb_get_flash_status)(pswc_flash_status* status);
  uint32_t (*gb_start_flash_erase)(uint32_t zero);
  void* reserved[9];
};
static_assert(sizeof(data_preservation_hooks) == 176);
extern data_preservation_hooks data_preservation_ops;

constexpr uint32_t dp_memory_held = 12;  // the code for dp_ready; after a yes, dp_report clears it

// A hook that is absent answers false.
inline bool dp_query(uint32_t code) {
  return data_preservation_ops.dp_query && data_preservation_ops.dp_query(code);
}
inline bool dp_ready() {
  return data_preservation_ops.dp_ready && data_preservation_ops.dp_ready(dp_memory_held);
}
inline bool dp_power_ok() {
  return data_preservation_ops.dp_power_ok && data_preservation_ops.dp_power_ok();
}
inline void dp_report(uint32_t code, uint32_t value) {
  if (data_preservation_ops.dp_report) data_preservation_ops.dp_report(code, value);
}

// The signature was written and backup power engaged, as far as either was possible.
extern uint8_t data_preservation_armed;

constexpr uint32_t cache_signature_size = 40;
extern char* expected_cache_signature;  // without terminator

void data_preservation_initialise();
