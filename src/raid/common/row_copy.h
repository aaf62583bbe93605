// The engine of rebuilds and consistency checks: it makes a range of one drive of a unit from the
// same range of others, and writes it to that drive or compares it with what the drive has.
#pragma once

#include <cstdint>

struct logical_cfg;  // src/ris/logical_cfg.h

enum class row_mode : uint8_t {
  write = 0,
  compare = 1,
  compare_and_locate = 3,  // a compare, too: only the name of its operation in the log differs
};

// As `source`: the XOR of the other members of the target's parity group.
constexpr uint32_t from_parity_group = 1024;

struct row_operation {
  uint32_t unit_number;
  logical_cfg& unit;
  uint32_t target;  // a drive, as `source`
  uint32_t source;
  uint64_t block;  // of the drives
  uint32_t count;
  row_mode mode;
  uint32_t request_type;  // req_rebuild or req_surface_analysis
};

// The transfer that rebuild_state asks for.
row_operation rebuild_row(uint32_t source);

// Holds the range of the unit while it works, and waits. Returns row_result_bits.
uint32_t run_row_operation(const row_operation& operation);
// For the surface analysis, which learns of the end through surface_request_complete, also when
// the operation cannot start: then the result is row_drive_unusable, else 0.
uint32_t start_row_operation(const row_operation& operation);

// `callback_sub` of the zero check of a physical request.
void zero_check_dma_done(void* request);
