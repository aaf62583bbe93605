// The bootstrap NVRAM: a table of small typed entries that the platform's makers wrote.
#pragma once

#include <cstdint>

enum bootstrap_entry_id : uint8_t {
  bootstrap_read_only_table = 1,
  bootstrap_misc_ctrl = 2,
  bootstrap_carrier_table = 10,  // device-authenticity values: never print them
  bootstrap_phy_settings = 11,
  bootstrap_sas_request_queue_mode = 14,
  bootstrap_connector_modes = 19,
  bootstrap_tweak_settings = 21,
  bootstrap_power_management = 22,
};

// Length in 4-byte words, id, and the byte that makes the entry sum to 0; then the data.
constexpr uint32_t bootstrap_header_size = 3;

constexpr uint8_t misc_ctrl_platform_image = 0x08;  // FET/GPO bus selection, no multiplexer

enum bootstrap_status : int32_t {
  bootstrap_ok = 0,
  bootstrap_absent = -1,
  bootstrap_short_read = -2,
  bootstrap_too_small = -3,
  bootstrap_bad_checksum = -4,  // told only when the whole entry is read
  bootstrap_no_memory = -5,
};

// The entry's offset in the NVRAM, bootstrap_absent, or bootstrap_short_read when the table can't
// be read. `size` may be null.
int32_t bootstrap_find_entry(uint8_t id, uint32_t* size);
// The first bytes of an entry, header included, or of its data.
int32_t bootstrap_read_entry(void* buffer, uint32_t length, uint8_t id);
int32_t bootstrap_read_entry_data(void* buffer, uint32_t length, uint8_t id);

// Replaces the data of an entry that is exactly as long, also of one with a bad checksum.
int32_t bootstrap_write_entry_data(const void* data, uint32_t length, uint8_t id);

// For a copy of the NVRAM from `offset` on: the log must not show the drive carriers' authenticity
// values.
void bootstrap_blank_carrier_values(uint32_t offset, uint8_t* data, uint32_t length);
// Dumps what was read from an NVRAM, without those values.
void nvram_show_bytes(uint32_t handle, uint32_t offset, const void* data, uint32_t length);

// A setting that can't be read, as just after a sleep, keeps the value that was read last. Until
// the first read it is 0.

uint8_t bootstrap_get_misc_ctrl();
// Returns the new misc_ctrl byte, 0 on failure.
uint8_t bootstrap_set_platform_image(bool on);
// True when requests to SAS drives use several queues.
bool bootstrap_get_sas_req_fqm();
// False when the stored mode stays another one, because the device can't be read or refuses the
// write. Without an entry for it there is nothing to write.
bool bootstrap_set_sas_req_fqm(bool multi);

// Gives an empty table the entries that a development platform needs.
void cli_fake_bootstrap_entries();

void cli_set_platform_id(uint32_t argc, char** argv);
void cli_show_tweak_settings(uint32_t argc, char** argv);
