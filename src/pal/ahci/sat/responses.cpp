#include "src/pal/ahci/sat/responses.h"

#include <algorithm>
#include <cstring>

#include "src/base/scsi_codes.h"
#include "src/cli/print/debug_print.h"
#include "src/pal/ahci/sat/buffers.h"
#include "src/pal/ahci/sat/status.h"

using ata::identify_data;

namespace {

// Copies as much as the request has room for, and returns that room.
size_t copy_answer(const preq_struct& request, const void* data, size_t length) {
  const std::span<uint8_t> buffer = request_buffer(request);
  if (!buffer.empty()) memcpy(buffer.data(), data, std::min(length, buffer.size()));
  return buffer.size();
}

void AhciReturnData(preq_struct& request, const void* data, size_t length) {
  const size_t room = copy_answer(request, data, length);
  set_good(request);
  if (room <= length) return;
  request.driver_status = NON_FATAL_ERROR;
  request.iop_error = SMGR_ERR_UNDERFLOW;
  request.iop_residual = static_cast<uint32_t>(room - length);
}

template <class Answer>
void return_record(preq_struct& request, const Answer& answer) {
  AhciReturnData(request, &answer, sizeof answer);
}

// INQUIRY

uint8_t peripheral_type(const AhciPort& port, const identify_data& identify) {
  constexpr uint8_t disk = 0x00, optical = 0x05, host_managed_disk = 0x14;
  if (identify.is_packet_device()) return optical;
  const bool host_managed = port.device.zones == zoned_model::host_managed;
  return host_managed && identify.is_ata_device() ? host_managed_disk : disk;
}

struct standard_inquiry {
  uint8_t type;
  uint8_t removable = 0;
  uint8_t version = 5;
  uint8_t response_format = 2;
  uint8_t additional_length = 55;
  uint8_t flags[3] = {};
  uint8_t vendor[8] = {'A', 'T', 'A', ' ', ' ', ' ', ' ', ' '};
  uint8_t product[16] = {};
  uint8_t revision[4] = {};
  uint8_t rest[24] = {};
};
static_assert(sizeof(standard_inquiry) == 60);

void AhciStandardInquiry(AhciPort& port, const identify_data& identify, preq_struct& request) {
  if (port.read(hba::PxSIG) >> 16 == ata::host_managed_signature &&
      port.device.zones != zoned_model::host_managed)
    note_host_managed_zones(port);
  if (request.scsi_cdb[2] != 0) return void(refuse(request));
  port.device.queues_commands = identify.queues_commands() && port.state->queues_commands &&
                                !port.device.hangs_after_queue_errors;
  port.device.usable_slots =
      port.device.queues_commands ? hba::first_slots(identify.queue_places()) : hba::all_bits;
  port.device.reads_logs_by_dma = identify.reads_logs_by_dma();
  port.device.block_size = identify.block_size();
  port.device.identified = true;
  port.device.serial = identify.serial();
  port.device.cache_off = !identify.write_cache_enabled();

  standard_inquiry answer = {.type = peripheral_type(port, identify)};
  identify.copy_text(answer.product, identify.model_number, sizeof answer.product);
  // A firmware revision has eight characters. The last four, unless they are blank.
  identify.copy_text(answer.revision, identify.firmware_revision + 2, sizeof answer.revision);
  if (memcmp(answer.revision, "    ", sizeof answer.revision) == 0)
    identify.copy_text(answer.revision, identify.firmware_revision, sizeof answer.revision);
  return_record(request, answer);
}

enum vpd_code : uint8_t {
  vpd_supported_pages = 0x00,
  vpd_serial_number = 0x80,
  vpd_identification = 0x83,
  vpd_ata_information = 0x89,
  vpd_block_limits = 0xB0,
  vpd_characteristics = 0xB1,
  vpd_provisioning = 0xB2,
};

struct vpd_pages {
  uint8_t code[8];
};
struct vpd_name {
  uint8_t code_set = 1;  // binary
  uint8_t type = 3;      // NAA
  uint8_t reserved = 0;
  uint8_t length = 8;
  uint8_t name[8];
  uint8_t rest[16];
};
struct vpd_ata {
  uint8_t reserved_4[4];
  char vendor[8] = "KRV";
  char product[16] = "AHCI TS";
  char revision[4] = "1.0";
  uint8_t signature[20];
  uint8_t command;
  uint8_t reserved_57[3];
  uint8_t identify[sizeof(identify_data)];
};
struct vpd_device {
  be16 rotation_rate;
  uint8_t product_type;
  uint8_t form_factor;
  uint8_t zoned;
  uint8_t rest[55];
};
template <size_t size>
struct vpd_nothing_to_tell {
  uint8_t zeros[size];
};

template <class Body>
struct vpd_page {
  uint8_t type;
  uint8_t code;
  be16 length;
  Body body;
};
static_assert(sizeof(vpd_page<vpd_name>) == 32 && sizeof(vpd_page<vpd_ata>) == 572 &&
              sizeof(vpd_page<vpd_device>) == 64);

class vpd_answer {
 public:
  vpd_answer(AhciPort& port, const identify_data& identify, preq_struct& request)
      : port_(port), identify_(identify), request_(request) {}

