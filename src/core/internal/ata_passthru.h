// ATA commands of the firmware's own that read one logical block. The caller waits.
#pragma once

#include <cstdint>

#include "src/core/internal/internal_command.h"

// Where the registers stand in the CDB of ATA PASS-THROUGH (16): the low byte of each.
enum ata_passthru_byte : uint32_t {
  ata_cdb_features = 4,
  ata_cdb_count = 6,
  ata_cdb_lba_low = 8,
  ata_cdb_lba_mid = 10,
  ata_cdb_lba_high = 12,
  ata_cdb_command = 14,
};

enum class ata_retries : uint8_t { none, usual };

// The registers stand in `scsi_cdb` of `physical`; `cdb_size` is 16 or 12.
uint32_t _internal_ata_passthru_pio_in(internal_command_desc& command, lreq_struct& logical,
                                       preq_struct& physical, void* buffer, uint32_t drive,
                                       uint32_t cdb_size, ata_retries retries);
// The command's `taskfile_filler` puts them there. Set it again before each call.
uint32_t internal_ata_passthru_with_taskfile(internal_command_desc& command, lreq_struct& logical,
                                             void* buffer, uint32_t drive, ata_retries retries);

void fill_smart_read_data_taskfile(internal_command_desc& command);
void fill_smart_read_thresholds_taskfile(internal_command_desc& command);
void fill_read_log_b6_taskfile(internal_command_desc& command);
