#pragma once

#include <cstdint>

constexpr uint32_t unit_count = 64;  // logical drives 0 to 63
constexpr uint32_t controller_unit = 64;
