// Exchanges of the Serial Management Protocol with an expander. Each waits for its response, which
// it leaves in `buffer`, transfer memory; the result is the status of the command.
#pragma once

#include <cstddef>

#include "src/base/byte_order.h"
#include "src/drive/common/expanders.h"

enum smp_result : uint8_t { smp_accepted = 0x00, smp_phy_vacant = 0x16 };

struct smp_response_header {
  uint8_t frame_type;
  uint8_t function;
  uint8_t result;  // smp_result
  uint8_t length;  // in words; 0 in the short form
};

struct smp_discover_response {
  smp_response_header header;
  uint8_t other_fields[8];
  uint8_t attached_device;  // bits 6 to 4: its type
  uint8_t link_rate;
  uint8_t attached_initiator;
  uint8_t attached_target;  // bits 3 to 0: its protocols
  be64 sas_address;
  be64 attached_sas_address;
  uint8_t more_fields[9];
  uint8_t maximum_rates;  // the hardware's in the low half
  uint8_t routing[3];
  uint8_t connector_type;
  uint8_t connector_element_index;
  uint8_t connector_link[3];
  char vendor_specific[2];
  uint8_t zoning[56];
  uint8_t device_slot_number;
  uint8_t device_slot_group_number;
  uint8_t rest[6];
};
static_assert(offsetof(smp_discover_response, connector_type) == 45);
static_assert(offsetof(smp_discover_response, device_slot_number) == 108);
static_assert(sizeof(smp_discover_response) == 116);

struct smp_phy_error_log {
  smp_response_header header;
  uint8_t other_fields[8];
  be32 invalid_dwords;
  be32 disparity_errors;
  be32 losses_of_sync;
  be32 reset_problems;
};
static_assert(sizeof(smp_phy_error_log) == 28);

// Where the response begins in the buffer: behind the request, if the expander takes both in one.
uint32_t smp_response_position(uint32_t expander);
template <class Response>
const Response& smp_response_in(uint32_t expander, std::span<const uint8_t> buffer) {
  return *reinterpret_cast<const Response*>(&buffer[smp_response_position(expander)]);
}

// Both note what they learn in the expander's records.
void get_smp_report_general(uint32_t expander, lreq_struct* request, std::span<uint8_t> buffer);
enum class manufacturer_format : uint8_t { other, sas_1_1 };
manufacturer_format get_smp_report_manufacturer(uint32_t expander, lreq_struct* request,
                                                std::span<uint8_t> buffer);

uint32_t get_smp_report_phy_error_log(uint32_t expander, uint32_t phy, lreq_struct* request,
                                      std::span<uint8_t> buffer);
