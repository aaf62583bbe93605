// The list of blocks that drives could not read. Reads of a block that was declared unreadable fail
// without reaching the drive; the background tries to repair the others.
//
// A drive may try for most of a minute to read a bad block, and serves nobody meanwhile. So it does
// that once: the whole physical block then counts as damaged, and reads of that fail here until it
// is written. Nobody has to ask the list first, since every read passes it on its way to a drive.
#pragma once

#include <cstdint>
#include <optional>

struct preq_struct;  // src/resource/preq.h

// Flags of an entry; those of media_error_given_flags come from whoever adds it.
enum media_error_flags : uint8_t {
  media_error_in_use = 0x01,
  media_error_in_repair = 0x02,
  media_error_from_scan = 0x04,  // found by the drive's own background scan
  media_error_unfixable = 0x08,
  media_error_fails_reads = 0x10,
  media_error_marked = 0x20,  // made unreadable by us
  // The drive tried for long: so the whole physical block is bad. Without media_error_fails_reads
  // the drive has named it among others, and is asked once more for this one alone.
  media_error_damaged = 0x80,
};
constexpr uint8_t media_error_given_flags = media_error_from_scan | media_error_unfixable |
                                            media_error_fails_reads | media_error_marked |
                                            media_error_damaged;

void media_error_list_init();

// Lists the block that a completed request names as unreadable, if it does.
void log_media_error(const preq_struct& request);
void media_error_log_add(uint32_t drive, uint64_t block, uint8_t flags);

// Sees every request on its way to a drive whose `media_error_count` isn't 0. True: it reads a
// declared block and now has the status and sense of a medium error: complete it, don't send it.
// The blocks of a write count as fixed from here on, before it has reached the drive.
bool media_error_fail_listed_read(preq_struct& request);

// The blocks were written: reads pass again, and the background tests them.
void media_error_mark_fixed(uint32_t drive, uint64_t block, uint32_t count);
void media_error_mark_unfixable(uint32_t drive, uint64_t block);
void media_error_clear_drive(uint32_t drive);
// The first block of the range that is listed, or lies in a damaged physical block.
std::optional<uint64_t> media_error_first_in(uint32_t drive, uint64_t first, uint64_t end);
bool media_error_fails_reads_of(uint32_t drive, uint64_t block);
bool media_error_is_damage(uint32_t drive, uint64_t block);
bool media_error_is_marked(uint32_t drive, uint64_t block);
// Reads of the block fail here, or since the latest write there the drive has tried for long to
// read it. The same if it has refused that write.
bool media_error_stands(uint32_t drive, uint64_t block);

// Tries to repair one of them. For the BKGND task.
void media_error_repair();

void media_error_list_show(uint32_t argc, char** argv);
