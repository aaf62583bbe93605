#include "src/cli/diagnostics/link_tests.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <span>

#include "project_ostrel/locks.h"
#include "src/cli/diagnostics/drive_commands.h"
#include "src/cli/diagnostics/test_queue.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/format.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/reserved_area.h"
#include "src/pal/device_table.h"
#include "src/resource/shram.h"

namespace {

enum link_sub_test : uint16_t {
  links_once = 2,
  links_long = 4,
};
enum pattern_sub_test : uint16_t {
  jitter_tolerance = 1,
  random_data = 2,
  jitter_tolerance_and_random = 4,
  high_frequency = 8,
  jitter_tolerance_and_high_frequency = 16,
};

constexpr uint32_t test_bytes = 8192;
constexpr uint32_t test_words = test_bytes / 4;
constexpr uint32_t high_frequency_word = 0x4A4A4A4A;

// The link's own scrambling: a pattern that is XORed with it crosses the link as it is.
class link_scrambler {
 public:
  explicit link_scrambler(uint32_t words_before) {
    while (words_before--) next();
  }
  uint32_t next() {
    uint32_t word = 0;
    for (uint32_t bit = 0; bit < 32; bit++) {
      const uint32_t out = state_ >> 15;
      word |= out << bit;
      state_ = static_cast<uint16_t>(state_ << 1 ^ (out ? 0xA011 : 0));
    }
    return word;
  }

 private:
  uint16_t state_ = 0xFFFF;
};

constexpr auto jitter_words = [] {
  std::array<uint32_t, 112> words = {};
  uint32_t at = 0;
  const auto repeat = [&](uint32_t word, uint32_t times) {
    while (times--) words[at++] = word;
  };
  repeat(0x7E7E7E7E, 41);
  repeat(0x7E7E7E74, 1);
  repeat(0x7EABB5B5, 1);
  repeat(0xB5B5B5B5, 12);
  repeat(0xB55E4A7E, 1);
  repeat(0x7E7E7E7E, 41);
  repeat(0x7E7E7E6B, 1);
  repeat(0x7E544A4A, 1);
  repeat(0x4A4A4A4A, 12);
  repeat(0x4ABEB57E, 1);
  return words;
}();

// A SAS frame begins with more words of its own, and its data goes out the other way round.
enum class link_kind : uint8_t { sas, sata };
constexpr uint32_t words_before_data(link_kind kind) { return kind == link_kind::sas ? 6 : 1; }
constexpr uint32_t words_in_frame(link_kind kind) {
  return kind == link_kind::sas ? 256 : test_words;
}

using test_buffer = std::span<uint32_t, test_words>;

// `word_at(i, scrambler)` gives the words of a frame.
template <class Words>
void make_pattern(test_buffer buffer, link_kind kind, Words word_at) {
  link_scrambler scrambler(words_before_data(kind));
  const uint32_t frame = words_in_frame(kind);
  for (uint32_t i = 0; i < frame; i++) {
    const uint32_t word = word_at(i, scrambler);
    buffer[i] = kind == link_kind::sas ? __builtin_bswap32(word) : word;
  }
  for (uint32_t i = frame; i < test_words; i++) buffer[i] = buffer[i - frame];
}

enum class after_jitter : uint8_t { more_jitter, last_word_again, high_frequency };

void diags_sas_jtpat_pattern(test_buffer buffer, link_kind kind, after_jitter then) {
  uint32_t last = 0;
  make_pattern(buffer, kind, [&](uint32_t i, link_scrambler& scrambler) {
    if (i < jitter_words.size() || then == after_jitter::more_jitter) {
      last = scrambler.next() ^ jitter_words[i % jitter_words.size()];
    } else if (then == after_jitter::high_frequency) {
      last = scrambler.next() ^ high_frequency_word;
    }
    return last;
  });
}

void diags_sas_d10_2_pattern(test_buffer buffer, link_kind kind) {
  make_pattern(buffer, kind, [](uint32_t, link_scrambler& scrambler) {
    return scrambler.next() ^ high_frequency_word;
  });
}

// The first line of the test's report, or null for a test that there isn't.
const char* title_of(uint16_t sub_test) {
  switch (sub_test) {
    case jitter_tolerance:
      return "JTPAT Test\n";
    case random_data:
      return "Random Test\n";
    case jitter_tolerance_and_random:
      return "JTPAT and Random Test\n";
    case high_frequency:
      return "D10.2 High Frequency Test\n";
    case jitter_tolerance_and_high_frequency:
      return "JTPAT and D10.2 Test\n";
    default:
      return nullptr;
  }
}

void prepare(test_buffer buffer, link_kind kind, uint16_t sub_test) {
  switch (sub_test) {
    case jitter_tolerance:
      return diags_sas_jtpat_pattern(buffer, kind, after_jitter::more_jitter);
    case random_data:
      std::ranges::fill(buffer, 0);
      return;
    case jitter_tolerance_and_random:
      return diags_sas_jtpat_pattern(buffer, kind, after_jitter::last_word_again);
    case high_frequency:
      return diags_sas_d10_2_pattern(buffer, kind);
    default:
      return diags_sas_jtpat_pattern(buffer, kind, after_jitter::high_frequency);
  }
}

struct test_memory {
  uint32_t sas[test_words];
  uint32_t sata[test_words];
  uint32_t read[test_words];
  uint32_t kept[test_words];  // what the drive has there
};

struct place_on_drive {
  uint32_t drive;
  uint64_t block;

