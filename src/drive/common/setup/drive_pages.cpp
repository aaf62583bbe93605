#include "src/drive/common/setup/drive_pages.h"

#include <algorithm>
#include <cstring>

#include "src/core/internal/ata_passthru.h"
#include "src/drive/common/drive_params.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/transfer_buffer.h"

namespace {

std::span<uint8_t> bytes_of(mode_page& page) {
  return {reinterpret_cast<uint8_t*>(&page), sizeof page};
}

// An ATA command of ours transfers one logical block, which may be more than the caller has room
// for. `send` gets a buffer that is large enough.
template <class Send>
bool read_ata_block(uint32_t drive, std::span<uint8_t> buffer, Send send) {
  const transfer_buffer block(buffer, drive_round_up_to_block(drive, ata_log_size));
  std::ranges::fill(block.bytes(), 0);
  const uint32_t status = send(block.bytes().data());
  memmove(buffer.data(), block.bytes().data(), ata_log_size);
  return !command_failed(status);
}

bool send_ata_cdb(uint32_t drive, lreq_struct& request, std::span<const uint8_t> cdb,
                  std::span<uint8_t> buffer) {
  return read_ata_block(drive, buffer, [&](void* block) {
    preq_struct& physical = *lreq_take_embedded_preq(request);
    memset(physical.scsi_cdb, 0, sizeof physical.scsi_cdb);
    std::ranges::copy(cdb, physical.scsi_cdb);
    internal_command_desc command = {};
    const uint32_t status =
        _internal_ata_passthru_pio_in(command, request, physical, block, drive,
                                      static_cast<uint32_t>(cdb.size()), ata_retries::usual);
    request.lreq_flags &= static_cast<uint8_t>(~lreq_physical_used);
    return status;
  });
}

}  // namespace

uint32_t drive_read_page(uint32_t drive, lreq_struct* request, uint8_t opcode, uint8_t page,
                         std::span<uint8_t> buffer, internal_sense_result* sense) {
  return internal_command_with_sense(drive, request, opcode, page, nullptr, buffer.data(),
                                     static_cast<uint32_t>(buffer.size()), sense);
}

uint32_t read_mode_page(uint32_t drive, lreq_struct* request, mode_page_code code,
                        mode_values values, mode_page& page, internal_sense_result* sense) {
  const auto options = static_cast<uint8_t>(uint32_t{code} | values);
  return drive_read_page(drive, request, SCSI_MODE_SENSE_6, options, bytes_of(page), sense);
}

uint32_t write_mode_page(uint32_t drive, lreq_struct* request, mode_save save, mode_page& page) {
  return internal_command_with_sense(drive, request, SCSI_MODE_SELECT_6, static_cast<uint8_t>(save),
                                     nullptr, &page, sizeof page, nullptr);
}

uint32_t read_log_page(uint32_t drive, lreq_struct& request, uint8_t code,
                       std::span<uint8_t> buffer) {
  constexpr uint8_t cumulative_values = 0x40;
  const uint32_t status =
      drive_read_page(drive, &request, SCSI_LOG_SENSE, cumulative_values | code, buffer);
  if (command_failed(status)) return 0;
  const preq_struct& physical = *request.physical;
  const uint32_t asked = physical.transfer.bytes_to_transfer;
  return asked - std::min(asked, physical.iop_residual);
}

bool read_ata_log(uint32_t drive, lreq_struct& request, uint8_t address, std::span<uint8_t> buffer,
                  uint8_t page) {
  constexpr uint8_t read_log_ext = 0x2F;
  uint8_t cdb[16] = {};
  cdb[ata_cdb_count] = 1;
  cdb[ata_cdb_lba_low] = address;
  cdb[ata_cdb_lba_mid] = page;
  cdb[ata_cdb_command] = read_log_ext;
  return send_ata_cdb(drive, request, cdb, buffer);
}

bool drive_has_ata_log(uint32_t drive, lreq_struct& request, uint8_t address,
                       std::span<uint8_t> buffer) {
  constexpr uint8_t directory = 0;
  return read_ata_log(drive, request, directory, buffer) &&
         from_bytes<le16>(&buffer[address * sizeof(le16)]) != 0;
}

bool read_smart_log(uint32_t drive, lreq_struct& request, uint8_t address,
                    std::span<uint8_t> buffer) {
  constexpr uint8_t smart = 0xB0, read_log = 0xD5, blocks = 1, key_mid = 0x4F, key_high = 0xC2;
  const uint8_t cdb[12] = {0, 0, 0, read_log, blocks, address, key_mid, key_high, 0, smart};
  return send_ata_cdb(drive, request, cdb, buffer);
}

bool read_smart_table(uint32_t drive, lreq_struct& request, taskfile_routine filler,
                      std::span<uint8_t> buffer) {
  return read_ata_block(drive, buffer, [&](void* block) {
    internal_command_desc command = {.taskfile_filler = filler};
    return internal_ata_passthru_with_taskfile(command, request, block, drive, ata_retries::usual);
  });
}
