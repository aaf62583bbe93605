#include "src/parse/recovery/bad_blocks.h"

#include <algorithm>
#include <span>

#include "hal_ostrel/misc/dma/dma.h"
#include "src/base/block.h"
#include "src/bkgnd/media_errors.h"
#include "src/bkgnd/pause.h"
#include "src/cli/command_line.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/read_write_cdb.h"
#include "src/core/sense_data.h"
#include "src/drive/common/drive_params.h"
#include "src/pal/ahci/sat/buffers.h"
#include "src/pal/device_table.h"
#include "src/parse/recovery/drive_errors.h"
#include "src/parse/recovery/long_tries.h"
#include "src/parse/recovery/recovery_resources.h"
#include "src/raid/common/redundancy.h"
#include "src/raid/common/reverse_lookup.h"
#include "src/resource/lreq.h"
#include "src/resource/preq.h"
#include "src/resource/transfer_buffer.h"
#include "src/ris/logical_cfg.h"
#include "src/tasks/runtime/lockup.h"
#include "src/tasks/runtime/task_table.h"
#include "src/tasks/runtime/timeout_ladder.h"

namespace {

constexpr uint32_t block_attempts = 3;

// Byte 1 of WRITE LONG.
constexpr uint8_t write_uncorrectable = 0x40;
constexpr uint8_t correction_disabled = 0x80;  // reads fail at once, and the drive doesn't log it
constexpr uint8_t write_long_16_action = 0x11;
// The same two in `ext_inq_support_flags`.
constexpr uint8_t supports_correction_disable = 0x04;
constexpr uint8_t supports_write_uncorrectable = 0x08;

constexpr uint32_t long_block_room = 1024;  // a block with its check bytes
constexpr uint8_t asc_invalid_field = 0x24;

bool needs_long_cdb(uint32_t drive, uint64_t block, uint32_t length) {
  return block + length / drive_block_size(drive) > UINT32_MAX;
}

// A block that is being made unreadable.
struct marking {
  uint32_t drive;
  uint64_t block;
  lreq_struct& owner;
  uint8_t* buffer;

  const preq_struct& outcome() const { return *owner.physical; }

  // Tries again unless the drive reports a medium error.
  uint8_t run(internal_command_desc command, uint32_t attempts) const {
    command.drive = drive;
    command.lba = block;
    command.logical = &owner;
    uint32_t status;
    do {
      status = run_internal_command(command);
    } while (command_failed(status) && --attempts && drive_params[drive].drive_present &&
             preq_decode_sense(outcome()).key != sense_medium_error);
    return static_cast<uint8_t>(status);
  }

  uint8_t write_long(uint8_t options, uint32_t length, uint32_t attempts) const {
    const bool far = block > UINT32_MAX;
    return run({.opcode = far ? SCSI_SRV_ACTION_OUT : SCSI_WR_LONG_10,
                .options = static_cast<uint8_t>(far ? options | write_long_16_action : options),
                .buffer = buffer,
                .length = length},
               attempts);
  }

  uint8_t read_long(uint32_t length, uint32_t attempts) const {
    return run({.opcode = SCSI_RD_LONG_10, .buffer = buffer, .length = length}, attempts);
  }

