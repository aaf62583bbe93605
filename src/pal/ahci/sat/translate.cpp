#include "src/pal/ahci/sat/translate.h"

#include <algorithm>
#include <cstring>

#include "src/cli/print/debug_print.h"
#include "src/core/read_write_cdb.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/ahci/sat/buffers.h"
#include "src/pal/ahci/sat/responses.h"
#include "src/pal/ahci/sat/status.h"

namespace {

constinit std::atomic<uint32_t> refused_pass_throughs;

// Keeps the PRDT that the slot has been given. True, as builders answer when they have a command.
bool set_command(AhciSlot& slot, const ata::command& command, uint16_t header_flags = 0) {
  ata::fill_fis(slot.table->fis, command);
  slot.header_flags = header_flags;
  slot.queued = false;
  return true;
}

bool set_command_without_data(AhciSlot& slot, const ata::command& command,
                              uint16_t header_flags = 0) {
  slot.prd_count = 0;
  return set_command(slot, command, header_flags);
}

void point_at_own_data(AhciSlot& slot, uint32_t length) {
  slot.table->prdt[0] = {
      .address = slot.table_address + hba::own_data_offset, .reserved = 0, .last_byte = length - 1};
  slot.prd_count = 1;
}

bool set_command_with_own_data(AhciSlot& slot, const ata::command& command,
                               uint16_t header_flags = 0) {
  point_at_own_data(slot, ata::sector_size);
  return set_command(slot, command, header_flags);
}

bool answer_good(preq_struct& request) {
  set_good(request);
  return false;
}

bool is_internal(const preq_struct& request) {
  return request.code.originator_code == ORIG_INTERNAL_COMMAND;
}

bool all_zero(const uint8_t* bytes, size_t count) {
  return std::all_of(bytes, bytes + count, [](uint8_t byte) { return byte == 0; });
}

// Blocks

bool verifies_its_write(const preq_struct& request) {
  return request.scsi_cdb[0] == SCSI_WR_VERIFY_10 || request.scsi_cdb[0] == SCSI_WR_VERIFY_16;
}

bool lba_fits(uint64_t lba) { return lba >> 48 == 0; }
bool range_fits(uint64_t lba, uint32_t blocks) {
  return lba_fits(lba) && blocks != 0 && blocks <= UINT16_MAX;
}

std::span<uint8_t> staged_data(const AhciSlot& slot) {
  return {slot.own_data<uint8_t[hba::own_data_size]>(), slot.staged_bytes};
}

// A list with odd addresses or lengths goes through the table, a few blocks at a time. That is
// slow, but the stack takes a refusal for the drive's fault and would fail it. For a read, the copy
// finds out that all the memory is there.
[[gnu::cold, gnu::noinline]] uint64_t stage(AhciSlot& slot, const preq_struct& request,
                                            uint64_t offset, uint64_t left, uint32_t block_size) {
  const uint32_t room = hba::own_data_size / block_size * block_size;
  if (room == 0 || list_length(request) < offset + left) return 0;
  slot.staged_bytes = static_cast<uint32_t>(std::min<uint64_t>(left, room));
  point_at_own_data(slot, slot.staged_bytes);
  return copy_list_data(request, offset, staged_data(slot), list_copy::from_list)
             ? slot.staged_bytes
             : 0;
}

// As many of the blocks that are left as the PRDT has room for.
[[gnu::always_inline]] inline bool build_piece(const AhciPort& port, preq_struct& request,
                                               AhciSlot& slot) {
  const uint32_t block_size = port.device.block_size;
  const uint64_t offset = uint64_t{slot.blocks_built} * block_size;
  const uint64_t left = uint64_t{slot.blocks} * block_size - offset;
  uint64_t bytes = AhciBuildPrdt(slot, request, offset, left, block_size);
  if (bytes == 0) bytes = stage(slot, request, offset, left, block_size);
  if (bytes == 0) return refuse(request);

  const auto blocks = static_cast<uint16_t>(bytes / block_size);
  const bool writes = slot.writes;
  ata::command command = {.lba = slot.first_block + slot.blocks_built, .device = ata::device_lba};
  if (port.device.queues_commands) {
    command.opcode = writes ? ata::write_fpdma_queued : ata::read_fpdma_queued;
    command.features = blocks;
    command.count = static_cast<uint16_t>(slot.number << 3);  // the tag
  } else {
    command.opcode = writes ? ata::write_dma_ext : ata::read_dma_ext;
    command.count = blocks;
  }
  set_command(slot, command, writes ? hba::header_write : 0);
  slot.queued = port.device.queues_commands;
  slot.blocks_built += blocks;
  const bool goes_on = slot.blocks_built < slot.blocks || (writes && verifies_its_write(request));
  slot.step = goes_on ? slot_step::piece : slot_step::last;
  return true;
}

bool build_read_or_write(const AhciPort& port, preq_struct& request, AhciSlot& slot) {
  constexpr uint8_t FUA = 0x08;
  slot.writes = !is_drive_read(request);
  slot.first_block = cdb_lba(request);
  slot.blocks = cdb_blocks(request);
  if (request.scsi_cdb[1] & FUA || !range_fits(slot.first_block, slot.blocks))
    return refuse(request);
  return build_piece(port, request, slot);
}

bool build_verify(preq_struct& request, AhciSlot& slot) {
  if (!range_fits(cdb_lba(request), cdb_blocks(request))) return refuse(request);
  return set_command_without_data(slot, {.opcode = ata::read_verify_ext,
                                         .count = static_cast<uint16_t>(cdb_blocks(request)),
                                         .lba = cdb_lba(request),
                                         .device = ata::device_lba});
}

constexpr uint8_t service_action_mask = 0x1F;

bool AhciBuildWriteUncorrectable(preq_struct& request, AhciSlot& slot) {
  constexpr uint8_t COR_DIS = 0x80, WR_UNCOR = 0x40, PBLOCK = 0x20, write_long_16 = 0x11;
  constexpr uint8_t flagged = 0xAA, pseudo = 0x55;
  const uint8_t flags = request.scsi_cdb[1];
  if (has_long_cdb(request) && (flags & service_action_mask) != write_long_16)
    return refuse(request);
  if ((flags & (WR_UNCOR | PBLOCK)) != WR_UNCOR || cdb_blocks(request) != 0 ||
      !lba_fits(cdb_lba(request)))
    return refuse(request);
  return set_command_without_data(slot, {.opcode = ata::write_uncorrectable_ext,
                                         .features = flags & COR_DIS ? flagged : pseudo,
                                         .count = 1,
                                         .lba = cdb_lba(request),
                                         .device = ata::device_lba});
}

// Questions about the drive

bool AhciIssueIdentify(const AhciPort& port, AhciSlot& slot) {
  constexpr uint8_t obsolete_device_bit = 0x20;
  return set_command_with_own_data(
      slot, {.opcode = port.device.packet ? ata::identify_packet_device : ata::identify_device,
             .device = obsolete_device_bit});
}

void AhciReadNcqErrorLog(const AhciPort& port, AhciSlot& slot) {
  set_command_with_own_data(
      slot, {.opcode = port.device.reads_logs_by_dma ? ata::read_log_dma_ext : ata::read_log_ext,
             .count = 1,
             .lba = ata::queue_error_log::address});
}

// Only for the capacity of the whole drive: without an LBA, and without PMI.
bool is_plain_read_capacity(const preq_struct& request) {
  constexpr uint8_t read_capacity_16 = 0x10, PMI = 0x01;
  const uint8_t* const cdb = request.scsi_cdb;
  if (!has_long_cdb(request)) return all_zero(&cdb[2], 4) && !(cdb[8] & PMI);
  return (cdb[1] & service_action_mask) == read_capacity_16 && all_zero(&cdb[2], 8) &&
         !(cdb[14] & PMI);
}

bool build_mode_sense(const AhciPort& port, preq_struct& request, AhciSlot& slot) {
  constexpr uint8_t DBD = 0x08;
  if (request.scsi_cdb[1] & DBD) return refuse(request);
  if (asks_for_mode_page(request, caching_page)) return AhciIssueIdentify(port, slot);
  AhciModeSense(port, request, nullptr);
  return false;
}

bool build_set_features(AhciSlot& slot, ata::feature feature) {
  return set_command_without_data(slot, {.opcode = ata::set_features, .features = feature});
}

// After a header of 4 bytes and one block descriptor.
struct mode_parameters {
  uint8_t data_length;
  uint8_t medium_type;
  uint8_t rest_of_header_and_descriptor[10];
  uint8_t page;
  uint8_t page_length;
  uint8_t flags;
};
static_assert(sizeof(mode_parameters) == 15);

bool AhciModeSelect(AhciPort& port, preq_struct& request, AhciSlot& slot) {
  constexpr uint8_t PF = 0x10;
  const std::span<const uint8_t> data = request_buffer(request);
  mode_parameters parameters;
  if (!(request.scsi_cdb[1] & PF) || request.scsi_cdb[4] < sizeof parameters ||
      data.size() < sizeof parameters)
    return refuse(request);
  memcpy(&parameters, data.data(), sizeof parameters);
  if (parameters.medium_type != 0) return refuse(request);

  switch (parameters.page) {
    case caching_page:
      return build_set_features(
          slot, parameters.flags & WCE ? ata::enable_write_cache : ata::disable_write_cache);
    case control_page:
      port.device.descriptor_sense = parameters.flags & D_SENSE;
      return answer_good(request);
  }
  debug_printf(0, "Received unsupported Mode Select page %x\n", parameters.page);
  return refuse(request);
}

bool build_log_sense(preq_struct& request, AhciSlot& slot) {
  constexpr uint8_t cumulative_values = 0x40;
  switch (request.scsi_cdb[2]) {
    case cumulative_values | supported_log_pages:
      answer_supported_log_pages(request);
      return false;
    case cumulative_values | informational_exceptions_page:
      return set_command_without_data(
          slot,
          {.opcode = ata::smart, .features = ata::smart_return_status, .lba = ata::smart_key << 8});
  }
  return refuse(request);
}

// Firmware

enum write_buffer_mode : uint8_t {
  download_whole = 0x05,
  download_in_parts = 0x07,
  download_for_later = 0x0E,
  activate_downloaded = 0x0F,
};

// The subcommand of DOWNLOAD MICROCODE; 0: the drive has none for this mode.
uint8_t microcode_subcommand(uint8_t mode, uint32_t support_flags) {
  switch (mode) {
    case download_whole:
      return 0x07;
    case download_in_parts:
      return 0x03;
    case download_for_later:
      return support_flags & support_write_buffer_mode_e ? 0x0E : 0;
    case activate_downloaded:
      return 0x0F;
  }
  return 0;
}

uint32_t be24_at(const uint8_t* bytes) { return bytes[0] << 16 | from_bytes<be16>(bytes + 1); }

bool HandleATADownloadMicrocode(preq_struct& request, AhciSlot& slot) {
  const uint8_t* const cdb = request.scsi_cdb;
  const uint8_t mode = cdb[1] & 0x1F;
  const uint8_t buffer_id = cdb[2];
  const uint32_t offset =
      mode == download_in_parts || mode == download_for_later ? be24_at(&cdb[3]) : 0;
  const uint32_t length = be24_at(&cdb[6]);
  if (buffer_id != 0 || length % ata::sector_size != 0) {
    debug_printf(0, "HandleATADownloadMicrocode: Error: buff_id[0x%x] len[0x%x]\n", buffer_id,
                 length);
    return refuse(request);
  }
  const uint32_t support_flags = drive_params[request.actual_drive].support_flags;
  const uint8_t subcommand = microcode_subcommand(mode, support_flags);
  if (subcommand == 0) {
    debug_printf(0, "HandleATADownloadMicrocode: Not supported.  Mode[0x%x], support_flags[0x%x]\n",
                 mode, support_flags);
    return refuse(request);
  }
  if (offset % ata::sector_size != 0) {
    debug_printf(0, "HandleATADownloadMicrocode: Invalid buffer offset [0x%x]\n", offset);
    return refuse(request);
  }
  const uint32_t sectors = length / ata::sector_size;
  if (offset == 0) {
    debug_printf(0, "ATA DL Microcode: drive[%d] mode[%x] offset[%x] nsect[%x]\n",
                 request.actual_drive, mode, offset, sectors);
  }
  ata::command command = {.opcode = ata::download_microcode, .features = subcommand};
  if (mode == activate_downloaded) return set_command_without_data(slot, command);

  if (!build_whole_prdt(slot, request, length)) {
    debug_printf(0, "SubmitATADownloadMicrocode: Unable to create PRDT entry.\n");
    return refuse(request);
  }
  // The count goes on in LBA low; the offset is in LBA mid and high.
  command.count = sectors & 0xFF;
  command.lba = sectors >> 8 | offset / ata::sector_size << 8;
  return set_command(slot, command, hba::header_write);
}

// Commands that the caller has made for the drive

enum pass_through_protocol : uint8_t { no_data = 3, pio_in = 4, pio_out = 5 };
enum pass_through_flag : uint8_t {
  T_LENGTH = 0x03,
  length_in_count = 0x02,
  BYT_BLOK = 0x04,
  T_DIR = 0x08,
};

struct pass_through_16 {
  uint8_t opcode;
  uint8_t protocol_byte;
  uint8_t flags;
  be16 features;
  be16 count;
  uint8_t lba[3][2];  // low, mid and high, each after its extension
  uint8_t device;
  uint8_t command;
  uint8_t control;

