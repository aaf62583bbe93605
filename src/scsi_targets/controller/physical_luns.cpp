#include "src/scsi_targets/controller/physical_luns.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <span>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/bkgnd/pause.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/core/device_port.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/lun_list.h"
#include "src/scsi_targets/controller/sequential_devices.h"
#include "src/tasks/intake/cfg_table.h"

interlocked<uint32_t> ciss_rpl_verbosity;

namespace {

// Bits 0 to 2 of the ExtFlags, byte 1 of the CDB.
enum class report_format : uint8_t { addresses, names, details, topology, first_unknown };

report_format format_of(uint8_t ext_flags) { return static_cast<report_format>(ext_flags & 7); }

constexpr uint32_t most_entries = 6546;
constexpr uint32_t no_path = device_path_count;

enum device_bit : uint8_t {
  device_bits_disk = 0x02,
  device_bits_other = 0x03,
  device_bit_unconfigured = 0x04,
  device_bit_direct_path = 0x08,
};

struct named_entry {
  physical_lun_address address;
  le64 node_id;
  le64 wwid;
};

struct detailed_entry {
  physical_lun_address address;
  le64 wwid;
  uint8_t device_type;
  uint8_t device_bits;
  uint8_t lun_count;  // in a topology: of the whole group, with the device that leads it
  uint8_t path_map;
  le32 handle;
};

bool is_non_disk(uint32_t device) {
  return drive_params[device].non_disk_device_present && !drive_counts_as_present(device);
}

uint8_t lun_count(uint32_t device) {
  return static_cast<uint8_t>(std::min<uint16_t>(drive_params[device].lun_cnt, UINT8_MAX));
}

lun_address_mode masked_unless(bool exposed) {
  return exposed ? lun_mode_peripheral : lun_mode_masked;
}

bool enclosure_is_exposed(uint32_t device) {
  constexpr uint32_t host_takes_direct_enclosures = 1u << 9;  // in `driver_support`
  constexpr uint8_t host_controls_enclosure = 2;              // as `sep_mode`
  const uint16_t hops = device_path(device).NumHops;
  if (hops == 0) return false;
  if (hops == 1) {
    return device == controller_lun_index ||
           (cfg_table && cfg_table->driver_support & host_takes_direct_enclosures);
  }
  const bool raid_connector =
      IoPathVars.connectors_all_raid ||
      connector_mode_of(get_device_port(device, the_active_path)) == connector_mode_raid;
  if (!IoPathVars.connectors_all_hba && raid_connector) return false;
  const uint8_t box = drive_params[device].box_index;
  return box >= box_count || sas_enclosure[box].sep_mode == host_controls_enclosure;
}

bool other_device_is_exposed(uint32_t device) {
  if (drive_is_held_secured(device)) return true;
  const uint8_t type = drive_params[device].inquiry.peripheral & peripheral_type_mask;
  if (in_switch_mode() || type == peripheral_disk || type == peripheral_zoned_disk) {
    return drive_is_hba_exposed(device);
  }
  return drive_is_tape(device) || drive_is_optical(device);
}

physical_lun_address build_physical_lun_address(uint32_t device, uint32_t path, uint8_t lun) {
  physical_lun_address address = {};
  address.level_1 = mode_on_bus(rpl_lun_address_mode(device), 0);
  address.lun = lun;
  if (path < no_path) address.level_3 = {static_cast<uint8_t>(address.path_given | path)};
  address.device = static_cast<uint8_t>(device);
  address.level_2 = mode_on_bus(lun_mode_peripheral, device / 256 + 1);
  return address;
}

uint8_t rpl_device_bits(uint32_t device, lun_address_mode mode) {
  uint8_t bits = is_non_disk(device) ? device_bits_other : device_bits_disk;
  if (!ris_drive_is_configured(device)) bits |= device_bit_unconfigured;
  if (drive_is_host_side(device) && mode == lun_mode_peripheral &&
      drive_params[device].accel_io_path_enabled) {
    bits |= device_bit_direct_path;
  }
  return bits;
}

// `shown_path` goes into the address, `path` gives the rest.
detailed_entry entry_for(uint32_t device, uint32_t path, uint32_t shown_path, uint8_t lun = 0) {
  const physical_lun_address address = build_physical_lun_address(device, shown_path, lun);
  const PAL_DEVICE_PATH& way = device_path(device, path);
  return {.address = address,
          .wwid = way.WWN,
          .device_type = pal_device(device).DeviceType,
          .device_bits = rpl_device_bits(device, address.level_1.mode()),
          .lun_count = lun_count(device),
          .path_map = pal_device(device).PathPresentMap,
          .handle = static_cast<uint32_t>(way.Handle)};
}

// The printout.

void print_name(const char* label, le64 name) {
  debug_printf(0, "          %s", label);
  for (const uint8_t byte : std::bit_cast<std::array<uint8_t, 8>>(name))
    debug_printf(0, "%02X", byte);
  debug_printf(0, "\n");
}

void print_rpl_extended_entry(const detailed_entry& entry, report_format format) {
  if (format == report_format::addresses) return;
  if (format == report_format::names) print_name("NodeID: ", 0);
  print_name("WWID: ", entry.wwid);
  if (format == report_format::names) return;
  debug_printf(0, "          DevType : 0x%X\n", entry.device_type);
  debug_printf(0, "          DevBits : 0x%X\n", entry.device_bits);
  debug_printf(0, "          MultiLUN: 0x%X\n", entry.lun_count);
  debug_printf(0, "          PathMap : 0x%X\n", entry.path_map);
  debug_printf(0, "          Handle  : 0x%X\n", uint32_t{entry.handle});
}

void print_physical_lun_entry(const physical_lun_address& address) {
  const uint32_t device = address.device_index();
  const PAL_DEVICE_INFO& info = pal_device(device);
  const uint64_t active_handle = device_path(device).Handle;
  for (uint32_t path = 0; path < device_path_count; path++) {
    if (!has_path(info, path) || info.Path[path].Handle == active_handle) continue;
    debug_printf(0, "D%03u Non-Active path %u (H=0x%08X)\n", device, path,
                 static_cast<uint32_t>(info.Path[path].Handle));
  }
  debug_printf(0, "[%c]  D%03u", lun_mode_letter(address.level_1.mode()), device);
  if (is_drive_type(info.DeviceType)) {
    debug_printf(0, " bay %02u", drive_params[device].phys_bay_in_box);
  } else {
    debug_printf(0, " %-6s", pal_device_type_name(&info.DeviceType, 1));
  }
  const uint32_t path = address.has_path() ? address.path() : the_active_path;
  debug_printf(0, " : %.16s   (H=0x%08X)\n", drive_params[device].inquiry.product_id,
               static_cast<uint32_t>(device_path(device, path).Handle));
}

// A report while it is being built.
class report {
 public:
  report(uint8_t ext_flags, uint32_t verbosity)
      : format_(format_of(ext_flags)),
        verbosity_(verbosity),
        list_(format_ == report_format::addresses ? 0 : ext_flags,
              format_ == report_format::addresses ? short_lun_entry_size : extended_lun_entry_size,
              most_entries) {}

