#include "src/bmic/csmi.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/drive_params.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"
#include "src/resource/shram.h"
#include "src/scsi_targets/controller/lun_address.h"
#include "src/scsi_targets/controller/pass_through.h"
#include "src/tasks/intake/host_transport.h"
#include "src/tasks/intake/intake.h"

namespace {

constexpr sense_code sense_bad_length = {sense_illegal_request, 0x1A};

enum csmi_result : uint32_t {
  csmi_success = 0,
  csmi_bad_control_code = 2,
  csmi_no_such_phy = 2002,
  csmi_no_sata_device = 2009,
  csmi_no_sata_signature = 2010,
};

struct csmi_header {
  le32 length;
  uint8_t signature[8];
  le32 timeout;
  le32 control_code;
  le32 return_code;
  le32 data_length;
};
static_assert(sizeof(csmi_header) == 28);

enum csmi_device_type : uint8_t { csmi_end_device = 0x10, csmi_edge_expander = 0x20 };
enum csmi_protocol : uint8_t { csmi_sata = 1, csmi_smp = 2, csmi_stp = 4, csmi_ssp = 8 };

struct csmi_identify {
  uint8_t device_type;
  uint8_t reserved_1;
  uint8_t initiator_protocols;
  uint8_t target_protocols;
  uint8_t reserved_4[8];
  uint8_t sas_address[8];
  uint8_t phy;
  uint8_t reserved_21[7];
};
static_assert(sizeof(csmi_identify) == 28);

struct csmi_phy {
  csmi_identify identify;
  uint8_t port;
  uint8_t negotiated_rate;
  uint8_t minimum_rate;
  uint8_t maximum_rate;
  uint8_t change_count;
  uint8_t auto_discover;
  uint8_t features;
  uint8_t reserved_35;
  csmi_identify attached;
};
static_assert(sizeof(csmi_phy) == 64);

struct csmi_phy_info {
  csmi_header header;
  uint8_t phy_count;
  uint8_t reserved_29[3];
  csmi_phy phy[32];
};
static_assert(sizeof(csmi_phy_info) == 2080);

struct csmi_link_errors {
  csmi_header header;
  uint8_t phy;
  uint8_t reserved_29[3];
  le32 invalid_dwords;
  le32 running_disparity_errors;
  le32 losses_of_sync;
  le32 phy_reset_problems;
};
static_assert(sizeof(csmi_link_errors) == 48);

struct csmi_sata_signature {
  csmi_header header;
  uint8_t phy;
  uint8_t reserved_29[3];
  uint8_t fis[20];
};
static_assert(sizeof(csmi_sata_signature) == 52);

struct csmi_smp_frames {
  uint8_t header[32];
  uint8_t destination[8];
  le32 request_length;
  uint8_t request[1020];
  le32 connection_status;
  le32 response_length;
  uint8_t response[csmi_smp_reply_length];
};
static_assert(offsetof(csmi_smp_frames, request) == csmi_smp_request_offset);
static_assert(offsetof(csmi_smp_frames, response) == csmi_smp_reply_offset);

struct csmi_ssp_request {
  uint8_t header[40];
  uint8_t lun[8];
  uint8_t cdb_length;
  uint8_t reserved_49[3];
  uint8_t cdb[16];
  le32 flags;
  uint8_t reserved_72[24];
  le32 data_length;
};
static_assert(sizeof(csmi_ssp_request) == csmi_ssp_status_offset);

uint32_t phy_count() { return std::min<uint32_t>(hw_board.number_of_phys, 32); }

bool is_on_phy(uint32_t device, uint32_t phy) {
  const uint32_t physical = hw_board.phy_map[phy];
  return physical < controller_phy_limit && device_path(device).CtlrPhyMap >> physical & 1;
}

csmi_identify identify_controller_phy(uint32_t phy) {
  csmi_identify identity = {.device_type = csmi_end_device,
                            .initiator_protocols = csmi_sata | csmi_smp | csmi_stp | csmi_ssp,
                            .phy = static_cast<uint8_t>(phy)};
  const uint64_t address = from_bytes<be64>(ctlr_identity.controller_wwid);
  to_bytes<be64>(identity.sas_address, address + phy / controller_phy_limit);
  return identity;
}

// All zeros when nothing is attached.
csmi_identify identify_attached_device(uint32_t phy) {
  for (uint32_t index = 0; index < device_count; index++) {
    const PAL_DEVICE_INFO& device = pal_device(index);
    if (device.DevPresStatus != 1 || !is_on_phy(index, phy) || !drive_is_direct_attached(index)) {
      continue;
    }
    const uint32_t phys_below = device_path(index).CtlrPhyMap & ((1u << hw_board.phy_map[phy]) - 1);
    csmi_identify identity = {.phy = static_cast<uint8_t>(std::popcount(phys_below))};
    switch (device.DeviceType) {
      case device_SAS:
        identity.device_type = csmi_end_device;
        identity.target_protocols = csmi_ssp;
        break;
      case device_SATA:
        identity.device_type = csmi_end_device;
        identity.target_protocols = csmi_sata | csmi_stp;
        identity.phy = 0;
        break;
      case device_EXP:
        identity.device_type = csmi_edge_expander;
        identity.target_protocols = csmi_smp;
        break;
      default:
        return identity;
    }
    memcpy(identity.sas_address, &device_path(index).WWN, sizeof identity.sas_address);
    return identity;
  }
  return {};
}

bool is_same_port(const csmi_phy& phy, const csmi_phy& other) {
  const auto& address = phy.attached.sas_address;
  return std::ranges::any_of(address, [](uint8_t byte) { return byte != 0; }) &&
         std::ranges::equal(address, other.attached.sas_address);
}

uint32_t csmi_fill_phy_info(csmi_phy_info& info) {
  constexpr uint8_t discovery_complete = 3;
  constexpr uint32_t both_halves = 0x11;
  const PAL_ROOT& root = *PALMGR.PALRootPtr[0];
  info.phy_count = static_cast<uint8_t>(phy_count());
  stack_lock_guard lock;
  for (uint32_t i = 0; i < phy_count(); i++) {
    const uint32_t physical = hw_board.phy_map[i];
    csmi_phy& phy = info.phy[i];
    phy = {.identify = identify_controller_phy(i),
           .port = static_cast<uint8_t>(i),
           .minimum_rate = static_cast<uint8_t>(root.MinSupportedLinkRate * both_halves),
           .maximum_rate = static_cast<uint8_t>(root.MaxSupportedLinkRate * both_halves),
           .auto_discover = discovery_complete,
           .attached = identify_attached_device(i)};
    if (physical < controller_phy_limit) {
      phy.negotiated_rate = PALMGR.PhyNegLinkRate[physical] & link_rate_mask;
    }
    if (i && is_same_port(phy, info.phy[i - 1])) phy.port = info.phy[i - 1].port;
  }
  return csmi_success;
}

uint32_t fill_link_errors(csmi_link_errors& errors) {
  if (errors.phy >= phy_count()) return csmi_no_such_phy;
  phy_error_counters counters = {.phy = hw_board.phy_map[errors.phy]};
  const bool active =
      counters.phy < controller_phy_limit && PALMGR.CtlrPhyActiveMap >> counters.phy & 1;
  PAL_ROOT* const root = PALMGR.PALRootPtr[0];
  if (active && root->GetPhyErrorCounters) root->GetPhyErrorCounters(root, &counters);
  errors.invalid_dwords = counters.InvalidDwordCount;
  errors.running_disparity_errors = counters.RunningDisparityErrorCount;
  errors.losses_of_sync = counters.LossOfDwordSync;
  errors.phy_reset_problems = counters.PhyResetProblem;
  return csmi_success;
}

uint32_t fill_sata_signature(csmi_sata_signature& signature) {
  constexpr uint8_t register_fis = 0x34;
  if (signature.phy >= phy_count()) return csmi_no_such_phy;
  stack_lock_guard lock;
  for (uint32_t drive = 0; drive < device_not_found; drive++) {
    const PAL_DEVICE_INFO& device = pal_device(drive);
    if (!drive_params[drive].drive_present || device.DeviceType != device_SATA ||
        !(device.Flags & device_on_controller_phy) || !is_on_phy(drive, signature.phy)) {
      continue;
    }
    std::ranges::copy(device.SATA_Signature, signature.fis);
    return signature.fis[0] == register_fis ? csmi_success : csmi_no_sata_signature;
  }
  return csmi_no_sata_device;
}

uint32_t refuse_control_code(csmi_header&) { return csmi_bad_control_code; }

// The host may have less room than the structure needs: it gets what it has room for.
template <class Structure>
handler_result answer_query(lreq_struct& request, uint32_t (*fill)(Structure& structure)) {
  const lpram_record<Structure> structure;
  const uint64_t length = sg_data_length(request);
  if (length < sizeof(Structure)) {
    debug_printf(0, "WARNING: CSMI buffer size requested not as large as expected (%u, %u)\n",
                 static_cast<uint32_t>(sizeof(Structure)), length);
  }
  uint32_t fetched;
  if (!fetch_available(request, &*structure, sizeof(Structure), fetched)) {
    return handler_result::done;
  }
  const uint32_t result = fill(*structure);
  to_bytes<le32>(reinterpret_cast<uint8_t*>(&*structure) + offsetof(csmi_header, return_code),
                 result);
  return reply(request, &*structure, fetched);
}

uint32_t host_timeout(const lreq_struct& request) {
  const host_object& host = request.host_object;
  return host.type == transport_ciss ? host.transport.data->command_list->timeout : 0;
}

handler_result refuse_frame(lreq_struct& request, command_status status = command_invalid) {
  return refuse(request, sense_invalid_parameter, status);
}

// SMP. The device works on a buffer of ours, since the host's may be short or in pieces.

struct smp_exchange {
  csmi_smp_frames frames;
  scatter_gather_element* host_list;
  uint32_t host_elements;
  scatter_gather_element element;
};

uint32_t smp_response_length(const csmi_smp_frames& frames) {
  const uint8_t function = frames.request[1];
  uint32_t dwords = frames.response[3];
  if (frames.request[2] == 0) {
    switch (function) {
      case 0x00:
      case 0x11:
        dwords = 6;
        break;
      case 0x01:
        dwords = 14;
        break;
      case 0x10:
        dwords = 12;
        break;
      case 0x12:
        dwords = 13;
        break;
    }
  }
  return 4 + 4 * dwords;
}

void return_host_list(lreq_struct& request, smp_exchange& exchange) {
  request.transfer.sg = exchange.host_list;
  request.transfer.sg_count = exchange.host_elements;
}

callback_result csmi_smp_passthru_done(lreq_struct* request, void* context, uint8_t status) {
  auto& exchange = *static_cast<smp_exchange*>(context);
  return_host_list(*request, exchange);
  if (status <= last_good_status) {
    good(*request);  // a response is shorter than the room for it
    exchange.frames.response_length = smp_response_length(exchange.frames);
  } else {
    exchange.frames.response_length = 0;
  }
  const auto length =
      static_cast<uint32_t>(std::min<uint64_t>(sizeof exchange.frames, sg_data_length(*request)));
  if (copy_sg_data(*request, &exchange.frames, length, 0, copy_to_list | copy_by_processor)) {
    refuse(*request, sense_transfer_failed);
  }
  SHRAM_Free(&exchange);
  return callback_result::answer_host;
}

// device_count when there is none.
uint32_t device_of_address(const uint8_t (&address)[8]) {
  stack_lock_guard lock;
  for (uint32_t device = 0; device < device_not_found; device++) {
    if (pal_device(device).DevPresStatus == 1 &&
        memcmp(&device_path(device).WWN, address, sizeof address) == 0) {
      return device;
    }
  }
  return device_count;
}

// The request is kept, and with it the exchange, only when the device gets the frame.
handler_result send_smp_frame(lreq_struct& request, smp_exchange& exchange) {
  csmi_smp_frames& frames = exchange.frames;
  const uint32_t device = device_of_address(frames.destination);
  if (device == device_count) return refuse_frame(request, command_target_status);
  const uint32_t path = pal_device(device).ActivePath;
  const passthru_verdict verdict = passthru_target_allowed(request, device, path);
  if (verdict == passthru_verdict::answered) return handler_result::done;
  if (verdict == passthru_verdict::refused || frames.request_length == 0) {
    return refuse_frame(request);
  }
  constexpr uint32_t longest = sizeof frames.request;
  if (frames.request_length > longest) {
    log_error("CSMI SMP Passthrough dRequestLength is too large. Setting to max size of %u\n",
              longest);
    frames.request_length = longest;
  }
  exchange.host_list = request.transfer.sg;
  exchange.host_elements = request.transfer.sg_count;
  exchange.element = {reinterpret_cast<uintptr_t>(&frames), sizeof frames, 0};
  request.transfer.sg = &exchange.element;
  request.transfer.sg_count = 1;
  request.callback = csmi_smp_passthru_done;
  request.private_ = &exchange;
  const handler_result result = passthru_build_request(
      request, {device, 0, static_cast<uint8_t>(path)},
      {.cdb = frames.request,
       .cdb_length = static_cast<uint8_t>(std::min<uint32_t>(frames.request_length, 16)),
       .timeout = host_timeout(request),
       .csmi_length = frames.request_length,
       .list_in_stack_memory = true});
  if (result == handler_result::done) {
    return_host_list(request, exchange);
    request.callback = nullptr;
  }
  return result;
}

handler_result csmi_smp_passthru(lreq_struct& request) {
  constexpr uint32_t shortest = sizeof(csmi_header);
  const uint64_t length = sg_data_length(request);
  if (length < shortest) {
    log_warning("CSMI buffer size requested not as large as expected (Expected:%u, Received:%u)\n",
                shortest, length);
  }
  auto* const exchange = new (SHRAM_Alloc(sizeof(smp_exchange))) smp_exchange{};
  uint32_t fetched;
  const handler_result result =
      fetch_available(request, &exchange->frames, sizeof exchange->frames, fetched)
          ? send_smp_frame(request, *exchange)
          : handler_result::done;
  if (result == handler_result::done) SHRAM_Free(exchange);
  return result;
}

// SSP

// The task attribute as a host's command list codes it.
uint8_t queue_type_of(uint32_t flags) {
  constexpr uint32_t attribute_mask = 0x70, head_of_queue = 0x10, ordered = 0x20;
  const uint32_t attribute = flags & attribute_mask;
  return attribute == head_of_queue ? 5 : attribute == ordered ? 6 : 4;
}

handler_result csmi_ssp_passthru(lreq_struct& request) {
  const uint64_t length = sg_data_length(request);
  if (length < csmi_ssp_data_offset) {
    log_error("CSMI buffer size requested not as large as expected (Expected:%u, Received:%u)\n",
              csmi_ssp_data_offset, length);
    return refuse(request, sense_bad_length, command_invalid);
  }
  csmi_ssp_request frame;
  if (!fetch(request, frame)) return handler_result::done;
  if (frame.cdb_length > sizeof frame.cdb) return refuse_frame(request);

  passthru_target target;
  const lun_address_kind kind = passthru_parse_lun_address(frame.lun, target);
  if (kind != lun_address_kind::physical_device) {
    debug_printf(0, "%s: Incorrect LUN addressing, status=%u\n", __func__,
                 static_cast<uint32_t>(kind));
    print_lun_address(frame.lun);
    return refuse_frame(request);
  }
  const passthru_verdict verdict = passthru_target_allowed(request, target.device, target.path);
  if (verdict != passthru_verdict::allowed) {
    debug_printf(0, "Passthru command parameters not valid device=D%03u, path=%u\n", target.device,
                 target.path);
    print_lun_address(frame.lun);
    return verdict == passthru_verdict::answered ? handler_result::done : refuse_frame(request);
  }
  request.q_type = queue_type_of(frame.flags);
  csmi_ssp_status_block(request, scsi_good, nullptr, 0);  // unless the device says otherwise
  return passthru_build_request(request, target,
                                {.cdb = frame.cdb,
                                 .cdb_length = frame.cdb_length,
                                 .timeout = host_timeout(request),
                                 .csmi_length = frame.data_length});
}

}  // namespace