  uint8_t multiple_count() const { return protocol_byte >> 5; }
  uint8_t protocol() const { return protocol_byte >> 1 & 0xF; }
  ata::command for_drive() const {
    const ata::lba_registers registers = {.low = {lba[0][1], lba[1][1], lba[2][1]},
                                          .high = {lba[0][0], lba[1][0], lba[2][0]}};
    return {command, features, count, registers.value(), device};
  }
};
static_assert(sizeof(pass_through_16) == 16);

struct pass_through_12 {
  uint8_t opcode;
  uint8_t protocol_byte;
  uint8_t flags;
  uint8_t features;
  uint8_t count;
  uint8_t lba[3];
  uint8_t device;
  uint8_t command;

  ata::command for_drive() const {
    const ata::lba_registers registers = {.low = {lba[0], lba[1], lba[2]}};
    return {command, features, count, registers.value(), device};
  }
};

// The numbers are those of the message.
enum class pass_through_fault : uint8_t { list, direction, protocol, length_field, data_out };

bool refuse_pass_through(preq_struct& request, pass_through_fault fault) {
  constexpr uint32_t most_messages = 10;
  const uint32_t number = ++refused_pass_throughs;
  if (number <= most_messages) {
    debug_printf(
        0, "Unable to submit ATA Passthru16 (0x85). Byte1=0x%x Byte2=0x%x. Reason=%d Num=%d\n",
        request.scsi_cdb[1], request.scsi_cdb[2], static_cast<uint32_t>(fault), number);
  }
  if (number == most_messages) {
    debug_printf(
        0, "Reached failure limit.  Turning off future messages about ATA Passthru failures...\n");
  }
  return refuse(request);
}

// Of the commands without data, those with which tools watch over a drive: whether it is awake,
// whether it expects to fail, and the start and the end of its self-tests.
bool is_check_of_drive(uint8_t protocol_byte, const ata::command& command) {
  if (protocol_byte != no_data << 1) return false;
  return command.opcode == ata::check_power_mode ||
         (command.opcode == ata::smart && (command.features == ata::smart_return_status ||
                                           command.features == ata::smart_execute_off_line));
}

bool AhciBuildAtaPassThrough(preq_struct& request, AhciSlot& slot) {
  using enum pass_through_fault;
  const auto cdb = from_bytes<pass_through_16>(request.scsi_cdb);
  if (is_check_of_drive(cdb.protocol_byte, cdb.for_drive()))
    return set_command_without_data(slot, cdb.for_drive());
  if (cdb.multiple_count() || !(cdb.flags & T_DIR)) return refuse_pass_through(request, direction);
  if (cdb.protocol() != pio_in && cdb.protocol() != pio_out)
    return refuse_pass_through(request, protocol);
  if ((cdb.flags & T_LENGTH) != length_in_count) return refuse_pass_through(request, length_field);
  if (cdb.protocol() == pio_out) return refuse_pass_through(request, data_out);
  if (!build_whole_prdt(slot, request, list_length(request)))
    return refuse_pass_through(request, list);

  const bool in_blocks = cdb.flags & BYT_BLOK;
  const uint32_t expected = (cdb.count & 0xFF) * (in_blocks ? ata::sector_size : 1);
  if (cdb.command != ata::smart && expected != request.transfer.bytes_to_transfer) {
    debug_printf(0, "ATA PASSTHRU mismatch! cmd=%02X req=%d sg=%d BLK=%d\n", cdb.command, expected,
                 request.transfer.bytes_to_transfer, uint32_t{in_blocks});
  }
  return set_command(slot, cdb.for_drive());
}

bool build_short_pass_through(preq_struct& request, AhciSlot& slot) {
  constexpr uint8_t count_of_blocks = length_in_count | BYT_BLOK;
  const auto cdb = from_bytes<pass_through_12>(request.scsi_cdb);
  if (is_check_of_drive(cdb.protocol_byte, cdb.for_drive()))
    return set_command_without_data(slot, cdb.for_drive());
  const bool reads = cdb.protocol_byte == pio_in << 1 && (cdb.flags & ~T_DIR) == count_of_blocks;
  const bool writes = cdb.protocol_byte == pio_out << 1 && cdb.flags == count_of_blocks;
  if (!(reads || writes) || !build_whole_prdt(slot, request, list_length(request)))
    return refuse(request);
  return set_command(slot, cdb.for_drive(), writes ? hba::header_write : 0);
}

// The byte count limit stands in LBA mid and high.
ata::command packet_command(uint32_t bytes) {
  constexpr uint16_t by_dma = 0x01;
  return {.opcode = ata::packet,
          .features = bytes ? by_dma : uint16_t{0},
          .lba = (bytes & 0xFFFF) << 8};
}

bool AhciBuildAtapiCommand(preq_struct& request, AhciSlot& slot) {
  memcpy(slot.table->packet, request.scsi_cdb, sizeof slot.table->packet);
  const uint64_t length = list_length(request);
  if (length == 0) return set_command_without_data(slot, packet_command(0), hba::header_packet);
  if (!build_whole_prdt(slot, request, length)) return refuse(request);
  const bool writes = request.transfer.flags & transfer_to_drive;
  return set_command(slot, packet_command(request.transfer.bytes_to_transfer),
                     hba::header_packet | (writes ? hba::header_write : 0));
}

// All but reads and writes.
bool AhciTranslateScsi(AhciPort& port, preq_struct& request, AhciSlot& slot) {
  switch (request.scsi_cdb[0]) {
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_16:
      return build_verify(request, slot);
    case SCSI_WR_LONG_10:
    case SCSI_SRV_ACTION_OUT:
      return AhciBuildWriteUncorrectable(request, slot);
    case SCSI_SYNC_CACHE_10:
    case SCSI_SYNC_CACHE_16:
      return set_command_without_data(slot, {.opcode = ata::flush_cache_ext});
    case SCSI_TEST_UNIT_READY:
      return set_command_without_data(slot, {.opcode = ata::check_power_mode});
    case SCSI_REQ_SENSE:
      return is_internal(request) ? answer_good(request) : refuse(request);
    case SCSI_START_UNIT:
      return answer_good(request);
    case SCSI_INQUIRY:
      return AhciIssueIdentify(port, slot);
    case SCSI_RD_CAPACITY_10:
    case SCSI_SRV_ACTION_IN:
      return is_plain_read_capacity(request) ? AhciIssueIdentify(port, slot) : refuse(request);
    case SCSI_MODE_SENSE_6:
    case SCSI_MODE_SENSE_10:
      return build_mode_sense(port, request, slot);
    case SCSI_MODE_SELECT_6:
      return AhciModeSelect(port, request, slot);
    case SCSI_LOG_SENSE:
      return build_log_sense(request, slot);
    case SCSI_WR_BUFFER:
      return HandleATADownloadMicrocode(request, slot);
    case SCSI_ATA_PASSTHRU_16:
      return AhciBuildAtaPassThrough(request, slot);
    case SCSI_ATA_PASSTHRU_12:
      return build_short_pass_through(request, slot);
  }
  return refuse(request);
}

[[gnu::noinline]] bool build_other_command(AhciPort& port, preq_struct& request, AhciSlot& slot) {
  slot.step = slot_step::last;
  slot.blocks = 0;
  // The stack learns of every device in the same way, from what it says to IDENTIFY.
  const bool own_inquiry = request.scsi_cdb[0] == SCSI_INQUIRY && is_internal(request);
  if (port.device.packet && !own_inquiry) return AhciBuildAtapiCommand(request, slot);
  return AhciTranslateScsi(port, request, slot);
}

}  // namespace

