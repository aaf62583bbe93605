#include "src/parse/management_commands.h"

#include "src/bkgnd/pause.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface/commands.h"
#include "src/bmic/backplane_inventory.h"
#include "src/bmic/box_information.h"
#include "src/bmic/clear_config.h"
#include "src/bmic/cli_pass_thru.h"
#include "src/bmic/component_flash.h"
#include "src/bmic/component_information.h"
#include "src/bmic/controller_parameters.h"
#include "src/bmic/controller_reset.h"
#include "src/bmic/csmi.h"
#include "src/bmic/device_rescan.h"
#include "src/bmic/diagnostic_options.h"
#include "src/bmic/drive_firmware.h"
#include "src/bmic/expansion_ability.h"
#include "src/bmic/fault_injection.h"
#include "src/bmic/feature_pages.h"
#include "src/bmic/firmware_debug.h"
#include "src/bmic/flush_cache.h"
#include "src/bmic/identify_controller.h"
#include "src/bmic/identify_drive.h"
#include "src/bmic/media_faults.h"
#include "src/bmic/nvram_commands.h"
#include "src/bmic/nvram_pass_through.h"
#include "src/bmic/performance_statistics.h"
#include "src/bmic/subsystem_information.h"
#include "src/bmic/wellness.h"
#include "src/cache/state/cache_commands.h"
#include "src/cli/diagnostics/pass_through.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_leds.h"
#include "src/drive/common/monitoring/commands.h"
#include "src/event/event_notifier.h"
#include "src/hw/oob_msg/kivo_status.h"
#include "src/parse/dispatch.h"
#include "src/parse/management_task.h"
#include "src/raid/common/layout_map.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/change_unit.h"
#include "src/ris/commands/set_config.h"
#include "src/ris/commands/unit_status.h"
#include "src/scsi_targets/controller/pass_through.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/scsi_targets/controller/sequential_devices.h"
#include "src/task_management/message_request.h"
#include "src/task_management/task_management.h"

