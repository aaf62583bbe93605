#include "host/windows/image.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <string_view>
#include <vector>

#include "host/windows/calls.h"
#include "project_ostrel/registers.h"

namespace host::windows {

// The file format, as far as a driver needs it. Offsets count from the start of the loaded image.
struct section {
  char name[8];
  uint32_t size, offset, size_in_file, offset_in_file, unused[3], flags;
};
struct headers {
  uint32_t signature;
  uint16_t machine, section_count;
  uint32_t unused_1, symbols_in_file, symbol_count;
  uint16_t optional_size, characteristics;
  // The optional header.
  uint32_t unused_2[6];
  uint64_t preferred_address;
  uint32_t unused_3[6], image_size, unused_4[13];
  struct {
    uint32_t offset, size;
  } exports, imports, unused_5[3], relocations, unused_6[10];

  section* begin() { return reinterpret_cast<section*>(this + 1); }
  section* end() { return begin() + section_count; }
};
static_assert(sizeof(headers) == 24 + 240 && sizeof(section) == 40);

namespace {

constexpr uint32_t headers_signature = 0x4550;  // "PE"
constexpr uint16_t machine_x86_64 = 0x8664;
constexpr uint32_t section_executable = 0x20000000, section_writable = 0x80000000;

struct export_table {
  uint32_t unused[6], name_count, functions, names, ordinals;
};
struct import_table {
  uint32_t names, unused[2], library, functions;
};
struct relocation_block {
  uint32_t page, size;
};
struct [[gnu::packed]] unaligned_address {
  uint64_t value;
};
enum relocation_kind : uint16_t { relocation_padding = 0, relocation_of_64_bits = 10 };
struct [[gnu::packed]] symbol_record {
  uint32_t zero_before_long_name, long_name;  // or a name of 8 bytes
  uint32_t value;
  int16_t section;  // from 1
  uint8_t unused[3], further_records;
};
static_assert(sizeof(symbol_record) == 18);

[[noreturn]] void fail(const char* what, const char* name) {
  std::fprintf(stderr, "host: %s: %s\n", what, name);
  std::abort();
}

// What the host has in place of the kernel's routines and of the library's own access to device
// registers, which are simulated; else null.
void* function_of_host(std::string_view name) {
  const auto function = [](auto* address) { return reinterpret_cast<void*>(address); };
  static const std::map<std::string_view, void*> functions = {
      {"memchr", function(static_cast<const void* (*)(const void*, int, size_t)>(memchr))},
      {"memcmp", function(memcmp)},
      {"memcpy", function(memcpy)},
      {"memmove", function(memmove)},
      {"memset", function(memset)},
      {"strchr", function(static_cast<const char* (*)(const char*, int)>(strchr))},
      {"strcmp", function(strcmp)},
      {"strlen", function(strlen)},
      {"strncmp", function(strncmp)},
      {"strnlen", function(strnlen)},
      {"register_read8", function(register_read8)},
      {"register_read16", function(register_read16)},
      {"register_read32", function(register_read32)},
      {"register_write8", function(register_write8)},
      {"register_write16", function(register_write16)},
      {"register_write32", function(register_write32)}};
  const auto found = functions.find(name);
  return found == functions.end() ? nullptr : callable_by_library(found->second);
}

}  // namespace

struct image_file {
  const std::string& path;
  std::vector<char> bytes;

