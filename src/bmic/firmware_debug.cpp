#include "src/bmic/firmware_debug.h"

#include <algorithm>

#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/cache/cache_regions.h"
#include "src/cli/logs/log_commands.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/core/direct_path.h"
#include "src/core/scatter_gather.h"
#include "src/encl/common/bay_checks.h"
#include "src/event/event_notifier.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/pal/devices/phys.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/preq.h"
#include "src/resource/shram.h"
#include "src/resource/xrram.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint8_t every_segment = 0xFF;
constexpr uint32_t bytes_per_mib = 1024 * 1024;

struct power_setting {
  le32 setting_on_reboot;
  le32 setting_current;
};
static_assert(sizeof(power_setting) == 8);

struct power_setting_capabilities {
  le32 num_settings;
  le32 dynamic;
  le32 settings[8];
};
static_assert(sizeof(power_setting_capabilities) == 40);

struct static_power {
  le32 board_static_power_value;  // milliwatts
};

struct phy_count {
  uint8_t num_phys;
};

struct link_rates {
  uint8_t rate[controller_phy_limit];
};
static_assert(sizeof(link_rates) == 26);

struct memory_statistics {
  le32 size;
  le32 available;
  le32 allocated;
  le32 percent_allocated;
  le32 fragments;
  le32 xrram_size_of_sector_in_bytes;
};
static_assert(sizeof(memory_statistics) == 24);

struct memory_segment {
  le64 start_offset;
  le64 end_offset;
  le64 size;  // MiB
};
static_assert(sizeof(memory_segment) == 24);

template <class Record>
struct numbered_segment {
  le32 segment;
  le32 data_size;
  Record data;
};

template <class Record, uint32_t count>
struct all_segments {
  le32 all_segment_indicator;
  le32 size;
  numbered_segment<Record> segment[count];
};
constexpr uint32_t statistics_segments = 6;
constexpr uint32_t unused_statistics_segment = 2;  // all zeros, its number and size too
constexpr uint32_t memory_segments = 5;
using all_statistics = all_segments<memory_statistics, statistics_segments>;
using all_memory_segments = all_segments<memory_segment, memory_segments>;
static_assert(sizeof(all_statistics) == 200);
static_assert(sizeof(all_memory_segments) == 168);

}  // namespace

FIELD_TABLE(power_setting, FIELD(setting_on_reboot), FIELD(setting_current));
FIELD_TABLE(power_setting_capabilities, FIELD(num_settings), FIELD(dynamic), FIELD(settings));
FIELD_TABLE(static_power, FIELD(board_static_power_value));
FIELD_TABLE(phy_count, FIELD(num_phys));
FIELD_TABLE(link_rates, FIELD(rate).suffix(phy_rate_name));
FIELD_TABLE(memory_statistics, FIELD(size), FIELD(available), FIELD(allocated),
            FIELD(percent_allocated), FIELD(fragments), FIELD(xrram_size_of_sector_in_bytes));
FIELD_TABLE(memory_segment, FIELD(start_offset), FIELD(end_offset), FIELD(size));
FIELD_TABLE(numbered_segment<memory_statistics>, FIELD(segment), FIELD(data_size), FIELD(data));
FIELD_TABLE(numbered_segment<memory_segment>, FIELD(segment), FIELD(data_size), FIELD(data));
FIELD_TABLE(all_statistics, FIELD(all_segment_indicator), FIELD(size), FIELD(segment));
FIELD_TABLE(all_memory_segments, FIELD(all_segment_indicator), FIELD(size), FIELD(segment));