  void log_failure(const char* function) const {
    log_error("%s: attempts to mark D%03u LBA 0x%llX bad failed\n", function, drive, block);
  }
};

struct mark_outcome {
  uint8_t status;
  bool must_fail_reads = true;  // the caller's own corruption may be one that the drive corrects
};

bool drive_takes_write_uncorrectable(uint32_t drive) {
  const uint8_t type = pal_device(drive).DeviceType;
  return type == device_SATA || type == device_NVMe ||
         drive_params[drive].ext_inq_support_flags & supports_write_uncorrectable;
}

uint8_t submit_write_uncorrectable(const marking& mark) {
  constexpr uint8_t supports_both = supports_correction_disable | supports_write_uncorrectable;
  const bool sata = pal_device(mark.drive).DeviceType == device_SATA;
  const bool disables =
      sata || (drive_params[mark.drive].ext_inq_support_flags & supports_both) == supports_both;
  uint8_t status;
  uint32_t attempts = block_attempts;
  do {
    status = mark.write_long(write_uncorrectable | (disables ? correction_disabled : 0), 0, 1);
    // Behind a read that the drive tries for long, the command may have timed out.
  } while (command_failed(status) && !has_sense_data(mark.outcome()) && --attempts &&
           drive_params[mark.drive].drive_present);
  if (command_failed(status) && disables && !sata) {
    status = mark.write_long(write_uncorrectable, 0, 1);
  }
  if (command_failed(status)) mark.log_failure("submit_write_uncorrectable");
  return status;
}

// Inverts bytes of the block but keeps its check bytes.
mark_outcome write_long_mark_bad(const marking& mark, uint32_t count, uint32_t offset) {
  constexpr uint8_t incorrect_length = 0x20;  // beside the sense key
  if (drive_block_size(mark.drive) != block_size) return {FATAL_ERROR};
  uint32_t length = long_block_room;
  uint8_t status = mark.read_long(length, 1);
  decoded_sense sense = preq_decode_sense(mark.outcome());
  if (sense.key == sense_illegal_request && sense.asc == asc_invalid_field &&
      mark.outcome().iop_sense_key & incorrect_length) {
    // The drive says by how much we asked too much.
    if (sense.information >= long_block_room) return {FATAL_ERROR};
    length -= static_cast<uint32_t>(sense.information);
    status = mark.read_long(length, block_attempts);
    sense = preq_decode_sense(mark.outcome());
  }
  if (sense.key == sense_illegal_request) {
    return {mark.write_long(write_uncorrectable, 0, block_attempts)};
  }
  const bool bad_already = sense.key == sense_medium_error && asc_names_bad_block(sense.asc);
  if (command_failed(status) && !bad_already) return {status};

  const bool our_choice = count == 0;
  if (our_choice) {
    count = 255;
    offset = 64;
  }
  for (uint64_t i = offset; i < length && i - offset < count; i++) mark.buffer[i] ^= 0xFF;
  return {mark.write_long(0, length, block_attempts), our_choice};
}

// True when the block can still be read.
bool read_marked_bad_sector(const marking& mark) {
  constexpr const char* function = "read_marked_bad_sector";
  internal_command_desc read =
      drive_read_command(mark.drive, mark.block, mark.buffer, drive_block_size(mark.drive));
  read.options = option_keep_request_type;
  mark.owner.request_type = req_marked_block;
  if (!command_failed(mark.run(read, 1))) {
    log_error("%s: D%03u LBA 0x%llX marked bad but didn't return error after read-verify\n",
              function, mark.drive, mark.block);
    return true;
  }
  // Some drives try for long to read that, too. It was to fail, and is nothing against the drive.
  if (mark.outcome().iop_error == SMGR_ERR_CMD_TMO) excuse_time_outs(mark.drive);
  const decoded_sense sense = preq_decode_sense(mark.outcome());
  if (!sense.valid) {
    debug_printf(0, "%s: Unable to determine URE LBA from sense data for D%03u\n", function,
                 mark.drive);
  } else if (sense.information != mark.block) {
    debug_printf(0, "%s: D%03u reported wrong URE LBA, marked=0x%llX info=0x%llX!\n", function,
                 mark.drive, mark.block, sense.information);
  }
  return false;
}

// The drive has failed to read another one there. Some would try for long each time.
bool has_marked_neighbour(const marking& mark) {
  const block_run sector = physical_block_of(mark.drive, mark.block);
  for (uint64_t block = sector.first; block < sector.end(); block++) {
    if (media_error_is_marked(mark.drive, block)) return true;
  }
  return false;
}

uint8_t make_unreadable(const marking& mark, uint32_t count, uint32_t offset) {
  const bool by_command = drive_takes_write_uncorrectable(mark.drive);
  if (!by_command && drive_params[mark.drive].blocks > UINT32_MAX) {
    debug_printf(0,
                 "Attempting to Mark bad block on a drive that is unsupported for that feature!\n");
    return FATAL_ERROR;
  }
  for (uint32_t attempt = 0; attempt < 2; attempt++) {
    const mark_outcome outcome = by_command ? mark_outcome{submit_write_uncorrectable(mark)}
                                            : write_long_mark_bad(mark, count, offset);
    if (command_failed(outcome.status)) {
      mark.log_failure("mark_bad_permanently");
      return outcome.status;
    }
    const bool is_known_to_fail = by_command && has_marked_neighbour(mark);
    if (!outcome.must_fail_reads || is_known_to_fail || !read_marked_bad_sector(mark)) {
      return outcome.status;
    }
  }
  // The block would go on serving data that the caller knows to be wrong.
  return FATAL_ERROR;
}

// No unit has data in these blocks, nor has the controller.
bool are_unused(uint32_t drive, uint64_t first, uint64_t end) {
  for (uint64_t block = first; block < end; block++) {
    const drive_block_owner owner = find_volume_by_drive_lba(drive, block);
    if (owner.layout || owner.being_moved || block >= drive_params[drive].metadata_start) {
      return false;
    }
  }
  return true;
}

// The address of `length` bytes from `offset` on, if one element of the list holds them all.
bool find_in_list(const preq_struct& request, uint64_t offset, uint32_t length, uint64_t& address) {
  const physical_transfer& transfer = request.transfer;
  for (uint32_t i = 0; i < transfer.sg_count; i++) {
    const scatter_gather_element& element =
        i < preq_sg_elements ? transfer.sg[i] : transfer.sg_ptr->elements[i - preq_sg_elements];
    if (offset < element.length) {
      address = element.address + offset;
      return element.length - offset >= length;
    }
    offset -= element.length;
  }
  return false;
}

// The drive may still try to read what it was asked for before: then the first write times out.
bool takes_write(const internal_command_desc& write, uint32_t attempts) {
  for (; attempts > 0 && drive_params[write.drive].drive_present; attempts--) {
    if (!command_failed(internal_command_retry(write, 1))) return true;
    if (preq_decode_sense(*recovery().own).key == sense_medium_error) return false;
  }
  return false;
}

bool mark_from_command_line(uint32_t drive, uint64_t block) {
  if (drive >= PALMGR.MaxDrivesOnCtlr || !drive_params[drive].drive_present) return false;
  const bool pauses = current_task() != task_BKGND;
  if (pauses) bkgnd_pause_for_config();
  lreq_struct* request = lreq_alloc();
  const uint8_t status = mark_bad_permanently(drive, block, 255, 0, *request);
  lreq_free(request);
  if (pauses) bkgnd_resume_after_config();
  return !command_failed(status);
}

}  // namespace

