// What a disk can lie about: every field of the configuration image.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// One field, in all records of its kind.
struct image_field {
  struct array {
    uint32_t count, stride;
  };
  std::string name;
  uint32_t offset = 0;  // of the first
  uint32_t size = 0;
  std::vector<array> arrays = {};  // of records within each other
};

const std::vector<image_field>& image_fields();
