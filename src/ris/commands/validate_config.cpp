#include "src/ris/commands/validate_config.h"

#include <algorithm>
#include <bit>

#include "src/base/management_codes.h"
#include "src/base/set_bits.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/queues/issue.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/common/hot_plug.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/raid/common/geometry.h"
#include "src/ris/commands/config_buffer.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/replacement.h"
#include "src/ris/ris.h"

namespace {

constexpr uint32_t unit_block_size = 512;
constexpr uint32_t largest_strip = 512;
constexpr uint32_t largest_parity_strip = 1024;  // the load accepts no larger one
constexpr uint32_t smallest_suggested_strip = 32;
constexpr uint32_t largest_row = 0x7FFFFF;
constexpr uint32_t largest_safe_stripe = 8192;
constexpr uint32_t n_way_copies = 3;
constexpr uint32_t most_bios_sectors = 63;

// A request on its way through the checks.
struct validation {
  config_buffer& buffer;
  set_cfg_params& params;
  const uint32_t level = buffer.ft_mode;
  const uint32_t distribution = buffer.data_dist_mode;
  const bool hybrid = buffer.more_unit_flags & unit_hybrid_mirror;
  uint32_t parity_drives = 1;  // of all groups
  uint32_t drives_per_group = 0;
  uint64_t smallest_member = UINT64_MAX;  // of the present ones, like the next
  uint64_t smallest_spare = UINT64_MAX;
  uint32_t largest_physical_shift = 0;
  uint32_t solid_state_drives = 0;
  uint32_t rotating_drives = 0;
  uint64_t capacity = 0;
};

bool check_parity_groups(validation& request) {
  set_cfg_params& params = request.params;
  const uint32_t asked_parity_drives = request.buffer.drv_cnt_parity;
  if (request.distribution == distribution_parity_groups) {
    params.parity_groups = request.buffer.parity_groups;
    request.parity_drives = request.level == raid_6 ? asked_parity_drives : params.parity_groups;
    if (!params.parity_groups || request.parity_drives % params.parity_groups ||
        params.drive_count % params.parity_groups) {
      return refused(
          "set_cfg: invalid drive/parity_group counts! num_pg=%u, parity_dc=%u, phys_dc=%u\n",
          params.parity_groups, request.parity_drives, params.drive_count);
    }
  } else {
    params.parity_groups = 1;
    if (request.level == raid_6 || request.level == raid_n_way_mirror) {
      request.parity_drives = asked_parity_drives;
    }
  }
  request.drives_per_group = params.drive_count / params.parity_groups;
  return true;
}

// Bits of drives that no controller has are dropped: the load would reject an image with them.
bool choose_drive_maps(validation& request) {
  const config_buffer& buffer = request.buffer;
  request.params.members = buffer.big_drive_bitmap[0];
  request.params.spares = buffer.big_spare_assignment_map[0];
  if (!buffer.offset_to_eda_map || !buffer.offset_to_esa_map) return true;

  const uint8_t* members = config_buffer_extension(buffer, buffer.offset_to_eda_map, sizeof(le32));
  const uint8_t* spares = config_buffer_extension(buffer, buffer.offset_to_esa_map, sizeof(le32));
  if (!members || !spares || buffer.offset_to_eda_map < buffer.fixed_fields_length ||
      buffer.offset_to_esa_map < buffer.fixed_fields_length) {
    return refused("set_cfg: invalid extended drive/spare map!\n");
  }
  if (from_bytes<le32>(members) || from_bytes<le32>(spares)) {
    request.params.members = from_bytes<le32>(members);
    request.params.spares = from_bytes<le32>(spares);
  }
  return true;
}

bool check_block_size(const validation& request) {
  const uint32_t size = request.buffer.block_size;
  if (size == 0 || size == unit_block_size) return true;
  return refused("set_config buffer: invalid block size (%u)\n", size);
}

uint32_t strip_limit(uint32_t level) {
  const uint32_t preferred = hw_board.max_preferred_parity_strip_size_in_512_blocks;
  const bool single_parity = facts_of(level).parity_strips == 1;
  return single_parity && preferred ? std::min(preferred, largest_parity_strip) : largest_strip;
}

bool check_strip_size(validation& request) {
  const uint32_t strip = request.params.strip_size = request.buffer.strip_size;
  const bool striped = request.distribution == distribution_striped ||
                       request.distribution == distribution_parity_groups;
  if (striped && (!std::has_single_bit(strip) || strip > strip_limit(request.level))) {
    return refused("set_cfg: invalid strip size (FT=%u, SS=%u blocks, SF=%u)\n", request.level,
                   strip, 0);
  }
  if (strip < smallest_suggested_strip) {
    log_info(
        "set_cfg: %u blocks per row and shift factor %u is less than minimum suggested full strip "
        "size of %u blocks\n",
        strip, 0, smallest_suggested_strip);
  }
  return true;
}

bool check_drive_count(uint32_t count, uint32_t limit) {
  return count <= limit || refused("set_cfg: invalid phys drive cnt (%u)\n", count);
}

// What differs between the checks of a member and those of a spare.
struct drive_role {
  uint64_t validation::*smallest;
  const char* wrong_block_size;
  const char* wrong_connector;
  const char* absent;
};
constexpr drive_role member_role = {
    &validation::smallest_member,
    "set_cfg: mismatch in logical sector size of data drive! (D%03u)\n",
    "set_cfg: D%03u is on connector in HBA mode\n",
    "set_cfg: drive in map is not present! (D%03u)\n",
};
constexpr drive_role spare_role = {
    &validation::smallest_spare,
    "set_cfg: mismatch in logical sector size of spare drive! (D%03u)\n",
    "set_cfg: D%03u is on connector which is not in RAID mode\n",
    "set_cfg: drive in spare map is not present! (D%03u)\n",
};

bool check_drive_in_role(validation& request, uint32_t drive, const drive_role& role) {
  const drive_params_entry& entry = drive_params[drive];
  // 0 when nothing is there. A drive of another size is held as something else than a disk.
  const uint8_t shift = entry.logical_block_size_shift_factor;
  const bool has_wrong_size = shift && shift != std::countr_zero(unit_block_size);
  if (!set_cfg_knows_drive(drive)) {
    debug_printf(0, has_wrong_size ? role.wrong_block_size : role.absent, drive);
    return request.buffer.cfg_flags & config_accept_absent_drives;
  }
  if (has_wrong_size) return refused(role.wrong_block_size, drive);
  if (drive_is_on_hba_connector(drive)) return refused(role.wrong_connector, drive);
  // The drive gets the configuration next, and all units would wait until it answers.
  if (drive_runs_long_host_command(drive)) {
    return refused("set_cfg: D%03u is busy with what a tool has sent it\n", drive);
  }
  request.*role.smallest = std::min(request.*role.smallest, entry.blocks);
  return true;
}

drive_type_mix class_of(uint32_t drive) {
  const bool solid_state = drive_is_ssd(drive);
  switch (pal_device(drive).DeviceType) {
    case device_SAS:
      return solid_state ? mix_sas_ssd : mix_sas_hdd;
    case device_SATA:
      return solid_state ? mix_sata_ssd : mix_sata_hdd;
    case device_NVMe:
      return mix_nvme;
    default:
      return mix_unspecified;
  }
}

bool check_drive_kind(validation& request, uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  request.largest_physical_shift =
      std::max<uint32_t>(request.largest_physical_shift, entry.physical_block_size_shift_factor);
  uint8_t& mix = request.buffer.drive_type_mix;
  if (mix == mix_unspecified) mix = class_of(drive);
  if (!valid_drive_type_for_mix(drive, mix)) {
    return refused("set_cfg: check drive type (mix_flags=%u, D%03u, DevType=%u, rpm=%u)\n", mix,
                   drive, pal_device(drive).DeviceType, entry.rpm);
  }
  (drive_is_ssd(drive) ? request.solid_state_drives : request.rotating_drives)++;
  return true;
}

bool check_drives(validation& request) {
  const set_cfg_params& params = request.params;
  for (const uint32_t drive : set_bits(params.members | params.spares)) {
    const bool member = has_bit(params.members, drive);
    if (!check_drive_in_role(request, drive, member ? member_role : spare_role)) return false;
    if (member && has_bit(params.spares, drive)) {
      return refused("set_cfg: data drive in spare map! (D%03u)\n", drive);
    }
    if (set_cfg_knows_drive(drive) && !check_drive_kind(request, drive)) return false;
  }
  const auto members = static_cast<uint32_t>(std::popcount(params.members));
  if (members != params.drive_count) {
    return refused("set_cfg: drive bitmap count (%u) did not match phys drive count field (%u)\n",
                   members, params.drive_count);
  }
  if (request.smallest_member == UINT64_MAX) return refused("set_cfg: no data drive is present!\n");
  if (request.smallest_spare < request.smallest_member) {
    return refused("set_cfg: spare not large enough! (bps=%llu, bpd=%llu)\n",
                   request.smallest_spare, request.smallest_member);
  }
  return true;
}

uint32_t primary_drives_of(const validation& request) {
  const uint32_t drives = request.params.drive_count;
  const uint32_t without_parity = drives - std::min(drives, request.parity_drives);
  switch (request.level) {
    case raid_0:
      return drives;
    case raid_4:
    case raid_5:
      return without_parity / request.params.parity_groups;
    case raid_mirror:
      return drives / 2;
    case raid_5_1:
      return std::max(drives / 2, 1u) - 1;
    case raid_n_way_mirror:
      return without_parity;
    default:
      return 0;
  }
}

bool check_hybrid(const validation& request) {
  if (!request.hybrid) return true;
  const uint32_t fewer = std::min(request.solid_state_drives, request.rotating_drives);
  if (fewer == 0) return false;
  return fewer >= request.params.primary_drives ||
         refused(
             "set_cfg: count of ssds or hdds in hybrid volume is less than primary drive count\n");
}

bool check_parity_settings(const config_buffer& buffer, uint32_t drives, uint32_t largest_shift) {
  if (buffer.drv_cnt_bow > drives) {
    return refused("set_cfg: too many backed-out write drives (%u)\n", buffer.drv_cnt_bow);
  }
  return buffer.parity_shift_factor <= largest_shift ||
         refused("set_cfg: parity shift factor too large (%u > %u)\n", buffer.parity_shift_factor,
                 largest_shift);
}

bool check_parity_level(const validation& request) {
  const uint32_t groups = request.params.parity_groups;
  const uint32_t parity = request.parity_drives;
  const uint32_t per_group = request.drives_per_group;
  if (parity < groups || parity >= per_group * groups || parity > 2 * groups) {
    return refused("set_cfg: parity drive count incorrect (pg=%u, pdc=%u, dppg=%u)\n", groups,
                   parity, per_group);
  }
  if (per_group < parity / groups + 1) {
    return refused("set_cfg: multi-group but not enough parity disks! (pg=%u, pdc=%u, dppg=%u)\n",
                   groups, parity, per_group);
  }
  if (request.params.drive_count < facts_of(request.level).fewest_drives * groups) {
    return refused("set_cfg: insufficient drive count for parity volume! (pg=%u, pdc=%u)\n", groups,
                   request.params.drive_count);
  }
  return check_parity_settings(request.buffer, per_group, 64);
}

bool check_mirrored_parity(const validation& request) {
  const uint32_t drives = request.params.drive_count;
  if (drives % 2) return refused("set_cfg: RAID 5+1 requires even drive count (%u)\n", drives);
  if (drives < facts_of(raid_5_1).fewest_drives) {
    return refused("set_cfg: RAID 5+1 requires at least 6 disks (%u)\n", drives);
  }
  return check_parity_settings(request.buffer, drives, 32);
}

bool check_n_way_mirror(const validation& request) {
  const uint32_t drives = request.params.drive_count;
  const uint32_t primaries = request.params.primary_drives;
  if (!primaries) return refused("set_cfg: N-Way Mirroring requires at least one primary drive\n");
  if (request.parity_drives % primaries) {
    return refused(
        "set_cfg: N-Way Mirroring requires parity drives (%u) in multiples of primary drives "
        "(%u)\n",
        request.parity_drives, primaries);
  }
  return drives / primaries == n_way_copies ||
         refused("set_cfg: N-Way Mirroring only supports N between %u and %u\n", n_way_copies,
                 n_way_copies);
}

bool check_level(const validation& request) {
  switch (request.level) {
    case raid_0:
      return !request.params.spares ||
             ris_drive_cfg_flags() & drive_cfg_spares_for_predictive_failures ||
             refused("set_cfg: spare not allowed for RAID 0!\n");
    case raid_4:
    case raid_5:
      return check_parity_level(request);
    case raid_mirror:
      return request.params.drive_count % 2 == 0 ||
             refused("set_cfg: RAID 1/10 requires even drive count!\n");
    case raid_5_1:
      return check_mirrored_parity(request);
    case raid_n_way_mirror:
      return check_n_way_mirror(request);
    default:
      return refused("set_cfg: unknown fault tolerance! (%u)\n", request.level);
  }
}

bool check_direct_map(validation& request) {
  set_cfg_params& params = request.params;
  if (params.primary_drives != 1 || (request.level != raid_0 && request.level != raid_mirror)) {
    return refused("set_cfg: unsupported DIRECT_MAP configuration (FT=%u, DM=%u, DC=%u)\n",
                   request.level, request.distribution, params.primary_drives);
  }
  params.blocks_per_row = params.strip_size = std::max(params.strip_size, 1u);
  return true;
}

bool check_distribution(validation& request) {
  if (request.distribution == distribution_direct) return check_direct_map(request);
  if (request.distribution != distribution_striped) {
    return refused("set_cfg: invalid distribution mode! (%u)\n", request.distribution);
  }
  set_cfg_params& params = request.params;
  params.blocks_per_row = params.primary_drives * params.strip_size;
  if (params.blocks_per_row > largest_row) {
    return refused("set_cfg: blocks per row too large! (%u)\n", params.blocks_per_row);
  }
  const uint32_t stripe =
      raid_full_stripe_blocks(request.level, params.blocks_per_row, request.drives_per_group,
                              params.primary_drives, params.strip_size);
  if (stripe <= largest_safe_stripe) return true;
  log_alert(
      "set_cfg: FAILED - %u blocks per row exceeds maximum safe full stripe size of %u blocks!\n",
      params.blocks_per_row, largest_safe_stripe);
  return false;
}

uint32_t data_drives(const set_cfg_params& params) {
  return params.parity_groups * params.primary_drives;
}

bool check_data_area(validation& request) {
  set_cfg_params& params = request.params;
  const uint32_t short_offset = request.buffer.offset_to_data_u32;
  const uint64_t first = params.first_block =
      short_offset == see_64_bit_field ? uint64_t{request.buffer.offset_to_data_u64} : short_offset;
  const uint64_t reserve = first + member_reserve_blocks;
  if (reserve < first || reserve >= request.smallest_member) {
    return refused("set_cfg: not enough space on disks! (offset=0x%llX, bpd=0x%llX, rsv=0x%llX)\n",
                   first, request.smallest_member, reserve);
  }
  const uint64_t physical_block = uint64_t{1} << request.largest_physical_shift;
  if (first % physical_block) {
    log_alert("set_cfg: misaligned drive offset! (offset=0x%llX, %uKB drives)\n", first,
              static_cast<uint32_t>(physical_block * unit_block_size / 1024));
    return false;
  }
  // Only the first data drive can use a last strip that is not whole.
  const uint64_t usable = request.smallest_member - reserve;
  request.capacity = usable + (usable - usable % params.strip_size) * (data_drives(params) - 1);
  return true;
}

// The blocks that the BIOS is to see. Chooses the cylinders if the host has not.
uint64_t size_by_geometry(validation& request) {
  bios_geometry& dpt = request.buffer.dpt;
  if (dpt.sectors > most_bios_sectors) {
    log_alert("set_cfg: Invalid sectors_per_track (%u); must be <=63 for BIOS int 13 support!\n",
              dpt.sectors);
  }
  if (dpt.translation_sig >> 4 == 0xA && dpt.physical_cylinders_shuffled && dpt.physical_sectors &&
      dpt.physical_heads) {
    return uint64_t{dpt.physical_cylinders_shuffled} * dpt.physical_heads * dpt.physical_sectors;
  }
  const uint64_t cylinder = uint64_t{dpt.heads} * dpt.sectors;
  if (dpt.cylinders) return dpt.cylinders * cylinder;
  const uint64_t asked = request.buffer.blocks_u64;
  if (asked) request.capacity = std::min(request.capacity, asked);
  const uint64_t cylinders = request.capacity / cylinder;
  dpt.cylinders = static_cast<uint16_t>(cylinders);
  return cylinders * cylinder;
}

bool check_size(validation& request) {
  const bool has_geometry = request.buffer.dpt.sectors && request.buffer.dpt.heads;
  const uint64_t geometric = has_geometry ? size_by_geometry(request) : 0;
  if (geometric > request.capacity) {
    return refused("set_cfg: C*H*S exceeds avail blocks! (CHS_blks=0x%llX, avail=0x%llX)\n",
                   geometric, request.capacity);
  }
  const uint64_t asked = request.buffer.blocks_u64;
  if (asked && (asked < geometric || asked > request.capacity)) {
    return refused("set_cfg: too many blocks (0x%llX > avail=0x%llX)\n", asked, request.capacity);
  }
  set_cfg_params& params = request.params;
  params.volume_blocks = asked ? asked : has_geometry ? geometric : request.capacity;

  params.blocks_per_drive =
      raid_blocks_per_member(params.volume_blocks, data_drives(params), params.strip_size);
  return params.volume_blocks || refused("set_cfg: zero size volume!\n");
}

bool check_support(const validation& request) {
  return ris_raid_layout_supported(request.level, request.distribution) ||
         refused(
             "set_cfg: unsupported configuration (fault tolerance = 0x%X, data distribution = "
             "0x%X)\n",
             request.level, request.distribution);
}

}  // namespace

