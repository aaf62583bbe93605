#include "src/drive/common/expander/smp.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/expanders.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/xrram.h"

namespace {

// The part of a request that the CDB of a physical request holds; the rest of a longer one is zero.
struct smp_request {
  uint8_t frame_type = SMP_REQUEST_OPCODE;
  uint8_t function;
  uint8_t response_words;  // both 0 in the short form
  uint8_t request_words;
  uint8_t reserved[4];
  uint8_t ignore_zone_group;
  uint8_t phy;
  uint8_t operation;
  uint8_t rest[5];
};
static_assert(sizeof(smp_request) == sizeof(preq_struct::scsi_cdb));

struct general_response {
  static constexpr uint8_t long_response = 0x80, table_to_table = 0x80, zoning_enabled = 0x01;
  smp_response_header header;
  uint8_t other_fields[4];
  uint8_t format;
  uint8_t phy_count;
  uint8_t routing;
  uint8_t more_fields[25];
  uint8_t zoning;
  uint8_t rest[35];
};
static_assert(offsetof(general_response, zoning) == 36 && sizeof(general_response) == 72);

struct manufacturer_response {
  static constexpr uint8_t sas_1_1 = 0x01;
  smp_response_header header;
  uint8_t other_fields[4];
  uint8_t format;
  uint8_t reserved[3];
  char vendor_id[8];
  char product_id[16];
  char product_revision[4];
  char component_vendor_id[8];
  be16 component_id;
  uint8_t component_revision;
  uint8_t rest[9];
};
static_assert(offsetof(manufacturer_response, component_id) == 48);
static_assert(sizeof(manufacturer_response) == 60);

enum class long_form : uint8_t { never, if_supported, always };

// Lengths are in bytes, without the checksum.
struct smp_function {
  const char* name;
  uint8_t code;
  uint8_t request_length;
  uint8_t response_length;
  long_form form;
};
constexpr smp_function report_general = {"get_smp_report_general", 0x00, 4,
                                         sizeof(general_response), long_form::always};
constexpr smp_function report_manufacturer = {
    "get_smp_report_manufacturer", 0x01, 4, sizeof(manufacturer_response), long_form::if_supported};
constexpr smp_function discover = {"get_smp_discover", 0x10, 12, sizeof(smp_discover_response),
                                   long_form::if_supported};
constexpr smp_function report_phy_error_log = {"get_smp_report_phy_error_log", 0x11, 12,
                                               sizeof(smp_phy_error_log), long_form::if_supported};
constexpr smp_function phy_control = {"send_smp_phy_control_link_reset", 0x91, 40,
                                      sizeof(smp_response_header), long_form::never};

uint32_t buffer_size_needed(const smp_function& function, uint32_t expander) {
  return smp_response_position(expander) + function.response_length;
}

smp_request make_request(const smp_function& function, uint32_t expander, uint32_t phy) {
  constexpr auto words_behind_header = [](uint8_t length) -> uint8_t { return length / 4 - 1; };
  smp_request frame = {.function = function.code, .phy = static_cast<uint8_t>(phy)};
  if (function.form == long_form::always ||
      (function.form == long_form::if_supported &&
       pal_device(expander).Flags & device_smp_long_response)) {
    frame.response_words = words_behind_header(function.response_length);
    frame.request_words = words_behind_header(function.request_length);
  }
  return frame;
}

uint32_t send(const smp_function& function, const smp_request& frame, uint32_t expander,
              lreq_struct& request, std::span<uint8_t> buffer) {
  const bool two_parts = smp_response_position(expander) != 0;
  std::ranges::fill(buffer.first(buffer_size_needed(function, expander)), 0);
  if (two_parts) memcpy(buffer.data(), &frame, sizeof frame);

  preq_struct& physical = *lreq_take_embedded_preq(request);
  physical.drive = static_cast<uint16_t>(expander);
  physical.p_request_type = platform_SMP;
  physical.cdb_length = function.request_length;
  memcpy(physical.scsi_cdb, &frame, sizeof frame);
  physical.scsi_cdb[offsetof(smp_request, ignore_zone_group)] = in_switch_mode();
  request.physical_count = 1;
  internal_command_desc command = {
      .opcode = SMP_REQUEST_OPCODE,
      .drive = expander,
      .options = two_parts ? uint8_t{option_smp_two_buffers} : uint8_t{},
      .wait = 1,
      .buffer = buffer.data(),
      .length = function.response_length,
      .logical = &request,
      .physical = &physical};
  const uint32_t status = internal_command(command);
  request.lreq_flags &= static_cast<uint8_t>(~lreq_physical_used);
  return status;
}

uint32_t exchange(const smp_function& function, uint32_t expander, uint32_t phy,
                  lreq_struct* request, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  const uint32_t needed = buffer_size_needed(function, expander);
  if (!buffer.data() || buffer.size() < needed || !request) {
    debug_printf(0,
                 "%s: Invalid Input Params: D%03u buffer=%p buffer_size=%u buffer_size_needed=%u "
                 "logical=%p\n",
                 function.name, expander, buffer.data(), buffer.size(), needed, request);
    return FATAL_ERROR;
  }
  return send(function, make_request(function, expander, phy), expander, *request, buffer);
}

bool may_forget_spin_up(const manufacturer_response& maker) {
  const std::string_view vendor(maker.component_vendor_id, sizeof maker.component_vendor_id);
  return vendor == "QUORVANE" && (maker.component_id == 0x8004 || maker.component_id == 0x8005);
}

uint32_t reset_link(uint32_t expander, uint32_t phy, lreq_struct& request,
                    std::span<uint8_t> buffer) {
  constexpr uint8_t link_reset = 0x01;
  smp_request frame = make_request(phy_control, expander, phy);
  frame.operation = link_reset;
  const uint32_t status = send(phy_control, frame, expander, request, buffer);
  if (command_failed(status) ||
      smp_response_in<smp_response_header>(expander, buffer).result != smp_accepted) {
    debug_printf(0, "\n...Phy control fatal error: Expander D%03u, Phy=%u\n\n", expander, phy);
  }
  return status;
}

uint32_t reset_link_with_own_buffer(uint32_t expander, uint32_t phy, lreq_struct& request) {
  xrram_node* node;
  auto* const sector = static_cast<uint8_t*>(XRRAM_Alloc_No_Wait(1, &node));
  if (!sector) {
    log_info("%s could allocate memory\n", phy_control.name);
    return FATAL_ERROR;
  }
  const uint32_t status =
      reset_link(expander, phy, request, {sector, buffer_size_needed(phy_control, expander)});
  XRRAM_Free(node);
  return status;
}

}  // namespace

