// Which of the copies on the drives is the configuration, and which drive is which.
//
// Several drives may carry the same copy: they are its drives. A copy counts on those that it lists
// as members in service, and on the spares that stand in for members.
//
// The tests in tests/system/configuration are named after what these rules decide:
//   1     WhichDiskIsWhich
//   2, 3  LatestCopy
//   4     MissedSaves
//   5     UnitsOfOtherCopies, UnitsThatServeAgain
//   6     UnknownUnits
//   7     DisksThatServedApart
//
// 1. A drive has the index under which the elected copy lists its serial number. If several units
//    have gone on without it, it has its index in the one that it has a part of. If the drive's own
//    copy may be the later one, it has the place that a failed unit's record gives it.
// 2. X is later than Y if it names that as an earlier image that one of the drives of Y may have.
//    Else, of two copies that share a unit, X is later by the first of these that holds for X
//    alone:
//    - The drives of X have served such a unit without those of Y. A member that still lacked its
//      data hasn't served.
//    - X calls the drives of Y failed, and Y still counts on those of X.
//    - X has more saves, and Y counts on a drive that holds the data of X, or both are on drives of
//      one such unit.
//    If none of them tells, neither is later: they went on in different servers.
//    A drive that has only missed a save has served with the drives of the copy whose data it
//    holds, by rule 4.
// 3. The latest of our copies is elected. Ours are those with the signature in local NVRAM, and
//    those that share a unit with them and may be later. If neither of two copies is later, the
//    first of these decides: one lists a drive of the other, and has more saves; fewer of the
//    drives that it counts on are missing; more drives carry it; it has more saves.
// 4. A drive of another copy holds the data that the elected one expects there, if the elected copy
//    counts on this drive, and the drive's own copy counts on a drive of the elected one, or has it
//    as a spare. Then the power went during a save, and a write that the drive has missed was never
//    acknowledged. Or the drive has refused all images since, as the elected copy says.
// 5. All other copies may have units of their own. One is taken over if its members are there, and
//    those of the units that share a drive with it. A copy with our signature may be our own, and
//    the elected one a stranger's. So all units of such a copy are taken over or none: everything
//    is back once the stranger has been pulled. A unit that has failed in the elected copy comes
//    back, too, with the spares that stood in for its members, and with those members that have
//    only waited for the others since; but not from drives that were put aside by then, nor from
//    those that the unit had gone on without before it failed. Once all disks with its newest data
//    are there, it serves again, whatever their copies say: src/ris/state/data_holders.h.
// 6. The rest of a unit may come later. So a drive that has a part of a unit which the
//    configuration lacks is left as it is, until it is plugged in under power. It is free if the
//    elected copy is the later one, lists it as a member or spare, and names its image as an
//    earlier one: then the unit was deleted.
// 7. If two groups of a unit's drives have each served it without the other, nothing tells which
//    has the newer data. So the group whose copy isn't elected is left as it is, too, even if other
//    units wait for its drives, but for drives that were still being rebuilt; and so is a spare
//    that stood in for a member of a unit which has failed without it. This also holds for drives
//    that arrive later, but not for one whose unit has replaced it and still serves. What is served
//    beside them counts as the later state from then on.
#pragma once

#include <cstdint>
#include <span>

#include "src/ris/load/drive_ris_data.h"

using drive_records = std::span<const drive_ris_data>;

// By their identifiers, since a unit may have been laid out anew. Older firmware gave it none.
bool is_same_unit(const logical_cfg& a, const logical_cfg& b);
// For a present drive: another one has the same serial number, which then tells nothing.
bool shares_its_name(uint32_t drive);
// The index under which the copy lists the drive, or no_such_drive.
uint32_t index_in(const ris_metadata& copy, drive_records drives, uint32_t drive);
// By its own copy, which it must have.
bool has_part_of(const logical_cfg& unit, const drive_ris_data& record);
uint32_t signature_of(const ris_metadata& copy);
uint32_t saves_of(const ris_metadata& copy);
bool counts_on(const ris_metadata& copy, drive_records drives, uint32_t drive);
// By rule 2. If two copies share nothing but the signature, one is the later if the other counts on
// its drives: those have been written since.
bool is_later(const ris_metadata& copy, const ris_metadata& other, drive_records drives);
// By rule 3; null without copies.
const ris_metadata* latest_copy(drive_records drives);
// By rule 7. `serving` are the drives that have the units' data now.
bool may_have_newer_data(drive_records drives, uint32_t serving, uint32_t drive);
// The same for one unit.
bool may_have_newer_data_of(const logical_cfg& unit, drive_records drives, uint32_t serving,
                            uint32_t drive);
// The drive's own copy knows none of the drives that serve its unit by now: they went on from its
// data.
bool was_replaced(const ris_metadata& copy, drive_records drives, uint32_t drive);
// It stood in for a member of a unit that has failed since: by rule 7.
bool may_have_last_copy(const ris_metadata& copy, const drive_ris_data& record);
// It has data of a unit that has failed since, and has no place there any more. `drive` is its
// index in the copy.
bool was_left_by_failed_unit(const ris_metadata& copy, const drive_ris_data& record,
                             uint32_t drive);
// By another copy, the unit has gone on without those of its drives that carry this one. If each
// has gone on without the other, the one with fewer saves is superseded; or both, if they have as
// many.
bool is_superseded(const ris_metadata& copy, drive_records drives, const logical_cfg& unit);
// The copy lists the drive, and knows that it may have the image that it has. If older firmware
// made the copy, that isn't recorded, and taken for granted.
bool knows_image_of(const ris_metadata& copy, drive_records drives, uint32_t drive);
// By rule 4, or because the drive carries the copy.
bool holds_data_of(const ris_metadata& copy, drive_records drives, uint32_t drive);