namespace {

// Each of these gives 0 for success.
using sub_command = uint32_t (*)(lreq_struct& request);

template <class Record>
uint32_t answer(lreq_struct& request, const Record& record) {
  reply(request, record);
  return request.status != SMGR_OK;
}

bool has_room(const lreq_struct& request, const char* name, uint32_t needed) {
  if (sg_data_length(request) >= needed) return true;
  debug_printf(0, "%s: requested buffer is not large enough; expected=%u\n", name, needed);
  return false;
}

uint32_t board_static_power_read_cmd(lreq_struct& request) {
  if (!has_room(request, __func__, sizeof(static_power))) return 1;
  return answer(request, static_power{hw_board.static_board_power});
}

uint32_t ctrl_info_get_num_phys(lreq_struct& request) {
  if (!has_room(request, __func__, sizeof(phy_count))) return 1;
  return answer(request, phy_count{hw_board.number_of_phys});
}

uint32_t phy_get_link_rates(lreq_struct& request) {
  if (!has_room(request, __func__, sizeof(link_rates))) return 1;
  link_rates rates = {};
  const uint32_t phys = std::min<uint32_t>(hw_board.number_of_phys, controller_phy_limit);
  for (uint32_t phy = 0; phy < phys; phy++) {
    const uint32_t physical = hw_board.phy_map[phy];
    if (physical < controller_phy_limit) {
      rates.rate[phy] = PALMGR.PhyNegLinkRate[physical] & link_rate_mask;
    }
  }
  return answer(request, rates);
}

// This controller has one power setting only.
uint32_t get_power_setting(lreq_struct& request) {
  has_room(request, __func__, sizeof(power_setting));
  return 1;
}
uint32_t get_power_setting_capabilities(lreq_struct& request) {
  has_room(request, __func__, sizeof(power_setting_capabilities));
  return 1;
}

uint32_t sensors_are_not_supported(lreq_struct&) {
  debug_printf(0, "Sensor monitoring is not supported\n");
  return 1;
}

memory_statistics with_percentage(memory_statistics segment) {
  segment.allocated = segment.size - segment.available;
  if (segment.size) {
    segment.percent_allocated =
        static_cast<uint32_t>(uint64_t{segment.allocated} * 100 / segment.size);
  }
  return segment;
}

// Tools expect the free bytes of the shared heap (1) as its size, with nothing available, and the
// largest free block of the transfer buffers (3) as their fragments.
memory_statistics statistics_of(uint32_t segment) {
  const auto count = [](size_t records) { return static_cast<uint32_t>(records); };
  switch (segment) {
    case 1:
      return with_percentage({.size = SHRAM_Avail()});
    case 3:
      return with_percentage({.size = shared_memory.transfer_sectors,
                              .available = XRRAM_Free_Sectors(),
                              .fragments = XRRAM_Largest_Free(),
                              .xrram_size_of_sector_in_bytes = block_size});
    case 4:
      return with_percentage(
          {.size = count(lreq_pool_records().size()), .available = lreq_free_count()});
    case 5:
      return with_percentage(
          {.size = count(preq_pool_records().size()), .available = preq_free_count()});
    default:
      return {};
  }
}

memory_segment region(uint64_t start, uint64_t bytes) {
  return {start, start + bytes, bytes / bytes_per_mib};
}

memory_segment segment_of(uint32_t segment) {
  constexpr uint32_t twelve_bits = 0xFFF;
  switch (segment) {
    case 1:
      return {.size = SHRAM_Avail() / bytes_per_mib & twelve_bits};
    case 2:
      return region(reinterpret_cast<uintptr_t>(shared_memory.transfer_start),
                    uint64_t{shared_memory.transfer_sectors} * block_size);
    case 3:
      return region(wcxc_start, wcxc_size);
    default:
      return {};
  }
}

template <class Reply, class Record>
uint32_t answer_segments(lreq_struct& request, Record (*record_of)(uint32_t segment)) {
  constexpr uint32_t count = std::extent_v<decltype(Reply::segment)>;
  if (sg_data_length(request) == 0) return 1;
  const uint32_t wanted = management_cdb_of(request)[1];
  if (wanted != every_segment) {
    if (wanted < count) return answer(request, record_of(wanted));
    log_error("segment %u is not valid\n", wanted);
    return 1;
  }
  Reply all = {.all_segment_indicator = every_segment, .size = sizeof(le32)};
  for (uint32_t i = 0; i < count; i++) {
    if (std::is_same_v<Record, memory_statistics> && i == unused_statistics_segment) continue;
    all.segment[i] = {i, sizeof(Record), record_of(i)};
  }
  return answer(request, all);
}

uint32_t get_memory_statistics(lreq_struct& request) {
  return answer_segments<all_statistics>(request, statistics_of);
}
uint32_t get_memory_segments(lreq_struct& request) {
  return answer_segments<all_memory_segments>(request, segment_of);
}

uint32_t check_bay_indexes(lreq_struct& request) {
  const uint8_t result = encl_ses_index_check_all(check_output::none);
  encl_report_index_check(result);
  if (result) encl_ses_index_check_all(check_output::printed);
  return answer(request, result);
}

uint32_t get_bay_enumeration(lreq_struct& request) {
  const lpram_record<bay_enumeration_record> record;
  encl_get_bay_enumeration(*record);
  return answer(request, *record);
}

uint32_t all_io_completed(lreq_struct&) {
  stack_lock_guard lock;
  debug_printf(0, "Host indicating that all I/O has completed. Cmds = %d\n", IoPathVars.cmds);
  uint32_t waiting_for_events = 0;
  for (const event_notifier& notifier : event_notifiers) waiting_for_events += !!notifier.request;
  return IoPathVars.cmds > waiting_for_events + 1;
}

constexpr sub_command accepted = [](lreq_struct&) -> uint32_t { return 0; };
constexpr sub_command refused = [](lreq_struct&) -> uint32_t { return 1; };

template <class Record>
constexpr auto show_record = [](const lreq_struct&, const void* data, uint32_t size) {
  cli_print_record(data, size, field_table<Record>::rows, 0, false);
};

template <class Record, class All>
constexpr auto show_segments = [](const lreq_struct& request, const void* data, uint32_t size) {
  const uint32_t segment = management_cdb_of(request)[1];
  debug_printf(0, "Memory Segment:%u\n", segment);
  segment == every_segment ? show_record<All>(request, data, size)
                           : show_record<Record>(request, data, size);
};

constexpr auto show_nothing = [](const lreq_struct&, const void*, uint32_t) {};

struct firmware_debug_row {
  uint32_t number;
  sub_command run;
  void (*show)(const lreq_struct& request, const void* data, uint32_t size) = nullptr;
};
constexpr firmware_debug_row sub_commands[] = {
    {1, sensors_are_not_supported},
    {3, board_static_power_read_cmd, show_record<static_power>},
    {4, sensors_are_not_supported},
    {5, get_memory_statistics, show_segments<memory_statistics, all_statistics>},
    {8, get_power_setting, show_record<power_setting>},
    {16, refused, show_nothing},
    {17, accepted},
    {18, refused},
    {19, accepted},
    {20, phy_get_link_rates, show_record<link_rates>},
    {21, refused, show_nothing},
    {22, refused},
    {23, ctrl_info_get_num_phys, show_record<phy_count>},
    {24, get_power_setting_capabilities, show_record<power_setting_capabilities>},
    {25, [](lreq_struct& request) -> uint32_t { return !cli_log_host_set(request); }},
    {26, [](lreq_struct& request) -> uint32_t { return !cli_log_host_get(request); },
     cli_log_host_show},
    {27, fwdebug_set_aio},
    {28, get_memory_segments, show_segments<memory_segment, all_memory_segments>},
    {29, check_bay_indexes,
     [](const lreq_struct&, const void* data, uint32_t size) {
       if (size) encl_report_index_check(*static_cast<const uint8_t*>(data));
     }},
    {30, get_bay_enumeration, show_record<bay_enumeration_record>},
    {33, all_io_completed,
     [](const lreq_struct&, const void*, uint32_t) {
       debug_printf(0, "IoPathVars.Cmds = %u\n", IoPathVars.cmds);
     }},
};

// Null when there is none of that number.
const firmware_debug_row* find_sub_command(const lreq_struct& request) {
  const auto row = std::ranges::find(sub_commands, static_cast<uint32_t>(request.block),
                                     &firmware_debug_row::number);
  return row == std::end(sub_commands) ? nullptr : row;
}

}  // namespace

handler_result bmic_firmware_debug(lreq_struct& request) {
  good(request);
  const firmware_debug_row* const row = find_sub_command(request);
  if (row && row->run(request) == 0) return good(request);
  if (!row) {
    log_error("firmware debug subcommand %u not found\n", static_cast<uint32_t>(request.block));
  }
  return refuse(request, sense_invalid_field, command_invalid);
}

void firmware_debug_show(const lreq_struct& request, const void* data, uint32_t size) {
  const firmware_debug_row* const row = find_sub_command(request);
  if (row && row->show) return row->show(request, data, size);
  debug_printf(0, "subcommand %u does not have a show function\n",
               static_cast<uint32_t>(request.block));
}
