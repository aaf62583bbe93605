// Which SCSI commands carry data to an optical device.
#pragma once

#include <algorithm>
#include <cstdint>

constexpr uint8_t optical_data_out_opcodes[] = {
    0x04, 0x0A, 0x15, 0x1D, 0x2A, 0x2E, 0x2F, 0x3B, 0x3F, 0x4C, 0x53, 0x54, 0x55,
    0x5B, 0x5D, 0x8A, 0x8E, 0x8F, 0xA3, 0xAA, 0xAE, 0xAF, 0xB6, 0xBF, 0xE3};

constexpr bool optical_sends_data(uint8_t opcode) {
  return std::binary_search(std::begin(optical_data_out_opcodes),
                            std::end(optical_data_out_opcodes), opcode);
}
