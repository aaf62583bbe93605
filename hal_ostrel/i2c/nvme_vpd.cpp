#include "hal_ostrel/i2c/nvme_vpd.h"

#include <algorithm>
#include <cstddef>

#include "hal_ostrel/i2c/i2c_device.h"
#include "hal_ostrel/misc/checksum.h"
#include "src/base/byte_order.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"

// The layout of the IPMI definition for replaceable units: a header that points to records.

struct fru_header {
  uint8_t header_format_version;
  uint8_t internal_use;
  uint8_t chassis_info_offset;  // offsets count 8 bytes
  uint8_t board_info_offset;
  uint8_t product_info_offset;
  uint8_t multirecord_offset;
  uint8_t pad;
  uint8_t checksum;
};
static_assert(sizeof(fru_header) == 8);
FIELD_TABLE(fru_header, FIELD(header_format_version), FIELD(internal_use),
            FIELD(chassis_info_offset), FIELD(board_info_offset), FIELD(product_info_offset),
            FIELD(multirecord_offset), FIELD(pad), FIELD(checksum));

struct multirecord_header {
  uint8_t type;
  uint8_t format;  // bit 7: the last record; bits 3-0 version
  uint8_t length;  // of the data behind the header
  uint8_t record_checksum;
  uint8_t header_checksum;
};
static_assert(sizeof(multirecord_header) == 5);

struct nvme_record {
  uint8_t Header[5];
  uint8_t VersionNumber;
  uint8_t MEFormFactor;
  uint8_t Reserved[6];
  uint8_t MiscVoltage[10];
  uint8_t MaxThermalLoad;
  uint8_t CapacityBytes[13];
  uint8_t Reserved2[27];
};
static_assert(offsetof(nvme_record, CapacityBytes) == 24 && sizeof(nvme_record) == 64);
inline constexpr field_desc capacity_as_number = {
    .name = "CapacityQW", .count = 1, .size = 8, .offset = offsetof(nvme_record, CapacityBytes)};
FIELD_TABLE(nvme_record, FIELD(Header).as_block(), FIELD(VersionNumber), FIELD(MEFormFactor),
            FIELD(Reserved), FIELD(MiscVoltage).as_block(), FIELD(MaxThermalLoad),
            capacity_as_number, FIELD(CapacityBytes).as_block(), FIELD(Reserved2));

struct nvme_port_record {
  uint8_t Header[5];
  uint8_t VersionNumber;
  uint8_t PciePortNumber;
  uint8_t PortInformation;
  uint8_t PcieLinkSpeed;
  uint8_t PcieLinkWidth;
  uint8_t MctpSupport;
  uint8_t RefClkCapability;
  uint8_t Reserved[4];
};
static_assert(sizeof(nvme_port_record) == 16);
FIELD_TABLE(nvme_port_record, FIELD(Header).as_block(), FIELD(VersionNumber), FIELD(PciePortNumber),
            FIELD(PortInformation), FIELD(PcieLinkSpeed), FIELD(PcieLinkWidth), FIELD(MctpSupport),
            FIELD(RefClkCapability), FIELD(Reserved));

// The other layout: fixed details and a list of capabilities.

struct vpd_details {
  uint8_t ClassCode[3];
  le16 VendorId;
  char SerialNumber[20];
  char ModelNumber[40];
  uint8_t PciePort0CapMaxLS;
  uint8_t PciePort0CapMaxLW;
  uint8_t PciePort1CapMaxLS;
  uint8_t PciePort1CapMaxLW;
  uint8_t MiscPower[6];
  le16 CapListPtr;
};
static_assert(offsetof(vpd_details, CapListPtr) == 75 && sizeof(vpd_details) == 77);
FIELD_TABLE(vpd_details, FIELD(ClassCode).as_block(), FIELD(VendorId), FIELD(SerialNumber),
            FIELD(ModelNumber), FIELD(PciePort0CapMaxLS), FIELD(PciePort0CapMaxLW),
            FIELD(PciePort1CapMaxLS), FIELD(PciePort1CapMaxLW), FIELD(MiscPower).as_block(),
            FIELD(CapListPtr));

struct vpd_capability {
  le16 id;
  le16 next;  // 0 ends the list
};

struct temperature_capability {
  vpd_capability header;
  uint8_t type;
  uint8_t address;
  uint8_t reserved[2];
  le16 warning;
  le16 over;
};
static_assert(offsetof(temperature_capability, warning) == 8);

