#include "src/pal/ahci/sat/buffers.h"

#include <algorithm>
#include <cstring>

#include "src/pal/virtual/os_glue.h"

using hba::prd;

namespace {

// Null at the end of the list, which an empty element brings early.
const scatter_gather_element* element_at(const physical_transfer& transfer, uint32_t index) {
  if (index >= transfer.sg_count || (index >= preq_sg_elements && !transfer.sg_ptr)) return nullptr;
  const scatter_gather_element& element = index < preq_sg_elements
                                              ? transfer.sg[index]
                                              : transfer.sg_ptr->elements[index - preq_sg_elements];
  return element.length ? &element : nullptr;
}

uint64_t bus_address_of(const physical_transfer& transfer, uint64_t address) {
  return transfer.host_sg_flags ? address : OS_virt_to_phys(reinterpret_cast<void*>(address));
}

void* memory_at(const physical_transfer& transfer, uint64_t address) {
  return transfer.host_sg_flags ? OS_phys_to_virt(address) : reinterpret_cast<void*>(address);
}

// Calls use(address, length) for each piece of the range, until that returns false. False also when
// the list ends first.
template <class Use>
bool for_each_piece(const physical_transfer& transfer, uint64_t offset, uint64_t length, Use use) {
  for (uint32_t i = 0; length > 0; i++) {
    const scatter_gather_element* const element = element_at(transfer, i);
    if (!element) return false;
    if (offset >= element->length) {
      offset -= element->length;
      continue;
    }
    const uint64_t piece = std::min(element->length - offset, length);
    if (!use(element->address + offset, piece)) return false;
    length -= piece;
    offset = 0;
  }
  return true;
}

class prdt_builder {
 public:
  explicit prdt_builder(hba::command_table& table) : first_(table.prdt), end_(first_) {}

  uint16_t count() const { return static_cast<uint16_t>(end_ - first_); }
  uint64_t bytes() const { return bytes_; }

  // False when the table is full.
  bool add(uint64_t address, uint64_t length) {
    if (end_ != first_ && last().address + length_of(last()) == address) {
      address = last().address;
      length += drop_last();
    }
    for (; length > prd::longest; address += prd::longest, length -= prd::longest) {
      if (!append(address, prd::longest)) return false;
    }
    return append(address, static_cast<uint32_t>(length));
  }

  void cut_to_multiple_of(uint32_t unit) {
    const uint64_t wanted = bytes_ - bytes_ % unit;
    while (bytes_ > wanted) drop_last();
    if (bytes_ < wanted) append(end_->address, static_cast<uint32_t>(wanted - bytes_));
  }

  bool all_even() const {
    for (const prd* entry = first_; entry != end_; entry++) {
      if ((entry->address | length_of(*entry)) % 2 != 0) return false;
    }
    return true;
  }

 private:
  static uint32_t length_of(const prd& entry) { return entry.last_byte + 1; }
  const prd& last() const { return end_[-1]; }

  bool append(uint64_t address, uint32_t length) {
    if (end_ == first_ + hba::prd_limit) return false;
    *end_++ = {.address = address, .reserved = 0, .last_byte = length - 1};
    bytes_ += length;
    return true;
  }

  // Returns its length.
  uint32_t drop_last() {
    const uint32_t length = length_of(*--end_);
    bytes_ -= length;
    return length;
  }

  prd* const first_;
  prd* end_;
  uint64_t bytes_ = 0;
};

// Most small commands have all their data in one place.
bool is_one_piece(const physical_transfer& transfer, uint64_t offset, uint64_t length) {
  return transfer.sg_count == 1 && offset == 0 && length == transfer.sg[0].length && length != 0 &&
         length <= prd::longest;
}

[[gnu::noinline]] uint64_t build_from_pieces(AhciSlot& slot, const preq_struct& request,
                                             uint64_t offset, uint64_t length, uint32_t unit) {
  prdt_builder table(*slot.table);
  const bool all_fit =
      for_each_piece(request.transfer, offset, length, [&](uint64_t address, uint64_t piece) {
        return table.add(bus_address_of(request.transfer, address), piece);
      });
  if (!all_fit) {
    if (list_length(request) < offset + length) return 0;
    table.cut_to_multiple_of(unit);
  }
  slot.prd_count = table.count();
  return table.all_even() ? table.bytes() : 0;
}

}  // namespace

uint64_t list_length(const preq_struct& request) {
  uint64_t length = 0;
  for (uint32_t i = 0; const auto* element = element_at(request.transfer, i); i++)
    length += element->length;
  return length;
}

uint64_t AhciBuildPrdt(AhciSlot& slot, const preq_struct& request, uint64_t offset, uint64_t length,
                       uint32_t unit) {
  if (!is_one_piece(request.transfer, offset, length)) {
    return build_from_pieces(slot, request, offset, length, unit);
  }
  const uint64_t address = bus_address_of(request.transfer, request.transfer.sg[0].address);
  slot.table->prdt[0] = {
      .address = address, .reserved = 0, .last_byte = static_cast<uint32_t>(length) - 1};
  slot.prd_count = 1;
  return (address | length) % 2 == 0 ? length : 0;
}

bool build_whole_prdt(AhciSlot& slot, const preq_struct& request, uint64_t length) {
  return length > 0 && AhciBuildPrdt(slot, request, 0, length, 1) == length;
}

bool copy_list_data(const preq_struct& request, uint64_t offset, std::span<uint8_t> buffer,
                    list_copy direction) {
  uint8_t* next = buffer.data();
  return for_each_piece(
      request.transfer, offset, buffer.size(), [&](uint64_t address, size_t piece) {
        void* const memory = memory_at(request.transfer, address);
        if (!memory) return false;
        direction == list_copy::to_list ? memcpy(memory, next, piece) : memcpy(next, memory, piece);
        next += piece;
        return true;
      });
}

std::span<uint8_t> request_buffer(const preq_struct& request) {
  const physical_transfer& transfer = request.transfer;
  const scatter_gather_element* const first = element_at(transfer, 0);
  if (!first) return {};
  if (!transfer.host_sg_flags) return {reinterpret_cast<uint8_t*>(first->address), first->length};

  // The host maps its command's data in one piece, with any header that stands before the drive's.
  auto* const data = static_cast<uint8_t*>(PAL_OS_MapRequestAddress(request));
  if (!data) return {};
  return {data + transfer.sg_offset, list_length(request)};
}