uint32_t smp_response_position(uint32_t expander) {
  return pal_device(expander).Flags & device_bidirectional_sg ? smp_response_offset : 0;
}

void get_smp_report_general(uint32_t expander, lreq_struct* request, std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  uint32_t& flags = pal_device(expander).Flags;
  flags &= ~device_smp_long_response;
  if (command_failed(exchange(report_general, expander, 0, request, buffer))) return;
  const auto& general = smp_response_in<general_response>(expander, buffer);
  if (general.format & general.long_response) flags |= device_smp_long_response;
  if (general.routing & general.table_to_table) flags &= ~device_unsupported_upstream;
  if (general.header.length == 0 || !(general.zoning & general.zoning_enabled)) return;
  debug_printf(0, "Expander D%03u reports zoning enabled\n", expander);
  if (!in_switch_mode()) PALMGR.Flags |= manager_zoning_reported;
}

manufacturer_format get_smp_report_manufacturer(uint32_t expander, lreq_struct* request,
                                                std::span<uint8_t> buffer) {
  using enum manufacturer_format;
  stack_lock_guard lock;
  if (command_failed(exchange(report_manufacturer, expander, 0, request, buffer))) return other;
  const auto& maker = smp_response_in<manufacturer_response>(expander, buffer);
  if (maker.header.result != smp_accepted) return other;
  drive_inquiry& inquiry = drive_params[expander].inquiry;
  std::ranges::copy(maker.vendor_id, inquiry.vendor_id);
  std::ranges::copy(maker.product_id, inquiry.product_id);
  std::ranges::copy(maker.product_revision, inquiry.product_revision);
  inquiry.vendor_specific[0] = maker.component_revision;
  if (may_forget_spin_up(maker)) expander_info(expander).Flags |= EIF_CHK_NOTIFY_ENABLE_SPINUP;
  return maker.format & maker.sas_1_1 ? sas_1_1 : other;
}

uint32_t get_smp_discover(uint32_t expander, uint32_t phy, lreq_struct* request,
                          std::span<uint8_t> buffer) {
  return exchange(discover, expander, phy, request, buffer);
}

uint32_t get_smp_report_phy_error_log(uint32_t expander, uint32_t phy, lreq_struct* request,
                                      std::span<uint8_t> buffer) {
  return exchange(report_phy_error_log, expander, phy, request, buffer);
}

uint32_t lowest_parent_phy(uint32_t device) {
  const PAL_DEVICE_PATH& path = device_path(device);
  for (uint32_t phy = 0; phy < pal_device(path.ParentDevIndex).NumPhys; phy++) {
    if (has_phy(path.ParentPhyMap, phy)) return phy;
  }
  return device_phy_limit;
}

uint32_t send_smp_phy_control_link_reset(uint32_t drive, lreq_struct* request,
                                         std::span<uint8_t> buffer) {
  stack_lock_guard lock;
  const uint32_t path = drive < device_count ? pal_device(drive).ActivePath : 0;
  const uint32_t expander = drive < device_count ? device_path(drive).ParentDevIndex : device_count;
  if (expander >= device_count) {
    log_info("%s: Invalid Expander D%03u, drive D%03u, p=%u\n", phy_control.name, expander, drive,
             path);
    return FATAL_ERROR;
  }
  const uint32_t needed = buffer_size_needed(phy_control, expander);
  if (buffer.data() && buffer.size() < needed) {
    log_info("%s: buffer is too small, Got=%u Expected=%u\n", phy_control.name, buffer.size(),
             needed);
    return FATAL_ERROR;
  }
  const uint32_t phy = lowest_parent_phy(drive);
  if (phy == device_phy_limit || !request) return FATAL_ERROR;
  return buffer.data() ? reset_link(expander, phy, *request, buffer)
                       : reset_link_with_own_buffer(expander, phy, *request);
}
