#include "src/core/internal/internal_cdb.h"

#include <algorithm>
#include <cstring>

#include "src/base/block.h"
#include "src/base/byte_order.h"
#include "src/core/internal/internal_command.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/device_table.h"
#include "src/scsi_targets/controller/scsi_opcodes.h"
#include "src/tasks/runtime/lockup.h"

namespace {

constexpr lockup_place unknown_opcode = {"__internal_command", "internal", 1625};

constexpr uint8_t serial_number_page = 0x80;
constexpr uint8_t service_action_mask = 0x1F;

enum service_action : uint8_t {
  action_overwrite = 0x01,  // SANITIZE
  action_report_opcodes = 0x0C,
  action_read_capacity_16 = 0x10,
  action_get_lba_status = 0x11,
  action_write_long_16 = 0x11,
};

// Byte 1 of WRITE LONG: a SATA drive can only mark the block as uncorrectable.
constexpr uint8_t mark_uncorrectable = 0xC0;

// Builds one pass of a command.
class cdb_builder {
 public:
  cdb_builder(const internal_command_desc& command, uint32_t length)
      : command_(command),
        request_(*command.physical),
        transfer_(request_.transfer),
        cdb_(request_.scsi_cdb),
        options_(command.options),
        length_(length) {}

  bool build() {
    if (request_.p_request_type == platform_SMP && command_.opcode == SMP_REQUEST_OPCODE) {
      build_smp_request();
    } else {
      if (request_.p_request_type != platform_adapter) start_scsi_command();
      if (!fill_fields()) return false;
    }
    transfer_.bytes_to_transfer = 0;
    for (uint32_t i = 0; i < transfer_.sg_count; i++) {
      transfer_.bytes_to_transfer += transfer_.sg[i].length;
    }
    return true;
  }

 private:
  void put16(uint32_t at, uint32_t value) {
    to_bytes<be16>(&cdb_[at], static_cast<uint16_t>(value));
  }
  void put32(uint32_t at, uint64_t value) {
    to_bytes<be32>(&cdb_[at], static_cast<uint32_t>(value));
  }
  void put64(uint32_t at, uint64_t value) { to_bytes<be64>(&cdb_[at], value); }

  void add_element(const void* address, uint32_t length) {
    transfer_.sg[transfer_.sg_count++] = {reinterpret_cast<uint64_t>(address), length, 0};
  }
  void use_buffer(uint32_t length) {
    transfer_.sg_count = 0;
    if (length != 0) add_element(command_.buffer, length);
  }
  void move_no_data() {
    transfer_.sg_count = 0;
    transfer_.flags = 0;
  }

  bool device_is(device_type type) const { return pal_device(command_.drive).DeviceType == type; }
  uint32_t blocks_of(uint32_t bytes) const {
    const uint8_t shift = drive_params[command_.drive].logical_block_size_shift_factor;
    return shift != 0 ? bytes >> shift : bytes / block_size;
  }

  void build_smp_request() {
    constexpr uint8_t read_gpio_register = 0x02;
    constexpr uint8_t write_gpio_register = 0x82;
    const auto* frame = static_cast<const uint8_t*>(command_.buffer);
    if (frame && frame[1] == read_gpio_register) request_.cdb_length = 8;
    if (frame && frame[1] == write_gpio_register) request_.cdb_length = 16;
    cdb_[0] = SMP_REQUEST_OPCODE;
    transfer_.flags = transfer_from_drive;
    if (!(options_ & option_smp_two_buffers)) return use_buffer(length_);
    transfer_.sg_count = 0;
    add_element(frame, request_.cdb_length);
    add_element(frame + smp_response_offset, length_);
  }

  void start_scsi_command() {
    const bool callers_opcode = command_.opcode == SCSI_KR_SEP_PASS_THRU_10 &&
                                (cdb_[0] == SCSI_BMIC_DATA_IN || cdb_[0] == SCSI_BMIC_DATA_OUT);
    if (!callers_opcode) cdb_[0] = command_.opcode;
    const scsi_opcode& row = scsi_opcode_table[command_.opcode];
    if (row.cdb_length != 0) request_.cdb_length = row.cdb_length;
    transfer_.flags = 0;
    if (row.flags & scsi_data_in) transfer_.flags |= transfer_from_drive;
    if (row.flags & scsi_data_out) transfer_.flags |= transfer_to_drive;
    use_buffer(length_);
  }

  void address_blocks(uint32_t blocks) {
    if (request_.cdb_length == 16) {
      put64(2, command_.lba);
      put32(10, blocks);
    } else {
      put32(2, command_.lba);
      put16(7, blocks);
    }
  }

  // The second element isn't the drive's: the completion moves the data there.
  void xor_into_parity_buffer() {
    const uint32_t flags = (uint32_t{command_.dma_field} << dma_field_shift & dma_field_mask) |
                           (dma_flag_template & ~dma_field_mask);
    transfer_.sg[1] = {reinterpret_cast<uint64_t>(request_.parity_buffer_address), length_, flags};
    transfer_.flags = transfer_from_drive | transfer_own_buffer;
    transfer_.datum_staging_buffer_index = nullptr;
    request_.xor_multiply_count = 1;
  }

