// How requests end: the codes that logical and physical requests share, and those of SCSI.
#pragma once

#include <cstdint>

// `status` of a logical request and `iop_error` of a physical one.
enum request_status : uint8_t {
  SMGR_OK = 0x00,
  SMGR_ERR_ABORTED = 0x02,
  SMGR_ERR_UA_ABORT = 0x03,
  SMGR_ERR_COMPLETION = 0x04,  // the SCSI status and the sense data tell more
  SMGR_ERR_INVALID_REQUEST = 0x06,
  SMGR_ERR_SEL_TMO = 0x0A,  // nobody there: link down, port unusable
  SMGR_ERR_CMD_TMO = 0x0B,
  SMGR_ERR_MSG_REJECT = 0x0D,
  SMGR_ERR_BUS_RESET = 0x0E,
  SMGR_ERR_PARITY = 0x0F,
  SMGR_ERR_AUTO = 0x10,  // the host's sense data has been filled in
  SMGR_ERR_OVER_RUN = 0x12,
  SMGR_ERR_BUS_FREE = 0x13,
  SMGR_ERR_SEQUENCE = 0x14,
  SMGR_ERR_BDR_SENT = 0x17,  // ended by a reset of the device
  SMGR_ERR_UNDERFLOW = 0x22,
  SMGR_ERR_BLOCKED = 0x23,
  SMGR_ERR_MESSAGE = 0x24,
  SMGR_ERR_LUR_SENT = 0x27,  // ended by a reset of the logical unit
  SMGR_ERR_NEGOT = 0x2D,
  SMGR_ERR_UNSOL_RST = 0x2E,
  SMGR_ERR_SBMC = 0x2F,
  SMGR_ERR_HW = 0x30,
  SMGR_ERR_SMGR = 0x31,          // ended because its adapter failed
  SMGR_ERR_DATA_SPOILED = 0xFE,  // its buffer holds what it should not
  SMGR_ERR_NOT_SENT = 0xFF,      // never reached the device
};

// A logical request that ends with a value above this one has failed.
constexpr uint8_t last_good_status = 3;

// Bits that `status` of a logical request gathers from its physical requests (see driver_status).
enum logical_status : uint8_t {
  logical_fatal = 0x04,
  logical_retry_once = 0x08,
  logical_retry = 0x80,
};

enum scsi_status : uint8_t {
  scsi_good = 0x00,
  scsi_check_condition = 0x02,
  scsi_condition_met = 0x04,
  scsi_busy = 0x08,
  scsi_intermediate = 0x10,
  scsi_intermediate_met = 0x14,
  scsi_reservation_conflict = 0x18,
  scsi_command_terminated = 0x22,
  scsi_task_set_full = 0x28,
  scsi_task_aborted = 0x40,
  // The rest are the adapters' own.
  scsi_open_refused = 0x52,  // no connection to a SAS device, as the next
  scsi_open_timed_out = 0x53,
  scsi_aborted_with_others = 0x8B,  // another command of the drive's queue failed
  scsi_sata_overrun = 0x90,
  scsi_target_reset = 0xF0,
};

enum sense_key : uint8_t {
  sense_none = 0x0,
  sense_recovered_error = 0x1,
  sense_not_ready = 0x2,
  sense_medium_error = 0x3,
  sense_hardware_error = 0x4,
  sense_illegal_request = 0x5,
  sense_unit_attention = 0x6,
  sense_data_protect = 0x7,
  sense_aborted_command = 0xB,
  sense_miscompare = 0xE,
};
