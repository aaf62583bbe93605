#include "src/bmic/component_information.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "src/base/byte_order.h"
#include "src/cli/print/field_printer.h"
#include "src/core/scatter_gather.h"
#include "src/resource/lreq.h"

namespace {

constexpr uint8_t every_page = 0xFF;  // also: every sub-page
constexpr uint8_t only_page = 1;

struct component_info_header {
  uint8_t page;
  uint8_t sub_page;
  be16 length;  // of what follows
};

// Each begins with a header of its own.
constexpr uint8_t sub_page_0[] = {only_page, 0, 0, 1, 3};
constexpr uint8_t sub_page_1[] = {only_page, 1, 0, 12, 0, 0, 0, 0, 0, 0, 1, 3, 0, 0, 0, 0};
constexpr std::span<const uint8_t> sub_pages[] = {sub_page_0, sub_page_1};
constexpr uint32_t longest_reply =
    sizeof(component_info_header) + sizeof sub_page_0 + sizeof sub_page_1;

uint32_t component_info_fill(uint8_t page, uint8_t sub_page, uint8_t (&reply)[longest_reply]) {
  uint32_t used = sizeof(component_info_header);
  for (uint32_t i = 0; i < std::size(sub_pages); i++) {
    const bool wanted =
        (page == only_page || page == every_page) && (sub_page == i || sub_page == every_page);
    if (!wanted) continue;
    std::ranges::copy(sub_pages[i], reply + used);
    used += static_cast<uint32_t>(sub_pages[i].size());
  }
  const component_info_header header = {
      page, sub_page, static_cast<uint16_t>(used - sizeof(component_info_header))};
  memcpy(reply, &header, sizeof header);
  return used;
}

}  // namespace

handler_result bmic_system_component_information(lreq_struct& request) {
  const uint64_t room = sg_data_length(request);
  if (room < sizeof(component_info_header)) return refuse(request, sense_invalid_field);
  const management_cdb cdb = management_cdb_of(request);
  uint8_t data[longest_reply];
  const uint32_t length = component_info_fill(cdb[2], cdb[3], data);
  const handler_result result = reply(request, data, length);
  if (request.status != SMGR_OK || room == length) return result;
  if (room > length) {
    const uint64_t unused = std::min<uint64_t>(room - length, UINT32_MAX);
    lreq_set_sense(&request, command_underrun, static_cast<uint32_t>(unused), 0, 0, 0);
  } else {
    const uint32_t missing = length - static_cast<uint32_t>(room);
    lreq_set_sense(&request, command_overrun, missing, sense_none, 0, 0);
  }
  return result;
}

void component_info_show(const lreq_struct&, const void* buffer, uint32_t size) {
  const auto header = from_bytes<component_info_header>(static_cast<const uint8_t*>(buffer));
  cli_hex_dump(buffer, std::min<uint32_t>(size, sizeof header + header.length), 0);
}
