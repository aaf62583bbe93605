// What the debug command line shows of physical requests.
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/status_names.h"
#include "src/cli/request_report.h"
#include "src/resource/preq.h"

namespace {

// The command line may name any address: only records of the pool and of the bypass are looked at.
const preq_struct* find_record(uint64_t address) {
  for (const std::span<preq_struct> records : {preq_pool_records(), preq_bypass_records()}) {
    for (const preq_struct& request : records) {
      if (reinterpret_cast<uintptr_t>(&request) == address) return &request;
    }
  }
  return nullptr;
}

struct read_write_10 {
  uint8_t opcode;
  uint8_t flags;
  be32 block;
  uint8_t group;
  be16 count;
};
static_assert(sizeof(read_write_10) == 9);

bool was_used(const preq_struct& request) {
  preq_struct rest = request;
  rest.next.free = nullptr;
  const auto* bytes = reinterpret_cast<const uint8_t*>(&rest);
  for (size_t i = 0; i < sizeof rest; i++) {
    if (bytes[i]) return true;
  }
  return false;
}

const char* preq_originator_name(const void* code, uint32_t size) {
  static constexpr bit_name names[] = {
      {"ORIG_HOST_IO", ORIG_HOST_IO},
      {"ORIG_PASS_THROUGH", ORIG_PASS_THROUGH},
      {"ORIG_TRANSFER", ORIG_TRANSFER},
      {"ORIG_INTERNAL_COMMAND", ORIG_INTERNAL_COMMAND},
      {"ORIG_ICL_COMPLETION", ORIG_ICL_COMPLETION},
      {"ORIG_RIS_REQUEST", ORIG_RIS_REQUEST},
  };
  return cli_value_name(names, code, size);
}

const char* preq_operation_name(const void* operation, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"DISK_OPERATION", DISK_OPERATION},
      {"HOST_BUFFER_OPERATION", HOST_BUFFER_OPERATION},
      {"ZERO_CHECK_OPERATION", ZERO_CHECK_OPERATION},
      {"ZERO_CHECK_OPERATION_FIND_MM", ZERO_CHECK_OPERATION_FIND_MM},
      {"RECOVER_OPERATION", RECOVER_OPERATION},
      {"RECOVER_OPERATION_POTENTIAL", RECOVER_OPERATION_POTENTIAL},
      {"DATUM_TO_WRITE_OPERATION", DATUM_TO_WRITE_OPERATION},
      {"DATUM_TO_ZERO_CHECK_OPERATION", DATUM_TO_ZERO_CHECK_OPERATION},
      {"DATUM_TO_ZERO_CHECK_OPERATION_FIND_MM", DATUM_TO_ZERO_CHECK_OPERATION_FIND_MM},
      {"LOCK_OPERATION", LOCK_OPERATION},
  };
  return cli_value_name(names, operation, size);
}

const char* preq_priority_name(const void* priority, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"SMGR_PRIORITY_NONE", SMGR_PRIORITY_NONE},
      {"SMGR_PRIORITY_HIGHEST", SMGR_PRIORITY_HIGHEST},
      {"SMGR_PRIORITY_LOWEST", SMGR_PRIORITY_LOWEST},
  };
  return cli_value_name(names, priority, size);
}

const char* pal_req_type_name(const void* type, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {
      {"PAL_REQ_TYPE_SAS", PAL_REQ_TYPE_SAS},
      {"PAL_REQ_TYPE_SMP", PAL_REQ_TYPE_SMP},
      {"PAL_REQ_TYPE_ADAPTER", PAL_REQ_TYPE_ADAPTER},
      {"PAL_REQ_TYPE_ATA_PASSTHRU", PAL_REQ_TYPE_ATA_PASSTHRU},
  };
  return cli_value_name(names, type, size);
}

const char* preq_print_collected(const void* field, uint32_t, uint32_t depth) {
  const auto& collected = *static_cast<const decltype(preq_struct::collected)*>(field);
  cli_print_part("pre_allocated", collected.pre_allocated, depth);
  cli_print_part("start_time_collected", collected.start_time_collected, depth);
  cli_print_part("write_verify_conversion_req", collected.write_verify_conversion_req, depth);
  cli_print_part("update_timeout", collected.update_timeout, depth);
  cli_print_part("counted", collected.counted, depth);
  cli_print_part("needs_its_drive", collected.needs_its_drive, depth);
  cli_print_part("unused_flags", collected.unused_flags, depth);
  return nullptr;
}

const char* preq_print_code(const void* field, uint32_t, uint32_t depth) {
  const auto& code = *static_cast<const decltype(preq_struct::code)*>(field);
  const uint8_t originator = code.originator_code;
  cli_print_part("stripe_operation", code.stripe_operation, depth);
  cli_print_part("originator_code", originator, depth,
                 preq_originator_name(&originator, sizeof originator));
  cli_print_part("reject_code", code.reject_code, depth);
  return nullptr;
}

}  // namespace

FIELD_TABLE(PALPhyReq, FIELD(PALRootPtr), FIELD(RequestType).suffix(pal_req_type_name),
            FIELD(UserCmdPtr), FIELD(Handle), FIELD(PLErr), FIELD(EER_Status), FIELD(Retried),
            FIELD(TsHandle), FIELD(pMdl), FIELD(NextSubmit), FIELD(NextComplete));
FIELD_TABLE(physical_transfer, FIELD(parity_buffer_offset), FIELD(buffer_size), FIELD(buffer_index),
            FIELD(datum_staging_buffer_index), FIELD(sg_offset), FIELD(sg_ptr), FIELD(PAL_sg_ptr),
            FIELD(bytes_to_transfer), FIELD(host_sg_flags), FIELD(flags), FIELD(sg_count),
            FIELD(sg), FIELD(next_address), FIELD(next_length), FIELD(p));
