// The RAID levels: how a logical request to a unit becomes commands to its drives, and what the
// unit's redundancy can do when they fail.
//
// What a level is stands in level_table (geometry.h), and what it does in its row of
// raid_method_table. It turns a request into chains of physical requests (pieces.h). Every write,
// and every read that is regenerated, holds a stripe lock from its first command to its last.
#pragma once

#include <array>
#include <cstdint>

#include "src/pal/device_info.h"

struct logical_cfg;  // src/ris/logical_cfg.h
struct lreq_struct;  // src/resource/lreq.h
struct preq_struct;  // src/resource/preq.h

// What a range of a unit touches on each drive, by drive number; zero for the other drives.
struct raid_drive_extents {
  uint64_t block[MAX_BMIC_DRIVES];
  uint32_t count[MAX_BMIC_DRIVES];
};
static_assert(sizeof(raid_drive_extents) == 384);

// What a block of a member holds. For parity, the unit block reported is the first of the row.
enum class reverse_map_result : int32_t { data = 0, p_parity = -1, unmapped = -2, q_parity = -3 };

// The result of a copy, comparison or regeneration of a member range: 0, or these bits.
enum row_result_bits : uint32_t {
  row_read_failed = 0x01,         // rebuild_state.read_err_drive names the drive
  row_target_read_failed = 0x02,  // in a comparison
  row_differs = 0x04,
  row_write_failed = 0x08,
  row_drive_unusable = 0x10,  // absent, or not in the state that the operation needs
};

enum class check_timing : uint8_t {
  asynchronous = 0,  // every sub-operation is reported to surface_request_complete, started or not
  synchronous = 1,
};
constexpr uint32_t range_check_failed = 4;

// The operations of one level; all null for a level without an engine.
struct raid_methods {
  // The caller frees the result to LPRAM.
  raid_drive_extents* (*map_range)(const logical_cfg& unit, uint64_t block, uint32_t count);
  // The logical request completes when the last of its physical requests does.
  void (*submit)(lreq_struct& request, logical_cfg& unit);
  // The volume_state that the members' states amount to. With `apply` it may declare replaced
  // members good without a rebuild. Sets `data_lost`, and never clears it, when the unit's data is
  // gone whatever the result says.
  uint8_t (*volume_status)(logical_cfg& unit, bool& data_lost, bool apply);
  // For the ERROR task. Leaves the request with a good driver_status when redundancy has served
  // it. Sets `redundant_write` for a write that counts as done once its drive is failed.
  void (*recover_read)(preq_struct& failed, uint32_t unit_number, logical_cfg& unit,
                       bool& redundant_write);
  // For the ERROR task: makes one block of a drive from the redundancy, in the recovery buffer.
  // Blocks that the chain `pending_writes` (or null) is about to write count with their new data.
  // Returns a driver_status.
  uint8_t (*regenerate_sector)(uint32_t drive, uint64_t block, uint8_t parity_group,
                               logical_cfg& unit, preq_struct* pending_writes);
  // Names the drives in rebuild_state; drive_rebuilding is no_rebuild_drive when there are none.
  void (*choose_rebuild_drives)(logical_cfg& unit);
  // Rebuilds the blocks that rebuild_state names, or with `just_check` only compares them. Returns
  // row_result_bits.
  uint32_t (*rebuild_step)();
  // Checks, repairs or initialises the redundancy of a member range that lies within one strip.
  // Returns 0 or range_check_failed.
  uint32_t (*check_range)(uint32_t unit_number, uint64_t member_block, uint32_t count,
                          check_timing timing);
  bool (*drive_loss_tolerated)(uint32_t drive, const logical_cfg& unit);
  reverse_map_result (*reverse_map)(const logical_cfg& unit, uint32_t position,
                                    uint64_t member_block, uint64_t& unit_block);
  // The sub-operations of one check_range. `buffers`, if given, gets the buffers that each takes.
  uint32_t (*check_sub_operations)(const logical_cfg& unit, uint32_t* buffers);
  bool (*has_redundancy)();
};

// Indexed by the unit's fault_tolerance_mode. Only raid_methods_init writes it.
extern std::array<raid_methods, 9> raid_method_table;
// The unit's row; an empty one for a level code beyond the table. Test a slot before calling it.
const raid_methods& raid_methods_of(const logical_cfg& unit);

// The submit of units whose members hold their blocks one after the other.
void raid_linear_submit(lreq_struct& request, logical_cfg& unit);

const char* get_raid_level_name(uint32_t level, uint32_t distribution);

// Fills the table, and announces the levels: raid_feature_flags and max_parity_row_blocks.
void raid_methods_init();
