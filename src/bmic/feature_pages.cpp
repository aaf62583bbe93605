#include "src/bmic/feature_pages.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cache/cache.h"
#include "src/cache/state/memory_map.h"
#include "src/cli/command_line.h"
#include "src/cli/diagnostics/data_retention.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/connector_mode.h"
#include "src/hw/board/board.h"
#include "src/resource/memory.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t every_page = 0xFF;  // also: every sub-page
constexpr uint8_t last_page = 14;

// In front of the reply, where the length counts the whole of it, and in front of each page, where
// it counts what follows.
struct feature_header {
  uint8_t page;
  uint8_t sub_page;
  le16 total_length;
};

// What the pages hold after their header. The defaults are the bits that every board reports; the
// make_ functions add those that depend on the board or its settings. The tables have the bits'
// texts.

struct cache_features {
  uint8_t flags1 = 0x02;
};
constexpr bit_name cache_flags1[] = {
    {"Read Cache is allocated but could not be mapped (or configured) for use.", 0x01},
    {"Supports split cache configuration", 0x02},
    {"Supports DDR caching feature", 0x04},
    {"Supports big block bypass", 0x08},
    {"Supports data preservation (Divod Ivazoz)", 0x10},
};

struct raid_features {
  uint8_t flags1 = 0x3E;
  uint8_t flags2 = 0xCB;
  uint8_t spare_flags1 = 0x07;
  uint8_t reserved;
  le32 raid_levels = 0x203;
};
constexpr bit_name raid_flags1[] = {
    {"Supports the Clear Controller Configuration BMIC command", 0x02},
    {"Supports failed/missing drive override bit (bit 2) in Configuration Flags field", 0x04},
    {"Supports buffering of RAID 1 write data from the host", 0x08},
    {"Supports the reorder_logical_volumes command", 0x10},
    {"Supports >2TB logical volumes", 0x20},
};
constexpr bit_name raid_flags2[] = {
    {"The BIG_MAP_BIT will also be set (the reverse isn't necessarily true)", 0x01},
    {"Supports the new big drive assignment maps (128 bits) and the big physical drive numbering "
     "(0x80+)",
     0x02},
    {"Supports variable-length extended physical drive map and drive numbering", 0x08},
    {"Supports parity base fault tolerance", 0x10},
    {"Supports RAID reporting the min strip size supported", 0x40},
    {"Supports RAID1 using SSD and HDD drives", 0x80},
};
constexpr bit_name raid_level_bits[] = {
    {"RAID 0", 0x001}, {"RAID 1", 0x002}, {"RAID 5", 0x008}, {"RAID 10", 0x200}, {"RAID 1N", 0x400},
};

struct backup_features {
  uint8_t flags1;
};
constexpr bit_name backup_flags1[] = {
    {"Supports cache configuration flags bit (in Set/Sense Cache Configuration)", 0x01},
};

struct background_features {
  uint8_t flags1 = 0x69;
  uint8_t monitoring_flags1 = 0x04;
  uint8_t reserved;
  uint8_t flags2;
};
constexpr bit_name background_flags1[] = {
    {"Supports the Sense Expansion Capability command", 0x01},
    {"Supports disabling automatic rebuilds", 0x08},
    {"Supports Rapid Rebuild feature (additional Rebuild Priority settings)", 0x20},
    {"Supports additional options in the Resync Mirror command", 0x40},
};
constexpr bit_name monitoring_flags1[] = {
    {"Supports periodic sampling command protocol", 0x01},
    {"Supports returning periodic timers info", 0x04},
};

struct erase_features {
  uint8_t write_erase_support;
  uint8_t sanitize_erase_support;
  uint8_t sanitize_freeze_antifreeze_support;
};

struct connectivity_features {
  uint8_t flags1 = 0xE4;
  uint8_t flags2;
  uint8_t default_limiting_connector_phy_rate;  // link_rate_code
  uint8_t supported_limiting_connector_phy_rates;
};
constexpr bit_name connectivity_flags1[] = {
    {"Supports Dual Domain and/or Device Multi-Path Redundant Cabling Configurations", 0x01},
    {"Supports PHY-to-PHY maps via the Identify Physical Drive command", 0x04},
    {"Supports the Enable/Disable Right Phy bit in the Set/Sense Controller parameters command",
     0x10},
    {"Supports SAS Zoning", 0x20},
    {"Supports SAT Pass-through Read", 0x40},
    {"Supports SAT Pass-through Write", 0x80},
};
constexpr bit_name connectivity_flags2[] = {
    {"Supports setting connector limiting phy link rate", 0x02},
    {"Supports host configuring the SAS PHYs", 0x04},
    {"Supports boot connectors", 0x10},
};
constexpr bit_name connector_rates[] = {
    {"Supports 6 GB/s connector phy rate", 0x04},
    {"Supports 12 GB/s connector phy rate", 0x08},
};

