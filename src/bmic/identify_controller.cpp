#include "src/bmic/identify_controller.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "hal_ostrel/hw/pci_info.h"
#include "hal_ostrel/hw/shared_info.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bkgnd/drive_monitor.h"
#include "src/bkgnd/rebuild.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/bkgnd/transformation.h"
#include "src/bmic/controller_features.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/discovery.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t ctlr_flag_retention_test = 0x02;
constexpr uint8_t expand_disabled_by_rebuild = 0x80;
constexpr uint8_t last_lockup_recorded = 0xFF;
constexpr uint32_t stripe_blocks_per_mib = 2048;

// Bits of yet_more_ctlr_flags, as far as they vary.
enum status_bit : uint32_t {
  status_raid_5_missing = 0x00000001,
  status_lockup_recorded = 0x00000008,
  status_two_paths_somewhere = 0x00000040,
  status_two_paths_everywhere = 0x00000080,
  status_two_common_paths = 0x00000100,
  status_two_connectors_of_a_kind = 0x00020000,
  status_external_connectors = 0x00040000,
  status_zoning_reported = 0x00080000,
  status_not_in_switch_mode = 0x20000000,
};
constexpr uint32_t status_always = 0x0451A204;

uint32_t path_status_bits() {
  uint32_t bits = status_two_paths_everywhere;
  uint8_t common_paths = 0xFF;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (!drive_counts_as_present(drive)) continue;
    const PAL_DEVICE_INFO& device = pal_device(drive);
    common_paths &= device.PathPresentMap;
    if (device.PathsPresent == 1) bits &= ~uint32_t{status_two_paths_everywhere};
    if (device.PathsPresent > 1) bits |= status_two_paths_somewhere;
  }
  if (!(bits & status_two_paths_somewhere)) return 0;
  constexpr uint8_t possible_paths = (1 << device_path_count) - 1;
  const bool share_two = std::popcount(common_paths) >= 2 && common_paths & possible_paths;
  return share_two ? bits | status_two_common_paths : bits;
}

uint32_t id_ctlr_status_bits() {
  const auto when = [](bool condition, status_bit bit) { return condition ? uint32_t{bit} : 0; };
  return status_always | path_status_bits() |
         when(last_lockup_code() != 0, status_lockup_recorded) |
         when(PALMGR.Flags & manager_zoning_reported, status_zoning_reported) |
         when(board_can_have_two_paths(), status_two_connectors_of_a_kind) |
         when(hw_board.external_connector_count != 0, status_external_connectors) |
         when(!in_switch_mode(), status_not_in_switch_mode) |
         when(!ris_raid_layout_supported(raid_5, distribution_striped), status_raid_5_missing);
}

uint16_t background_activity() {
  const bool flags[] = {
      rebuild_needed != 0,
      IoPathVars.rebuild_running != 0,
      IoPathVars.expand_needed != 0,
      IoPathVars.expand_running != 0,
      false,
      false,
      surface_is_running(),
      surface_is_running(),
      monitor_pass_due || monitor_pass_after_hotplug,
      monitor_pass_in_progress != 0,
      IoPathVars.pms_running != 0,
  };
  uint16_t bits = 0;
  for (uint32_t i = 0; i < std::size(flags); i++) bits |= static_cast<uint16_t>(flags[i] << i);
  return bits;
}

void describe_configuration(id_ctlr_reply& data) {
  if (global_ris) {
    data.configured_logical_drive_count = global_ris->array.logical_drive_count;
    data.configuration_signature = global_ris->array.configuration_signature;
  } else if (!IoPathVars.connectors_all_hba) {
    data.configuration_signature = local_nvram_image.global_config_sig;
  }
  data.extended_logical_unit_count = data.configured_logical_drive_count;
}

void describe_firmware(id_ctlr_reply& data) {
  const controller_identity& identity = ctlr_identity;
  std::copy_n(identity.firmware_revision, sizeof data.ascii_firmware_revision,
              data.ascii_firmware_revision);
  data.build_num = identity.build;
  bounded_snprintf(data.build_time_stamp, sizeof data.build_time_stamp, "%s %s",
                   identity.build_date, identity.build_time);
  data.marketing_revision = controller_marketing_revision;
  std::fill_n(data.spare_part_number, 15, ' ');  // there is none
  if (!host_shared_info_present()) return;
  std::ranges::copy(host_shared_info->firmware_version, data.ascii_OROM_revision);
  data.OROM_build_number = host_shared_info->firmware_build;
}

void describe_place(id_ctlr_reply& data) {
  pci_config_info pci;
  hal_get_pci_info(&pci);
  constexpr uint16_t parity_error_response = 0x40;
  constexpr uint8_t host_parity_is_checked = 0x02;
  data.hardware_revision = pci.revision;
  data.board_id = uint32_t{pci.subsystem_id} << 16 | pci.subsystem_vendor_id;
  data.host_flags = pci.command & parity_error_response ? host_parity_is_checked : 0;
  data.pci_speed = pci.express.link_status & 0xF;
  data.pci_width = pci.express.link_status >> 4 & 0x3F;
  data.pci_device_id = pci.device_id;
  data.pci_vendor_id = pci.vendor_id;
  data.pci_subsystem_device_id = pci.subsystem_id;
  data.pci_subsystem_vendor_id = pci.subsystem_vendor_id;
  data.pci_slot = local_nvram_image.pci.slot;
  data.extended_pci_slot = local_nvram_image.extented_pci_slot;
}

