// The SCSI opcodes, and what every command to a drive needs to know of them.
#pragma once

#include <cstdint>

enum scsi_flags : uint8_t {
  scsi_no_data = 0x01,
  scsi_data_in = 0x02,
  scsi_data_out = 0x04,
  scsi_writes_medium = 0x08,
};

// Name, opcode, CDB length (0: not fixed), scsi_flags.
#define SCSI_OPCODES(OPCODE) \
  OPCODE(TEST_UNIT_READY, 0x00, 6, scsi_no_data) \
  OPCODE(REZERO_UNIT, 0x01, 6, scsi_no_data) \
  OPCODE(REQ_SENSE, 0x03, 6, scsi_data_in) \
  OPCODE(FORMAT_UNIT, 0x04, 6, scsi_data_out | scsi_writes_medium) \
  OPCODE(REASSIGN_BLOCKS, 0x07, 6, scsi_data_out) \
  OPCODE(READ_6, 0x08, 6, scsi_data_in) \
  OPCODE(WRITE_6, 0x0A, 6, scsi_data_out | scsi_writes_medium) \
  OPCODE(RD_REVERSE, 0x0F, 6, scsi_data_in) \
  OPCODE(WR_FILEMARKS, 0x10, 6, scsi_data_out) \
  OPCODE(INQUIRY, 0x12, 6, scsi_data_in) \
  OPCODE(VERIFY_6, 0x13, 6, scsi_data_out) \
  OPCODE(MODE_SELECT_6, 0x15, 6, scsi_data_out) \
  OPCODE(RESERVE, 0x16, 6, scsi_no_data) \
  OPCODE(RELEASE, 0x17, 6, scsi_no_data) \
  OPCODE(MODE_SENSE_6, 0x1A, 6, scsi_data_in) \
  OPCODE(START_UNIT, 0x1B, 6, scsi_no_data) \
  OPCODE(RCV_DIAG_RESULTS, 0x1C, 6, scsi_data_in) \
  OPCODE(SEND_DIAG, 0x1D, 6, scsi_data_out) \
  OPCODE(PREVENT_REMOVAL, 0x1E, 6, scsi_no_data) \
  OPCODE(RD_CAPACITY_10, 0x25, 10, scsi_data_in) \
  OPCODE(BMIC_DATA_IN, 0x26, 10, scsi_data_in) \
  OPCODE(BMIC_DATA_OUT, 0x27, 10, scsi_data_out) \
  OPCODE(READ_10, 0x28, 10, scsi_data_in) \
  OPCODE(WRITE_10, 0x2A, 10, scsi_data_out | scsi_writes_medium) \
  OPCODE(SEEK_10, 0x2B, 10, scsi_no_data) \
  OPCODE(WR_VERIFY_10, 0x2E, 10, scsi_data_out | scsi_writes_medium) \
  OPCODE(VERIFY_10, 0x2F, 10, scsi_data_out) \
  OPCODE(PREFETCH_10, 0x34, 10, scsi_no_data) \
  OPCODE(SYNC_CACHE_10, 0x35, 10, scsi_no_data) \
  OPCODE(RD_DEFECTS_10, 0x37, 10, scsi_data_in) \
  OPCODE(WR_BUFFER, 0x3B, 10, scsi_data_out) \
  OPCODE(RD_BUFFER, 0x3C, 10, scsi_data_in) \
  OPCODE(RD_LONG_10, 0x3E, 10, scsi_data_in) \
  OPCODE(WR_LONG_10, 0x3F, 10, scsi_data_out) \
  OPCODE(WR_SAME_10, 0x41, 10, scsi_data_out | scsi_writes_medium) \
  OPCODE(UNMAP, 0x42, 10, scsi_data_out | scsi_writes_medium) \
  OPCODE(SANITIZE, 0x48, 10, scsi_no_data) \
  OPCODE(LOG_SELECT, 0x4C, 10, scsi_data_out) \
  OPCODE(LOG_SENSE, 0x4D, 10, scsi_data_in) \
  OPCODE(XD_WRITE_10, 0x50, 10, scsi_data_out | scsi_writes_medium) \
  OPCODE(XP_WRITE_10, 0x51, 10, scsi_data_out | scsi_writes_medium) \
  OPCODE(XD_WR_RD_10, 0x53, 10, scsi_data_in | scsi_data_out | scsi_writes_medium) \
  OPCODE(MODE_SELECT_10, 0x55, 10, scsi_data_out) \
  OPCODE(MODE_SENSE_10, 0x5A, 10, scsi_data_in) \
  OPCODE(PERS_RESV_IN, 0x5E, 10, scsi_data_in) \
  OPCODE(PERS_RESV_OUT, 0x5F, 10, scsi_data_out) \
  OPCODE(XCOPY, 0x83, 16, scsi_data_out) \
  OPCODE(ATA_PASSTHRU_16, 0x85, 16, 0) \
  OPCODE(ACCESS_CTL_IN, 0x86, 16, scsi_data_in) \
  OPCODE(ACCESS_CTL_OUT, 0x87, 16, scsi_data_out) \
  OPCODE(READ_16, 0x88, 16, scsi_data_in) \
  OPCODE(COMPARE_WRITE, 0x89, 16, scsi_data_out) \
  OPCODE(WRITE_16, 0x8A, 16, scsi_data_out | scsi_writes_medium) \
  OPCODE(OR_WRITE_16, 0x8B, 16, scsi_data_out | scsi_writes_medium) \
  OPCODE(WR_ATTR, 0x8D, 16, scsi_data_out) \
  OPCODE(WR_VERIFY_16, 0x8E, 16, scsi_data_out | scsi_writes_medium) \
  OPCODE(VERIFY_16, 0x8F, 16, scsi_data_out) \
  OPCODE(SYNC_CACHE_16, 0x91, 16, scsi_no_data) \
  OPCODE(WR_SAME_16, 0x93, 16, scsi_data_out | scsi_writes_medium) \
  OPCODE(REPORT_ZONES, 0x95, 16, scsi_data_in) \
  OPCODE(SRV_ACTION_IN, 0x9E, 16, scsi_data_in) \
  OPCODE(SRV_ACTION_OUT, 0x9F, 16, scsi_data_out) \
  OPCODE(REPORT_LUNS, 0xA0, 12, scsi_data_in) \
  OPCODE(ATA_PASSTHRU_12, 0xA1, 12, 0) \
  OPCODE(MAINT_IN, 0xA3, 12, scsi_data_in) \
  OPCODE(MAINT_OUT, 0xA4, 12, scsi_data_out) \
  OPCODE(READ_12, 0xA8, 12, scsi_data_in) \
  OPCODE(WRITE_12, 0xAA, 12, scsi_data_out | scsi_writes_medium) \
  OPCODE(WR_VERIFY_12, 0xAE, 12, scsi_data_out | scsi_writes_medium) \
  OPCODE(VERIFY_12, 0xAF, 12, scsi_data_out) \
  OPCODE(SECURITY_OUT, 0xB5, 12, scsi_data_out) \
  OPCODE(RD_DEFECTS_12, 0xB7, 12, scsi_data_in) \
  OPCODE(CISS_DATA_IN, 0xC0, 16, scsi_data_in) \
  OPCODE(CISS_DATA_OUT, 0xC1, 16, scsi_data_out) \
  OPCODE(CISS_REPORT_LOG_LUNS, 0xC2, 16, scsi_data_in) \
  OPCODE(CISS_REPORT_PHYS_LUNS, 0xC3, 16, scsi_data_in) \
  OPCODE(RAID_SCSI_PASSTHRU, 0xC5, 0, 0) \
  OPCODE(RAID_SATA_PASSTHRU, 0xC6, 0, 0) \
  OPCODE(RAID_PASSTHRU_16, 0xD0, 16, 0) \
  OPCODE(DROP_DEAD, 0xDD, 0, scsi_no_data) \
  OPCODE(KR_ADAPTER_COMMAND, 0xE1, 0, 0) \
  OPCODE(KR_SEP_PASS_THRU_10, 0xE2, 0, 0)

enum scsi_opcode_value : uint8_t {
#define SCSI_OPCODE_VALUE(name, opcode, cdb_length, flags) SCSI_##name = opcode,
  SCSI_OPCODES(SCSI_OPCODE_VALUE)
#undef SCSI_OPCODE_VALUE
};

// The opcodes whose 16-byte CDB has a management command in byte 1.
constexpr bool is_long_management(uint8_t opcode) {
  return opcode == SCSI_CISS_DATA_IN || opcode == SCSI_CISS_DATA_OUT;
}
