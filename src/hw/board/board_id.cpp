#include "src/hw/board/board_id.h"

#include <algorithm>

const board_id_entry board_id_table[board_id_count] = {
    {0, board_qvd4, architecture_unknown, 0, device_qvd4, 0},
    {0, board_6_4_split_a, architecture_6_4_split, 6, device_ahci, 1},
    {0, board_6_4_split_b, architecture_6_4_split, 4, device_ahci, 0},
    {0, board_8_0_split, architecture_8_0_split, 8, device_ahci, 1},
    {0, board_qvd5, architecture_unknown, 0, device_qvd5, 0},
    {0, board_8_6_split_a, architecture_8_6_split, 8, device_ahci, 1},
    {0, board_8_6_split_b, architecture_8_6_split, 6, device_ahci, 0},
    {0, board_8_6_split_c, architecture_8_6_split, 8, device_ahci, 1},
    {0, board_amd, architecture_amd, 8, device_ahci, 1},
};

uint32_t board_architecture;

const board_id_entry* board_find_id(uint32_t board_id) {
  for (const board_id_entry& row : board_id_table)
    if (row.board_id == board_id) return &row;
  return nullptr;
}

uint32_t board_ahci_ports() {
  uint32_t ports_of_first = 0, ports_of_second = 0;
  for (const board_id_entry& row : board_id_table) {
    if (row.architecture != board_architecture) continue;
    uint32_t& ports = row.first_controller ? ports_of_first : ports_of_second;
    ports = std::max(ports, row.port_count);
  }
  return ports_of_first + ports_of_second;
}
