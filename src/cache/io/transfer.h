// Data between cache lines and the host, and the lists by which drives reach cache lines.
#pragma once

#include <cstdint>

struct lreq_struct;

// Where the processor finds a block of a real line.
uint8_t* cache_line_memory(uint32_t line, uint32_t block);
// What a request's list names it by: a bus address for flushes and with req_write_region.
uint64_t cache_line_address(const lreq_struct& request, uint32_t line, uint32_t block);
// Makes the request's list from its first_offset and block_count over these lines, and sets
// req_write_region if one of them is a write line. A list that doesn't fit the request waits for
// memory, outside the stack lock; lreq_free releases it. That of a host's request replaces the
// host's own list: save_host_request comes before, and restore_host_request releases it.
void cache_build_sg_list(lreq_struct& request, const uint32_t* lines);

constexpr uint32_t max_transfer_elements = 512;  // of the host's list

enum class transfer_direction : uint8_t { to_cache, to_host };

// Moves the data of a host's request to or from its listed lines, outside the stack lock. The
// caller has marked the lines so that they stay. False when the move failed.
bool cache_transfer_data(lreq_struct& request, transfer_direction direction);

// A request that is served from the cache brackets its transfer with these. The first marks its
// lines, under the stack lock. The second answers the host, who learns of a failed move, and
// releases the lines; the request lives on until free_logical_after_dma. To go to the drives
// instead, call complete_cache_dma.
void cache_begin_transfer(lreq_struct& request);
void cache_end_transfer(lreq_struct& request);
