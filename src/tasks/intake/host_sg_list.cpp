#include "src/tasks/intake/host_sg_list.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/block.h"
#include "src/base/scsi_codes.h"
#include "src/cli/print/severity.h"
#include "src/core/scatter_gather.h"
#include "src/parse/management_commands.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/tasks/intake/ciss_transport.h"
#include "src/tasks/intake/deferred_work.h"

shared_sg_buffer host_sg_buffer;

namespace {

constexpr uint16_t invalid_total = 0x0202;
constexpr uint16_t invalid_list = 0x3400;

void refuse_list(ciss_cmd& command, const char* text) {
  ciss_refuse_command(command, invalid_list, 0, text);
}

scatter_gather_element* allocate_list(uint32_t elements) {
  const uint64_t size = elements * sizeof(scatter_gather_element);
  while (true) {
    void* block = __mem_alloc(LPRAM, false, size);
    const bool borrow = !block && host_sg_buffer.list;
    if (borrow && OS_atomic_compare_exchange(&host_sg_buffer.users, 1, 0) == 0) {
      block = host_sg_buffer.list;
    }
    if (block) return static_cast<scatter_gather_element*>(block);
    sleep_serving_deferred_work();
  }
}

// Puts the segments in the place of the chain elements that point to them. `total` counts those
// elements, too. Returns what is wrong, or null with `count` the plain elements.
const char* follow_chains(scatter_gather_element* list, uint32_t& count, uint32_t total) {
  while (count < total) {
    const scatter_gather_element chain = list[count - 1];
    const uint32_t segment = chain.length / sizeof(scatter_gather_element);
    if (!(chain.extension & sg_chain) || !segment) return "Missing SG chain ptr";
    if (segment > total - count) return "SG chain exceeds sg_total";
    const void* elements = OS_phys_to_virt(chain.address);
    if (!elements) return "Missing SG chain ptr";
    memcpy(&list[count - 1], elements, segment * sizeof *list);
    count += segment - 1;
    total--;
  }
  return nullptr;
}

bool refuse_empty_element(ciss_cmd& command, const lreq_struct& request) {
  refuse_list(command, "Unexpected zero-length SG");
  log_alert("  Opcode: %02X, BMIC_Cmd: %02X\n", request.CmdCdb[0], request.CmdCdb[6]);
  return false;
}

bool refuse_length(ciss_cmd& command, const lreq_struct& request) {
  refuse_list(command, "SGL size inconsistent with CDB blocks");
  log_alert("(Bad Command lreq_ptr=0x%08p, block_count=0x%X, sum_sg_byte_count=0x%X)\n", &request,
            request.block_count, sg_data_length(request));
  return false;
}

bool may_come_without_data(const uint8_t (&cdb)[16]) {
  constexpr uint8_t unknown_command = 0xF7;  // refused as such, and not for its list
  const uint8_t code = cdb[6];
  if (cdb[0] == SCSI_BMIC_DATA_OUT && code == BMIC_ASYNC_EVENT_NOTIFY) return true;
  return code == BMIC_DIAGS_PASS_THRU || code == unknown_command ||
         bmic_command_table[code].data() == management_no_data;
}

}  // namespace

bool ciss_build_sg_list(ciss_cmd& command, lreq_struct& request) {
  CommandList_struct& host = *command.command_list;
  const uint32_t total = host.sg_total;
  uint32_t count = host.sg_count;
  if (total > max_host_elements || total < count || (total && !count)) {
    ciss_refuse_command(command, invalid_total, total, "Invalid SG total");
    return false;
  }

  scatter_gather_element* list = host.sg;
  if (count > command_list_elements || total > command_list_elements + 1) {
    list = allocate_list(total);
    // The elements beyond the 64th follow the record.
    const auto* record = reinterpret_cast<const uint8_t*>(&host);
    memcpy(list, record + offsetof(CommandList_struct, sg), count * sizeof *list);
  }
  if (const char* fault = follow_chains(list, count, total)) {
    refuse_list(command, fault);
    if (list != host.sg) mem_free_sg_list(list);
    return false;
  }
  if (list != host.sg && count <= command_list_elements) {
    memcpy(host.sg, list, count * sizeof *list);
    mem_free_sg_list(list);
    list = host.sg;
  }
  if (count) list[count - 1].extension = 0;

  request.transfer.sg = list;
  request.transfer.sg_count = count;
  if (list != host.sg) request.lreq_flags |= lreq_sg_attached;
  return true;
}

bool covers_its_blocks(ciss_cmd& command, const lreq_struct& request) {
  const uint8_t code = request.command;
  if (code != BMIC_READ && code != BMIC_WRITE && code != BMIC_WRITE_TO_MEDIA) return true;
  const scatter_gather_element* list = request.transfer.sg;
  uint64_t missing = uint64_t{request.block_count} * block_size;
  // Physical requests find their place in the list by a 32-bit offset.
  if (missing > UINT32_MAX) return refuse_length(command, request);
  for (uint32_t i = 0; missing && i < request.transfer.sg_count; i++) {
    if (i && !list[i].length) return refuse_empty_element(command, request);
    missing -= std::min<uint64_t>(missing, list[i].length);
  }
  return !missing || refuse_length(command, request);
}

bool validate_command_list_sg(ciss_cmd& command, const lreq_struct& request) {
  const uint8_t opcode = request.CmdCdb[0];
  if (opcode == SCSI_VERIFY_16 || opcode == SCSI_VERIFY_12 || is_long_management(opcode)) {
    return true;
  }
  const scatter_gather_element* list = request.transfer.sg;
  for (uint32_t i = 0; i < request.transfer.sg_count; i++) {
    if (list[i].extension & sg_chain) {
      refuse_list(command, "Unexpected SG chain ptr");
      return false;
    }
    if (i && !list[i].length) return refuse_empty_element(command, request);
  }
  const uint64_t bytes = sg_data_length(request);
  if (request.request_type & req_unit && request.block_count &&
      bytes != uint64_t{request.block_count} * block_size) {
    return refuse_length(command, request);
  }
  const bool management = opcode == SCSI_BMIC_DATA_IN || opcode == SCSI_BMIC_DATA_OUT;
  if (bytes || !management || may_come_without_data(request.CmdCdb)) return true;
  refuse_list(command, "transfer size is 0");
  log_alert(
      "(Bad Command lreq_ptr=0x%08p, BMIC=0x%02X, block_count=0x%X, sum_sg_byte_count=0x%X)\n",
      &request, request.command, request.block_count, bytes);
  return false;
}