bool set_cfg_knows_drive(uint32_t drive) {
  const drive_params_entry& entry = drive_params[drive];
  // The setup of a new disk may fail, and then nobody would notice that a unit lacks it.
  return entry.drive_present && entry.logical_block_size_shift_factor != 0 &&
         !drive_is_being_set_up(drive);
}

const uint8_t* config_buffer_extension(const config_buffer& buffer, uint32_t offset,
                                       uint32_t length) {
  const uint32_t valid = std::min<uint32_t>(buffer.total_structure_length, sizeof buffer);
  return offset + length <= valid ? reinterpret_cast<const uint8_t*>(&buffer) + offset : nullptr;
}

bool set_cfg_validate(uint8_t command, config_buffer& buffer, set_cfg_params& params) {
  params = {};
  params.drive_count = buffer.drv_cnt_unit;
  if (!params.drive_count) return command == BMIC_SET_CONFIG;

  validation request = {buffer, params};
  if (request.hybrid) buffer.more_unit_flags &= ~unit_exchanges_spares;
  const bool drives_fit = check_parity_groups(request) && choose_drive_maps(request) &&
                          check_drive_count(params.drive_count, MAX_BMIC_DRIVES) &&
                          check_block_size(request) && check_strip_size(request) &&
                          check_drive_count(params.drive_count, buffer.drv_cnt_ctlr) &&
                          check_drives(request);
  if (!drives_fit) return false;
  params.primary_drives = primary_drives_of(request);
  return check_hybrid(request) && check_level(request) && check_distribution(request) &&
         check_data_area(request) && check_size(request) && check_support(request);
}