  void give() {
    switch (request_.scsi_cdb[2]) {
      case vpd_supported_pages:
        return supported_pages();
      case vpd_serial_number:
        return send(identify_.serial());
      case vpd_identification:
        return identify_.has_wwn() ? identification() : no_such_page();
      case vpd_ata_information:
        return ata_information();
      case vpd_block_limits:
        return send(vpd_nothing_to_tell<60>{});
      case vpd_characteristics:
        return characteristics();
      case vpd_provisioning:
        return send(vpd_nothing_to_tell<4>{});
    }
    no_such_page();
  }

 private:
  template <class Body>
  void send(const Body& body, uint16_t length = sizeof(Body)) {
    return_record(request_, vpd_page<Body>{peripheral_type(port_, identify_), request_.scsi_cdb[2],
                                           length, body});
  }

  void no_such_page() {
    constexpr size_t field_pointer = 16;
    constexpr uint8_t page_code_byte = 2;
    refuse(request_);
    sense_bytes(request_)[field_pointer] = page_code_byte;
  }

  void supported_pages() {
    vpd_pages pages = {};
    uint16_t count = 0;
    for (const vpd_code code :
         {vpd_supported_pages, vpd_serial_number, vpd_identification, vpd_ata_information,
          vpd_block_limits, vpd_characteristics, vpd_provisioning})
      if (code != vpd_identification || identify_.has_wwn()) pages.code[count++] = code;
    send(pages, count);
  }

  void identification() {
    vpd_name name = {};
    identify_.copy_text(name.name, identify_data::wwn, sizeof name.name);
    send(name);
  }

  void ata_information() {
    constexpr size_t bytes_of_packet_device = 452;
    const bool packet = identify_.is_packet_device();
    vpd_ata information = {.command = packet ? ata::identify_packet_device : ata::identify_device};
    memcpy(information.identify, &identify_, packet ? bytes_of_packet_device : sizeof identify_);
    send(information);
  }

  void characteristics() {
    // A host-managed disk tells so only by its signature.
    const auto told = static_cast<zoned_model>(identify_.zoned_field());
    zoned_model& zones = port_.device.zones;
    if (told == zoned_model::host_aware || told == zoned_model::device_managed)
      zones = told;
    else if (zones != zoned_model::host_managed)
      zones = zoned_model::none;
    send(vpd_device{.rotation_rate = identify_.rotation_rate(),
                    .form_factor = identify_.form_factor(),
                    .zoned = static_cast<uint8_t>(identify_.zoned_field() << 4)});
  }