struct drive_features {
  uint8_t flags1 = 0xFB;
  uint8_t flags2 = 0x05;
  uint8_t krv_flags1 = 0x01;
};
constexpr bit_name drive_flags1[] = {
    {"Supports NCQ", 0x01},
    {"Supports SSD Wear Gauge", 0x02},
    {"Supports Configure Hard Drive I/O Profiling BMIC command", 0x04},
    {"Supports >2TB physical disks", 0x08},
    {"Supports a 4KiB Brisen request size", 0x10},
    {"Supports direct immediate drive firmware flashing", 0x20},
    {"Supports immediate mode updates", 0x40},
    {"Supports deferred code load updates", 0x80},
};
constexpr bit_name drive_flags2[] = {
    {"Supports HBA IDENTIFY LEDs", 0x01},
    {"Supports bit 14 of miscellaneous flags fields from BMIC Identify Physical Device (0x15)",
     0x04},
};
constexpr bit_name drive_krv_flags1[] = {
    {"Supports hard drive and Yarrow Carrier authentication", 0x01},
};

struct io_features {
  uint8_t flags1 = 0x07;
};
constexpr bit_name io_flags1[] = {
    {"Supports FLS Elevator settings", 0x01},
    {"Supports accelerated IO functionality", 0x02},
    {"Supports Write Verify", 0x04},
};

struct software_raid_features {
  uint8_t flags1 = 0x01;
};
constexpr bit_name software_raid_flags1[] = {{"Controller is Software RAID", 0x01}};

struct misc_features {
  uint8_t flags1 = 0x30;
  uint8_t flags2 = 0x10;
  uint8_t reserved_2;
  uint8_t flags3 = 0x1B;
  uint8_t reserved_4;
};
constexpr bit_name misc_flags1[] = {
    {"Controller is in Diagnostic Mode", 0x01},
    {"Supports control over inconsistency event notification", 0x10},
    {"Indicates BMIC SenseSubsystemInfo (0x66) field 'PCIe Spread Spectrum Clocking Requirement "
     "Level' is valid",
     0x20},
    {"Controller is in Switch Mode", 0x80},
};
constexpr bit_name misc_flags2[] = {
    {"Supports Advanced Capacity Expansion", 0x02},
    {"Supports providing performance data by LUN", 0x10},
    {"Requires signed firmware", 0x20},
};
constexpr bit_name misc_flags3[] = {
    {"Supports clearing local nvram through BMIC", 0x01},
    {"Supports reporting Family ID through BMIC identify controller", 0x02},
    {"Supports setting the controller surface scan period in set surface analysis configuration",
     0x08},
    {"Supports online firmware activation", 0x10},
};

struct no_features {};

struct device_management_features {
  uint8_t opcode = 0x9A;
  le32 detail_support = 1;
};
constexpr bit_name device_management_details[] = {
    {"(0x01) Requery of a device is supported", 0x01},
};

struct management_interface_features {
  uint8_t opcode = 0x80;
  uint8_t subcommands_supported;
  uint8_t interfaces_enabled;
  uint8_t reserved[2];
};
constexpr bit_name management_interfaces[] = {{"pbsi_enabled", 0x01}, {"mctp_enabled", 0x02}};

struct identify_features {
  le32 flags1 = 1;
};
constexpr bit_name identify_flags1[] = {
    {"(0x01) Identify Controller contains the board config hash field", 0x01},
};

struct parameter_features {
  le32 flags1 = 3;
};
constexpr bit_name parameter_flags1[] = {
    {"Indicates Connector Modes can be changes at runtime", 0x01},
    {"Supports option to send event notification on all broadcast", 0x02},
};

