#include "src/scsi_targets/controller/mode_pages.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/base/scsi_codes.h"
#include "src/base/set_bits.h"
#include "src/cache/cache.h"
#include "src/core/scatter_gather.h"
#include "src/drive/common/write_cache.h"
#include "src/resource/lreq.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/logical_cfg.h"
#include "src/ris/ris.h"
#include "src/scsi_targets/controller/unit_attention.h"
#include "src/scsi_targets/controller/unit_state.h"

namespace {

enum page_code : uint8_t {
  page_none = 0x00,
  page_error_recovery = 0x01,
  page_format_device = 0x03,
  page_rigid_geometry = 0x04,
  page_caching = 0x08,
  page_control = 0x0A,
  page_protocol_port = 0x19,  // not among all pages
  page_exceptions = 0x1C,
  all_pages = 0x3F,
};

enum class page_values : uint8_t { current, changeable, defaults, saved };

constexpr sense_code sense_nothing_saved = {sense_illegal_request, 0x39};

constexpr uint8_t error_recovery_page[12] = {page_error_recovery, 10, 0xC0, 1, 0, 0, 0, 0, 1};
constexpr uint8_t control_page[12] = {page_control, 10, 0, 0x10};
constexpr uint8_t protocol_port_page[8] = {page_protocol_port | 0x40, 1, 0, 4, 0, 6};
constexpr uint8_t exceptions_page[12] = {page_exceptions, 10};

struct format_device_page {
  uint8_t header[2] = {page_format_device, 22};
  uint8_t reserved_2[8] = {};
  be16 sectors_per_track;
  be16 bytes_per_sector = block_size;
  uint8_t reserved_14[6] = {};
  uint8_t sectoring = 0xC0;  // soft and hard
  uint8_t reserved_21[3] = {};
};
static_assert(sizeof(format_device_page) == 24);

struct cylinder_number {
  uint8_t high;
  be16 low;
};

struct rigid_geometry_page {
  uint8_t header[2] = {page_rigid_geometry, 22};
  cylinder_number cylinders;
  uint8_t heads;
  cylinder_number precompensation_start;
  cylinder_number reduced_current_start;
  uint8_t reserved_12[8] = {};
  be16 rotation_rate = 15000;
  uint8_t reserved_22[2] = {};
};
static_assert(sizeof(rigid_geometry_page) == 24);

enum caching_flag : uint8_t { read_cache_disabled = 0x01, write_cache_enabled = 0x04 };

struct caching_page {
  uint8_t header[2] = {page_caching, 18};
  uint8_t flags;
  uint8_t priorities = 0;
  be16 disable_prefetch_length = 0xFFFF;
  be16 minimum_prefetch = 0;
  be16 maximum_prefetch = 0x009F;
  be16 prefetch_ceiling = 0x027C;
  uint8_t reserved[8] = {};
};
static_assert(sizeof(caching_page) == 20);

struct header_6 {
  uint8_t length;  // of what follows it
  uint8_t medium_type;
  uint8_t write_protect;
  uint8_t descriptor_length;
};

struct header_10 {
  be16 length;
  uint8_t medium_type;
  uint8_t write_protect;
  uint8_t long_descriptor;
  uint8_t reserved;
  be16 descriptor_length;
};

// Neither tells the number of blocks.
struct short_descriptor {
  uint8_t reserved[4] = {};
  be32 block_length = block_size;
};
struct long_descriptor {
  uint8_t reserved[12] = {};
  be32 block_length = block_size;
};

constexpr uint32_t all_pages_length = 104;

// What the caching pages that hosts have read said of the write cache. A bit for each unit; guarded
// by the stack lock.
struct {
  uint64_t read;
  uint64_t enabled;
} told_pages;

struct mode_reply {
  page_values values;
  uint32_t length;
  uint8_t bytes[sizeof(header_10) + sizeof(long_descriptor) + all_pages_length] = {};

  void add(const auto& part) {
    memcpy(bytes + length, &part, sizeof part);
    length += sizeof part;
  }

