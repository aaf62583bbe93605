// A request's data, as the adapter and as the processor reach it.
#pragma once

#include <cstdint>
#include <span>

#include "src/pal/ahci/state.h"

// The bytes that its list holds.
uint64_t list_length(const preq_struct& request);

// Fills the slot's PRDT with `length` bytes of the list, from `offset` on, and returns how many it
// holds: when the table is too short for all, a multiple of `unit`. 0: the list is too short, or
// has an odd address or length, which an adapter can't use.
uint64_t AhciBuildPrdt(AhciSlot& slot, const preq_struct& request, uint64_t offset, uint64_t length,
                       uint32_t unit);
// For commands that can't be split. False when not all of them fit, or there are none.
bool build_whole_prdt(AhciSlot& slot, const preq_struct& request, uint64_t length);

// Between the list, from `offset` on, and a buffer of the driver's. False when the list is too
// short or names no memory.
enum class list_copy : uint8_t { from_list, to_list };
bool copy_list_data(const preq_struct& request, uint64_t offset, std::span<uint8_t> buffer,
                    list_copy direction);

// For what the driver answers or reads itself: of the stack's own lists only the first element.
// Empty when the request has no data.
std::span<uint8_t> request_buffer(const preq_struct& request);
