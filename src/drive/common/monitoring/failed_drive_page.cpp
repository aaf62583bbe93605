// The record that is left on a drive which has failed, for whoever examines it later.
#include <algorithm>
#include <cstring>
#include <numeric>

#include "hal_ostrel/hw/pci_info.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/monitoring/host_records.h"
#include "src/drive/common/reserved_area.h"
#include "src/drive/common/self_test.h"
#include "src/encl/common/boxes.h"
#include "src/hw/board/board.h"
#include "src/ris/image/reserved_area.h"
#include "src/tasks/io_path.h"

namespace {

struct failed_drive_page {
  char title[16];
  le32 all_ones;
  le32 board_id;
  char firmware_revision[4];
  char controller_serial[16];
  char sep_product[16];  // of the enclosure processor of the drive's box
  char sep_revision[4];
  char sep_serial[16];
  uint8_t box_index;
  uint8_t bay;
  uint8_t reason;
  uint8_t reserved_83[3];
  uint8_t drives_in_box;
  uint8_t temperature;
  uint8_t sep_temperature;
  uint8_t reserved_89[15];
  host_error_log errors;
  host_monitoring_record lifetime;
  uint8_t reserved_1652[160];
  host_control_words control_words;
  uint8_t reserved_1940[199];
  uint8_t checksum;  // all bytes add up to 0
};
static_assert(offsetof(failed_drive_page, errors) == 104);
static_assert(offsetof(failed_drive_page, control_words) == 1812);
static_assert(sizeof(failed_drive_page) == 2140);

// The application client log page, which carries it in pieces.
struct client_log_page {
  uint8_t page_code;
  uint8_t reserved;
  be16 length;
  struct {
    be16 code;
    uint8_t control;
    uint8_t length;
    uint8_t data[252];
  } parameters[9];
};
static_assert(sizeof(client_log_page) == 2308);

constexpr uint32_t acl_buffer_bytes = 4096;

failed_drive_page page;  // guarded by the stack lock

void describe_box(uint32_t box) {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (drive_params[drive].drive_present && drive_params[drive].box_index == box)
      page.drives_in_box++;
  }
  if (box >= box_count || !sas_enclosure[box].present) return;
  const uint32_t sep = sas_enclosure[box].active_sep_index;
  if (!sas_enclosure[box].num_seps || sep >= MAX_BMIC_DRIVES) return;

  const drive_params_entry& processor = drive_params[sep];
  std::ranges::copy(processor.inquiry.product_id, page.sep_product);
  std::ranges::copy(processor.inquiry.product_revision, page.sep_revision);
  std::memcpy(page.sep_serial, processor.serial_number, sizeof page.sep_serial);
  page.sep_temperature = processor.current_temp;
}

void failed_drive_log_page(uint32_t drive, uint8_t reason) {
  const drive_params_entry& params = drive_params[drive];
  const bool own_brand = std::memcmp(ctlr_identity.brand, server_brand, 3) == 0;
  std::memset(static_cast<void*>(&page), 0, sizeof page);
  std::memcpy(page.title, own_brand ? "Vantor ACL; KRV" : "TRUV Drive Data", sizeof page.title);
  page.all_ones = UINT32_MAX;
  page.board_id = hal_get_board_id();
  std::memcpy(page.firmware_revision, ctlr_identity.firmware_revision,
              sizeof page.firmware_revision);
  std::memcpy(page.controller_serial, ctlr_identity.serial_number,
              sizeof page.controller_serial - 1);
  describe_box(params.box_index);
  page.box_index = params.box_index;
  page.bay = params.phys_bay_in_box;
  page.reason = reason;
  page.temperature = params.current_temp;
  describe_error_log(drive, page.errors);
  page.lifetime = to_host_record(params.factory_monitor_data);
  page.control_words = control_words_of(drive);

  const auto* bytes = reinterpret_cast<const uint8_t*>(&page);
  page.checksum = static_cast<uint8_t>(-std::accumulate(bytes, bytes + sizeof page, 0));
}

void wrap_page(void* buffer) {
  constexpr uint8_t application_client_page = 0x0F;
  constexpr uint8_t binary_list_parameter = 0x83;
  auto& log = *static_cast<client_log_page*>(std::memset(buffer, 0, acl_buffer_bytes));
  log.page_code = application_client_page;
  log.length = sizeof log.parameters;

  std::span rest(reinterpret_cast<const uint8_t*>(&page), sizeof page);
  uint16_t code = 0;
  for (auto& parameter : log.parameters) {
    parameter.code = code++;
    parameter.control = binary_list_parameter;
    parameter.length = sizeof parameter.data;
    const size_t length = std::min(rest.size(), sizeof parameter.data);
    std::ranges::copy(rest.first(length), parameter.data);
    rest = rest.subspan(length);
  }
}

uint32_t send_page(uint32_t drive, void* buffer) {
  if (drive_params[drive].supported_log_page_flags & log_page_application_client) {
    constexpr uint8_t cumulative_values = 0x40;
    debug_printf(0, "Saving failed drive ACL on D%03u\n", drive);
    return run_internal_command({.opcode = SCSI_LOG_SELECT,
                                 .drive = drive,
                                 .options = cumulative_values,
                                 .buffer = buffer,
                                 .length = sizeof(client_log_page)});
  }
  debug_printf(0, "Saving failed drive ACL to RIS on D%03u\n", drive);
  return ris_write_drive_region(drive, reserved_failed_drive_page, acl_buffer_bytes, buffer,
                                *get_thread_logical());
}

}  // namespace

uint32_t save_failed_drive_acl(uint32_t drive, uint8_t reason) {
  stack_lock_guard lock;
  void* buffer = drive_params[drive].acl_buffer;
  if (!buffer) {
    debug_printf(0, "Unable to save failed drive ACL to D%03u because no buffer allocated\n",
                 drive);
    return 0;
  }
  if (IoPathVars.connectors_all_hba || drive_is_host_side(drive)) return 0;

  internal_request_sense(drive, nullptr);
  failed_drive_log_page(drive, reason);
  wrap_page(buffer);
  const uint32_t status = send_page(drive, buffer);
  log_pass_fail(command_failed(status), "saving failed drive ACL to D%03u\n", drive);
  return status;
}
