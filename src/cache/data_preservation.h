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

// The hooks of the hardware behind it, null where there is none. They return 0 for success.
struct data_preservation_hooks {
  void (*dp_set_backup)(uint32_t on);
  uint32_t (*gb_get_flash_status)(pswc_flash_status* status);
  uint32_t (*gb_start_flash_erase)(uint32_t zero);
};
extern data_preservation_hooks data_preservation_ops;

// The write region carries the signature and backup power is engaged.
extern uint8_t data_preservation_armed;

constexpr uint32_t cache_signature_size = 40;
extern char* expected_cache_signature;  // without terminator

void data_preservation_initialise();
