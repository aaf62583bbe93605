// Direct-map units: the members hold the unit's blocks one after the other.
#include <algorithm>

#include "src/base/management_codes.h"
#include "src/raid/common/raid0.h"
#include "src/raid/common/raid1.h"
#include "src/raid/common/striping.h"

void raid_linear_submit(lreq_struct& request, logical_cfg& unit) {
  const uint64_t start = request.block;
  const uint32_t total = request.block_count;
  const stripe_order order = raid0_stripe_order(request);
  const bool mirrored = request.command == BMIC_WRITE && is_mirror_level(unit.fault_tolerance_mode);
  piece_counter pieces(request);
  for (uint32_t done = pieces.begin(); !pieces.complete();) {
    const auto column = static_cast<uint32_t>((start + done) / unit.blocks_per_drive);
    const uint64_t offset = (start + done) % unit.blocks_per_drive;
    const auto count =
        static_cast<uint32_t>(std::min<uint64_t>(total - done, unit.blocks_per_drive - offset));

    preq_struct& physical = take_physical(request);
    address_physical(physical, request.command, unit.drive_map[column],
                     unit.offset_to_data + offset, count);
    set_stripe_range(physical, {start + done, count});
    use_logical_list(physical, done);
    if (mirrored) raid1_clone_write_request(physical, false, unit, column);

    request_chain chain;
    chain.append(physical);
    done += count;
    pieces.announce(chain.length, done);
    start_chain(chain, order);
  }
}