  void add_page(const auto& page) {
    constexpr uint32_t page_header = 2;
    memcpy(bytes + length, &page, values == page_values::changeable ? page_header : sizeof page);
    length += sizeof page;
  }
};

caching_page describe_caching(uint32_t number, const logical_cfg& unit) {
  stack_lock_guard lock;
  const bool has_write_cache = unit_needs_flushes(unit);
  const uint64_t bit = uint64_t{1} << number;
  told_pages.read |= bit;
  told_pages.enabled = has_write_cache ? told_pages.enabled | bit : told_pages.enabled & ~bit;
  return {.flags = static_cast<uint8_t>((cache.enabled ? 0 : read_cache_disabled) |
                                        (has_write_cache ? write_cache_enabled : 0))};
}

// False when no page has that code.
bool add_pages(mode_reply& reply, uint8_t code, uint32_t number, const logical_cfg& unit) {
  const auto wanted = [=](page_code page) { return code == page || code == all_pages; };
  const auto bios = std::bit_cast<bios_geometry>(unit.drive_parameter_table);
  const cylinder_number cylinders = {0, uint16_t{bios.cylinders}};
  const uint32_t before = reply.length;
  if (wanted(page_error_recovery)) reply.add_page(error_recovery_page);
  if (wanted(page_format_device)) {
    reply.add_page(format_device_page{.sectors_per_track = bios.sectors});
  }
  if (wanted(page_rigid_geometry)) {
    reply.add_page(rigid_geometry_page{.cylinders = cylinders,
                                       .heads = bios.heads,
                                       .precompensation_start = cylinders,
                                       .reduced_current_start = cylinders});
  }
  if (wanted(page_caching)) reply.add_page(describe_caching(number, unit));
  if (wanted(page_control)) reply.add_page(control_page);
  if (code == page_protocol_port) reply.add_page(protocol_port_page);
  if (wanted(page_exceptions)) reply.add_page(exceptions_page);
  return code == page_none || reply.length != before;
}

struct reply_form {
  bool ten_bytes;  // of the CDB
  bool long_blocks;
  bool with_descriptor;
};

reply_form form_of(const uint8_t* cdb) {
  constexpr uint8_t disable_descriptors = 0x08;
  constexpr uint8_t long_lba_accepted = 0x10;
  const bool ten_bytes = cdb[0] == SCSI_MODE_SENSE_10;
  return {ten_bytes, ten_bytes && cdb[1] & long_lba_accepted, !(cdb[1] & disable_descriptors)};
}

// Returns its length.
uint8_t add_descriptor(mode_reply& reply, reply_form form) {
  if (!form.with_descriptor) return 0;
  form.long_blocks ? reply.add(long_descriptor{}) : reply.add(short_descriptor{});
  return form.long_blocks ? sizeof(long_descriptor) : sizeof(short_descriptor);
}

// The last step: the header tells the length of all else.
void mode_sense_header(mode_reply& reply, reply_form form, uint8_t descriptor_length,
                       const logical_cfg& unit) {
  const uint8_t write_protect = unit.surface.control & surface_write_protect;
  if (form.ten_bytes) {
    const header_10 header = {static_cast<uint16_t>(reply.length - sizeof(be16)),
                              0,
                              write_protect,
                              form.long_blocks,
                              0,
                              descriptor_length};
    memcpy(reply.bytes, &header, sizeof header);
  } else {
    const header_6 header = {static_cast<uint8_t>(reply.length - 1), 0, write_protect,
                             descriptor_length};
    memcpy(reply.bytes, &header, sizeof header);
  }
}

}  // namespace

void scsi_tell_of_caching_changes() {
  stack_lock_guard lock;
  for (const uint32_t unit : set_bits(global_ris ? told_pages.read : 0)) {
    if (unit_needs_flushes(ris_unit(unit)) == has_bit(told_pages.enabled, unit)) continue;
    told_pages.read &= ~(uint64_t{1} << unit);
    set_unit_attention(unit, attention_mode_page_changed);
  }
}

handler_result scsi_mode_sense(lreq_struct& request) {
  const logical_cfg* unit = resolve_request_unit(request);
  if (!unit) return handler_result::done;
  const uint8_t* cdb = request.CmdCdb;
  const auto values = static_cast<page_values>(cdb[2] >> 6);
  if (values == page_values::saved) return refuse(request, sense_nothing_saved);

  const reply_form form = form_of(cdb);
  mode_reply pages = {values,
                      form.ten_bytes ? uint32_t{sizeof(header_10)} : uint32_t{sizeof(header_6)}};
  const uint8_t descriptor_length = add_descriptor(pages, form);
  if (!add_pages(pages, cdb[2] & all_pages, request.unit, *unit))
    return refuse(request, sense_invalid_field);
  mode_sense_header(pages, form, descriptor_length, *unit);

  // Here the residual is that of the host's buffer, whatever the CDB allows.
  const uint32_t allocation_length = form.ten_bytes ? uint16_t{from_bytes<be16>(&cdb[7])} : cdb[4];
  const auto room = static_cast<uint32_t>(std::min<uint64_t>(sg_data_length(request), UINT32_MAX));
  return reply_allocated(request, pages.bytes, std::min(pages.length, allocation_length), room);
}
