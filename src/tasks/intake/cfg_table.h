// The configuration table that the stack shares with the host: what it supports, and what the host
// asked for.
#pragma once

#include <cstddef>
#include <cstdint>

struct ciss_cfg_table {
  char signature[4];
  uint32_t version;
  uint32_t transports_supported;
  uint32_t active_transport;
  uint32_t host_request;
  uint32_t reserved_20[3];
  uint32_t max_commands;
  uint32_t word_36;
  uint32_t transport_table_offset;
  char server_name[16];  // written by the host
  uint32_t reserved_60;
  uint32_t driver_support;  // bit 0: the host handles unit attentions
  uint32_t max_sg_elements;
  uint32_t max_units;
  uint32_t max_physical_devices;
  uint32_t max_devices_per_unit;
  uint32_t reserved_84[2];
  uint32_t word_92;
  uint32_t reserved_96;
  uint32_t task_management_support;
  uint32_t task_management_tag_masks[2];
  uint32_t kivo_status;
  uint32_t kivo_polling;  // written by the host; the low 16 bits count
  uint32_t word_120;
  char driver_version[32];  // written by the host
  uint32_t word_156;
  char server_serial_number[16];  // written by the host
  uint32_t word_176;
  uint32_t max_block_fetch_count;
  uint32_t block_fetch_table_offset;
  uint32_t reserved_188[2];
};
static_assert(offsetof(ciss_cfg_table, max_commands) == 32);
static_assert(offsetof(ciss_cfg_table, server_name) == 0x2C);
static_assert(offsetof(ciss_cfg_table, driver_support) == 64);
static_assert(offsetof(ciss_cfg_table, word_92) == 92);
static_assert(offsetof(ciss_cfg_table, task_management_support) == 100);
static_assert(offsetof(ciss_cfg_table, kivo_status) == 112);
static_assert(offsetof(ciss_cfg_table, driver_version) == 0x7C);
static_assert(offsetof(ciss_cfg_table, word_176) == 176);
static_assert(sizeof(ciss_cfg_table) == 196);

constexpr uint32_t active_direct_path = 0x100;  // in active_transport

// Null until the transport is set up.
extern ciss_cfg_table* cfg_table;

extern uint8_t performant_mode;  // the host uses it

void ciss_fill_cfg_table();
// Publishes the table and follows what the host has written into it.
void ciss_setup_cfg_table();