const char* sense_features_page_name(uint8_t page) {
  constexpr const char* names[] = {"Cache",    "RAID",       "Backup", "Background", "Connectivity",
                                   "Drive",    "Encryption", "IO",     "Power",      "SW_RAID",
                                   "Pellavan", "Misc",       "NVMe",   "Command"};
  static_assert(std::size(names) == last_page);
  if (page == every_page) return "all";
  return page >= 1 && page <= last_page ? names[page - 1] : "unknown";
}

const char* sub_page_name(uint8_t page, uint8_t sub_page) {
  if (sub_page == every_page) return "all";
  if (sub_page == 0) return "Unknown";
  if (sub_page == 1) return "General";
  if (sub_page == 2 && page == 1) return "LU Cache";
  if (sub_page == 2 && page == 4) return "Erase";
  return sub_page == 2 && page == 14 ? "Perform Device Management" : "";
}

const char* print_page(const void* page, uint32_t, uint32_t) {
  return sense_features_page_name(*static_cast<const uint8_t*>(page));
}
// The page's number stands in front of that of the sub-page.
const char* print_sub_page(const void* sub_page, uint32_t, uint32_t) {
  const auto* const number = static_cast<const uint8_t*>(sub_page);
  return sub_page_name(number[-1], number[0]);
}

}  // namespace

FIELD_TABLE(feature_header, FIELD(page).suffix(print_page), FIELD(sub_page).suffix(print_sub_page),
            FIELD(total_length));
FIELD_TABLE(cache_features, FIELD(flags1).bits(cache_flags1));
FIELD_TABLE(raid_features, FIELD(flags1).bits(raid_flags1), FIELD(flags2).bits(raid_flags2),
            FIELD_AS(spare_flags1, "Spare flags1"),
            FIELD_AS(raid_levels, "RAID level bitmap").bits(raid_level_bits));
FIELD_TABLE(backup_features, FIELD(flags1).bits(backup_flags1));
FIELD_TABLE(background_features, FIELD(flags1).bits(background_flags1),
            FIELD_AS(monitoring_flags1, "Monitoring Flags1").bits(monitoring_flags1),
            FIELD(flags2));
FIELD_TABLE(erase_features, FIELD(write_erase_support), FIELD(sanitize_erase_support),
            FIELD(sanitize_freeze_antifreeze_support));
FIELD_TABLE(connectivity_features, FIELD(flags1).bits(connectivity_flags1),
            FIELD(flags2).bits(connectivity_flags2), FIELD(default_limiting_connector_phy_rate),
            FIELD(supported_limiting_connector_phy_rates).bits(connector_rates));
FIELD_TABLE(drive_features, FIELD(flags1).bits(drive_flags1), FIELD(flags2).bits(drive_flags2),
            FIELD_AS(krv_flags1, "KRV Flags1").bits(drive_krv_flags1));
FIELD_TABLE(io_features, FIELD(flags1).bits(io_flags1));
FIELD_TABLE(software_raid_features, FIELD(flags1).bits(software_raid_flags1));
FIELD_TABLE(misc_features, FIELD(flags1).bits(misc_flags1), FIELD(flags2).bits(misc_flags2),
            FIELD(flags3).bits(misc_flags3));
FIELD_TABLE(device_management_features, FIELD(opcode),
            FIELD(detail_support).bits(device_management_details));
FIELD_TABLE(management_interface_features, FIELD(opcode), FIELD(subcommands_supported),
            FIELD(interfaces_enabled).bits(management_interfaces));
FIELD_TABLE(identify_features, FIELD(flags1).bits(identify_flags1));
FIELD_TABLE(parameter_features, FIELD(flags1).bits(parameter_flags1));