namespace {

constexpr uint16_t temperature_capability_id = 0x00A2;

template <class Record>
const Record* record_at(const uint8_t* data, uint32_t length, uint32_t position) {
  static_assert(alignof(Record) == 1);
  if (position + sizeof(Record) > length) return nullptr;
  return reinterpret_cast<const Record*>(data + position);
}

struct multirecord_kind {
  uint8_t type;
  const char* name;
  const field_desc* fields;
};
constexpr multirecord_kind multirecord_kinds[] = {
    {0x0B, "NVMe RecID", field_table<nvme_record>::rows},
    {0x0C, "NVMe PCIe Port RecID", field_table<nvme_port_record>::rows}};
constexpr multirecord_kind unknown_multirecord = {0, "Unknown RecID", nullptr};

const multirecord_kind& kind_of(uint8_t type) {
  for (const multirecord_kind& kind : multirecord_kinds)
    if (kind.type == type) return kind;
  return unknown_multirecord;
}

void nvme_vpd_dump_multirecord(const multirecord_header& record) {
  const uint32_t total = sizeof record + record.length;
  if (const field_desc* fields = kind_of(record.type).fields) {
    cli_print_record(&record, total, fields, 0, false);
  } else {
    debug_printf(0, "VPD Multirecord raw data:\n");
    cli_hex_dump(&record, total, 0);
  }
  debug_printf(0, "\n");
}

void nvme_vpd_parse_ipmi(const uint8_t* data, uint32_t length) {
  constexpr uint8_t last_record = 0x80;
  debug_printf(0, "\nParsed VPD Data: Header:\n");
  cli_print_record(data, sizeof(fru_header), field_table<fru_header>::rows, 0, false);
  debug_printf(0, "\n");

  uint32_t position = data[offsetof(fru_header, multirecord_offset)] * 8;
  while (const auto* record = record_at<multirecord_header>(data, length, position)) {
    const uint32_t total = sizeof *record + record->length;
    if (position + total > length) {
      debug_printf(0, "Multi-record not mapped or invalid length %d\n", record->length);
      return;
    }
    debug_printf(0, " Multirecord ID=0x%X: %s\n", record->type, kind_of(record->type).name);
    debug_printf(0, " EOL=%d Version=%d Length=%d ckrec=0x%x ckhead=0x%x\n", record->format >> 7,
                 record->format & 0x0F, record->length, record->record_checksum,
                 record->header_checksum);
    const uint8_t header_sum = sum_bytes8(record, sizeof *record);
    const uint8_t record_sum = record->record_checksum + sum_bytes8(record + 1, record->length);
    if (header_sum != 0 || record_sum != 0) {
      debug_printf(0, " checksums FAIL! record=0x%x header=0x%x\n", record_sum, header_sum);
      return;
    }
    nvme_vpd_dump_multirecord(*record);
    if (record->format & last_record) return;
    position += total;
  }
}

void print_temperatures(const temperature_capability& capability) {
  debug_printf(0, "Temperature Cap:\n");
  debug_printf(0, "  Type=%02x Addr=%02x\n", capability.type, capability.address);
  const uint16_t warning = capability.warning;
  const uint16_t over = capability.over;
  debug_printf(0, "  Warning temp=0x%04x(%dC) Over temp=0x%04x(%dC)\n", warning,
               whole_degrees(warning), over, whole_degrees(over));
}

void print_capabilities(const uint8_t* data, uint32_t length, uint32_t position) {
  if (position == 0 || position >= length) {
    debug_printf(0, "No VPD Capabilities\n");
    return;
  }
  // A list that leads back into itself ends here, too.
  for (uint32_t most = length / sizeof(vpd_capability); most > 0; most--) {
    const auto* capability = record_at<vpd_capability>(data, length, position);
    const auto* temperature = record_at<temperature_capability>(data, length, position);
    const bool is_temperature = capability && capability->id == temperature_capability_id;
    if (!capability || (is_temperature && !temperature)) {
      debug_printf(0, "Cap ID not mapped\n");
      return;
    }
    if (is_temperature) return print_temperatures(*temperature);
    if (capability->next == 0) return;
    position = capability->next;
  }
}

}  // namespace

void nvme_vpd_dump_details(const uint8_t* data, uint32_t length) {
  debug_printf(0, "\nSMBus VPD Details: Raw dump:\n");
  cli_hex_dump(data, length, 0);
  if (length >= sizeof(fru_header) && data[0] == 1 && sum_bytes8(data, sizeof(fru_header)) == 0) {
    debug_printf(0, "VPD is in IPMI format.\n");
    return nvme_vpd_parse_ipmi(data, length);
  }
  cli_print_record(data, std::min<uint32_t>(length, sizeof(vpd_details)),
                   field_table<vpd_details>::rows, 0, false);
  const auto* details = record_at<vpd_details>(data, length, 0);
  if (!details) {
    debug_printf(0, "VPD Capabilties not mapped\n");
    return;
  }
  print_capabilities(data, length, details->CapListPtr);
  debug_printf(0, "\n");
}
