// The requests with which the host, or the debug command line, switches the direct path.
#include "src/core/bypass/direct_path_control.h"

#include <string_view>

#include "project_ostrel/locks.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/bypass/direct_path_state.h"
#include "src/core/queues/queue_depth.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/ris/image/save.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"

namespace {

enum aio_request_type : uint8_t {
  aio_all = 0,
  aio_all_hba = 1,
  aio_hba_single = 2,
  aio_all_raid = 3,
  aio_raid_single = 4,
  aio_smr = 5,
};

struct aio_control_request {
  uint8_t type;
  uint8_t enable;
  uint8_t force;  // applies a single unit's state at once
  uint8_t reserved;
  union {
    uint32_t drive;
    uint8_t unit;
  };
};
static_assert(sizeof(aio_control_request) == 8);

const char* aio_request_type_name(const void* type, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"All", aio_all},           {"All HBA", aio_all_hba},         {"HBA Single", aio_hba_single},
      {"All RAID", aio_all_raid}, {"RAID Single", aio_raid_single}, {"SMR", aio_smr},
  };
  return cli_value_name(names, type, size, "Undefined");
}

NAMED_FIELD_TABLE(unit_form, aio_control_request, FIELD(type).suffix(aio_request_type_name),
                  FIELD(unit), FIELD(enable), FIELD(force));
NAMED_FIELD_TABLE(drive_form, aio_control_request, FIELD(type).suffix(aio_request_type_name),
                  FIELD(drive), FIELD(enable));

constexpr int32_t refused = -1;

// Units that have lost their permission stay disabled.
void enable_every_unit() {
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (aio_unit_exists(unit)) aio_set_unit_enable(unit, true);
  }
}

// The request for one drive also switches the updates of all host-visible drives.
int32_t aio_set_hba_drive(uint32_t drive, bool enable) {
  if (drive >= device_not_found || !drive_or_non_disk_present(drive) ||
      !drive_is_host_side(drive) || (enable && !aio_drive_eligible(drive))) {
    debug_printf(0, "D%03u is not a valid drive for enabling HBA AIO\n", drive);
    return refused;
  }
  if (!enable) {
    debug_printf(0,
                 "Update logic for AIO on HBA devices has been disabled. Configuration changes may "
                 "have unexpected AIO results.\n");
  } else if (!hba_aio_allowed) {
    debug_printf(0, "Update logic for AIO on HBA devices has been enabled\n");
  }
  hba_aio_allowed = enable;
  if (aio_set_drive_access(drive, enable)) aio_notify_host(aio_change::other);
  return 0;
}

int32_t configure_unit(const aio_control_request& request) {
  if (!aio_unit_exists(request.unit)) {
    debug_printf(0, "U%02u is not a valid unit\n", request.unit);
    return refused;
  }
  uint8_t& flags = ris_unit(request.unit).more_unit_flags;
  flags = request.enable ? flags | unit_direct_path_allowed : flags & ~unit_direct_path_allowed;
  if (request.force) aio_set_unit_enable(request.unit, request.enable);
  aio_host_reevaluate(request.unit);
  save_ris();
  return 0;
}

void set_zoned_devices(uint8_t enable) {
  debug_printf(0, " Setting SMR AIO enabled to %s\n", enable == 1 ? "true" : "false");
  smr_aio_enabled = enable;
  if (aio_hba_updates_are_on()) return aio_update_hba_drives();
  debug_printf(0,
               " AIO Path cannot be enabled for HBA devices: connectors_raid=%u, hd_cert_mode=%u, "
               "hba_aio_allowed=%u, host_supports_aio=%u\n",
               IoPathVars.connectors_all_raid, in_hd_cert_mode(), hba_aio_allowed,
               host_supports_aio());
}

