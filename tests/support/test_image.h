// A configuration image for unit tests; it is the live one while the object exists.
//
//   TestImage image;
//   logical_cfg& unit = image.add_unit(0, raid_5, {0, 1, 2}, {.strip = 16, .spares = {3}});
//   unit.drive_state[1] = drive_failed;
#pragma once

#include <memory>
#include <vector>

#include "src/ris/image/ris_metadata.h"

struct test_unit_options {
  uint16_t strip = 128;
  uint64_t blocks_per_drive = 1 << 16;
  uint64_t offset = 0;
  uint8_t copies = 2;  // of an N-way mirror
  std::vector<uint16_t> spares = {};
};

class TestImage {
 public:
  TestImage();
  ~TestImage();

  // A striped unit in state OK, with every zone already written. Mirrors list one copy after the
  // other.
  logical_cfg& add_unit(uint32_t number, raid_level level, const std::vector<uint16_t>& members,
                        const test_unit_options& options = {});

  ris_metadata& operator*() const { return *image_; }
  ris_metadata* operator->() const { return image_.get(); }

 private:
  std::unique_ptr<ris_metadata> image_;
};