  report_format format() const { return format_; }
  const lun_list& list() const { return list_; }

  void add(const detailed_entry& entry) {
    if (format_ == report_format::names) {
      list_.add(named_entry{entry.address, 0, entry.wwid});
    } else {
      list_.add(entry);
    }
    if (verbosity_) print(entry);
  }

  void add_extra_luns(uint32_t device, uint32_t path) {
    for (uint32_t lun = 1; lun < lun_count(device); lun++) {
      add(entry_for(device, path, no_path, static_cast<uint8_t>(lun)));
    }
  }

  uint8_t group_size = 0;  // of the latest enclosure processor or expander in a topology

 private:
  void print(const detailed_entry& entry) const {
    if (entry.address.lun) {
      debug_printf(0, "          LUN %u\n", entry.address.lun);
    } else {
      print_physical_lun_entry(entry.address);
    }
    if (verbosity_ == 2) print_lun_address_levels(entry.address);
    print_rpl_extended_entry(entry, format_);
  }

  const report_format format_;
  const uint32_t verbosity_;
  lun_list list_;
};

// The plain lists.

void rpl_add_device(report& out, uint32_t device) {
  if (!rpl_device_reported(device)) return;
  if (drive_is_host_side(device)) {
    for (uint32_t path = 0; path < device_path_count; path++) {
      if (has_path(pal_device(device), path)) out.add(entry_for(device, path, path));
    }
  } else {
    out.add(entry_for(device, the_active_path, no_path));
  }
  out.add_extra_luns(device, the_active_path);
}

void rpl_add_expander(report& out, uint32_t device) {
  if (!is_non_disk(device) || pal_device(device).DeviceType != device_EXP) return;
  out.add({.address = build_physical_lun_address(device, no_path, 0),
           .wwid = device_path(device).WWN,
           .device_type = device_EXP,
           .device_bits = device_bits_other,
           .lun_count = 0,
           .path_map = 0,
           .handle = 0});
}

void rpl_build_list(report& out) {
  uint16_t primary, secondary;
  boot_vol_find_drives(&primary, &secondary);
  rpl_add_device(out, primary);
  rpl_add_device(out, secondary);
  for (uint32_t device = 0; device < device_count; device++) {
    if (device != primary && device != secondary) rpl_add_device(out, device);
  }
  if (out.format() == report_format::addresses) return;
  for (uint32_t device = PALMGR.MgmtDevEndIndex; device <= sgpio_device; device++) {
    rpl_add_expander(out, device);
  }
}

// The topology: each group of drives behind the device that leads it.

std::span<const uint16_t> attached_devices(uint32_t expander) {
  const PAL_DEVICE_INFO& info = pal_device(expander);
  return {info.PhytoIndex, std::min<uint32_t>(info.NumPhys, device_phy_limit)};
}

bool is_listed_disk(uint32_t device) {
  return device < PALMGR.MaxDrivesOnCtlr && drive_counts_as_present(device);
}

bool is_listed_non_disk(uint32_t device) {
  return device < PALMGR.MaxDrivesOnCtlr && is_non_disk(device) && rpl_device_reported(device);
}

uint8_t group_size_of(const report& out, uint32_t device) {
  if (device == controller_lun_index) {
    uint8_t size = 1;
    for (uint32_t drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++) {
      size += drive_counts_as_present(drive) && drive_params[drive].i2c_device_id != no_i2c_address;
    }
    return size;
  }
  if (pal_device(device).DeviceType == device_EXP) {
    return static_cast<uint8_t>(1 +
                                std::ranges::count_if(attached_devices(device), is_listed_disk));
  }
  return drive_counts_as_present(device) ? out.group_size : lun_count(device);
}

void rpl_topology_add_device(report& out, uint32_t device, uint32_t path = the_active_path) {
  const PAL_DEVICE_INFO& info = pal_device(device);
  path = path_number(info, path);
  const bool shows_path = !is_drive_type(info.DeviceType) || drive_is_host_side(device);
  detailed_entry entry = entry_for(device, path, shows_path ? path : no_path);
  entry.lun_count = group_size_of(out, device);
  entry.path_map = path < no_path ? static_cast<uint8_t>(1 << path) : 0;
  if (info.DeviceType == device_SES || info.DeviceType == device_EXP) {
    out.group_size = entry.lun_count;
  }
  out.add(entry);
  out.add_extra_luns(device, path);
}

void rpl_topology_add_expander(report& out, uint32_t expander) {
  rpl_topology_add_device(out, expander);
  if (pal_device(expander).Flags & device_fan_out_expander) return;
  for (const uint16_t drive : attached_devices(expander)) {
    for (uint32_t path = 0; is_listed_disk(drive) && path < device_path_count; path++) {
      if (has_path(pal_device(drive), path) &&
          device_path(drive, path).ParentDevIndex == expander) {
        rpl_topology_add_device(out, drive, path);
      }
    }
  }
  for (const uint16_t device : attached_devices(expander)) {
    if (is_listed_non_disk(device)) rpl_topology_add_device(out, device);
  }
}

// From the first that was found.
void for_management_devices(uint8_t type, auto visit) {
  for (uint32_t device = last_management_device + 1; device-- > PALMGR.MgmtDevEndIndex;) {
    if (pal_device(device).DeviceType == type) visit(device);
  }
}

void rpl_build_topology_list(report& out) {
  rpl_topology_add_device(out, controller_lun_index);
  for (uint32_t drive = 0; drive < device_count; drive++) {
    if (!is_listed_disk(drive) || !drive_is_direct_attached(drive)) continue;
    for (uint32_t path = 0; path < device_path_count; path++) {
      if (has_path(pal_device(drive), path)) rpl_topology_add_device(out, drive, path);
    }
  }
  for_management_devices(device_EXP, [&](uint32_t device) {
    if (pal_device(device).DevPresStatus) rpl_topology_add_expander(out, device);
  });
  for (uint32_t device = 0; device < device_count; device++) {
    if (is_listed_non_disk(device) && drive_is_direct_attached(device)) {
      rpl_topology_add_device(out, device);
    }
  }
  for_management_devices(device_SES, [&](uint32_t device) {
    if (drive_params[device].non_disk_device_present == 1) rpl_topology_add_device(out, device);
  });
  for (uint32_t device = PALMGR.MgmtDevEndIndex; device <= sgpio_device; device++) {
    if (drive_params[device].non_disk_device_present &&
        pal_device(device).DeviceType == device_SGPIO) {
      rpl_topology_add_device(out, device);
    }
  }
}

// Gives the list to `use`, and returns what that does.
auto rpl_build_reply(uint8_t ext_flags, uint32_t verbosity, auto use) {
  report out(ext_flags, verbosity);
  if (verbosity) debug_printf(0, "CISS RPL DATA (ExtFlags=0x%X):\n", ext_flags);
  {
    stack_lock_guard lock;
    if (out.format() == report_format::topology) rpl_build_topology_list(out);
    if (out.format() < report_format::topology) rpl_build_list(out);
  }
  const lun_list& list = out.list();
  if (verbosity == 2) {
    debug_printf(0, "list_length=0x%X, buffer_length=0x%X\n", uint32_t{list.header().list_length},
                 list.length());
    cli_hex_dump(&list.header(), list.length(), dump_offset);
  } else if (verbosity) {
    debug_printf(0, "\n");
  }
  return use(list);
}

void show_report(uint8_t ext_flags) {
  rpl_build_reply(ext_flags, 2,
                  [](const lun_list& list) { debug_printf(0, "buflen:%u\n", list.length()); });
}

}  // namespace

