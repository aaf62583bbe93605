// Byte pools and addresses.
#include <cstring>
#include <map>
#include <utility>

#include "host/kernel/kernel.h"
#include "host/kernel/memory.h"
#include "project_ostrel/poison.h"

namespace host {
namespace {

// A block's size lies in the 8 bytes below it, where the stack reads it. The rest of the header and
// the padding behind the block belong to nobody.
constexpr size_t header_size = 16;

size_t whole_size(size_t size) { return header_size + (size + 15) / 16 * 16; }

struct pool_record : kernel_object {
  std::mutex guard;
  char* memory = nullptr;
  size_t size = 0;
  std::map<size_t, size_t> free_parts;  // offset: size
  std::map<size_t, size_t> blocks;      // offset of the header: size with header and padding

  void* allocate(size_t size) {
    const size_t needed = whole_size(size);
    for (auto [offset, free_size] : free_parts) {
      if (free_size < needed) continue;
      free_parts.erase(offset);
      if (free_size > needed) free_parts[offset + needed] = free_size - needed;
      blocks[offset] = needed;
      char* block = memory + offset + header_size;
      ASAN_UNPOISON_MEMORY_REGION(block - 8, size + 8);
      std::memcpy(block - 8, &size, 8);
      races::allocated(memory + offset, needed);
      // Nobody promised zeros.
      std::memset(block, 0xA5, std::min<size_t>(size, 4096));
      return block;
    }
    return nullptr;
  }

  bool release(void* block) {
    const size_t offset = static_cast<char*>(block) - memory - header_size;
    const auto found = blocks.find(offset);
    if (found == blocks.end()) return false;
    size_t size = found->second;
    blocks.erase(found);
    races::released(memory + offset, size);
    ASAN_POISON_MEMORY_REGION(memory + offset, size);
    auto after = free_parts.lower_bound(offset);
    if (after != free_parts.end() && after->first == offset + size) {
      size += after->second;
      after = free_parts.erase(after);
    }
    if (after != free_parts.begin()) {
      auto before = std::prev(after);
      if (before->first + before->second == offset) {
        before->second += size;
        return true;
      }
    }
    free_parts[offset] = size;
    return true;
  }
};

std::mutex pools_guard;
std::vector<pool_record*> pools;

// The memory of the last life's pool, kept because fresh pages are slow. All of it is poisoned. The
// stack must not give any of it to a device.
char* spare;
size_t spare_size;

char* take_pool_memory(size_t size) {
  if (spare && spare_size == size) return std::exchange(spare, nullptr);
  auto* memory = static_cast<char*>(hand_out_memory(size));
  hide_from_devices(memory);
  ASAN_POISON_MEMORY_REGION(memory, size);
  return memory;
}

void give_pool_memory(char* memory, size_t size) {
  if (spare) take_back_memory(spare);
  spare = memory;
  spare_size = size;
}

uint32_t byte_pool_create(byte_pool* pool, const char*, void*, uint64_t size) {
  enter_service();
  if (the_kernel().creation_fails("pool")) return 1;
  auto& record = the_kernel().make<pool_record>(pool->host);
  std::lock_guard hold(pools_guard);
  record.memory = take_pool_memory(size);
  record.size = size;
  record.free_parts[0] = size;
  pools.push_back(&record);
  return 0;
}

uint32_t byte_allocate(byte_pool* pool, void** block, uint64_t size, uint32_t) {
  enter_service();
  auto& record = record_of<pool_record>(pool->host, "byte pool");
  *block = nullptr;
  if (size == 0 || the_kernel().creation_fails("memory")) return 1;
  std::lock_guard hold(record.guard);
  *block = record.allocate(size);
  return *block ? 0 : 1;
}

uint32_t byte_release(void* block) {
  enter_service();
  std::lock_guard hold(pools_guard);
  for (pool_record* each : pools) {
    std::lock_guard hold_pool(each->guard);
    if (each->release(block)) return 0;
  }
  return 1;
}

uint64_t virt_to_phys(const void* address) {
  enter_service();
  if (!handed_out(address))
    complain_of_thread("asks for the bus address of memory that the host never handed out");
  return bus_address(address);
}

void* phys_to_virt(uint64_t address) {
  enter_service();
  void* found = device_memory(address, 1);
  // Any other bad address may come from a host's list, and null is the answer to it.
  if (handed_out(reinterpret_cast<void*>(address)))
    complain_of_thread("takes a virtual address for a bus address");
  return found;
}

void* map_command_buffer(uint64_t tag, uint32_t kind, uint32_t) {
  enter_service();
  const auto& find = current_machine().find_command_buffer;
  void* buffer = find ? find(tag, kind) : nullptr;
  // Tests of the DMA engine have no host command, and give their buffer's address as the tag.
  return buffer ? buffer : reinterpret_cast<void*>(tag);
}

}  // namespace

void free_pools() {
  std::lock_guard hold(pools_guard);
  for (pool_record* each : pools) {
    for (auto [offset, size] : each->blocks) ASAN_POISON_MEMORY_REGION(each->memory + offset, size);
    give_pool_memory(each->memory, each->size);
    each->blocks.clear();
    each->free_parts.clear();
  }
  pools.clear();
}

void fill_memory_services(os_services& table) {
  table.OS_byte_pool_create = byte_pool_create;
  table.OS_byte_allocate = byte_allocate;
  table.OS_byte_release = byte_release;
  table.OS_virt_to_phys = virt_to_phys;
  table.OS_phys_to_virt = phys_to_virt;
  table.OS_map_command_buffer = map_command_buffer;
}

}  // namespace host