int32_t aio_control(const aio_control_request& request) {
  stack_lock_guard lock;
  const bool enable = request.enable;
  switch (request.type) {
    case aio_all:
      hba_aio_allowed = enable;
      if (enable && !IoPathVars.connectors_all_hba) enable_every_unit();
      enable ? aio_update_hba_drives() : aio_disable_all_paths();
      return 0;
    case aio_all_hba:
      hba_aio_allowed = enable;
      enable ? aio_update_hba_drives() : aio_disable_hba_drives();
      return 0;
    case aio_hba_single:
      return aio_set_hba_drive(request.drive, enable);
    case aio_all_raid:
      enable ? enable_every_unit() : aio_allow_units(any_unit, false);
      return 0;
    case aio_raid_single:
      return configure_unit(request);
    case aio_smr:
      set_zoned_devices(request.enable);
      return 0;
    default:
      return refused;
  }
}

void print_test_usage() {
  debug_printf(
      0, "   Usage: test aio raid [unit=<unit #>] [enable=<1|0>] [type=<value>] [force=<1|0>]\n");
  debug_printf(0, "   Usage: test aio hba enable=<1|0>\n");
  debug_printf(0, "   Usage: test aio hba type=2 drive=<drive> enable=<1|0>\n");
  debug_printf(0, "   Usage: test aio smr enable=<1|0>\n");
}

}  // namespace

uint32_t fwdebug_set_aio(lreq_struct& logical) {
  aio_control_request request = {};
  if (sg_data_length(logical) < sizeof request ||
      copy_sg_data(logical, &request, sizeof request, 0, copy_from_list | copy_by_processor)) {
    return FATAL_ERROR;
  }
  debug_printf(0, "Host directly changed the AIO settings\n");
  const bool of_drives = request.type == aio_all_hba || request.type == aio_hba_single;
  cli_print_record(&request, sizeof request, of_drives ? drive_form::rows : unit_form::rows, 0,
                   false);
  return aio_control(request) == refused ? uint32_t{FATAL_ERROR} : 0;
}

void cli_test_aio(uint32_t argc, char** argv) {
  const std::string_view kind = argc > 0 ? argv[0] : "";
  aio_control_request request = {};
  const char* name = "test aio";
  if (kind == "raid") {
    const bool single = argc > 1 && std::string_view(argv[1]).starts_with("unit");
    request.type = single ? aio_raid_single : aio_all_raid;
  } else if (kind == "hba") {
    request.type = aio_all_hba;
    name = "test aio hba";
  } else if (kind == "smr") {
    request.type = aio_smr;
    name = "test aio smr";
  } else {
    return print_test_usage();
  }
  const field_desc* const form = kind == "raid" ? unit_form::rows : drive_form::rows;
  if (cli_parse_params_usage(argc - 1, argv + 1, &request, sizeof request, form, name, true) == 0) {
    log_pass_fail(aio_control(request), "AIO changes\n");
  }
}

void cli_show_aio_config(uint32_t, char**) {
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr && drive < device_not_found; drive++) {
    if (!drive_or_non_disk_present(drive)) continue;
    debug_printf(0, "D%03u: %u\n", drive, drive_params[drive].accel_io_path_enabled);
  }
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    if (!aio_unit_exists(unit)) continue;
    debug_printf(0, "U%02u allowed:%u, enabled:%u, handles_changed:%u, configured:%u\n", unit,
                 aio_unit_allowed[unit], aio_unit_enabled[unit], aio_unit_handles_changed[unit],
                 aio_unit_configured(unit));
  }
  debug_printf(0, "Done\n");
}

void cli_set_monitor_aio_qdepth(uint32_t argc, char** argv) {
  if (argc == 0 || !cli_are_numbers(argc, argv)) {
    debug_printf(0, "   Usage:set monitor_aio_qdepth <0/1> <interval time # in seconds>\n");
    return;
  }
  monitor_aio_qdepth = cli_parse_number(argv[0]) == 1;
  if (monitor_aio_qdepth) update_all_drive_queue_depths();
  aio_qdepth_monitor_interval =
      argc == 2 ? static_cast<uint32_t>(cli_parse_number(argv[1])) : default_aio_monitor_seconds;
  debug_printf(0, "   AIO drive qdepth monitoring is %s, interval=%u s\n",
               monitor_aio_qdepth ? "on" : "off", aio_qdepth_monitor_interval);
}