uint32_t drive_block_size(uint32_t drive) { return drive_round_up_to_block(drive, 1); }

block_run physical_block_of(uint32_t drive, uint64_t block) {
  const uint32_t count = 1u << (drive_params[drive].physical_block_size_shift_factor & 15);
  return {block - block % count, count};
}

block_run without_blocks_behind(const logical_cfg& unit, block_run run) {
  const uint64_t left = unit.offset_to_data + unit.blocks_per_drive - run.first;
  return {run.first, static_cast<uint32_t>(std::min<uint64_t>(run.count, left))};
}

block_run with_whole_physical_blocks(uint32_t drive, block_run run, const logical_cfg& unit) {
  const uint64_t first = physical_block_of(drive, run.first).first;
  const uint64_t end = physical_block_of(drive, run.end() - 1).end();
  if (!in_member_extent(unit, first)) return run;
  return without_blocks_behind(unit, {first, static_cast<uint32_t>(end - first)});
}

bool may_be_written_whole(uint32_t drive, const block_run& physical, const logical_cfg& unit) {
  return in_member_extent(unit, physical.first) &&
         are_unused(drive, without_blocks_behind(unit, physical).end(), physical.end());
}

block_run blocks_of(const preq_struct& request) { return {cdb_lba(request), cdb_blocks(request)}; }

internal_command_desc drive_read_command(uint32_t drive, uint64_t block, void* buffer,
                                         uint32_t length) {
  const uint8_t opcode = needs_long_cdb(drive, block, length) ? SCSI_READ_16 : SCSI_READ_10;
  return {.opcode = opcode, .drive = drive, .buffer = buffer, .lba = block, .length = length};
}

internal_command_desc drive_write_command(uint32_t drive, uint64_t block, void* buffer,
                                          uint32_t length) {
  const uint8_t opcode = needs_long_cdb(drive, block, length) ? SCSI_WRITE_16 : SCSI_WRITE_10;
  return {.opcode = opcode, .drive = drive, .buffer = buffer, .lba = block, .length = length};
}

uint8_t drive_read_run(uint32_t drive, block_run run, void* buffer) {
  const internal_command_desc read =
      drive_read_command(drive, run.first, buffer, run.count * drive_block_size(drive));
  const auto plugged = drive_params[drive].hot_plugs;
  const uint8_t status = internal_command_retry(read, block_attempts);
  if (!command_failed(status) || recovery().own->iop_error != SMGR_ERR_CMD_TMO) return status;
  // The bad block's neighbours would take as long, unless they are listed.
  preq_struct& timed_out = *recovery().member[0];
  recovery_copy_request(timed_out, *recovery().own);
  const time_out_cause cause = find_time_out_cause(timed_out);
  const uint64_t bad = preq_decode_sense(timed_out).information;
  recovery_release_copy(timed_out);
  if (cause == time_out_cause::block) {
    set_block_sense(*recovery().own, {sense_medium_error, asc_unrecovered_read, 0}, bad);
  }
  // A new drive doesn't have the data.
  if (cause != time_out_cause::none || drive_params[drive].hot_plugs != plugged) return status;
  const examination alone(drive);
  return internal_command_retry(read, 1);
}

uint8_t drive_read_block(uint32_t drive, uint64_t block, block_read how) {
  const uint32_t length = drive_block_size(drive);
  const bool xors = how == block_read::xor_into_buffer;
  uint8_t* const place = xors ? recovery().area : recovery().buffer;
  const uint8_t status = drive_read_run(drive, {block, 1}, place);
  if (xors && !command_failed(status)) HalDmaSoftXor(recovery().buffer, place, length);
  return status;
}