  void fill_write() {
    const uint32_t copies = options_ & option_repeat_mask;
    if (copies == 0) return address_blocks(blocks_of(length_));
    const bool pairs = options_ & option_second_buffer;
    transfer_.sg_count = 0;
    for (uint32_t i = 0; i < copies; i++) {
      if (pairs) add_element(command_.second_buffer, command_.second_length);
      add_element(command_.buffer, length_);
    }
    address_blocks(copies * blocks_of(length_ + (pairs ? command_.second_length : 0)));
  }

  void fill_inquiry() {
    constexpr uint8_t vital_product_data = 0x01;
    if (options_ != 0) {
      cdb_[1] = vital_product_data;
      cdb_[2] = options_ == option_supported_pages ? 0 : options_;
    }
    put16(3, length_);
  }

  // The buffer holds what MODE SENSE(6) has read: a header, one block descriptor, one page.
  void fill_mode_select() {
    constexpr uint8_t page_format = 0x10;
    constexpr uint8_t page_savable = 0x80;
    constexpr uint8_t subpage_format = 0x40;
    constexpr uint32_t page_offset = 12;
    auto* const data = static_cast<uint8_t*>(command_.buffer);
    uint8_t* const page = data + page_offset;
    memset(data, 0, 9);  // up to the descriptor's block length
    data[3] = 8;         // the descriptor's size
    page[0] &= ~page_savable;
    const uint32_t page_size =
        page[0] & subpage_format ? from_bytes<be16>(&page[2]) + 4 : page[1] + 2;
    const uint32_t length = std::min({page_offset + page_size, length_, uint32_t{UINT8_MAX}});
    use_buffer(length);
    cdb_[1] = options_ + page_format;
    cdb_[4] = static_cast<uint8_t>(length);
  }

  void fill_write_long_10() {
    put32(2, command_.lba);
    if (length_ == 0) cdb_[1] = options_;
    if (device_is(device_SATA)) {
      cdb_[1] |= mark_uncorrectable;
    } else {
      put16(7, length_);
    }
  }

  void fill_service_action_out() {
    cdb_[1] = options_;
    put64(2, command_.lba);
    if ((options_ & action_write_long_16) == action_write_long_16 && device_is(device_SATA)) {
      cdb_[1] |= mark_uncorrectable;
    } else {
      put16(12, length_);
    }
  }

  void fill_service_action_in() {
    if (options_ == action_read_capacity_16) {
      cdb_[1] = options_;
      put32(10, length_);
    } else if (options_ == action_get_lba_status) {
      cdb_[1] = options_;
      put64(2, command_.lba);
      put16(12, length_);
    }
  }

  void set_ata_direction() {
    constexpr uint8_t from_device = 0x08;
    if (length_ == 0) return move_no_data();
    transfer_.flags = cdb_[2] & from_device ? transfer_from_drive : transfer_to_drive;
  }

  void fill_security_protocol_in() {
    constexpr uint8_t length_in_blocks = 0x80;
    transfer_.flags = transfer_from_drive;
    cdb_[1] = options_;
    put16(2, 1);
    cdb_[4] = length_in_blocks;
    put32(6, length_ / block_size);
  }

  bool fill_fields();