uint32_t csmi_control_of(const lreq_struct& request) {
  constexpr uint32_t prefix = 0xCC770000;
  constexpr uint32_t prefixed_sata_signature = prefix | 0x20;
  const auto code = static_cast<uint32_t>(request.block);
  if (code == prefixed_sata_signature) return csmi_get_sata_signature;
  const bool prefixed = code >= (prefix | csmi_get_phy_info) && code <= (prefix | csmi_send_stp);
  return prefixed ? code - prefix : code;
}

handler_result bmic_csmi_pass_thru(lreq_struct& request) {
  good(request);
  request.request_type |= req_peripheral;  // the host is told how a device has answered
  if (counts_as_outstanding(request)) lreq_count_as_flagged(request);
  switch (csmi_control_of(request)) {
    case csmi_get_phy_info:
      return answer_query(request, csmi_fill_phy_info);
    case csmi_set_phy_info:
      debug_printf(0, "CC_CSMI_SAS_SET_PHY_INFO trapped\n");
      return handler_result::done;
    case csmi_get_link_errors:
      return answer_query(request, fill_link_errors);
    case csmi_send_smp:
      return csmi_smp_passthru(request);
    case csmi_send_ssp:
      return csmi_ssp_passthru(request);
    case csmi_send_stp:
      log_alert("CC_CSMI_SAS_STP_PASSTHRU not currently supported, may eventually\n");
      return handler_result::done;
    case csmi_get_sata_signature:
      return answer_query(request, fill_sata_signature);
    default:
      debug_printf(0, "Unknown CSMI command: 0x%llx\n", request.block);
      return answer_query(request, refuse_control_code);
  }
}
