#include "src/drive/common/phy_settings.h"

#include "src/cli/print/field_printer.h"
#include "src/hw/board/board.h"

const char* phy_rate_name(const void* rate, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"Disabled", 1},        {"1.5GB/s", link_rate_1_5}, {"3GB/s", link_rate_3},
      {"6GB/s", link_rate_6}, {"12GB/s", link_rate_12},
  };
  return cli_code_name(names, rate, size);
}
