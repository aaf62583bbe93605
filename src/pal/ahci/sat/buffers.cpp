#include "src/pal/ahci/sat/buffers.h"

#include <algorithm>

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

uint64_t bus_address_of(const physical_transfer& transfer, const scatter_gather_element& element) {
  if (transfer.host_sg_flags) return element.address;
  return OS_virt_to_phys(reinterpret_cast<const void*>(element.address));
}

class prdt_builder {
 public:
  explicit prdt_builder(hba::command_table& table) : entries_(table.prdt) {}

  uint16_t count() const { return count_; }
  uint64_t bytes() const { return bytes_; }

  // False when the table is full.
  bool add(uint64_t address, uint64_t length) {
    while (length > 0) {
      const bool adjoins = count_ > 0 && last().address + length_of(last()) == address &&
                           length_of(last()) < prd::longest;
      if (!adjoins && count_ == hba::prd_limit) return false;
      const uint32_t before = adjoins ? length_of(last()) : 0;
      const auto taken = static_cast<uint32_t>(std::min<uint64_t>(length, prd::longest - before));
      if (!adjoins) entries_[count_++] = {.address = address, .reserved = 0};
      last().last_byte = before + taken - 1;
      address += taken;
      length -= taken;
      bytes_ += taken;
    }
    return true;
  }

  void cut_to_multiple_of(uint32_t unit) {
    auto excess = static_cast<uint32_t>(bytes_ % unit);
    bytes_ -= excess;
    for (; excess > 0 && length_of(last()) <= excess; count_--) excess -= length_of(last());
    if (excess > 0) last().last_byte = last().last_byte - excess;
  }

  bool all_even() const {
    return std::all_of(entries_, entries_ + count_, [](const prd& entry) {
      return entry.address % 2 == 0 && length_of(entry) % 2 == 0;
    });
  }

 private:
  static uint32_t length_of(const prd& entry) { return entry.last_byte + 1; }
  prd& last() { return entries_[count_ - 1]; }

  prd* entries_;
  uint16_t count_ = 0;
  uint64_t bytes_ = 0;
};

}  // namespace

uint64_t list_length(const preq_struct& request) {
  uint64_t length = 0;
  for (uint32_t i = 0; const auto* element = element_at(request.transfer, i); i++)
    length += element->length;
  return length;
}

uint64_t AhciBuildPrdt(AhciSlot& slot, const preq_struct& request, uint64_t offset, uint64_t length,
                       uint32_t unit) {
  if (list_length(request) < offset + length) return 0;
  prdt_builder table(*slot.table);
  for (uint32_t i = 0; table.bytes() < length; i++) {
    const scatter_gather_element& element = *element_at(request.transfer, i);
    if (offset >= element.length) {
      offset -= element.length;
      continue;
    }
    const uint64_t piece = std::min(element.length - offset, length - table.bytes());
    if (!table.add(bus_address_of(request.transfer, element) + offset, piece)) {
      table.cut_to_multiple_of(unit);
      break;
    }
    offset = 0;
  }
  slot.prd_count = table.count();
  return table.all_even() ? table.bytes() : 0;
}

bool build_whole_prdt(AhciSlot& slot, const preq_struct& request, uint64_t length) {
  return length > 0 && AhciBuildPrdt(slot, request, 0, length, 1) == length;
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
