// A cache line: 32 blocks of one unit. Lines are known by their index: first those of the write
// region, then those of the read region, then virtual ones, which have a tag but no memory and
// remember that a line was asked for.
#pragma once

#include <cstddef>
#include <cstdint>

#include "src/base/block.h"
#include "src/cli/print/field_desc.h"

struct dirtyq_node;  // src/cache/flush/dirty_queue.h

constexpr uint32_t blocks_per_line = 32;
constexpr uint32_t line_size = blocks_per_line * block_size;
constexpr uint32_t lines_per_mib = (1u << 20) / line_size;
constexpr uint32_t virtual_line_count = 128;
constexpr uint32_t no_line = 0xFFFFFFFF;
constexpr uint32_t line_list_size = 68;     // of a request's cache_index_list
constexpr uint32_t max_request_lines = 65;  // a longer request goes past the cache

// A tag has the unit in its top byte and the line's number within the unit below it.
constexpr uint32_t tag_unit_shift = 56;
constexpr uint64_t tag_number_bits = (uint64_t{1} << tag_unit_shift) - 1;
constexpr uint64_t free_tag = UINT64_MAX;
constexpr uint64_t make_tag(uint32_t unit, uint64_t number) {
  return uint64_t{unit} << tag_unit_shift | number;
}
constexpr uint32_t tag_unit(uint64_t tag) { return static_cast<uint32_t>(tag >> tag_unit_shift); }
constexpr uint64_t tag_number(uint64_t tag) { return tag & tag_number_bits; }
constexpr bool tag_holds_data(uint64_t tag) { return tag_number(tag) != tag_number_bits; }

// A line is found through the chain of its set in one of four hash tables.
constexpr uint32_t hash_table_count = 4;
constexpr uint32_t sets_per_table = 32768;
constexpr uint16_t no_set = 0xFFFF;
constexpr uint16_t tag_set(uint64_t tag) {
  return static_cast<uint16_t>((tag_unit(tag) * 1024 + tag) % sets_per_table);
}
constexpr uint32_t tag_table(uint64_t tag) { return tag / sets_per_table % hash_table_count; }

// In a bitmap of blocks, bit 31 is the line's first block.
constexpr uint32_t all_blocks = 0xFFFFFFFF;
constexpr uint32_t block_mask(uint32_t offset, uint32_t count) {
  return static_cast<uint32_t>(((uint64_t{1} << count) - 1) << (blocks_per_line - offset - count));
}
static_assert(block_mask(0, 32) == all_blocks && block_mask(1, 2) == 0x60000000);

// What a parked request, or the PARSE task itself, waits for.
enum wait_reason : uint8_t {
  wait_for_flush = 0,
  wait_for_fill = 1,
  wait_for_transfer = 2,  // from the host into the line
  wait_for_space = 3,     // write lines; no line in particular
  wait_reason_count = 4,
};

enum line_flag : uint16_t {
  FSkipped = 0x001,  // was part of a gathered flush that was abandoned
  Priority = 0x002,  // is flushed ahead of the dirty queues
  NoNewWrt = 0x004,  // writes must wait for the flush that is under way
  FRd_Pend = 0x008,  // a flush read is filling its gaps
  F_Rd_Err = 0x010,  // that read failed: the line is flushed run by run
  LPDirty = 0x020,   // never set, nor are DMAinPro and DMA_Fail
  DMAinPro = 0x040,
  Fl_Clean = 0x080,  // a clean line that a flush made dirty to complete its span
  DMA_Fail = 0x100,
};
inline constexpr bit_name line_flag_names[] = {
    {"FSkipped", FSkipped}, {"Priority", Priority}, {"NoNewWrt", NoNewWrt},
    {"FRd_Pend", FRd_Pend}, {"F_Rd_Err", F_Rd_Err}, {"LPDirty", LPDirty},
    {"DMAinPro", DMAinPro}, {"Fl_Clean", Fl_Clean}, {"DMA_Fail", DMA_Fail},
};

// A line whose usage byte is 0 may be given to another tag.
enum line_usage_bit : uint8_t {
  Locked = 0x01,  // listed by a request that is being decided on
  R_Lock = 0x02,  // a fill is in flight
  F_Lock = 0x04,  // a flush write or flush read is in flight
  Dirty_ = 0x08,
  Stuck_ = 0x10,  // holds dirty data that can't be flushed now
  ECCErr = 0x20,
  DMA_Wr = 0x40,  // a transfer from the host is in flight
  DMA_Rd = 0x80,  // a transfer to the host is in flight
};
inline constexpr bit_name line_usage_names[] = {
    {"Locked", Locked}, {"R_Lock", R_Lock}, {"F_Lock", F_Lock}, {"Dirty_", Dirty_},
    {"Stuck_", Stuck_}, {"ECCErr", ECCErr}, {"DMA_Wr", DMA_Wr}, {"DMA_Rd", DMA_Rd},
};

// Links are line indexes, no_line at the end.
struct cache_line_entry {
  uint64_t tag;
  uint8_t seq_write;  // the data came from a sequential write
  uint16_t flags;     // line_flag
  uint32_t NextInSet;
  uint32_t next_seq;  // the write line with the next line number; a flush in flight owns this link
  uint16_t Set;       // no_set: in no chain
  uint8_t access_count;
  uint8_t LC;        // how deep into a sequential stream the line lies
  uint32_t V_bits;   // valid blocks
  uint32_t D_bits;   // dirty blocks
  uint32_t ND_bits;  // written while a flush or fill was in flight, which must leave them alone
  uint32_t I_bits;   // invalidated while a fill was in flight, which must not validate them
  uint32_t prev_seq;
  uint32_t prev_in_set;
  uint32_t lru_prev;  // towards the least recently used end
  uint32_t lru_next;
  uint32_t dirty_time;                 // OS_timestamp
  uint8_t waiters[wait_reason_count];  // stops counting at 255
  uint32_t dq_prev;                    // the line's own index: on no simple dirty list
  uint32_t dq_next;
  dirtyq_node* dq_node;
  uint32_t dma_reads_pending;
  uint32_t dma_writes_pending;
  uint8_t reserved[8];
};
static_assert(offsetof(cache_line_entry, dq_node) == 72 && sizeof(cache_line_entry) == 96);

// What the write region preserves of each of its lines. All zeros: the line is clean.
struct [[gnu::packed]] cache_status_line {
  uint64_t tag;
  uint32_t dirty_blocks;
};
static_assert(sizeof(cache_status_line) == 12);
