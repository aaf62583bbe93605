// The codes of the management commands that configuration tools send.
#pragma once

#include <cstdint>

enum management_data : uint8_t {
  management_no_data = 1,
  management_to_host = 2,
  management_from_host = 4,
  management_both_ways = 6,
};

// Name, code, data, and the command that reads back what this one sets (0: none).
#define MANAGEMENT_COMMANDS(COMMAND) \
  COMMAND(ID_UNIT, 0x10, management_to_host, 0) \
  COMMAND(ID_CTLR, 0x11, management_to_host, 0) \
  COMMAND(SENSE_UNIT_STATUS, 0x12, management_to_host, 0) \
  COMMAND(START_REBUILD, 0x13, management_no_data, 0) \
  COMMAND(ID_PHYS_DRIVE, 0x15, management_to_host, 0) \
  COMMAND(BLINK_DRIVE_LEDS, 0x16, management_from_host, 0x17) \
  COMMAND(SENSE_BLINKING, 0x17, management_to_host, 0) \
  COMMAND(ID_UNIT_EXT, 0x18, management_to_host, 0) \
  COMMAND(SENSE_ORIG_UNIT_STATUS, 0x19, management_to_host, 0) \
  COMMAND(KIVO_INIT, 0x1A, management_to_host, 0) \
  COMMAND(GET_BP_INVENTORY, 0x1D, management_to_host, 0) \
  COMMAND(READ, 0x20, management_to_host, 0) \
  COMMAND(READ_DRIVE_FW_UPDATE, 0x26, management_to_host, 0) \
  COMMAND(SENSE_DRIVE_FW_STATUS, 0x27, management_to_host, 0) \
  COMMAND(WRITE, 0x30, management_from_host, 0x20) \
  COMMAND(WRITE_TO_MEDIA, 0x31, management_from_host, 0x20) \
  COMMAND(WRITE_DRIVE_FW_UPDATE, 0x36, management_from_host, 0) \
  COMMAND(SET_DRIVE_FW_STATUS, 0x37, management_from_host, 0x27) \
  COMMAND(RESET_CONTROLLER, 0x40, management_no_data, 0) \
  COMMAND(DIAGS_PASS_THRU, 0x42, management_both_ways, 0) \
  COMMAND(SENSE_LOCAL_NVRAM, 0x43, management_to_host, 0) \
  COMMAND(SENSE_FACTORY_NVRAM, 0x44, management_to_host, 0) \
  COMMAND(SENSE_CACHE_NVRAM, 0x45, management_to_host, 0) \
  COMMAND(I2C_NVRAM_PASSTHRU, 0x46, management_both_ways, 0) \
  COMMAND(SET_FACTORY_NVRAM, 0x47, management_from_host, 0x44) \
  COMMAND(SENSE_CONFIG, 0x50, management_to_host, 0) \
  COMMAND(SET_CONFIG, 0x51, management_from_host, 0x50) \
  COMMAND(BYPASS_UNIT_STATE, 0x52, management_no_data, 0) \
  COMMAND(SENSE_ORIG_CONFIG, 0x55, management_to_host, 0) \
  COMMAND(REORDER_UNITS, 0x56, management_from_host, 0) \
  COMMAND(LABEL_UNIT, 0x57, management_from_host, 0) \
  COMMAND(SENSE_EXP_ABILITY, 0x59, management_to_host, 0) \
  COMMAND(SENSE_MIRROR_PAIRS, 0x5D, management_to_host, 0) \
  COMMAND(SPLIT_RESYNC, 0x5E, management_from_host, 0x50) \
  COMMAND(SYSTEM_COMPONENT_INFORMATION, 0x5F, management_to_host, 0) \
  COMMAND(SET_SURFACE_ANALYSIS_CONFIG, 0x60, management_from_host, 0) \
  COMMAND(SENSE_FEATURES, 0x61, management_to_host, 0) \
  COMMAND(SET_MP_DELAY, 0x62, management_from_host, 0) \
  COMMAND(SET_CTLR_PARAMS, 0x63, management_from_host, 0x64) \
  COMMAND(SENSE_CTLR_PARAMS, 0x64, management_to_host, 0) \
  COMMAND(SENSE_BUS_PARAMS, 0x65, management_to_host, 0) \
  COMMAND(SENSE_SUBSYS, 0x66, management_to_host, 0) \
  COMMAND(CSMI_PASS_THRU, 0x68, management_both_ways, 0) \
  COMMAND(CLI_PASS_THRU, 0x6A, management_from_host, 0) \
  COMMAND(PAL_PASS_THRU, 0x6B, management_both_ways, 0) \
  COMMAND(COMPONENT_FLASH, 0x6C, management_from_host, 0) \
  COMMAND(CLEAR_CONFIG, 0x6E, management_from_host, 0) \
  COMMAND(SENSE_SURFACE, 0x70, management_to_host, 0) \
  COMMAND(SENSE_MP_STATUS, 0x72, management_to_host, 0) \
  COMMAND(SCSI_OP, 0x90, management_both_ways, 0) \
  COMMAND(TAPE_INQ, 0x92, management_to_host, 0) \
  COMMAND(NO_OP, 0x93, management_no_data, 0) \
  COMMAND(RESET_DEVICE, 0x94, management_no_data, 0) \
  COMMAND(MESSAGE_REQ, 0x96, management_no_data, 0) \
  COMMAND(BKGND_DISABLE, 0x98, management_no_data, 0) \
  COMMAND(BKGND_ENABLE, 0x99, management_no_data, 0) \
  COMMAND(PERFORM_DEVICE_MANAGEMENT, 0x9A, management_from_host, 0) \
  COMMAND(MON_PERF, 0xA0, management_both_ways, 0) \
  COMMAND(SENSE_TH_STATUS, 0xA3, management_to_host, 0) \
  COMMAND(MP_PARAM_CTL, 0xA4, management_both_ways, 0) \
  COMMAND(WRITE_WELLNESS, 0xA5, management_from_host, 0) \
  COMMAND(DRV_ERRLOG, 0xA6, management_to_host, 0) \
  COMMAND(PMS_START, 0xA7, management_no_data, 0) \
  COMMAND(PMS_READ, 0xA8, management_to_host, 0) \
  COMMAND(PMS_STOP, 0xA9, management_no_data, 0) \
  COMMAND(SET_CACHE, 0xC0, management_from_host, 0xC1) \
  COMMAND(SENSE_CACHE, 0xC1, management_to_host, 0) \
  COMMAND(FLUSH_CACHE, 0xC2, management_from_host, 0) \
  COMMAND(GET_RAID_LAYOUT_MAP, 0xC8, management_to_host, 0) \
  COMMAND(NOTIFY_ON_EVENT, 0xD0, management_to_host, 0) \
  COMMAND(ASYNC_EVENT_NOTIFY, 0xD1, management_both_ways, 0) \
  COMMAND(ACCEPT_MEDIA, 0xE0, management_no_data, 0) \
  COMMAND(FAIL_DRIVE, 0xF1, management_from_host, 0) \
  COMMAND(FIRMWARE_DEBUG, 0xF2, management_both_ways, 0) \
  COMMAND(SET_MP_VALUES, 0xF3, management_from_host, 0xA0) \
  COMMAND(SET_DIAGS_OPTIONS, 0xF4, management_from_host, 0xF5) \
  COMMAND(SENSE_DIAGS_OPTIONS, 0xF5, management_to_host, 0) \
  COMMAND(FLASH_VPP_ENABLE, 0xF8, management_no_data, 0) \
  COMMAND(MARK_BAD_SECTOR, 0xF9, management_from_host, 0) \
  COMMAND(INJECT_FAULTS, 0xFA, management_from_host, 0) \
  COMMAND(INIT_PERF_MODE, 0xFB, management_no_data, 0) \
  COMMAND(LOW_LEVEL_FW_VERIFY, 0xFE, management_both_ways, 0)

enum management_code : uint8_t {
#define MANAGEMENT_CODE(name, code, data, paired) BMIC_##name = code,
  MANAGEMENT_COMMANDS(MANAGEMENT_CODE)
#undef MANAGEMENT_CODE
};

// The commands that move a unit's data; the host's own reads and writes arrive under them, too.
constexpr bool reads_or_writes(uint8_t command) {
  return command == BMIC_READ || command == BMIC_WRITE || command == BMIC_WRITE_TO_MEDIA;
}