namespace {

struct handled_command {
  management_code code;
  command_handler handler;
};

// The commands that have a handler. All other codes are refused.
constexpr handled_command handlers[] = {
    {BMIC_CLI_PASS_THRU, bmic_cli_pass_thru},
    {BMIC_BLINK_DRIVE_LEDS, bmic_blink_drive_leds},
    {BMIC_SENSE_BLINKING, bmic_sense_blinking},
    {BMIC_BKGND_DISABLE, host_background_suspend},
    {BMIC_BKGND_ENABLE, host_background_resume},
    {BMIC_SCSI_OP, bmic_scsi_op},
    {BMIC_TAPE_INQ, outside_parse<bmic_tape_inq>},
    {BMIC_ID_CTLR, bmic_id_ctlr},
    {BMIC_ID_PHYS_DRIVE, bmic_id_phys_drive},
    {BMIC_SENSE_FEATURES, bmic_sense_features},
    {BMIC_SYSTEM_COMPONENT_INFORMATION, bmic_system_component_information},
    {BMIC_SENSE_BUS_PARAMS, sense_bus_parameters},
    {BMIC_SENSE_SUBSYS, bmic_sense_subsys},
    {BMIC_WRITE_WELLNESS, outside_parse<bmic_write_wellness>},
    {BMIC_SENSE_CTLR_PARAMS, outside_parse<bmic_sense_ctlr_params>},
    {BMIC_SET_CTLR_PARAMS, outside_parse<bmic_set_ctlr_params>},
    {BMIC_GET_BP_INVENTORY, bmic_get_bp_inventory},
    {BMIC_I2C_NVRAM_PASSTHRU, outside_parse<i2c_nvram_passthru>},
    {BMIC_SET_CACHE, bmic_set_cache},
    {BMIC_SENSE_CACHE, bmic_sense_cache},
    {BMIC_FLUSH_CACHE, bmic_flush_dirty_cache_buffers},
    {BMIC_KIVO_INIT, bmic_kivo_init},
    {BMIC_PMS_START, bmic_pms_start},
    {BMIC_PMS_READ, bmic_pms_read},
    {BMIC_PMS_STOP, bmic_pms_stop},
    {BMIC_NOTIFY_ON_EVENT, bmic_notify_on_event},
    {BMIC_ASYNC_EVENT_NOTIFY, bmic_async_event_notify},
    {BMIC_READ, dispatch_read_write},
    {BMIC_WRITE, dispatch_read_write},
    {BMIC_WRITE_TO_MEDIA, dispatch_read_write},
    {BMIC_RESET_DEVICE, bmic_reset_device},
    {BMIC_GET_RAID_LAYOUT_MAP, get_raid_layout_map},
    {BMIC_START_REBUILD, bmic_start_rebuild},
    {BMIC_SET_SURFACE_ANALYSIS_CONFIG, outside_parse<bmic_set_surface_analysis_config>},
    {BMIC_SENSE_SURFACE, bmic_sense_surface},
    {BMIC_WRITE_DRIVE_FW_UPDATE, outside_parse<bmic_write_drive_fw_update>},
    {BMIC_READ_DRIVE_FW_UPDATE, outside_parse<bmic_read_drive_fw_update>},
    {BMIC_SET_DRIVE_FW_STATUS, outside_parse<bmic_set_drive_fw_status>},
    {BMIC_SENSE_DRIVE_FW_STATUS, bmic_sense_drive_fw_status},
    {BMIC_SENSE_EXP_ABILITY, bmic_sense_exp_ability},
    {BMIC_ID_UNIT, bmic_id_unit},
    {BMIC_ID_UNIT_EXT, bmic_id_unit},
    {BMIC_SENSE_UNIT_STATUS, bmic_sense_unit_status},
    {BMIC_SENSE_ORIG_UNIT_STATUS, bmic_sense_unit_status},
    {BMIC_SENSE_CONFIG, bmic_sense_config},
    {BMIC_SENSE_ORIG_CONFIG, bmic_sense_config},
    {BMIC_SENSE_MIRROR_PAIRS, bmic_sense_mirror_pairs},
    {BMIC_SET_CONFIG, bmic_set_configuration},
    {BMIC_SET_MP_DELAY, bmic_set_mp_delay},
    {BMIC_SENSE_MP_STATUS, bmic_sense_mp_status},
    {BMIC_MON_PERF, outside_parse<bmic_mon_perf>},
    {BMIC_MP_PARAM_CTL, outside_parse<bmic_mp_param_ctl>},
    {BMIC_DRV_ERRLOG, outside_parse<bmic_drv_errlog>},
    {BMIC_SET_MP_VALUES, outside_parse<bmic_set_mp_values>},
    {BMIC_BYPASS_UNIT_STATE, bmic_bypass_unit_state},
    {BMIC_REORDER_UNITS, bmic_reorder_units},
    {BMIC_LABEL_UNIT, bmic_label_unit},
    {BMIC_SPLIT_RESYNC, bmic_split_resync},
    {BMIC_ACCEPT_MEDIA, bmic_accept_media},
    {BMIC_FAIL_DRIVE, bmic_fail_drive},
    {BMIC_SENSE_LOCAL_NVRAM, outside_parse<bmic_sense_nvram>},
    {BMIC_SENSE_FACTORY_NVRAM, outside_parse<bmic_sense_nvram>},
    {BMIC_SENSE_CACHE_NVRAM, outside_parse<bmic_sense_nvram>},
    {BMIC_SET_FACTORY_NVRAM, outside_parse<bmic_set_factory_nvram>},
    {BMIC_CLEAR_CONFIG, bmic_clear_config},
    {BMIC_COMPONENT_FLASH, bmic_component_flash},
    {BMIC_CSMI_PASS_THRU, bmic_csmi_pass_thru},
    {BMIC_FIRMWARE_DEBUG, bmic_firmware_debug},
    {BMIC_INJECT_FAULTS, bmic_inject_faults},
    {BMIC_MARK_BAD_SECTOR, outside_parse<bmic_mark_bad_sector>},
    {BMIC_SET_DIAGS_OPTIONS, bmic_set_diags_options},
    {BMIC_SENSE_DIAGS_OPTIONS, bmic_sense_diags_options},
    {BMIC_DIAGS_PASS_THRU, diags_pass_thru},
    {BMIC_MESSAGE_REQ, bmic_message_req},
    {BMIC_PAL_PASS_THRU, bmic_pal_pass_thru},
    {BMIC_PERFORM_DEVICE_MANAGEMENT, bmic_perform_device_management},
    {BMIC_RESET_CONTROLLER, bmic_reset_controller},
    {BMIC_NO_OP, scsi_no_op},
    {BMIC_FLASH_VPP_ENABLE, scsi_no_op},
    {BMIC_INIT_PERF_MODE, scsi_no_op},
};

constexpr std::array<management_command, 256> build_table() {
  std::array<management_command, 256> table = {};
  for (management_command& row : table) row.handler = bmic_invalid_command;
#define MANAGEMENT_ROW(name, code, data, paired) \
  table[code] = {bmic_invalid_command, #name, data | paired << 3};
  MANAGEMENT_COMMANDS(MANAGEMENT_ROW)
#undef MANAGEMENT_ROW
  for (const handled_command& row : handlers) table[row.code].handler = row.handler;
  return table;
}

}  // namespace

constinit const std::array<management_command, 256> bmic_command_table = build_table();

handler_result bmic_dispatch(lreq_struct& request) {
  // The host path decodes the CDB only when it addresses the controller; at a unit it would run
  // another command than the host's.
  const uint8_t(&cdb)[16] = request.CmdCdb;
  const uint8_t asked = is_long_management(cdb[0]) ? cdb[1] : cdb[6];
  if (asked != request.command || request.request_type & req_unit)
    return bmic_invalid_command(request);
  return bmic_command_table[request.command].handler(request);
}

handler_result bmic_invalid_command(lreq_struct& request) {
  const char* name = bmic_command_table[request.command].name;
  log_alert(
      "Invalid BMIC command: name=%s req_type=0x%08X cmd=0x%02X opcode=0x%02X BMIC Cmd=0x%02X\n",
      name ? name : "", request.request_type, request.command, request.CmdCdb[0],
      request.CmdCdb[6]);
  return refuse(request, sense_invalid_opcode);
}
