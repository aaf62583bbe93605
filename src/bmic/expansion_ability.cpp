#include "src/bmic/expansion_ability.h"

#include <algorithm>
#include <cstddef>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cache/cache_regions.h"
#include "src/ris/image/ris_metadata.h"
#include "src/ris/ris.h"
#include "src/tasks/io_path.h"

namespace {

constexpr uint32_t abilities_with_cache_memory = 0x1F;
constexpr uint32_t abilities_without = 0x10;
constexpr uint32_t fixed_fields_length = 54;

enum unit_code : uint8_t { unit_is_usable = 0, unit_is_unused = 1, unit_has_failed = 2 };

struct expansion_ability {
  le32 abilities;
  le32 memory_kib;
  uint8_t first_units[32];  // unit_code, as `units`
  le16 units_offset = fixed_fields_length;
  le16 units_count = unit_count;
  le32 total_length = fixed_fields_length + unit_count;
  le32 fixed_length = fixed_fields_length;
  uint8_t most_queued = unit_count;
  uint8_t expand_unit_count;
  uint8_t units[unit_count];
};
static_assert(offsetof(expansion_ability, units) == fixed_fields_length);
static_assert(sizeof(expansion_ability) == 118);

void describe_units(expansion_ability& ability) {
  stack_lock_guard lock;
  const bool configured = global_ris && global_ris->array.logical_drive_count != 0;
  for (uint32_t unit = 0; unit < unit_count; unit++) {
    const uint8_t state = configured ? ris_unit(unit).volume_state : uint8_t{volume_UNUSED};
    if (state == volume_UNUSED) ability.units[unit] = unit_is_unused;
    if (state == volume_FAILED) ability.units[unit] = unit_has_failed;
  }
  std::copy_n(ability.units, sizeof ability.first_units, ability.first_units);
  if (configured) ability.expand_unit_count = global_ris->array.expand_unit_count;
}

}  // namespace

handler_result bmic_sense_exp_ability(lreq_struct& request) {
  expansion_ability ability = {};
  if (IoPathVars.connectors_all_hba) return reply(request, ability);
  ability.abilities = wcxc_size ? abilities_with_cache_memory : abilities_without;
  ability.memory_kib = wcxc_size / 1024;
  if (wcxc_size) describe_units(ability);
  return reply(request, ability);
}
