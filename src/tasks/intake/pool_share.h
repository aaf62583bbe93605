// Requests to units take physical requests and transfer buffers from pools that all units share.
// The units of an array may hold as much of them as they leave free; their reads and writes that
// come then wait until some of it is given back. So a disk that doesn't answer can't have the PARSE
// task wait for an empty pool, and the units of all other disks with it.
//
// What a request will take shows only when it is planned. So each one that begins finds room for a
// part.
#pragma once

#include <cstdint>

struct lreq_struct;

// A request that would take more than this is served in parts, one after the other.
constexpr uint32_t most_for_a_part = 140;

// At the start, before the host's first command and the background's.
void share_pools();

// For the PARSE task. True: the request waits, and is dispatched when its unit's turn has come.
[[nodiscard]] bool wait_for_share(lreq_struct& request);
void dispatch_waiting_for_share();
bool some_share_came_free();

// Any task: what was taken from the pools for a host's request. It counts until the request has
// ended, or waits to be tried again.
void count_in_share(lreq_struct& request, uint32_t physicals, uint32_t sectors);
void give_share_back(lreq_struct& request);