bool rpl_device_reported(uint32_t device) {
  if (device >= device_count) return false;
  const PAL_DEVICE_INFO& info = pal_device(device);
  const drive_params_entry& params = drive_params[device];
  const bool is_there = info.DevPresStatus == 1 && !(info.DevState & DevState::HOT_REMOVED);
  if (!is_there && !(disable_hotplug_events & hotplug_held_back)) return false;
  const uint8_t type = params.inquiry.peripheral & peripheral_type_mask;
  if (type == peripheral_unknown && !in_switch_mode()) return false;
  if (!params.non_disk_device_present) return params.drive_present;
  if (info.DeviceType == device_SES) {
    return device_path(device).NumHops != 1 || device == controller_lun_index;
  }
  return info.DeviceType != device_EXP && info.DeviceType != device_SGPIO;
}

lun_address_mode rpl_lun_address_mode(uint32_t device) {
  switch (pal_device(device).DeviceType) {
    case device_EXP:
    case device_UNSUPPORTED:
      return lun_mode_masked;
    case device_SES:
      return masked_unless(enclosure_is_exposed(device));
    default:
      return masked_unless(other_device_is_exposed(device));
  }
}

handler_result ciss_report_physical_luns(lreq_struct& request) {
  const uint8_t ext_flags = request.CmdCdb[1];
  const uint32_t verbosity = ciss_rpl_verbosity;
  if (format_of(ext_flags) >= report_format::first_unknown) {
    if (verbosity) debug_printf(0, "CISS RPL DATA (ExtFlags=0x%X) Not Supported\n", ext_flags);
    return refuse(request, sense_invalid_field, command_invalid);
  }
  return rpl_build_reply(ext_flags, verbosity, [&](const lun_list& list) {
    return reply_allocated(request, &list.header(), list.length(),
                           from_bytes<be32>(&request.CmdCdb[6]));
  });
}