namespace {

template <class Flags>
uint8_t when(bool condition, Flags flag) {
  return condition ? static_cast<uint8_t>(flag) : uint8_t{0};
}

cache_features make_cache_features() {
  const bool preserves_data = hw_board.data_preservation_type != 0;
  cache_features page;
  page.flags1 |= when(hw_board.board_supports_ddr_caching && cache_size != 0, 0x04) |
                 when(preserves_data, 0x08 | 0x10);
  return page;
}

raid_features make_raid_features() {
  const bool raid_5_supported = ris_raid_layout_supported(raid_5, distribution_striped);
  const bool n_way = ris_raid_layout_supported(raid_n_way_mirror, distribution_striped);
  raid_features page = {};
  page.flags2 |= when(raid_5_supported, 0x10);
  page.raid_levels = page.raid_levels | (raid_5_supported ? 0x008u : 0) | (n_way ? 0x400u : 0);
  return page;
}

backup_features make_backup_features() {
  return {.flags1 = when(hw_board.board_supports_ddr_caching && cache_has(cache_write_configured) &&
                             !IoPathVars.connectors_all_hba,
                         0x01)};
}

background_features make_background_features() {
  background_features page = {};
  page.monitoring_flags1 |= when(!in_switch_mode(), 0x01);
  return page;
}

connectivity_features make_connectivity_features() {
  const uint8_t highest =
      hw_board.link_rates
          ? static_cast<uint8_t>(link_rate_1_5 + std::bit_width(hw_board.link_rates) - 1)
          : uint8_t{0};
  const uint8_t least = hw_board.min_sas_link_rate, most = hw_board.max_sas_link_rate;
  connectivity_features page = {};
  page.flags1 |= when(board_can_have_two_paths(), 0x01) |
                 when(hw_board.external_connector_count != 0, 0x02) |
                 when(hw_board.ena_dis_right_phy_support != 0, 0x10);
  page.flags2 = when(highest >= least && highest < most, 0x02) |
                when(hw_board.requires_host_to_configure_SAS_phys != 0, 0x04) |
                when(boot_connector_enabled != 0, 0x10);
  page.default_limiting_connector_phy_rate = highest >= least && highest <= most ? highest : most;
  page.supported_limiting_connector_phy_rates =
      when(most == link_rate_6 || most == link_rate_12, 0x04) | when(most == link_rate_12, 0x08);
  return page;
}

misc_features make_misc_features() {
  misc_features page = {};
  page.flags1 |= when(diags_retention_test_active != 0, 0x01) | when(in_switch_mode(), 0x80);
  page.flags2 |= when(hw_board.data_preservation_type != 0, 0x02) |
                 when(hw_board.requires_signed_firmware != 0, 0x20);
  return page;
}

// In the order of the reply.
struct feature_page {
  uint8_t page;
  uint8_t sub_page;
  uint16_t length = 0;  // without the header
  void (*fill)(uint8_t* to) = nullptr;
  const field_desc* table = nullptr;
};

template <class Features>
Features always() {
  return {};
}
template <class Features, Features (*make)() = always<Features>>
constexpr feature_page page_of(uint8_t page, uint8_t sub_page) {
  return {.page = page,
          .sub_page = sub_page,
          .length = sizeof(Features),
          .fill =
              [](uint8_t* to) {
                const Features features = make();
                memcpy(to, &features, sizeof features);
              },
          .table = field_table<Features>::rows};
}

constexpr feature_page feature_pages[] = {
    page_of<cache_features, make_cache_features>(1, 1),
    page_of<raid_features, make_raid_features>(2, 1),
    page_of<backup_features, make_backup_features>(3, 1),
    page_of<background_features, make_background_features>(4, 1),
    page_of<erase_features>(4, 2),
    page_of<connectivity_features, make_connectivity_features>(5, 1),
    page_of<drive_features>(6, 1),
    page_of<io_features>(8, 1),
    page_of<software_raid_features>(10, 1),
    page_of<misc_features, make_misc_features>(12, 1),
    {.page = 14, .sub_page = 1},
    page_of<device_management_features>(14, 2),
    page_of<management_interface_features>(14, 3),
    page_of<identify_features>(14, 4),
    page_of<parameter_features>(14, 5),
};
constexpr uint32_t longest_page = 16;  // with its header
static_assert(std::ranges::all_of(feature_pages, [](const feature_page& row) {
  return sizeof(feature_header) + row.length <= longest_page;
}));

// Known, but without anything to tell.
constexpr struct {
  uint8_t page;
  uint8_t sub_page;
} empty_sub_pages[] = {{1, 2}, {7, 1}, {9, 1}, {13, 1}, {14, 6}};

bool is_selected(const feature_page& row, uint8_t page, uint8_t sub_page) {
  return (page == every_page || page == row.page) &&
         (sub_page == every_page || sub_page == row.sub_page);
}

// Copies as much of the page as there is room for. Returns its whole size.
uint32_t fill_sub_page(const feature_page& row, uint8_t* to, uint32_t room) {
  uint8_t whole[longest_page] = {row.page, row.sub_page, static_cast<uint8_t>(row.length)};
  constexpr uint32_t header_size = sizeof(feature_header);
  if (row.fill) row.fill(whole + header_size);
  const uint32_t size = header_size + row.length;
  memcpy(to, whole, std::min(size, room));
  return size;
}

uint32_t sense_features_sizes(uint8_t page, uint8_t sub_page) {
  uint32_t sum = 0;
  for (const feature_page& row : feature_pages) {
    if (is_selected(row, page, sub_page)) sum += sizeof(feature_header) + row.length;
  }
  return sum;
}

void report_missing_sub_page(uint8_t page, uint8_t sub_page) {
  const auto is_wanted = [=](const auto& row) {
    return row.page == page && row.sub_page == sub_page;
  };
  constexpr uint8_t unsupported_page = 11;
  if (page < 1 || page > last_page || page == unsupported_page || sub_page == every_page ||
      std::ranges::any_of(feature_pages, is_wanted) ||
      std::ranges::any_of(empty_sub_pages, is_wanted)) {
    return;
  }
  log_error("%s: sub-page %s (%u) for page %s (%u) has not been implemented\n", "fill_sub_page",
            sub_page_name(page, sub_page), sub_page, sense_features_page_name(page), page);
}

// The length counts the header of the reply, unless not all pages fit: then it is what they need.
void fill_pages(uint8_t page, uint8_t sub_page, uint8_t* reply, uint32_t size) {
  stack_lock_guard lock;
  uint32_t used = sizeof(feature_header);
  for (const feature_page& row : feature_pages) {
    if (!is_selected(row, page, sub_page)) continue;
    used += fill_sub_page(row, reply + used, size - used);
    if (used > size) {
      used = sense_features_sizes(page, sub_page);
      break;
    }
  }
  const feature_header header = {page, sub_page, static_cast<uint16_t>(used)};
  memcpy(reply, &header, sizeof header);
}

const field_desc* fields_of_page(const feature_header& header) {
  for (const feature_page& row : feature_pages) {
    if (row.page == header.page && row.sub_page == header.sub_page) return row.table;
  }
  return nullptr;
}

// Returns the page's size.
uint32_t show_page(const uint8_t* page, uint32_t room) {
  cli_print_record(page, room, field_table<feature_header>::rows, 0, false);
  if (room < sizeof(feature_header)) return room;
  const auto header = from_bytes<feature_header>(page);
  const uint32_t fields_room = room - sizeof header;
  if (const field_desc* const table = fields_of_page(header)) {
    cli_print_record(page + sizeof header, std::min<uint32_t>(header.total_length, fields_room),
                     table, 1, false);
  } else if (fields_room != 0 && header.total_length == 0) {
    debug_printf(0, "No fields in page\n");
  }
  return sizeof header + header.total_length;
}

}  // namespace

