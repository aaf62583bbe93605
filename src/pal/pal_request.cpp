#include "src/pal/pal_request.h"

#include "src/cli/print/field_printer.h"

const char* pal_req_type_name(const void* type, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"PAL_REQ_TYPE_SAS", PAL_REQ_TYPE_SAS},
      {"PAL_REQ_TYPE_SMP", PAL_REQ_TYPE_SMP},
      {"PAL_REQ_TYPE_ADAPTER", PAL_REQ_TYPE_ADAPTER},
      {"PAL_REQ_TYPE_ATA_PASSTHRU", PAL_REQ_TYPE_ATA_PASSTHRU},
  };
  return cli_value_name(names, type, size);
}