bool build_first_command(AhciPort& port, preq_struct& request, AhciSlot& slot) {
  slot.blocks_built = slot.staged_bytes = 0;
  if (!port.device.packet &&
      (is_drive_read(request) || is_drive_write(request) || verifies_its_write(request))) {
    return build_read_or_write(port, request, slot);
  }
  return build_other_command(port, request, slot);
}

void deliver_staged_data(const AhciPort& port, AhciSlot& slot) {
  if (slot.staged_bytes == 0) return;
  const uint64_t end = uint64_t{slot.blocks_built} * port.device.block_size;
  if (!slot.writes)
    copy_list_data(*slot.request, end - slot.staged_bytes, staged_data(slot), list_copy::to_list);
  slot.staged_bytes = 0;
}

bool build_next_command(const AhciPort& port, AhciSlot& slot) {
  preq_struct& request = *slot.request;
  if (slot.blocks_built < slot.blocks) return build_piece(port, request, slot);
  slot.step = slot_step::last;
  return build_verify(request, slot);
}

void take_out_of_queue(AhciSlot& slot) {
  const ata::command_fis& queued = slot.table->fis;
  const auto blocks = static_cast<uint16_t>(queued.features | queued.features_high << 8);
  set_command(slot,
              {.opcode = slot.writes ? ata::write_dma_ext : ata::read_dma_ext,
               .count = blocks,
               .lba = queued.lba.value(),
               .device = ata::device_lba},
              slot.header_flags);
}

void build_request_sense(AhciSlot& slot) {
  constexpr uint8_t allocation_length = 64;
  constexpr uint8_t cdb[sizeof slot.table->packet] = {SCSI_REQ_SENSE, 0, 0, 0, allocation_length};
  memcpy(slot.table->packet, cdb, sizeof cdb);
  slot.own_data<packet_sense>() = {};
  slot.step = slot_step::request_sense;
  set_command_with_own_data(slot, packet_command(allocation_length), hba::header_packet);
}

void build_recovery_command(const AhciPort& port, AhciSlot& slot) {
  if (port.recovery == port_recovery::read_log)
    AhciReadNcqErrorLog(port, slot);
  else if (port.recovery == port_recovery::identify)
    AhciIssueIdentify(port, slot);
  else
    build_set_features(slot, ata::disable_write_cache);
}
