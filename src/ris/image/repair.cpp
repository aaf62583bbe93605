#include "src/ris/image/repair.h"

#include <bit>

#include "project_ostrel/locks.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/write_cache.h"
#include "src/resource/lreq.h"
#include "src/resource/xrram.h"
#include "src/ris/image/carriers.h"
#include "src/ris/image/copies.h"
#include "src/ris/image/drive_id.h"
#include "src/ris/image/reserved_area.h"
#include "src/ris/image/save.h"

// The winner is copied byte for byte as it stands on a drive. The adopted image has been converted
// and tidied, and would lose the next vote against the copies that were not rewritten.
namespace {

// The winner, in ris_write_buffer.
struct original {
  uint32_t length = 0;  // that its CRC covers
  bool old_layout = false;

  uint32_t second_sector() const {
    return old_layout ? reserved_image_old_second : reserved_image_second;
  }
};

bool read(uint32_t drive, uint32_t sector, ris_metadata& copy, uint32_t length) {
  constexpr uint32_t largest_block = 4096;
  length = (length + largest_block - 1) / largest_block * largest_block;
  return ris_probe_region(drive, sector, &copy, length, *get_thread_logical());
}

original fetch_winner(const ris_metadata& adopted, uint32_t drives) {
  for (const uint32_t drive : set_bits(drives)) {
    for (const uint32_t sector : ris_copy_sectors) {
      if (!read(drive, sector, *ris_write_buffer, ris_image_bytes)) continue;
      const auto header = std::bit_cast<ris_stored_header>(ris_write_buffer->header.header);
      if (header.crc != adopted.header.header.crc) continue;
      if (const uint32_t length = ris_intact_length(*ris_write_buffer)) {
        return {length, header.version < ris_version};
      }
    }
  }
  return {};
}

void stage_header(uint32_t drive, uint16_t index, const original& winner) {
  ris_drive_header header = ris_write_buffer->header;
  if (winner.old_layout) {
    header.bmic_index = (header.bmic_index & 0xFF00) | index;
  } else {
    header.bmic_index = index;
    header.driveid_hash = driveid_of_drive(drive);
  }
  ris_set_carrier_header(drive, header);
}

bool rewrite(uint32_t drive, uint32_t sector, const original& winner) {
  log_info("Restoring the RIS copy at offset %u of D%03u\n", sector, drive);
  const carrier_job write = {.command = carrier_command::write,
                             .sector = sector,
                             .sectors = winner.second_sector() - reserved_image_first};
  if (!ris_try_on_carriers(write, 1u << drive)) return false;
  return !drive_cache_is_on(drive) || ris_try_on_carriers({carrier_command::flush}, 1u << drive);
}

// True when the drive has two copies of the winner.
bool repair(uint32_t drive, uint16_t index, const original& winner, ris_metadata& found) {
  const auto holds_winner = [&](uint32_t sector) {
    found.header = {};
    return read(drive, sector, found, ris_longest_valid_length) &&
           ris_same_content(found, *ris_write_buffer, winner.length);
  };
  const bool second_is_good = holds_winner(winner.second_sector());
  const bool second_is_intact = ris_intact_length(found) != 0;
  const bool first_is_good = holds_winner(reserved_image_first);
  if (first_is_good && second_is_good) return true;

  // The copy that the load has just used is overwritten last.
  stage_header(drive, index, winner);
  const auto mend_first = [&] {
    return first_is_good || rewrite(drive, reserved_image_first, winner);
  };
  const auto mend_second = [&] {
    if (second_is_good || rewrite(drive, winner.second_sector(), winner)) return true;
    ris_lacks_second_copy |= 1u << drive;
    return false;
  };
  // When neither copy is intact, the load has used the second copy of an old layout, which our
  // first one would overwrite.
  const bool second_is_in_use = second_is_intact && ris_intact_length(found) == 0;
  return second_is_in_use ? mend_first() && mend_second() : mend_second() && mend_first();
}

}  // namespace

uint32_t ris_repair_copies(const ris_metadata& adopted,
                           std::span<const uint16_t, MAX_BMIC_DRIVES> index_in_image) {
  stack_lock_guard lock;
  while (ris_save_in_progress) sleep_ticks(1);
  ris_save_in_progress = 1;
  xrram_node* node;
  auto& scratch = *static_cast<ris_metadata*>(XRRAM_Alloc(ris_image_sectors, &node, 1));

  const uint32_t drives = drives_where(
      present_drives(), [&](uint32_t drive) { return index_in_image[drive] != no_such_drive; });
  const original winner = fetch_winner(adopted, drives);
  const uint32_t repaired = drives_where(winner.length ? drives : 0, [&](uint32_t drive) {
    return repair(drive, index_in_image[drive], winner, scratch);
  });

  XRRAM_Free(node);
  ris_save_in_progress = 0;
  return repaired;
}
