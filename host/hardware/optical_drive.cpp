/*
 * Answers ATA commands as an optical drive and runs the SCSI commands inside their packets against
 * a disc held in memory. run() takes the guard for the whole command, lets a planned failure go
 * first, and passes packets to run_packet(), which leaves reading to read() and the tray to
 * start_stop(). Their sense result becomes the ATA status and error, and is kept in sense_ for a
 * later request. The disc's data and its being loaded are separate states, so an ejected disc can
 * be loaded again.
 */
#include "host/hardware/optical_drive.h"

#include <algorithm>
#include <cstring>

#include "host/hardware/ata_pages.h"
#include "src/base/byte_order.h"

namespace host {

namespace {

enum scsi_opcode : uint8_t {
  test_unit_ready = 0x00,
  request_sense = 0x03,
  inquiry = 0x12,
  mode_sense_6 = 0x1A,
  start_stop_unit = 0x1B,
  prevent_removal = 0x1E,
  read_capacity = 0x25,
  read_10 = 0x28,
  read_toc = 0x43,
  get_configuration = 0x46,
  get_event_status = 0x4A,
  mode_sense_10 = 0x5A,
  report_luns = 0xA0,
};

using packet = std::array<uint8_t, 16>;

// The host's allocation length only ever shortens an answer; a length of 0 sends nothing and is no
// error.
void put(dma_buffer& data, std::vector<uint8_t> answer, uint32_t room) {
  answer.resize(std::min<size_t>(answer.size(), room));
  data.put(answer);
}

std::vector<uint8_t> inquiry_data() {
  // The explicit length is needed because the zeros would end the string early. Byte 4 counts what
  // follows it: 36 - 5 = 31, or 0x1F.
  constexpr std::string_view data(
      "\x05\x80\x05\x32\x1F\0\0\0"
      "SIMULATD"
      "OPTICAL DRIVE   "
      "SIM1",
      36);
  return {data.begin(), data.end()};
}

// What the drive can do: read.
std::vector<uint8_t> capabilities_page() {
  std::vector<uint8_t> page(20);
  page[0] = 0x2A;
  page[1] = 18;
  page[6] = 0x29;  // a tray that can be locked
  return page;
}

// A header of 4 bytes and two descriptors of 8 make 20, and the length field leaves out its own 2,
// hence 18. The lead-out starts at the block count, right behind the last block.
std::vector<uint8_t> table_of_contents(uint32_t blocks) {
  constexpr uint8_t data_track = 0x14, first = 1, lead_out = 0xAA;
  const auto byte = [=](unsigned shift) { return static_cast<uint8_t>(blocks >> shift); };
  return {0, 18, first, first,      0,        data_track, first,    0,        0,       0,
          0, 0,  0,     data_track, lead_out, 0,          byte(24), byte(16), byte(8), byte(0)};
}

}  // namespace

// Plugging in waits for this body, when the members and overrides are in place; virtual calls from
// the base's constructor wouldn't reach them. The destructor unplugs while they still exist.
optical_drive::optical_drive(ahci_port& bay) : sata_drive(bay) { plug(); }

optical_drive::~optical_drive() { unplug(); }

void optical_drive::insert(std::vector<uint8_t> disc) {
  const std::lock_guard hold(guard_);
  disc_ = std::move(disc);
  loaded_ = true;
}

void optical_drive::lose_power() {
  const std::lock_guard hold(guard_);
  locked_ = false;
  sense_ = {};
}

ata_outcome optical_drive::run(const ata_command& command, dma_buffer& data) {
  // This, in place of an answer, tells the driver what it talks to.
  constexpr ata_outcome no_disk{
      .status = status_failed, .error = error_aborted, .lba = 0xEB1401, .count = 1};
  constexpr uint8_t end_of_packet = 3;

  const std::lock_guard hold(guard_);
  if (const std::optional<ata_outcome> planned = planned_failure(command)) {
    // The upper half of the ATA error register is the sense key, so an error of 0x20 is kept as
    // key 2.
    if (command.opcode == ata_packet) sense_ = {.key = static_cast<uint8_t>(planned->error >> 4)};
    return *planned;
  }
  switch (command.opcode) {
    // The LBA followed by the count, 0xEB1401 and 01, gives the same value as signature().
    case ata_identify_device:
      return no_disk;
    case ata_identify_packet_device:
      data.put(identify_packet_page());
      return {.programmed_io = true};
    case ata_check_power_mode:
      return {.count = 0xFF};
    case ata_packet: {
      // Taken before run_packet() uses the buffer, so that spoil_delivery() gets it as it was at
      // the start.
      const dma_buffer from_start = data;
      const sense result = run_packet(command.packet, data);
      spoil_delivery(command, from_start, data.moved());
      // A success clears the sense too, as its result is all zeros. Request sense has already
      // cleared it after reporting it.
      if (command.packet[0] != request_sense) sense_ = result;
      const auto error = static_cast<uint8_t>(result.key << 4);
      return {.status = result.key ? status_failed : status_ready,
              .error = error,
              .count = end_of_packet};
    }
  }
  return aborted;
}

optical_drive::sense optical_drive::run_packet(const packet& packet, dma_buffer& data) {
  constexpr sense good{}, no_medium{2, 0x3A, 0}, unknown{5, 0x20, 0}, bad_field{5, 0x24, 0};
  const uint16_t room = from_bytes<be16>(&packet[7]);
  switch (packet[0]) {
    case test_unit_ready:
      return loaded_ ? good : no_medium;
    case request_sense:
      put(data,
          {0x70, 0, sense_.key, 0, 0, 0, 0, 10, 0, 0, 0, 0, sense_.asc, sense_.ascq, 0, 0, 0, 0},
          packet[4]);
      sense_ = {};
      return good;
    case inquiry:
      if (packet[1] & 1) return bad_field;
      put(data, inquiry_data(), from_bytes<be16>(&packet[3]));
      return good;
    case mode_sense_6:
    case mode_sense_10: {
      const bool long_form = packet[0] == mode_sense_10;
      constexpr uint8_t capabilities = 0x2A, all = 0x3F;
      if (const uint8_t page = packet[2] & 0x3F; page != capabilities && page != all)
        return bad_field;
      std::vector<uint8_t> answer(long_form ? 8 : 4);
      const std::vector<uint8_t> page = capabilities_page();
      answer.insert(answer.end(), page.begin(), page.end());
      // The length leaves out its own field: the short form puts 24 - 1 = 23 in byte 0, the long
      // form 28 - 2 = 26 in byte 1, the low half of a two-byte field.
      answer[long_form] = static_cast<uint8_t>(answer.size() - 1 - long_form);
      put(data, answer, long_form ? room : packet[4]);
      return good;
    }
    case start_stop_unit:
      return start_stop(packet[4]);
    case prevent_removal:
      locked_ = packet[4] & 1;
      return good;
    case get_event_status: {
      constexpr uint8_t media_events = 4;
      const uint8_t medium_there = loaded_ ? 2 : 0;
      put(data, {0, 6, media_events, 1 << media_events, 0, medium_there, 0, 0}, room);
      return good;
    }
    case get_configuration: {
      const uint8_t profile = loaded_ ? 0x10 : 0;  // DVD-ROM
      put(data, {0, 0, 0, 4, 0, 0, 0, profile}, room);
      return good;
    }
    case report_luns:
      put(data, {0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, from_bytes<be32>(&packet[6]));
      return good;
    case read_capacity:
    case read_10:
    case read_toc:
      return loaded_ ? read(packet, data) : no_medium;
  }
  return unknown;
}

optical_drive::sense optical_drive::read(const packet& packet, dma_buffer& data) const {
  constexpr sense good{}, out_of_range{5, 0x21, 0};
  switch (packet[0]) {
    case read_capacity: {
      // The answer names the last block and not the count: a disc of 20480 bytes has 10 blocks and
      // reports 9.
      const be32 answer[] = {blocks() - 1, 2048};
      data.put({reinterpret_cast<const uint8_t*>(answer), sizeof answer});
      return good;
    }
    case read_toc:
      put(data, table_of_contents(blocks()), from_bytes<be16>(&packet[7]));
      return good;
  }
  // In 64 bits the sum can't wrap, so a start near the top of the 32-bit range is still found out
  // of range.
  const uint64_t first = from_bytes<be32>(&packet[2]);
  const uint64_t count = from_bytes<be16>(&packet[7]);
  if (first + count > blocks()) return out_of_range;
  data.put(std::span(disc_).subspan(first * 2048, count * 2048));
  return good;
}

// Without the tray bit nothing changes. With it, 2 ejects, which the lock prevents, and 3 loads,
// which it doesn't. Loading an empty tray succeeds but leaves the drive without a medium.
optical_drive::sense optical_drive::start_stop(uint8_t what) {
  constexpr uint8_t start = 1, move_tray = 2;
  constexpr sense good{}, removal_prevented{5, 0x53, 2};
  if (!(what & move_tray)) return good;
  if (!(what & start) && locked_) return removal_prevented;
  loaded_ = what & start && !disc_.empty();
  return good;
}

}  // namespace host
