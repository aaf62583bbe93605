#include "src/bmic/subsystem_information.h"

#include <algorithm>
#include <bit>
#include <span>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/management_codes.h"
#include "src/bmic/host_facts.h"
#include "src/cli/diagnostics/post_message_test.h"
#include "src/drive/common/connector_mode.h"
#include "src/pal/pal_root.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"

namespace {

constexpr uint32_t serial_number_length = 15;

void describe_controller(subsystem_reply& data) {
  data.pcie_ssc_requirement = hw_board.pcie_ssc_requirements;
  std::ranges::copy(local_nvram_image.host_serial_number, data.chassis_serial_number);
  std::ranges::copy(ctlr_identity.controller_wwid, data.pri_world_wide_name);
  std::copy_n(ctlr_identity.serial_number, serial_number_length, data.pri_controller_serial_number);
  std::fill_n(data.pri_cache_board_serial_number, serial_number_length, ' ');  // it has none
  data.misc_subsys_info.platform_id = hal_info.platform_id;
  std::ranges::copy(pal_roots[0].PLRev, data.hba_firmware_revision);
  std::ranges::copy(pal_roots[0].PLOptionRomRev, data.hba_option_rom_revision);
  std::ranges::copy(host_driver_version, data.host_driver_version);
}

subsystem_port_details details_of(const board_connector& connector) {
  subsystem_port_details details = {.ConnID = connector.index,
                                    .ConnMode = connector_mode_of(connector.index)};
  if (connector.logical_phy_map) {
    const uint64_t first_address = std::bit_cast<be64>(ctlr_identity.controller_wwid);
    const uint32_t lowest_phy = std::countr_zero(connector.logical_phy_map);
    details.sas_address = first_address + lowest_phy;
  }
  if (connector.index < connector_count()) {
    details.ConnModeSupport = connector_supported_modes[connector.index];
    details.ConnPhyRateLimit = local_nvram_image.connector_phy_rate_limits[connector.index];
    details.ConnectorFlags = is_boot_connector(connector.index);
  }
  return details;
}

void describe_connectors(std::span<const board_connector> connectors, subsystem_port* port,
                         subsystem_port_details* details, char (*name)[8]) {
  for (const board_connector& connector : connectors) {
    port->ParentPhyMap = connector.logical_phy_map;
    board_get_connector_name(port->connector_name_kr, &connector);
    port++;
    *details++ = details_of(connector);
    std::ranges::copy(connector.name, *name++);
  }
}

}  // namespace

handler_result bmic_sense_subsys(lreq_struct& request) {
  const lpram_record<subsystem_reply> data;
  {
    stack_lock_guard lock;
    describe_controller(*data);
    data->internal_port_count = hw_board.internal_connector_count;
    data->external_port_count = hw_board.external_connector_count;
    describe_connectors({hw_board.internal_connector, hw_board.internal_connector_count},
                        data->internal_port_info, data->add_int_port_info,
                        data->internal_connector_name);
    describe_connectors({hw_board.external_connector, hw_board.external_connector_count},
                        data->external_port_info, data->add_ext_port_info,
                        data->external_connector_name);
  }
  cli_postmsg_test_check(BMIC_SENSE_SUBSYS, &*data);
  return reply(request, *data);
}
