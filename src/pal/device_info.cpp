/*
 * Turns device types, phy routing attributes and device states into names for output. Each
 * function holds its own constant table and hands it, with the address and size of the value, to a
 * lookup helper of the CLI printer. The functions share no state and don't call each other.
 */
#include "src/pal/device_info.h"

#include "src/cli/print/field_printer.h"

// The unnamed third parameter is ignored; it keeps the signature that field tables expect of a
// formatter.
const char* pal_device_type_name(const void* type, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"PSCSI", device_PSCSI},
      {"SATA", device_SATA},
      {"SAS", device_SAS},
      {"SATA_LOGICAL", device_SATA_LOGICAL},
      {"SAS_LOGICAL", device_SAS_LOGICAL},
      {"EXP", device_EXP},
      {"SES", device_SES},
      {"CNTRL", device_CNTRL},
      {"SGPIO", device_SGPIO},
      {"NVMe", device_NVMe},
      {"UNSUPPORTED", device_UNSUPPORTED},
      {"CNCT", device_CNCT},
      {"PROTOCOL_ADAPTER", device_PROTOCOL_ADAPTER},
      {"NOT_ATTACHED", device_NOT_ATTACHED},
  };
  // The type codes have gaps, such as 10 to 14, so this lookup also gets the text "Other".
  return cli_code_name(names, type, size, "Other");
}

const char* pal_route_attr_name(const void* attribute, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"Direct", route_direct},     {"Subtractive", route_subtractive}, {"Table", route_table},
      {"Invalid", route_invalid},   {"Virtual", route_virtual},         {"Vacant", route_vacant},
      {"Disabled", route_disabled},
  };
  return cli_value_name(names, attribute, size);
}

const char* PAL_API_DevStateName(uint32_t state) {
  using namespace DevState;
  // A pending, failed or frozen state is a single bit, such as UNDER_RESET, 0x2. A completion is
  // all bits but one, so RESET_COMPLETED is 0xFFFFFFFD. The rows therefore stand for whole words:
  // read as masks, the completions would overlap nearly every state.
  static constexpr bit_name names[] = {
      {"OK", 0},
      {"TO_RESET", TO_RESET},
      {"UNDER_RESET", UNDER_RESET},
      {"UNDER_ABORT_TASK_SET", UNDER_ABORT_TASK_SET},
      {"HOT_REMOVED", HOT_REMOVED},
      {"IO_FREEZE", IO_FREEZE},
      {"RESET_FAILED", RESET_FAILED},
      {"ABORT_TS_FAILED", ABORT_TS_FAILED},
      {"FAILED", FAILED},
      {"QUERY_TASK_PENDING", QUERY_TASK_PENDING},
      {"QUERY_TASK_FAILED", QUERY_TASK_FAILED},
      {"QUERY_TS_PENDING", QUERY_TS_PENDING},
      {"QUERY_TS_FAILED", QUERY_TS_FAILED},
      {"QUERY_ASYNC_EVENT_PENDING", QUERY_ASYNC_EVENT_PENDING},
      {"QUERY_ASYNC_EVENT_FAILED", QUERY_ASYNC_EVENT_FAILED},
      {"I_T_NEXUS_RESET_FAILED", I_T_NEXUS_RESET_FAILED},
      {"IO_FREEZE_BY_PALMGR", IO_FREEZE_BY_PALMGR},
      {"IO_FREEZE_BY_PL_REQ", IO_FREEZE_BY_PL_REQ},
      {"IO_FREEZE_RETRY_REQ ", IO_FREEZE_RETRY_REQ},
      {"IO_FREEZE_EXP_RF_MODE", IO_FREEZE_EXP_RF_MODE},
      {"IO_FREEZE_EXP_RF_CMPLT", IO_FREEZE_EXP_RF_CMPLT},
      {"TO_ABORT_TASK_SET", TO_ABORT_TASK_SET},
      {"TO_IT_NEXUS_RESET", TO_IT_NEXUS_RESET},
      {"RESET_COMPLETED", RESET_COMPLETED},
      {"ABORT_TS_COMPLETED", ABORT_TS_COMPLETED},
      {"IO_UNFREEZE", IO_UNFREEZE},
      {"QUERY_TASK_COMPLETED", QUERY_TASK_COMPLETED},
      {"QUERY_TS_COMPLETED", QUERY_TS_COMPLETED},
      {"QUERY_ASYNC_EVENT_COMPLETED", QUERY_ASYNC_EVENT_COMPLETED},
      {"IO_UNFREEZE_BY_PALMGR", IO_UNFREEZE_BY_PALMGR},
      {"IO_UNFREEZE_BY_PL_REQ", IO_UNFREEZE_BY_PL_REQ},
      {"IO_UNFREEZE_BY_RETRY_REQ", IO_UNFREEZE_BY_RETRY_REQ},
      {"IO_UNFREEZE_EXP_RF_MODE", IO_UNFREEZE_EXP_RF_MODE},
  };
  return cli_value_name(names, &state, sizeof state);
}