handler_result bmic_sense_features(lreq_struct& request) {
  constexpr uint64_t longest_reply = 4096;
  const auto size = static_cast<uint32_t>(std::min(longest_reply, sg_data_length(request)));
  if (size < sizeof(feature_header)) return refuse(request, sense_medium_failed);
  auto* const buffer = static_cast<uint8_t*>(__mem_alloc(LPRAM, false, size));
  if (!buffer) return refuse(request, sense_medium_failed);
  memset(buffer, 0, size);
  const management_cdb cdb = management_cdb_of(request);
  report_missing_sub_page(cdb[2], cdb[3]);
  fill_pages(cdb[2], cdb[3], buffer, size);
  const handler_result result = reply(request, buffer, size);
  __mem_free(LPRAM, buffer);
  return result;
}

void show_sense_feature_buffer(const lreq_struct&, const void* buffer, uint32_t size) {
  const auto* const reply = static_cast<const uint8_t*>(buffer);
  if (!reply || size < sizeof(feature_header)) {
    debug_printf(0, "%s: invalid inputs, buffer:%p, buffer_size:%u\n", "show_sense_feature_buffer",
                 buffer, size);
    return;
  }
  cli_print_record(reply, sizeof(feature_header), field_table<feature_header>::rows, 0, false);
  const uint32_t end = std::min<uint32_t>(from_bytes<feature_header>(reply).total_length, size);
  for (uint32_t offset = sizeof(feature_header); offset < end && !cli_abort_output;) {
    offset += show_page(reply + offset, end - offset);
  }
}