  explicit image_file(const std::string& path) : path(path) {
    std::ifstream file(path, std::ios::binary);
    bytes.assign(std::istreambuf_iterator<char>(file), {});
    bytes.push_back(0);  // ends a text that was cut
  }
  const char* piece(size_t offset, size_t size) const {
    if (offset > bytes.size() || size > bytes.size() - offset)
      fail("no library for 64-bit Windows, or a part of one", path.c_str());
    return bytes.data() + offset;
  }
  template <class Record>
  Record record(size_t offset) const {
    Record copy;
    std::memcpy(&copy, piece(offset, sizeof copy), sizeof copy);
    return copy;
  }
};

image::image(const std::string& path) {
  const image_file file(path);
  load(file);
  relocate();
  import_functions();
  replace_register_access(file);
  protect();
}

image::~image() {
  forget_library_functions(memory_, size_);
  munmap(memory_, size_);
}

void image::check(uint64_t offset, size_t size) const {
  if (offset > size_ || size > size_ - offset) fail("the library points", "outside itself");
}

void image::load(const image_file& file) {
  constexpr size_t place_of_headers = 0x3C;
  const auto start = file.record<uint32_t>(place_of_headers);
  const auto found = file.record<headers>(start);
  if (found.signature != headers_signature || found.machine != machine_x86_64)
    fail("no library for 64-bit Windows", file.path.c_str());

  size_ = found.image_size;
  void* const mapped =
      mmap(nullptr, size_, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) fail("no memory for the library", file.path.c_str());
  memory_ = static_cast<uint8_t*>(mapped);

  const auto copy = [&](size_t to, size_t from, size_t size) {
    check(to, size);
    std::memcpy(memory_ + to, file.piece(from, size), size);
  };
  copy(0, 0, start + sizeof found + found.section_count * sizeof(section));
  headers_ = at<headers>(start);
  for (const section& each : *headers_)
    copy(each.offset, each.offset_in_file, std::min(each.size, each.size_in_file));
}

void image::relocate() {
  const uint64_t distance = reinterpret_cast<uintptr_t>(memory_) - headers_->preferred_address;
  const auto [first, size] = headers_->relocations;
  for (uint32_t offset = first; offset < first + size;) {
    const relocation_block& block = *at<relocation_block>(offset);
    if (block.size < sizeof block) fail("the library has", "a broken list of relocations");
    for (uint32_t i = sizeof block; i < block.size; i += sizeof(uint16_t)) {
      const uint16_t entry = *at<uint16_t>(offset + i);
      const uint16_t kind = entry >> 12, place = entry & 0xFFF;
      if (kind == relocation_padding) continue;
      if (kind != relocation_of_64_bits)
        fail("an unknown kind of relocation", std::to_string(kind).c_str());
      at<unaligned_address>(block.page + place)->value += distance;
    }
    offset += block.size;
  }
}

void image::import_functions() {
  constexpr size_t hint_size = 2;  // before the name
  for (uint64_t offset = headers_->imports.offset; at<import_table>(offset)->names;
       offset += sizeof(import_table)) {
    const import_table& table = *at<import_table>(offset);
    for (uint64_t i = 0; const uint64_t name = *at<uint64_t>(table.names + i); i += 8) {
      const char* const text = at<char>(name + hint_size);
      void* const function = function_of_host(text);
      if (!function) fail("the library imports what the host doesn't have", text);
      *at<void*>(table.functions + i) = function;
    }
  }
}

void image::replace_register_access(const image_file& file) {
  const size_t names = headers_->symbols_in_file + headers_->symbol_count * sizeof(symbol_record);
  unsigned replaced = 0;
  for (uint32_t i = 0; i < headers_->symbol_count; i++) {
    const auto symbol =
        file.record<symbol_record>(headers_->symbols_in_file + i * sizeof(symbol_record));
    i += symbol.further_records;
    if (symbol.zero_before_long_name || symbol.section <= 0) continue;
    const std::string_view name = file.piece(names + symbol.long_name, 1);
    if (!name.starts_with("register_")) continue;
    void* const replacement = function_of_host(name);
    if (!replacement) continue;
    // movabs r11, replacement; jmp r11
    uint8_t code[13] = {0x49, 0xBB, 0, 0, 0, 0, 0, 0, 0, 0, 0x41, 0xFF, 0xE3};
    std::memcpy(code + 2, &replacement, sizeof replacement);
    const uint32_t offset = headers_->begin()[symbol.section - 1].offset + symbol.value;
    std::memcpy(at<decltype(code)>(offset), code, sizeof code);
    replaced++;
  }
  if (replaced == 0) fail("the library has no symbols for", "its access to device registers");
}

void image::protect() {
  for (const section& each : *headers_) {
    check(each.offset, each.size);
    const int access = PROT_READ | (each.flags & section_writable ? PROT_WRITE : 0) |
                       (each.flags & section_executable ? PROT_EXEC : 0);
    if (mprotect(memory_ + each.offset, each.size, access) != 0)
      fail("can't protect the library's memory", std::strerror(errno));
  }
}

void* image::symbol(const char* name) const {
  const export_table& exports = *at<export_table>(headers_->exports.offset);
  for (uint32_t i = 0; i < exports.name_count; i++) {
    const uint32_t known = *at<uint32_t>(exports.names + i * sizeof(uint32_t));
    if (std::strcmp(at<char>(known), name) != 0) continue;
    const uint16_t ordinal = *at<uint16_t>(exports.ordinals + i * sizeof(uint16_t));
    const uint32_t function = *at<uint32_t>(exports.functions + ordinal * sizeof(uint32_t));
    return callable_by_host(at<uint8_t>(function));
  }
  return nullptr;
}

}  // namespace host::windows
