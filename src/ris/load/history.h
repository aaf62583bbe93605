// Which drive is which, and which of two copies is the later one.
//
// Signatures repeat from server to server, and the counts of unrelated configurations coincide. So
// the load goes by the serial numbers that every copy lists:
//
// 1. A drive has the index under which the elected copy lists its serial number.
// 2. A copy counts on the drives that it lists as members in service. One of them that carries
//    another copy has been written since: that other copy succeeds the first.
// 3. If each of two copies counts on a drive with the other, the power went during a save. The
//    higher count is the later one, and the drives of both hold what it says: a write that a drive
//    has missed was never acknowledged.
// 4. Another server may have taken some of our drives, and so succeed us without knowing the rest.
//    It replaces a copy only if it knows every drive that carries that copy: the drive belongs, by
//    its own copy, to a unit that both have. Only then a copy with another signature outvotes ours.
// 5. Copies of which none succeeds the other are strangers. The one that misses the fewest of its
//    drives is elected, then the one that most drives carry.
// 6. Under equal signatures the elected copy may still be a stranger's. The units of a copy that it
//    doesn't replace are taken over all together or not at all. So everything is back once the
//    stranger has been pulled.
// 7. The rest of a unit may come later, whatever its signature. So a drive that has a part of a
//    unit which the configuration lacks is left as it is, until it is plugged in under power. Only
//    a copy that replaces the drive's own may use it, or one that succeeds it and lists the drive
//    in service or as a spare; or the bay is a missing drive's, and the signature another server's.
#pragma once

#include <cstdint>
#include <span>

#include "src/ris/load/drive_ris_data.h"

using drive_records = std::span<const drive_ris_data>;

bool knows_drive(const ris_metadata& copy, const drive_ris_data& record);
// By rule 1, or no_such_drive.
uint32_t index_in(const ris_metadata& copy, drive_records drives, uint32_t drive);
bool counts_on(const ris_metadata& copy, drive_records drives, uint32_t drive);
// By the rules 2 and 3.
bool succeeds(const ris_metadata& later, const ris_metadata& earlier, drive_records drives);
// Succeeds it and knows all drives that carry it.
bool replaces(const ris_metadata& later, const ris_metadata& earlier, drive_records drives);
// By rule 3, though the drive carries another copy.
bool holds_data_of(const ris_metadata& copy, drive_records drives, uint32_t drive);
// How many of the drives that the copy counts on are missing.
int count_lost_drives(const ris_metadata& copy, drive_records drives);

// One stems from the other, or both from a third: some unit has the same identifier in both.
bool share_a_unit(const ris_metadata& a, const ris_metadata& b);