  bool transfer(uint8_t opcode_10, uint8_t opcode_16, void* data) const {
    return diags_scsi_command({.opcode = block > UINT32_MAX - 16 ? opcode_16 : opcode_10,
                               .drive = drive,
                               .buffer = data,
                               .lba = block,
                               .length = test_bytes}) == 0;
  }
  bool read(void* data) const { return transfer(SCSI_READ_10, SCSI_READ_16, data); }
  bool write(void* data) const { return transfer(SCSI_WRITE_10, SCSI_WRITE_16, data); }
};

// None while its size isn't known: then the area could be user data.
std::optional<place_on_drive> test_place_of(uint32_t drive) {
  constexpr uint32_t sector_shift = 9;
  stack_lock_guard lock;
  const drive_params_entry& entry = drive_params[drive];
  const uint32_t shift = entry.logical_block_size_shift_factor;
  if (!entry.drive_present || entry.blocks == 0 || shift < sector_shift) return {};
  return place_on_drive{drive,
                        entry.metadata_start + (reserved_link_test >> (shift - sector_shift))};
}

uint8_t test_once(const place_on_drive& place, test_memory& memory) {
  const bool sata = pal_device(place.drive).DeviceType == device_SATA;
  uint32_t* const data = sata ? memory.sata : memory.sas;
  if (!place.write(data)) return diag_write_failed;
  if (!place.read(memory.read)) return diag_read_failed;
  return memcmp(data, memory.read, test_bytes) == 0 ? diag_passed : diag_compare_failed;
}

void report_failure(uint8_t error, uint32_t drive, uint32_t path) {
  const drive_params_entry& entry = drive_params[drive];
  char place[32] = "";
  if (entry.box_index < box_count) {
    bounded_snprintf(place, sizeof place, "BOX %u BAY %u", entry.box_index, entry.phys_bay_in_box);
  }
  log_pass_fail(error, "Write/Read/Compare to D%03u [SN:%s] path = %u %s\n", drive,
                drive_serial_number_trimmed(drive).text, path, place);
}

uint8_t paths_to_test(uint32_t drive) {
  stack_lock_guard lock;
  const uint8_t present = pal_device(drive).PathPresentMap;
  return present ? present : 1;
}

uint8_t test_paths(const place_on_drive& place, test_memory& memory) {
  PAL_DEVICE_INFO& device = pal_device(place.drive);
  const uint8_t active = device.ActivePath;
  const uint8_t paths = paths_to_test(place.drive);
  uint8_t error = diag_passed;
  for (uint8_t path = 0; path < device_path_count && !error; path++) {
    if (!(paths >> path & 1)) continue;
    if (path != active) device.ActivePath = path;
    error = test_once(place, memory);
    if (error) report_failure(error, place.drive, path);
  }
  if (device.ActivePath != active) device.ActivePath = active;
  return error;
}

// A disk may come from elsewhere, so it gets back what it had there. No diags_may_go_on() before
// that: it lets a rescan go on, which can find another disk in its place.
uint8_t test_drive(uint32_t drive, test_memory& memory) {
  const std::optional<place_on_drive> place = test_place_of(drive);
  if (!place) return diag_passed;
  const uint8_t path = pal_device(drive).ActivePath;
  if (!place->read(memory.kept)) {
    report_failure(diag_read_failed, drive, path);
    return diag_read_failed;
  }
  const uint8_t error = test_paths(*place, memory);
  if (place->write(memory.kept) || error) return error;
  report_failure(diag_write_failed, drive, path);
  return diag_write_failed;
}

bool has_testable_drive() {
  for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
    if (test_place_of(drive)) return true;
  }
  return false;
}

uint8_t test_every_drive(uint32_t iterations, test_memory& memory) {
  for (uint32_t i = 0; has_testable_drive(); i++) {
    if (i == iterations) return diag_passed;
    for (uint32_t drive = 0; drive < MAX_BMIC_DRIVES; drive++) {
      if (!test_place_of(drive)) continue;
      if (!diags_may_go_on()) return diag_cut_short;
      if (const uint8_t error = test_drive(drive, memory)) return error;
    }
  }
  return diag_no_drive;
}

uint8_t diags_sas_pattern_test(uint16_t sub_test, uint32_t iterations) {
  auto* const memory = static_cast<test_memory*>(SHRAM_Alloc_No_Wait(sizeof(test_memory)));
  if (!memory) return diag_no_memory;
  debug_printf(0, title_of(sub_test));
  prepare(test_buffer(memory->sas), link_kind::sas, sub_test);
  prepare(test_buffer(memory->sata), link_kind::sata, sub_test);
  const uint8_t error = test_every_drive(iterations, *memory);
  SHRAM_Free(memory);
  log_pass_fail(error, "SAS Pattern Test, error = %u (0x%02X)\n", error, error);
  return error;
}

}  // namespace

diag_result diags_sas_test(uint16_t sub_test) {
  constexpr uint32_t some = 25, many = 1000;
  if (sub_test != links_once && sub_test != links_long) {
    debug_printf(0, "Invalid SAS Test: 0x%04X\n", sub_test);
    return {diag_links, diag_invalid_test, sub_test};
  }
  const uint32_t iterations = sub_test == links_once ? some : many;
  return {diag_links, diags_sas_pattern_test(jitter_tolerance_and_random, iterations), sub_test};
}

diag_result diags_link_pattern_test(uint16_t sub_test, uint32_t iterations) {
  if (!title_of(sub_test)) {
    debug_printf(0, "Invalid SAS Pattern Test: 0x%04X\n", sub_test);
    return {diag_link_patterns, diag_invalid_test, sub_test};
  }
  return {diag_link_patterns, diags_sas_pattern_test(sub_test, iterations), sub_test};
}
