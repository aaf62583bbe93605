// Which disks have a unit's data. While the unit serves, every evaluation notes who has the newest
// data: members, and spares that stand in for them. So once it has failed, its record tells which
// disks it waits for, wherever they are by then. One that was only tried in a member's bay has no
// part in the unit, and has none later.
//
// The records are part of the image (ris_data_holders). They need it and the stack lock.
//
// Tests: NewestData and AwaitedDisks in tests/system/configuration.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/unit_number.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_info.h"

struct drive_ris_data;
struct ris_data_holders;
struct ris_metadata;

// For a unit that serves.
void ris_note_data_holders(uint32_t unit);
// For a unit that is deleted, or begins anew.
void ris_forget_data_holders(uint32_t unit);
// The disk is about to be written as a member or spare of other units than those failed ones that
// wait for it. Nor does a unit that fails later take that for its own data.
void ris_give_up_data_on(uint32_t drive);

// What a stored copy says of its unit. Other firmware carries the records along without keeping
// them. Then the drives' states tell for a unit that serves, and nothing does for one that has
// failed.
ris_data_holders ris_data_holders_of(const ris_metadata& stored, uint32_t unit);
// Brings the elected copy's records up to date. A RAID 0 can't have gone on without any of its
// disks. So if it has failed under other firmware, and disks have only changed places since, the
// latest of the other copies tells. Of any other unit an old copy may know too little.
void ris_complete_data_holders(ris_metadata& elected, std::span<const drive_ris_data> drives);
// For each disk at a start, and for one that arrives later. Its copy may know more about a failed
// unit than ours: the start may only have had a disk that the unit had gone on without. A copy that
// was written for another disk is a clone's, which has the same data. And a disk that has lost its
// part of a unit elsewhere has lost the data.
void ris_learn_data_holders(uint32_t drive, const drive_ris_data& own);
// Fills in which units the copy has, and whose data it says is on the drive. Also for the copy of
// an idle spare.
void ris_describe_units(const ris_metadata& stored, uint32_t drive, drive_ris_data& record);
// False for a copy that another server has written.
bool ris_knows_our_units(const drive_ris_data& own);

enum class held_data : uint8_t {
  newest,
  perhaps_newest,  // the disks' serial numbers don't tell
  earlier,
  perhaps_earlier,  // a spare has stood in for the member since
  none,
};
constexpr bool may_be_newest(held_data data) { return data <= held_data::perhaps_newest; }
// What the drive has of the data that belongs at this position of a failed unit.
held_data ris_data_held_by(uint32_t drive, uint32_t unit, uint32_t position);
// From where a failed unit gets the data of a position when it is accepted: from the spare that has
// the newest, or else from whatever is in its member's bay.
struct data_source {
  uint32_t drive;
  held_data data;
};
data_source ris_data_source(uint32_t unit, uint32_t position);

// What the unit would return.
enum class outlook : uint8_t {
  all_disks,    // the newest data, from all disks that had it
  newest_data,  // those that are missing may have gone on elsewhere
  old_data,
  unknown,  // the unit failed under other firmware, or its disks share a serial number
};
struct data_outlook {
  outlook when_accepted;
  uint8_t missing = MAX_BMIC_DRIVES;  // for old data: a disk that had newer ones
  bool operator==(const data_outlook&) const = default;
};
data_outlook ris_data_outlook(uint32_t unit);
// Of the disk at this index that had the unit's newest data. Empty if the image lists another one
// there by now.
serial_number_text ris_serial_number_of_holder(uint32_t unit, uint32_t index);

// The index of the member whose data the drive has by the record of a failed unit; or
// no_such_drive.
uint32_t ris_place_in_failed_unit(uint32_t drive);
// By the copy, the unit was served by other disks without ours, and ours have served without those.
bool ris_went_on_apart(uint32_t unit, const ris_metadata& stored);
// A failed unit that would get data from the spare, which therefore isn't free for others; or
// unit_count.
uint32_t ris_unit_that_awaits(uint32_t spare);
// For a failed unit that exchanges its spares, and is accepted without its newest data: if the new
// member at the position was never rebuilt, the data of the one before counts as the newest from
// here on. False if there is none.
bool ris_settle_for_replaced_member(uint32_t unit, uint32_t position);
// A bit for each spare that stood in for a member when the unit last served.
uint32_t ris_spares_with_newest_data(uint32_t unit);
// False if the unit failed under other firmware.
bool ris_knows_data_holders(uint32_t unit);

// True if the disk that the copy lists at this index has only been tried there: all units with the
// index have failed, and wait for another disk. Then the copy lists that one again, as missing.
bool ris_forget_tried_disk(ris_metadata& stored, uint32_t index);
// Of a disk that arrives, when somebody has mixed some up.
enum class misplacement : uint8_t {
  none,
  is_awaited,     // by a failed unit, which has its newest data there, in another bay
  has_own_place,  // in another bay: in a failed unit, or while one awaits another disk here
};
misplacement ris_misplacement_of(uint32_t drive);