void describe_board(id_ctlr_reply& data) {
  std::ranges::copy(hw_board.vendor_id, data.vendor_id);
  std::ranges::copy(hw_board.product_id, data.product_id);
  std::ranges::copy(hw_board.family_id, data.family_id);
  std::ranges::copy(hw_board.configuration_hash, data.board_configuration_hash);
  constexpr uint16_t usual_strip_size = 512;
  const uint16_t preferred = hw_board.max_preferred_parity_strip_size_in_512_blocks;
  data.max_parity_strip_size = preferred ? preferred : usual_strip_size;
  data.max_safe_stripe_size = IoPathVars.max_parity_row_blocks / stripe_blocks_per_mib;
  data.daughterboard_size_mb = data.total_memory_size = static_cast<uint16_t>(cache_size);
  data.cache_battery_count = static_cast<uint8_t>(battery_count);
  data.enclosure_count = static_cast<uint8_t>(encl_count_boxes(nullptr));
  data.scsi_chip_count = static_cast<uint8_t>(PALMGR.PALRootCount);
  data.controller_mode = controller_mode();
  data.max_host_cmds_supported =
      IoPathVars.transport.max_commands ? IoPathVars.transport.max_commands() : 0;
}

void describe_drives(id_ctlr_reply& data) {
  uint32_t present = 0, external = 0, non_disk = 0;
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    const uint32_t bit = 1u << drive;
    if (drive_counts_as_present(drive)) {
      present |= bit;
      if (pal_device(drive).External) external |= bit;
    } else if (drive_params[drive].non_disk_device_present) {
      non_disk |= bit;
      if (pal_device(drive).DeviceType == device_EXP) data.expander_count++;
    }
  }
  data.big_drive_present_map[0] = data.extended_drive_present_map = present;
  data.big_external_drive_map[0] = data.extended_external_drive_map = external;
  data.big_non_disk_map[0] = data.extended_non_disk_map = non_disk;
}

bool some_unit_is_not_served() {
  if (!global_ris) return false;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const logical_cfg& cfg = ris_unit(unit);
    if (cfg.volume_state != volume_UNUSED && cfg.miscellaneous_unit_flags & unit_not_served) {
      return true;
    }
  }
  return false;
}

void describe_cabling(id_ctlr_reply& data) {
  const uint8_t manager = PALMGR.Flags;
  data.swapped_cables = swapped_cables;
  data.more_swapped_cables = (manager & manager_table_overflow ? 0x20 : 0) |
                             (dual_domain_detected ? 0x40 : 0) |
                             (manager & manager_path_overflow ? 0x80 : 0);
  data.yet_more_swapped_cables = (manager & manager_mixed_redundancy ? 0x01 : 0) |
                                 (manager & manager_port_loopback ? 0x02 : 0) |
                                 (PALMGR.AddnlFlags & addnl_flag_expander_seen ? 0x04 : 0) |
                                 (some_unit_is_not_served() ? 0x20 : 0);
}

void describe_state(id_ctlr_reply& data) {
  data.current_clock = OS_time_get();
  if (diags_retention_test_active) data.ctlr_flags |= ctlr_flag_retention_test;
  data.expand_disable_code =
      expand_disable_code | (IoPathVars.rebuild_running ? expand_disabled_by_rebuild : 0);
  data.task_flags = background_activity();
  data.extd_last_lockup_code = last_lockup_code();
  data.last_lockup = last_lockup_code() ? last_lockup_recorded : 0;
  data.powerup_nvram_flags = nvram_flags_at_start;
}

void describe_features(id_ctlr_reply& data) {
  constexpr uint32_t even_more_always = 0xE246F630, degraded_cache_module = 0x08000000;
  constexpr uint32_t extra_always = 0x09494768, right_phy_switch = 0x10, no_cache_settings = 0x80;
  const le32 features = ctlr_feature_flags.number();
  memcpy(&data.features_supported[3], &features, 2);
  data.yet_more_ctlr_flags = id_ctlr_status_bits();
  data.even_more_ctlr_flags =
      even_more_always | (hw_board.board_cache_state == 1 ? degraded_cache_module : 0);
  const bool cache_can_be_set =
      hw_board.board_supports_ddr_caching && !IoPathVars.connectors_all_hba;
  data.extra_controller_flags = extra_always |
                                (hw_board.ena_dis_right_phy_support ? right_phy_switch : 0) |
                                (cache_can_be_set ? 0 : no_cache_settings);
}

}  // namespace

handler_result bmic_id_ctlr(lreq_struct& request) {
  id_ctlr_reply data = {};
  {
    stack_lock_guard lock;
    describe_configuration(data);
    describe_firmware(data);
    describe_place(data);
    describe_board(data);
    describe_drives(data);
    describe_cabling(data);
    describe_state(data);
    describe_features(data);
  }
  cli_postmsg_test_check(BMIC_ID_CTLR, &data);
  return reply(request, data);
}