  AhciPort& port_;
  const identify_data& identify_;
  preq_struct& request_;
};

void AhciInquiryFromIdentify(AhciPort& port, const identify_data& identify, preq_struct& request) {
  if (request.scsi_cdb[1] == 0) return AhciStandardInquiry(port, identify, request);
  vpd_answer(port, identify, request).give();
}

// READ CAPACITY

struct capacity_10 {
  be32 last_block;
  be32 block_size;
};

struct capacity_16 {
  be64 last_block;
  be32 block_size;
  uint8_t protection;
  uint8_t physical_block_exponent;
  be16 lowest_aligned_block;
  uint8_t reserved[16];
};
static_assert(sizeof(capacity_16) == 32);

template <class Capacity>
void return_capacity(preq_struct& request, const Capacity& capacity) {
  if (request_buffer(request).size() < sizeof capacity)
    return set_failed(request, SMGR_ERR_OVER_RUN);
  return_record(request, capacity);
}

capacity_10 read_capacity_10_data(const identify_data& identify) {
  return {static_cast<uint32_t>(std::min<uint64_t>(identify.blocks() - 1, UINT32_MAX)),
          identify.block_size()};
}

capacity_16 AhciReadCapacity16Data(const identify_data& identify) {
  const uint32_t in_physical_block = 1u << identify.physical_block_exponent();
  const uint32_t offset = identify.alignment_offset();
  const uint32_t lowest_aligned = offset ? in_physical_block - offset % in_physical_block : 0;
  return {.last_block = identify.blocks() - 1,
          .block_size = identify.block_size(),
          .physical_block_exponent = identify.physical_block_exponent(),
          .lowest_aligned_block = static_cast<uint16_t>(lowest_aligned & 0x3FFF)};
}

// LOG SENSE

struct exceptions_page {
  uint8_t code = informational_exceptions_page;
  uint8_t subpage = 0;
  be16 length = 12;
  be16 parameter = 0;
  uint8_t control = 0;
  uint8_t parameter_length = 8;
  uint8_t asc;
  uint8_t ascq;
  uint8_t rest[14];
};
static_assert(sizeof(exceptions_page) == 24);

void answer_informational_exceptions(const AhciPort& port, preq_struct& request) {
  constexpr exceptions_page failure_predicted = {.asc = 0x5D, .ascq = 0x10};
  const uint16_t verdict = port.answer().lba.high_and_mid();
  const bool failing = verdict == ata::smart_threshold_exceeded;
  const exceptions_page page = failing ? failure_predicted : exceptions_page{};
  copy_answer(request, &page, sizeof page);
  if (failing || verdict == ata::smart_key)
    set_good(request);
  else
    refuse(request);
}

// MODE SENSE

struct mode_header_6 {
  uint8_t length;
  uint8_t medium_type = 0;
  uint8_t device_specific = 0;
  uint8_t descriptor_length = 8;
  be32 blocks = 0;
  be32 block_size = ata::sector_size;
};
struct mode_header_10 {
  be16 length;
  uint8_t flags[4] = {};
  be16 descriptor_length = 8;
  be32 blocks = 0;
  be32 block_size = ata::sector_size;
};
static_assert(sizeof(mode_header_6) == 12 && sizeof(mode_header_10) == 16);

template <uint8_t size>
struct mode_page {
  uint8_t code;
  uint8_t length = size - 2;
  uint8_t flags;
  uint8_t rest[size - 3];
};
using caching_mode_page = mode_page<20>;
using control_mode_page = mode_page<12>;

template <class Header>
void answer_mode_sense(const AhciPort& port, preq_struct& request, const identify_data* identify) {
  uint8_t answer[sizeof(Header) + sizeof(caching_mode_page) + sizeof(control_mode_page)];
  size_t length = sizeof(Header);
  const auto append = [&](const auto& page) {
    memcpy(answer + length, &page, sizeof page);
    length += sizeof page;
  };
  if (asks_for_mode_page(request, caching_page))
    append(caching_mode_page{.code = caching_page,
                             .flags = identify->write_cache_enabled() ? WCE : uint8_t{0}});
  if (asks_for_mode_page(request, control_page))
    append(control_mode_page{.code = control_page,
                             .flags = port.device.descriptor_sense ? D_SENSE : uint8_t{0}});
  const Header header = {.length = static_cast<uint8_t>(length - sizeof(Header::length))};
  memcpy(answer, &header, sizeof header);
  AhciReturnData(request, answer, length);
}

[[gnu::noinline]] void complete_other_command(AhciPort& port, const AhciSlot& slot) {
  constexpr uint8_t CK_COND = 0x20;
  preq_struct& request = *slot.request;
  if (slot.step == slot_step::request_sense)
    return set_packet_error(request, slot.own_data<packet_sense>());
  if (slot.header_flags & hba::header_packet) return set_good(request);

  const auto& identify = slot.own_data<identify_data>();
  switch (request.scsi_cdb[0]) {
    case SCSI_SYNC_CACHE_10:
    case SCSI_SYNC_CACHE_16:
      port.device.unflushed = false;
      break;
    case SCSI_MODE_SELECT_6:
      port.device.cache_off = slot.table->fis.features == ata::disable_write_cache;
      break;
    case SCSI_INQUIRY:
      return AhciInquiryFromIdentify(port, identify, request);
    case SCSI_MODE_SENSE_6:
    case SCSI_MODE_SENSE_10:
      port.device.cache_off = !identify.write_cache_enabled();
      return AhciModeSense(port, request, &identify);
    case SCSI_RD_CAPACITY_10:
      return return_capacity(request, read_capacity_10_data(identify));
    case SCSI_SRV_ACTION_IN:
      return return_capacity(request, AhciReadCapacity16Data(identify));
    case SCSI_LOG_SENSE:
      return answer_informational_exceptions(port, request);
    case SCSI_ATA_PASSTHRU_12:
    case SCSI_ATA_PASSTHRU_16:
      if (request.scsi_cdb[2] & CK_COND)
        return AhciAtaReturnSense(request, port, slot.prd_count != 0);
      break;
  }
  set_good(request);
}

}  // namespace

void AhciCompleteSlot(AhciPort& port, const AhciSlot& slot) {
  if (slot.blocks == 0) return complete_other_command(port, slot);
  if (slot.writes) port.device.unflushed = true;
  set_good(*slot.request);
}

bool asks_for_mode_page(const preq_struct& request, sat_mode_page page) {
  const uint8_t asked = request.scsi_cdb[2] & all_mode_pages;
  return asked == page || asked == all_mode_pages;
}

void AhciModeSense(const AhciPort& port, preq_struct& request, const identify_data* identify) {
  if (request.scsi_cdb[0] == SCSI_MODE_SENSE_6)
    answer_mode_sense<mode_header_6>(port, request, identify);
  else
    answer_mode_sense<mode_header_10>(port, request, identify);
}

void answer_supported_log_pages(preq_struct& request) {
  constexpr uint8_t page[260] = {supported_log_pages, 0, 0, 1, informational_exceptions_page};
  copy_answer(request, page, sizeof page);
  set_good(request);
}

void note_host_managed_zones(AhciPort& port) {
  debug_printf(0, "ATA device with Host Managed Zone detected on Port %s\n", port.name);
  port.device.zones = zoned_model::host_managed;
}
