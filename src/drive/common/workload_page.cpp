#include "src/drive/common/workload_page.h"

#include <bit>

#include "src/cli/print/field_printer.h"
#include "src/core/internal/ata_passthru.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/pal/device_table.h"

namespace {

constexpr uint8_t scsi_workload_page = 0x36;

struct printed_page {
  uint8_t page_header[4];
  uint8_t param_header[4];
  uint8_t param_bytes[252];
};

}  // namespace

FIELD_TABLE(printed_page, FIELD(page_header).as_block(), FIELD(param_header).as_block(),
            FIELD(param_bytes).as_block());

const drive_workload_page* drive_read_workload_page(uint32_t drive, lreq_struct& request,
                                                    std::span<uint8_t> buffer) {
  const auto& page = page_in<drive_workload_page>(buffer);
  bool valid;
  if (pal_device(drive).DeviceType == device_SATA) {
    valid = read_smart_table(drive, request, fill_read_log_b6_taskfile, buffer) &&
            page.code == ata_workload_log;
  } else {
    const uint32_t received =
        read_log_page(drive, request, scsi_workload_page, buffer.first(sizeof page));
    valid = received >= offsetof(drive_workload_page, reserved_30) &&
            page_in<log_page_header>(buffer).is(scsi_workload_page);
  }
  return valid && page.parameter_code == 0 ? &page : nullptr;
}

void drive_print_workload_page(const drive_workload_page& page) {
  cli_print_record(std::bit_cast<printed_page>(page));
}
