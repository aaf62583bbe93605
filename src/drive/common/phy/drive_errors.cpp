// The errors that drives count on their own phys. Declared in checks.h.
#include <algorithm>

#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/phy/checks.h"
#include "src/drive/common/phy_errors.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/event/event_log.h"
#include "src/pal/device_table.h"
#include "src/resource/transfer_buffer.h"

namespace {

// A page of the ATA device statistics.
struct transport_statistics {
  static constexpr uint8_t log = 0x04, page = 0x06;
  static constexpr uint8_t supported_or_valid = 0xC0;
  uint8_t other_fields[24];
  le32 interface_crc_errors;
  uint8_t reserved[3];
  uint8_t interface_crc_flags;
};
static_assert(sizeof(transport_statistics) == 32);

// The protocol-specific port log page has a parameter for each port, that a descriptor for each of
// its phys, and that the phy's event counters.
constexpr uint8_t port_log_page = 0x18;
constexpr uint32_t log_header_size = 4;

struct port_parameter {
  uint8_t header[log_header_size];
  uint8_t other_fields[3];
  uint8_t phy_count;
};
static_assert(sizeof(port_parameter) == 8);

struct phy_descriptor {
  uint8_t header[log_header_size];
  uint8_t other_fields[4];
  uint8_t sas_address[8];
  uint8_t more_fields[34];
  uint8_t event_length;
  uint8_t event_count;
};
static_assert(sizeof(phy_descriptor) == 52);

struct phy_event {
  enum : uint8_t { invalid_dword = 1, disparity_error = 2, loss_of_sync = 3, reset_problem = 4 };
  uint8_t reserved[3];
  uint8_t source;
  be32 count;
  be32 threshold;
};
static_assert(sizeof(phy_event) == 12);

struct phy_counts {
  uint32_t invalid_dwords;
  uint32_t disparity_errors;
  uint32_t losses_of_sync;
  uint32_t reset_problems;
};

struct drive_phy {
  uint32_t drive;
  uint32_t path;
  uint32_t phy;  // within the path's port
};

constexpr const char* sas_check_name = "check_SAS_drive_phy_DWORD_errors";
constexpr uint32_t phys_per_path = std::extent_v<decltype(PAL_DEVICE_PATH::ErrorLimit)>;

bool is_in_service(uint32_t drive) {
  return drive < PALMGR.MaxDrivesOnCtlr && drive_params[drive].drive_present;
}

bool has_baseline(const PAL_DEVICE_PATH& path, uint32_t phy) {
  return path.LastErrorCheckTime[phy] != 0 && !is_older_than_a_day(path.LastErrorCheckTime[phy]);
}

// A count below its baseline has begun anew, and is the baseline from now on.
uint32_t rise_above(uint32_t& baseline, uint32_t count) {
  baseline = std::min(baseline, count);
  return count - baseline;
}

void report_errors(const drive_phy& at) {
  device_path(at.drive, at.path).ErrorPrintedMap[0] |= 1u << at.phy;
  _log_event(event_phy_errors, {at.drive, at.path});
}

void judge_crc_errors(uint32_t drive, uint32_t count) {
  constexpr uint32_t first_limit = 50;
  PAL_DEVICE_PATH& path = device_path(drive, 0);
  if (!has_baseline(path, 0)) {
    path.InvalidDwordCount[0] = count;
    path.LastErrorCheckTime[0] = OS_time_get();
    path.ErrorLimit[0] = first_limit;
    return;
  }
  const uint32_t delta = rise_above(path.InvalidDwordCount[0], count);
  if (delta <= path.ErrorLimit[0]) return;
  debug_printf(0, "%s: drive = %d num_interface_crc_errors = %d delta = %d \n",
               "check_SATA_drive_phy_DWORD_errors", drive, count, delta);
  path.ErrorLimit[0] = doubled_limit(path.ErrorLimit[0], first_limit);
  path.InvalidDwordCount[0] = count;
  report_errors({drive, 0, 0});
}

void take_baselines(PAL_DEVICE_PATH& path, uint32_t phy, const phy_counts& now) {
  constexpr uint32_t reset_problem_limit = 5;
  path.InvalidDwordCount[phy] = now.invalid_dwords;
  path.DisparityErrorCount[phy] = now.disparity_errors;
  path.LossOfDwordSync[phy] = now.losses_of_sync;
  path.PhyResetProblem[phy] = now.reset_problems;
  path.ErrorLimit[phy] = path.LODS_ErrorLimit[phy] = usual_error_limit;
  path.PRP_ErrorLimit[phy] = reset_problem_limit;
  path.LastErrorCheckTime[phy] = OS_time_get();
}

// These three tell whether a limit was passed. A count that has passed its limit
// gets a new baseline.
bool judge_dword_errors(const drive_phy& at, const phy_counts& now) {
  PAL_DEVICE_PATH& path = device_path(at.drive, at.path);
  uint32_t& limit = path.ErrorLimit[at.phy];
  const uint32_t dwords = rise_above(path.InvalidDwordCount[at.phy], now.invalid_dwords);
  const uint32_t disparities = rise_above(path.DisparityErrorCount[at.phy], now.disparity_errors);
  if (dwords <= limit && disparities <= limit) return false;
  debug_printf(0,
               "%s: drive = %d path index = %d phy index = %d invalid dword count delta = %d "
               "disparity error count delta = %d\n",
               sas_check_name, at.drive, at.path, at.phy, dwords, disparities);
  if (dwords > limit) path.InvalidDwordCount[at.phy] = now.invalid_dwords;
  if (disparities > limit) path.DisparityErrorCount[at.phy] = now.disparity_errors;
  limit = doubled_limit(limit, usual_error_limit);
  return true;
}

bool judge_losses_of_sync(const drive_phy& at, uint32_t count) {
  PAL_DEVICE_PATH& path = device_path(at.drive, at.path);
  uint32_t& limit = path.LODS_ErrorLimit[at.phy];
  const uint32_t delta = rise_above(path.LossOfDwordSync[at.phy], count);
  if (delta <= limit) return false;
  debug_printf(0, "%s: drive = %d path index = %d phy index = %d lods_delta = %d\n", sas_check_name,
               at.drive, at.path, at.phy, delta);
  limit = doubled_limit(limit, usual_error_limit);
  path.LossOfDwordSync[at.phy] = count;
  return true;
}

bool judge_reset_problems(const drive_phy& at, uint32_t count) {
  PAL_DEVICE_PATH& path = device_path(at.drive, at.path);
  const uint32_t delta = rise_above(path.PhyResetProblem[at.phy], count);
  if (delta <= path.PRP_ErrorLimit[at.phy]) return false;
  debug_printf(0, "%s: drive = %d path index = %d phy index = %d prp_delta = %d\n", sas_check_name,
               at.drive, at.path, at.phy, delta);
  path.PhyResetProblem[at.phy] = count;
  return true;
}

void judge_sas_phy(const drive_phy& at, const phy_counts& now) {
  if (at.phy >= phys_per_path) {
    log_alert(
        "PAL can't keep track of these errors because phy_index %u > %u "
        "(PAL_MAX_DEVICE_PHYS_PER_PATH)\n",
        at.phy, phys_per_path);
    return;
  }
  PAL_DEVICE_PATH& path = device_path(at.drive, at.path);
  if (!has_baseline(path, at.phy)) return take_baselines(path, at.phy, now);
  bool too_many = judge_dword_errors(at, now);
  too_many |= judge_losses_of_sync(at, now.losses_of_sync);
  too_many |= judge_reset_problems(at, now.reset_problems);
  if (too_many) report_errors(at);
}

// Takes a parameter or a descriptor off the front; the last byte of its header counts the rest of
// it. Empty when it doesn't end within `bytes`.
std::span<uint8_t> take_record(std::span<uint8_t>& bytes) {
  if (bytes.size() < log_header_size) return {};
  const size_t size = log_header_size + bytes[log_header_size - 1];
  if (size > bytes.size()) return {};
  return std::exchange(bytes, bytes.subspan(size)).first(size);
}

phy_counts gather_counts(std::span<uint8_t> events) {
  phy_counts counts = {};
  for (; !events.empty(); events = events.subspan(sizeof(phy_event))) {
    const auto& event = page_in<phy_event>(events);
    if (event.source == phy_event::invalid_dword) counts.invalid_dwords = event.count;
    if (event.source == phy_event::disparity_error) counts.disparity_errors = event.count;
    if (event.source == phy_event::loss_of_sync) counts.losses_of_sync = event.count;
    if (event.source == phy_event::reset_problem) counts.reset_problems = event.count;
  }
  return counts;
}

void check_phy_descriptor(uint32_t drive, uint32_t phy, std::span<uint8_t> bytes) {
  if (bytes.size() < sizeof(phy_descriptor)) return;
  const auto& descriptor = page_in<phy_descriptor>(bytes);
  const std::span<uint8_t> events = bytes.subspan(sizeof descriptor);
  const size_t events_size = descriptor.event_count * sizeof(phy_event);
  if (descriptor.event_length != sizeof(phy_event) || events_size > events.size()) return;
  for (const uint32_t path : present_paths(pal_device(drive))) {
    if (device_path(drive, path).WWN == std::bit_cast<uint64_t>(descriptor.sas_address)) {
      return judge_sas_phy({drive, path, phy}, gather_counts(events.first(events_size)));
    }
  }
}

void check_port_parameter(uint32_t drive, std::span<uint8_t> bytes) {
  if (bytes.size() < sizeof(port_parameter)) return;
  std::span<uint8_t> descriptors = bytes.subspan(sizeof(port_parameter));
  for (uint32_t phy = 0; phy < page_in<port_parameter>(bytes).phy_count; phy++) {
    check_phy_descriptor(drive, phy, take_record(descriptors));
  }
}

// The parameters, as far as they were received; empty when the page could not be read.
std::span<uint8_t> drive_log_sense_port_page(uint32_t drive, std::span<uint8_t> buffer,
                                             lreq_struct& request) {
  constexpr uint32_t length_at = 2;
  const uint32_t received = read_log_page(drive, request, port_log_page, buffer);
  if (received < log_header_size) return {};
  const uint32_t announced = from_bytes<be16>(&buffer[length_at]);
  return buffer.subspan(log_header_size, std::min(announced, received - log_header_size));
}

}  // namespace

void check_SATA_drive_phy_DWORD_errors(uint32_t drive, lreq_struct& request) {
  using statistics = transport_statistics;
  if (!is_in_service(drive) ||
      !(drive_params[drive].support_flags & support_solid_state_statistics)) {
    return;
  }
  const transfer_buffer buffer(ata_log_size);
  if (!read_ata_log(drive, request, statistics::log, buffer.bytes(), statistics::page)) return;
  const auto& page = page_in<statistics>(buffer.bytes());
  if (page.interface_crc_flags & statistics::supported_or_valid) {
    judge_crc_errors(drive, page.interface_crc_errors);
  }
}

void check_SAS_drive_phy_DWORD_errors(uint32_t drive, lreq_struct& request) {
  constexpr uint32_t port_page_room = 4096;
  if (!is_in_service(drive) ||
      !(drive_params[drive].supported_log_page_flags & log_page_protocol_port)) {
    return;
  }
  const transfer_buffer buffer(port_page_room);
  std::span<uint8_t> parameters = drive_log_sense_port_page(drive, buffer.bytes(), request);
  for (std::span<uint8_t> parameter; !(parameter = take_record(parameters)).empty();) {
    check_port_parameter(drive, parameter);
  }
}