  const internal_command_desc& command_;
  preq_struct& request_;
  physical_transfer& transfer_;
  uint8_t* const cdb_;
  const uint8_t options_;
  const uint32_t length_;
};

bool cdb_builder::fill_fields() {
  switch (command_.opcode) {
    case SCSI_TEST_UNIT_READY:
    case SCSI_REZERO_UNIT:
      break;
    case SCSI_REQ_SENSE:
      cdb_[4] = static_cast<uint8_t>(std::min<uint32_t>(length_, fixed_sense_length));
      use_buffer(cdb_[4]);
      break;
    case SCSI_REASSIGN_BLOCKS:
      cdb_[1] = options_;
      break;
    case SCSI_INQUIRY:
      fill_inquiry();
      break;
    case SCSI_MODE_SELECT_6:
      fill_mode_select();
      break;
    case SCSI_MODE_SENSE_6:
      cdb_[2] = options_;
      cdb_[3] = command_.subpage_code;
      cdb_[4] = static_cast<uint8_t>(length_);
      break;
    case SCSI_MODE_SENSE_10:
      cdb_[2] = options_;
      cdb_[3] = command_.subpage_code;
      put16(7, length_);
      break;
    case SCSI_START_UNIT:
      cdb_[1] = options_ & option_immediate ? 1 : 0;
      cdb_[4] = options_ & option_start;
      break;
    case SCSI_RCV_DIAG_RESULTS:
      cdb_[1] = 0x01;  // the page code is valid
      cdb_[2] = options_;
      put16(3, length_);
      break;
    case SCSI_SEND_DIAG:
      cdb_[1] = options_ & ~option_keep_request_type;
      put16(3, length_);
      break;
    case SCSI_RD_CAPACITY_10:
      cdb_[8] = options_ == 0;  // partial medium indicator
      break;
    case SCSI_BMIC_DATA_IN:
    case SCSI_BMIC_DATA_OUT:
      cdb_[1] = options_;
      cdb_[6] = command_.cdb_byte6;
      put16(7, length_);
      break;
    case SCSI_READ_10:
    case SCSI_READ_16:
      address_blocks(blocks_of(length_));
      if (options_ & option_read_xor) xor_into_parity_buffer();
      break;
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
      fill_write();
      break;
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_16:
      move_no_data();
      address_blocks(blocks_of(length_));
      break;
    case SCSI_SYNC_CACHE_10:
    case SCSI_SYNC_CACHE_16:
      move_no_data();
      cdb_[1] = options_;
      address_blocks(blocks_of(length_));
      break;
    case SCSI_RD_DEFECTS_10:
      cdb_[2] = 0x1D;  // the primary and the grown list, by physical sector
      put16(7, length_);
      break;
    case SCSI_WR_BUFFER:
    case SCSI_RD_BUFFER:
      cdb_[1] = options_;
      if (device_is(device_SES)) put32(2, command_.lba);
      put16(7, length_);
      break;
    case SCSI_RD_LONG_10:
      put32(2, command_.lba);
      put16(7, length_);
      break;
    case SCSI_WR_LONG_10:
      fill_write_long_10();
      break;
    case SCSI_SANITIZE:
      cdb_[1] = options_;
      put16(7, length_);
      if ((options_ & service_action_mask) == action_overwrite) transfer_.flags = transfer_to_drive;
      break;
    case SCSI_LOG_SELECT:
      cdb_[1] = 0x01;  // save the parameters
      [[fallthrough]];
    case SCSI_LOG_SENSE:
      cdb_[2] = options_;
      put16(7, length_);
      break;
    case SCSI_ATA_PASSTHRU_16:
    case SCSI_ATA_PASSTHRU_12:
      set_ata_direction();
      break;
    case SCSI_REPORT_ZONES:
      cdb_[1] = options_;
      put64(2, command_.lba);
      put32(10, length_);
      cdb_[14] = command_.subpage_code;  // which zones
      break;
    case SCSI_SRV_ACTION_IN:
      fill_service_action_in();
      break;
    case SCSI_SRV_ACTION_OUT:
      fill_service_action_out();
      break;
    case SCSI_REPORT_LUNS:
      put32(6, length_);
      break;
    case SCSI_SECURITY_IN:
      fill_security_protocol_in();
      break;
    case SCSI_MAINT_IN:
      if ((options_ & 0x30) != option_report_opcodes) return false;
      cdb_[1] = action_report_opcodes;
      put32(6, length_);
      break;
    case SCSI_MAINT_OUT:
      cdb_[1] = options_;
      put32(6, length_);
      break;
    case SCSI_CISS_REPORT_LOG_LUNS:  // to a drive this opcode is a vendor's own command
      move_no_data();
      cdb_[1] = options_;
      request_.cdb_length = 6;
      break;
    case SCSI_KR_ADAPTER_COMMAND:
      request_.cdb_length = 16;
      break;
    case SCSI_KR_SEP_PASS_THRU_10:
      request_.cdb_length = 10;
      transfer_.flags = cdb_[0] == SCSI_BMIC_DATA_OUT ? transfer_to_drive : transfer_from_drive;
      break;
    default:
      lock_up(LOCKUP_BAD_SCSI_OPCODE, unknown_opcode);
  }
  return true;
}

// The page follows the header and one block descriptor.
reply_header mode_page_header(uint8_t page_offset, bool subpage, uint32_t longest) {
  const uint8_t width = subpage ? 2 : 1;
  return {.size = static_cast<uint8_t>(page_offset + 2 * width),
          .length_offset = static_cast<uint8_t>(page_offset + width),
          .length_width = width,
          .longest = longest};
}

}  // namespace

reply_header reply_header_of(const internal_command_desc& command) {
  constexpr reply_header page_header = {.size = 4, .length_offset = 2, .length_width = 2};
  switch (command.opcode) {
    case SCSI_INQUIRY:
      // Some devices can't transfer an odd number of bytes.
      if (command.options == 0) return {.size = 6, .length_offset = 4, .length_width = 1};
      if (command.options != serial_number_page) return page_header;
      return {.size = 4, .length_offset = 3, .length_width = 1};
    case SCSI_MODE_SENSE_6:
      return mode_page_header(12, command.subpage_code != 0, UINT8_MAX);
    case SCSI_MODE_SENSE_10:
      return mode_page_header(16, command.subpage_code != 0, UINT16_MAX);
    case SCSI_RCV_DIAG_RESULTS:
      return pal_device(command.drive).DeviceType == device_SES ? reply_header{} : page_header;
    case SCSI_RD_DEFECTS_10:
    case SCSI_LOG_SENSE:
      return page_header;
    case SCSI_REPORT_LUNS:
      return {
          .size = 16, .length_offset = 0, .length_width = 4, .uncounted = 4, .longest = UINT32_MAX};
    default:
      return {};
  }
}

bool build_internal_cdb(const internal_command_desc& command, uint32_t length) {
  return cdb_builder(command, length).build();
}