void print_physical_lun_address(uint32_t drive, uint32_t path) {
  if (drive >= device_count) return;
  const auto words = std::bit_cast<std::array<le32, 2>>(
      build_physical_lun_address(drive, drive_is_host_side(drive) ? path : no_path, 0));
  debug_printf(0, "%08X%08X", uint32_t{words[0]}, uint32_t{words[1]});
}

void cli_set_ciss_rpl_dbg(uint32_t argc, char** argv) {
  if (argc != 1 || !cli_are_numbers(1, argv)) {
    debug_printf(0, "   Usage:set ciss_rpl_dbg <#>\n");
    return;
  }
  ciss_rpl_verbosity = static_cast<uint32_t>(cli_parse_number(argv[0]));
  debug_printf(0, "   CISS ReportPhysicalLuns debug output verbosity is %d\n", ciss_rpl_verbosity);
}

void cli_show_report_physical_luns(uint32_t argc, char** argv) {
  if (argc == 0) {
    debug_printf(0, "  Usage: show report_physical_luns <ExtFlag>\n");
  } else if (strcmp(argv[0], "all") == 0) {
    for (uint8_t flags = 0; format_of(flags) != report_format::first_unknown; flags++) {
      show_report(flags);
    }
  } else {
    show_report(static_cast<uint8_t>(cli_parse_number(argv[0])));
  }
}