FIELD_TABLE(
    preq_struct, FIELD(start_time), FIELD(collected).printed_by(preq_print_collected),
    FIELD(queue_flags), FIELD(abort_on_timeout), FIELD(operation_type).suffix(preq_operation_name),
    FIELD(drive), FIELD(parity_drive), FIELD(driver_status), FIELD(cdb_length),
    FIELD(iop_scsi_status).suffix(scsi_status_name), FIELD(logical), FIELD(sequence_count),
    FIELD(actual_drive), FIELD(p_request_type), FIELD(unlock_count), FIELD(q_type), FIELD(path),
    FIELD(bus_id), FIELD(code).printed_by(preq_print_code), FIELD(iop), FIELD(PALPhyReq),
    FIELD(next_request), FIELD(sequence), FIELD(scsi_cdb).as_block(), FIELD(stripe),
    FIELD(stripe_length), FIELD(stripe_index), FIELD(priority).suffix(preq_priority_name),
    FIELD(parity_group_number), FIELD(wcxc_transfer_status), FIELD(block),
    FIELD(parity_buffer_address), FIELD(xor_read), FIELD(xor_rd_count), FIELD(xor_align),
    FIELD(xor_xfer_flags), FIELD(next_xor), FIELD(scsi_lun), FIELD(unrotated_drive_index),
    FIELD(xor_multiply_count), FIELD(transfer), FIELD(retry_count), FIELD(reset_count),
    FIELD(recover_retry_count), FIELD(iop_error).suffix(request_status_name), FIELD(iop_residual),
    FIELD(timeout_value), FIELD(iop_sense_byte_0), FIELD(iop_sense_byte_1), FIELD(iop_sense_key),
    FIELD(iop_info_dword).as_block(), FIELD(iop_sense_addl_length),
    FIELD(iop_sense_reserved).as_block(), FIELD(iop_sense_code), FIELD(iop_sense_qual),
    FIELD(iop_sense_fru_code), FIELD(iop_sense_bit_pointer), FIELD(iop_sense_field_pointer),
    FIELD(iop_sense_product_unique), FIELD(iop_sense_align).as_block(), FIELD(elevator_down),
    FIELD(next_stripe), FIELD(prev_wait_dma), FIELD_AS(next.free, "next.free or next.wait_dma"),
    FIELD(prev_outst), FIELD(next_outst), FIELD(next_complete), FIELD(next_recover),
    FIELD(timer_next), FIELD(timer_prev), FIELD(queue_pop_time), FIELD(sent_at),
    FIELD(watched_ends_before), FIELD(timeout_handler), FIELD(sgl_DMA).as_block(),
    FIELD(msix_vector), FIELD(sg_requires_mapping), FIELD(Function), FIELD(SrbStatus),
    FIELD(pHostCissObj), FIELD(pVolumeData));

void preq_print(const char* title, const preq_struct& request) {
  debug_printf(0, "%s\n", title);
  debug_printf(0, "Physical Request: %p\n", &request);
  cli_print_record(request, 1);
  log_sense_data(request);
}

void cli_show_preq_struct(uint32_t argc, char** argv) {
  const uint64_t address = argc ? cli_parse_number(argv[0]) : 0;
  const preq_struct* const request = find_record(address);
  if (request) return preq_print("CLI print physical", *request);
  if (argc && address == 0) {
    debug_printf(0, "ptr is NULL\n");
  } else {
    debug_printf(0, " Usage: show preq_struct <address of physical request>\n");
  }
}

void cli_show_preq_pool(uint32_t, char**) {
  stack_lock_guard guard;
  static uint16_t free_position[physical_request_count];  // too large for a kernel stack
  preq_free_positions(free_position);
  const std::span<preq_struct> records = preq_pool_records();
  debug_printf(0, "Physical Request Pool (size=%u)\n", records.size());
  debug_printf(0,
               "Idx Ptr      Free LReqPtr  Drive Op P-Block  Count Rej Stat StartTicks DMAf DMAsc "
               "DMAst Callback Cb_sub   NextFree Sequence HA EE XM  Stripe Orig ReqType\n");
  uint32_t free = 0;
  for (size_t i = 0; i < records.size() && !cli_abort_output; i++) {
    const preq_struct& request = records[i];
    if (free_position[i]) free++;
    if (!was_used(request)) continue;
    const dma_xfer_status& dma = request.wcxc_transfer_status;
    read_write_10 cdb;
    memcpy(&cdb, request.scsi_cdb, sizeof cdb);
    debug_printf(0,
                 "%4u %08p %4u %08p D%03u  %02X %08X %04X  %02X  %02X   %08X   %04X %04X  %04X  "
                 "%08p %08p %08p %08p %-2u %-2u %02X  %s   %02X  %08X\n",
                 i, &request, free_position[i], request.logical, request.actual_drive, cdb.opcode,
                 uint32_t{cdb.block}, uint16_t{cdb.count}, uint8_t{request.code.reject_code},
                 request.driver_status, request.start_time, dma.flags, dma.sequence_count,
                 dma.status, dma.callback, dma.callback_sub, request.next.free, request.sequence,
                 request.transfer.host_sg_flags != 0, request.transfer.encryption_flags & 1,
                 request.xor_multiply_count, request.code.stripe_operation ? "true " : "false",
                 uint8_t{request.code.originator_code}, request.p_request_type);
  }
  debug_printf(0, "Allocated: %u\nFree: %u\n", records.size() - free, free);
}