uint8_t drive_write_block(uint32_t drive, uint64_t block) {
  const internal_command_desc write =
      drive_write_command(drive, block, recovery().buffer, drive_block_size(drive));
  const examination alone(drive);
  const uint8_t status = internal_command_retry(write, block_attempts);
  // It may have waited for a read that the drive had already, and tried for long.
  const bool has_timed_out =
      command_failed(status) && recovery().own->iop_error == SMGR_ERR_CMD_TMO;
  return has_timed_out ? internal_command_retry(write, block_attempts) : status;
}

uint8_t mark_bad_permanently(uint32_t drive, uint64_t block, uint32_t length, uint32_t offset,
                             lreq_struct& owner) {
  const uint8_t type = pal_device(drive).DeviceType;
  if (type != device_SATA && type != device_SAS && type != device_NVMe) return FATAL_ERROR;
  // One that the drive just can't read may give back its old data one day.
  if (media_error_is_marked(drive, block)) return 0;

  // The ERROR task must not wait for memory.
  const size_t at_hand = is_error_task(current_task()) ? recovery_buffer_sectors * block_size : 0;
  const transfer_buffer buffer({recovery().buffer, at_hand},
                               std::max(long_block_room, drive_block_size(drive)));
  debug_printf(0, "%s: D%03u bad_block=0x%llX...\n", "mark_bad_permanently", drive, block);
  mp_increment_counter(drive, mp_marked_bad_blocks);
  const uint8_t status =
      make_unreadable({drive, block, owner, buffer.bytes().data()}, length, offset);
  if (!command_failed(status)) {
    media_error_log_add(drive, block,
                        media_error_unfixable | media_error_fails_reads | media_error_marked);
  }
  return status;
}

bool write_without_bad_blocks(const preq_struct& write) {
  const uint32_t drive = write.actual_drive;
  const block_run asked = blocks_of(write);
  const block_run lost = physical_block_of(drive, preq_decode_sense(write).information);
  const examination alone(drive);
  for (uint64_t first = asked.first, end; first < asked.end(); first = end) {
    end = std::min(
        {physical_block_of(drive, first).end(), asked.end(), first + recovery_buffer_sectors});
    const std::span data(recovery().buffer, (end - first) * block_size);
    if (!copy_list_data(write, (first - asked.first) * block_size, data, list_copy::from_list)) {
      return false;
    }
    const internal_command_desc part =
        drive_write_command(drive, first, data.data(), static_cast<uint32_t>(data.size()));
    const bool is_lost = lost.contains(first);
    if (!takes_write(part, is_lost ? 1 : block_attempts) && !is_lost &&
        preq_decode_sense(*recovery().own).key != sense_medium_error) {
      return false;
    }
  }
  return true;
}

bool is_block_in_write_sequence(uint32_t drive, uint64_t block, const preq_struct* first,
                                uint64_t& address) {
  address = 0;
  for (const preq_struct* request = first; request; request = request->next_request) {
    if (request->drive == request->parity_drive) {
      debug_printf(0, "IBIWS: Drive is a parity drive!\n");
      lock_up(LOCKUP_UNEXPECTED_PROGRAM_ERROR);
    }
    if (drive != any_drive_of_sequence && request->drive != drive) continue;
    if (request->operation_type != DISK_OPERATION || !is_drive_write(*request)) continue;
    const uint64_t blocks_before = block - cdb_lba(*request);
    if (blocks_before >= cdb_blocks(*request)) continue;

    // Units consist of drives with blocks of 512 bytes; the member itself may be missing.
    if (find_in_list(*request, blocks_before * block_size, block_size, address)) return true;
    debug_printf(0, "IBIWS: Unexpected S/G list, lreq=0x%p, sg_count=%u\n", request->logical,
                 request->transfer.sg_count);
    lock_up(LOCKUP_UNEXPECTED_PROGRAM_ERROR);
  }
  return false;
}

void cli_test_mark_ure(uint32_t argc, char** argv) {
  if (cli_refused_in_forced_context()) return;
  const std::optional<uint64_t> number =
      argc < 2 ? std::optional<uint64_t>() : cli_try_parse_number(argv[0]);
  const std::optional<uint64_t> block =
      number ? cli_try_parse_hex(argv[1]) : std::optional<uint64_t>();
  if (!block) {
    debug_printf(0, "Missing parameter\n");
    debug_printf(0, "syntax - test mark_ure (drive) (block)\n");
    return;
  }
  const auto drive = static_cast<uint32_t>(std::min<uint64_t>(*number, UINT32_MAX));
  if (mark_from_command_line(drive, *block)) {
    debug_printf(0, "mark_ure succeed to drive D%03u \n", drive);
  } else {
    debug_printf(0, "failed to mark URE to D%03u\n", drive);
  }
}
