// A loaded copy of a library that was compiled for 64-bit Windows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace host::windows {

struct headers;
struct image_file;

class image {
 public:
  explicit image(const std::string& path);
  ~image();
  image(const image&) = delete;
  image& operator=(const image&) = delete;

  // An exported function for callers on the host's side, or null when there is none.
  void* symbol(const char* name) const;

 private:
  // What lies at an offset from the start of the image.
  template <class Record>
  Record* at(uint64_t offset) const {
    check(offset, sizeof(Record));
    return reinterpret_cast<Record*>(memory_ + offset);
  }
  void check(uint64_t offset, size_t size) const;
  void load(const image_file& file);
  void relocate();
  void import_functions();
  void replace_register_access(const image_file& file);
  void protect();

  uint8_t* memory_ = nullptr;
  size_t size_ = 0;
  headers* headers_ = nullptr;
};

}  // namespace host::windows
