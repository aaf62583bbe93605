#include "src/pal/ahci/sat/status.h"

#include <cstring>

#include "src/base/scsi_codes.h"
#include "src/parse/command_handler.h"

namespace {

constexpr uint8_t fixed_format = 0x70, descriptor_format = 0x72, information_valid = 0x80;

struct fixed_sense {
  uint8_t response_code;
  uint8_t obsolete;
  uint8_t key;
  uint8_t information[4];
  uint8_t additional_length;
  uint8_t command_specific[4];
  uint8_t asc;
  uint8_t ascq;
  uint8_t rest[4];
};
static_assert(sizeof(fixed_sense) == 18);

constexpr size_t sense_header_size = 8;  // of either format

template <class Descriptor>
struct descriptor_sense {
  uint8_t response_code;
  sense_code code;
  uint8_t reserved[3] = {};
  uint8_t additional_length = sizeof(Descriptor);
  Descriptor descriptor;
};

struct information_descriptor {
  uint8_t type = 0x00;
  uint8_t length = 10;
  uint8_t valid = information_valid;
  uint8_t reserved = 0;
  be64 information;
};
static_assert(sizeof(descriptor_sense<information_descriptor>) == 20);

struct ata_return_descriptor {
  uint8_t type = 0x09;
  uint8_t length = 12;
  uint8_t extend;
  uint8_t error;
  be16 count;
  uint8_t lba[3][2];  // low, mid and high, each after its extension
  uint8_t device;
  uint8_t status;
};
static_assert(sizeof(descriptor_sense<ata_return_descriptor>) == 22);

fixed_sense make_fixed_sense(sense_code code) {
  return {.response_code = fixed_format,
          .key = code.key,
          .additional_length = sizeof(fixed_sense) - sense_header_size,
          .asc = code.asc,
          .ascq = code.ascq};
}

template <class Sense>
void set_check_condition(preq_struct& request, const Sense& sense) {
  static_assert(sizeof sense <= sense_length);
  set_failed(request, SMGR_ERR_COMPLETION, scsi_check_condition);
  memcpy(sense_bytes(request), &sense, sizeof sense);
}

// For a command that has failed. Never key 0, which the stack would take for success.
sense_code AhciAtaStatusToSense(ata::task_file result) {
  constexpr sense_code aborted = {sense_aborted_command, 0x00, 0};
  static constexpr struct {
    uint8_t error;
    sense_code code;
  } meanings[] = {
      {ata::NM, {sense_not_ready, 0x3A, 0}},       // medium not present
      {ata::UNC, {sense_medium_error, 0x11, 0}},   // unrecovered read error
      {ata::IDNF, {sense_medium_error, 0x14, 0}},  // recorded entity not found
      {ata::ABRT, aborted},
      {ata::MC, {sense_unit_attention, 0x28, 0}},   // medium may have changed
      {ata::MCR, {sense_unit_attention, 0x5A, 1}},  // the operator asks for the medium
  };
  if (result.status & ata::DF) return {sense_hardware_error, 0x44, 0};  // internal target failure
  if (!(result.status & ata::ERR)) return aborted;
  for (const auto& meaning : meanings)
    if (result.error & meaning.error) return meaning.code;
  return aborted;
}

descriptor_sense<ata_return_descriptor> registers_in_descriptor(sense_code code,
                                                                ata::task_file result,
                                                                const ata::answer_fis& answer,
                                                                bool extend) {
  ata_return_descriptor registers = {
      .extend = extend,
      .error = result.error,
      .count = static_cast<uint16_t>(answer.count & (extend ? 0xFFFF : 0xFF)),
      .device = answer.lba.device,
      .status = result.status};
  for (unsigned i = 0; i < 3; i++) {
    registers.lba[i][0] = extend ? answer.lba.high[i] : 0;
    registers.lba[i][1] = answer.lba.low[i];
  }
  return {.response_code = descriptor_format, .code = code, .descriptor = registers};
}

fixed_sense registers_in_fixed_sense(sense_code code, ata::task_file result,
                                     const ata::answer_fis& answer, bool extend) {
  constexpr uint8_t extended = 0x80, count_cut = 0x40, lba_cut = 0x20;
  const uint8_t information[] = {result.error, result.status, answer.lba.device,
                                 static_cast<uint8_t>(answer.count)};
  fixed_sense sense = make_fixed_sense(code);
  sense.response_code |= information_valid;
  sense.additional_length = offsetof(fixed_sense, rest) - sense_header_size;
  memcpy(sense.information, information, sizeof information);
  sense.command_specific[0] = (extend ? extended : 0) | (answer.count >> 8 ? count_cut : 0) |
                              (answer.lba.value() >> 24 ? lba_cut : 0);
  memcpy(&sense.command_specific[1], answer.lba.low, sizeof answer.lba.low);
  return sense;
}

}  // namespace

void set_good(preq_struct& request) {
  request.driver_status = 0;
  request.iop_error = SMGR_OK;
  request.iop_scsi_status = scsi_good;
  request.iop_residual = 0;
}

void set_failed(preq_struct& request, request_status error, scsi_status status) {
  request.driver_status = FATAL_ERROR;
  request.iop_error = error;
  request.iop_scsi_status = status;
  request.iop_residual = 0;
  memset(sense_bytes(request), 0, sense_length);
}

bool refuse(preq_struct& request) {
  set_check_condition(request, make_fixed_sense(sense_invalid_field));
  return false;
}

void AhciSetTaskFileError(const AhciPort& port, ata::task_file result, uint64_t lba,
                          preq_struct& request) {
  const sense_code code = AhciAtaStatusToSense(result);
  request.tried_for = port.latest_try;
  if (port.device.descriptor_sense) {
    return set_check_condition(request, descriptor_sense<information_descriptor>{
                                            .response_code = descriptor_format | information_valid,
                                            .code = code,
                                            .descriptor = {.information = lba}});
  }
  fixed_sense sense = make_fixed_sense(code);
  // Cut to 32 bits, it would have the stack repair another block.
  if (lba <= UINT32_MAX) {
    sense.response_code |= information_valid;
    to_bytes<be32>(sense.information, static_cast<uint32_t>(lba));
  }
  set_check_condition(request, sense);
}

void set_packet_error(preq_struct& request, const packet_sense& sense) {
  set_check_condition(request, sense);
  // With key 0 it would pass for success. A tape's marks stand beside the key, and do tell
  // something.
  if (request.iop_sense_key == sense_none) request.iop_sense_key = sense_aborted_command;
}

void AhciAtaReturnSense(preq_struct& request, const AhciPort& port, bool moved_data) {
  constexpr sense_code information_available = {sense_recovered_error, 0x00, 0x1D};
  constexpr uint32_t reported_residual = 20;
  const ata::task_file result = port.task_file();
  const sense_code code =
      result.status & (ata::DF | ata::ERR) ? AhciAtaStatusToSense(result) : information_available;
  const bool extend = request.scsi_cdb[0] == SCSI_ATA_PASSTHRU_16 && request.scsi_cdb[1] & 1;
  if (port.device.descriptor_sense || !moved_data)
    set_check_condition(request, registers_in_descriptor(code, result, port.answer(), extend));
  else
    set_check_condition(request, registers_in_fixed_sense(code, result, port.answer(), extend));
  request.driver_status = NON_FATAL_ERROR;
  request.iop_residual = reported_residual;
}
