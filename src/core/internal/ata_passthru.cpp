#include "src/core/internal/ata_passthru.h"

#include <cstring>

#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"

namespace {

enum ata_command : uint8_t { ata_read_log_ext = 0x2F, ata_smart = 0xB0, ata_sanitize = 0xB4 };

// Bytes 1 and 2 of the CDB.
constexpr uint8_t protocol_non_data_extended = 0x07;
constexpr uint8_t protocol_pio_in = 0x08;
constexpr uint8_t return_registers = 0x20;
constexpr uint8_t blocks_from_device_by_count = 0x0E;

void choose_protocol(uint8_t* cdb) {
  constexpr uint8_t sanitize_status = 0;  // its answer stands in the registers
  if (cdb[ata_cdb_command] == ata_sanitize) {
    cdb[1] = protocol_non_data_extended;
    cdb[2] = cdb[ata_cdb_features] == sanitize_status ? return_registers : 0;
  } else {
    cdb[1] = protocol_pio_in;
    cdb[2] = blocks_from_device_by_count;
  }
}

void fill_smart_taskfile(uint8_t* cdb, uint8_t feature) {
  constexpr uint8_t smart_key_mid = 0x4F;
  constexpr uint8_t smart_key_high = 0xC2;
  cdb[ata_cdb_features] = feature;
  cdb[ata_cdb_lba_mid] = smart_key_mid;
  cdb[ata_cdb_lba_high] = smart_key_high;
  cdb[ata_cdb_command] = ata_smart;
}

}  // namespace

uint32_t _internal_ata_passthru_pio_in(internal_command_desc& command, lreq_struct& logical,
                                       preq_struct& physical, void* buffer, uint32_t drive,
                                       uint32_t cdb_size, ata_retries retries) {
  if (cdb_size != 16 && cdb_size != 12) {
    debug_printf(0, "%s cdb_size=%u\n", __func__, cdb_size);
    return FATAL_ERROR;
  }
  choose_protocol(physical.scsi_cdb);
  physical.p_request_type = platform_ATA_passthru;
  command.opcode = cdb_size == 16 ? SCSI_ATA_PASSTHRU_16 : SCSI_ATA_PASSTHRU_12;
  command.drive = drive;
  command.wait = 1;
  command.buffer = buffer;
  command.length = drive_round_up_to_block(drive, 1);
  command.logical = &logical;
  command.physical = &physical;
  if (retries == ata_retries::none) {
    physical.retry_count = 0;
    command.flags |= keep_retry_count;
  }
  logical.physical_count = 1;
  return internal_command(command);
}

uint32_t internal_ata_passthru_with_taskfile(internal_command_desc& command, lreq_struct& logical,
                                             void* buffer, uint32_t drive, ata_retries retries) {
  preq_struct& physical = *lreq_take_embedded_preq(logical);
  memset(physical.scsi_cdb, 0, sizeof physical.scsi_cdb);
  command.physical = &physical;
  std::exchange(command.taskfile_filler, nullptr)(command);
  const uint32_t result =
      _internal_ata_passthru_pio_in(command, logical, physical, buffer, drive, 16, retries);
  logical.lreq_flags &= ~lreq_physical_used;
  return result;
}

void fill_smart_read_data_taskfile(internal_command_desc& command) {
  constexpr uint8_t smart_read_data = 0xD0;
  fill_smart_taskfile(command.physical->scsi_cdb, smart_read_data);
}

void fill_smart_read_thresholds_taskfile(internal_command_desc& command) {
  constexpr uint8_t smart_read_thresholds = 0xD1;
  fill_smart_taskfile(command.physical->scsi_cdb, smart_read_thresholds);
}

void fill_read_log_b6_taskfile(internal_command_desc& command) {
  constexpr uint8_t workload_log = 0xB6;
  uint8_t* const cdb = command.physical->scsi_cdb;
  cdb[ata_cdb_count] = 1;
  cdb[ata_cdb_lba_low] = workload_log;
  cdb[ata_cdb_command] = ata_read_log_ext;
}
