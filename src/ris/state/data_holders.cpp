#include "src/ris/state/data_holders.h"

#include <algorithm>
#include <cstring>

#include "src/base/crc32.h"
#include "src/base/set_bits.h"
#include "src/drive/common/drive_params.h"
#include "src/raid/common/members.h"
#include "src/ris/commands/config_change.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/load/history.h"
#include "src/ris/ris.h"

namespace {

using disk_name = uint32_t;
constexpr disk_name unknown_disk = 0;

// Of a serial number, as far as the image has it.
disk_name name_of(const void* serial) {
  constexpr uint32_t length = sizeof(ris_device::identity);
  const auto* text = static_cast<const char*>(serial);
  if (std::all_of(text, text + length, [](char c) { return c == 0 || c == ' '; })) {
    return unknown_disk;
  }
  return std::max(crc32_ieee(serial, length), disk_name{1});
}
disk_name name_of_drive(uint32_t drive) { return name_of(drive_params[drive].serial_number); }

// A member without data leaves the disk that had it before in the record.
template <class Names>
ris_data_holders find_holders(const ris_metadata& image, uint32_t unit, ris_data_holders before,
                              Names name_at) {
  const logical_cfg& cfg = image.array.logical[unit].cfg;
  ris_data_holders result = before;
  result.members_with_data = 0;
  for (uint32_t position = 0; position < cfg.physical_drive_count; position++) {
    const uint32_t member = cfg.drive_map[position];
    const uint32_t substitute = image.disk.global_spare_map[member];
    const uint32_t holder = cfg.drive_state[member] == drive_good ? member : substitute;
    if (cfg.drive_state[holder] != drive_good) continue;
    result.members_with_data |= 1u << position;
    result.disk[position] = name_at(holder);
  }
  return result;
}

ris_data_holders& holders_of(uint32_t unit) { return global_ris->disk.data_holders[unit]; }

}  // namespace

void ris_note_data_holders(uint32_t unit) {
  if (unit >= max_configured_units) return;
  ris_data_holders& stored = holders_of(unit);
  ris_data_holders now = find_holders(*global_ris, unit, stored, name_of_drive);
  if (std::memcmp(&now, &stored, sizeof now) == 0) return;
  now.changed_at = ris_updates_since_set_config() + 1;
  stored = now;
}

void ris_forget_data_holders(uint32_t unit) {
  if (unit < max_configured_units) holders_of(unit) = {};
}

ris_data_holders ris_data_holders_of(const ris_metadata& stored, uint32_t unit) {
  if (unit >= max_configured_units) return {};
  if (stored.disk.data_holders_saved_at == saves_of(stored)) return stored.disk.data_holders[unit];
  if (!state_serves_data(stored.array.logical[unit].cfg.volume_state)) return {};
  return find_holders(stored, unit, {.changed_at = saves_of(stored)}, [&stored](uint32_t index) {
    return name_of(stored.disk.device[index].identity);
  });
}

void ris_learn_data_holders(const ris_metadata& stored) {
  for (const uint32_t unit : existing_units()) {
    if (unit >= max_configured_units || ris_unit(unit).volume_state != volume_FAILED) continue;
    for (uint32_t theirs = 0; theirs < max_configured_units; theirs++) {
      const logical_cfg& cfg = stored.array.logical[theirs].cfg;
      if (cfg.volume_state == volume_UNUSED || !is_same_unit(cfg, ris_unit(unit))) continue;
      const ris_data_holders holders = ris_data_holders_of(stored, theirs);
      if (holders.changed_at > holders_of(unit).changed_at) holders_of(unit) = holders;
    }
  }
}

held_data ris_held_data(uint32_t unit, uint32_t member) {
  const uint32_t position = raid_member_position(ris_unit(unit), member);
  if (unit >= max_configured_units || position == no_position) return held_data::none;
  const ris_data_holders& holders = holders_of(unit);
  const disk_name holder = holders.disk[position];
  const bool is_holder = holder == name_of_drive(member);
  if (has_bit(holders.members_with_data, position)) {
    return is_holder || holder == unknown_disk ? held_data::newest : held_data::none;
  }
  return is_holder ? held_data::earlier : held_data::none;
}

bool ris_knows_data_holders(uint32_t unit) {
  return unit < max_configured_units && holders_of(unit).members_with_data != 0;
}
