#include "src/ris/state/unit_identity.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "hal_ostrel/misc/block_digest.h"
#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/identity.h"
#include "project_ostrel/locks.h"
#include "src/drive/common/drive_params.h"
#include "src/ris/image/carriers.h"
#include "src/ris/ris.h"

namespace {

// A setting of the maker: the NAA type, its IEEE company identifier, and 20 bits of its choice.
// This company identifier is a locally administered one.
constexpr uint8_t page_83_prefix[6] = {0x60, 0xA4, 0xB5, 0x25, 0x60, 0x01};
static_assert(page_83_prefix[0] >> 4 == page_83_naa_type);

uint16_t page_83_id_counter;  // guarded by the stack lock

// What goes into an identifier's digest.
struct identifier_block {
  struct {
    uint8_t serial_pieces[3][2];
    uint8_t current_temp;
    uint8_t max_temp;
  } drives[4];
  uint32_t configuration_signature;
  uint32_t timestamps[3];
  uint8_t world_wide_name[8];
  uint32_t counter;
  uint32_t unused;
};
static_assert(sizeof(identifier_block) == 64);

void write_hex(std::span<char> digits, uint32_t value) {
  for (size_t i = digits.size(); i-- > 0; value >>= 4) digits[i] = "0123456789ABCDEF"[value & 15];
}

void sample_drives(identifier_block& block) {
  uint32_t count = 0;
  for (const uint32_t drive : set_bits(present_drives())) {
    if (count == std::size(block.drives)) return;
    const drive_params_entry& params = drive_params[drive];
    auto& sample = block.drives[count++];
    for (auto& piece : sample.serial_pieces) {
      std::memcpy(piece, &params.serial_number[2 + OS_timestamp() % 32], sizeof piece);
    }
    sample.current_temp = params.current_temp;
    sample.max_temp = params.max_temp;
  }
}

}  // namespace

void ris_default_volume_label(uint32_t unit) {
  constexpr uint32_t serial_length = 15;
  const std::span<const char> serial(ctlr_identity.serial_number, serial_length);
  const bool has_serial = std::ranges::any_of(serial, [](char each) { return each != ' '; });

  const std::span<char> label = global_ris->array.logical[unit].volume_label;
  std::ranges::fill(label, 0);
  write_hex(label.first(8), global_ris->array.configuration_signature);
  std::memcpy(&label[8], has_serial ? serial.data() : "_SW_RAID_LABEL_", serial_length);
  write_hex(label.subspan(8 + serial_length, 4), OS_timestamp());
}

void ris_make_page_83_id(uint8_t (&identifier)[16], uint32_t configuration_signature) {
  stack_lock_guard lock;
  uint32_t state[4] = {0x12CAC7E0, 0xC0A1E5CE, 0x98B0A4D0, 0xBA5EBA11};
  if (ctlr_identity.controller_wwid[0] != ' ')
    std::memcpy(&state[0], ctlr_identity.controller_wwid, 8);
  if (ctlr_identity.serial_number[0] != ' ') std::memcpy(&state[2], ctlr_identity.serial_number, 8);

  identifier_block block = {.configuration_signature = configuration_signature,
                            .counter = page_83_id_counter++};
  block.timestamps[1] = OS_timestamp();
  sample_drives(block);
  block.timestamps[0] = OS_timestamp();
  block.timestamps[2] = OS_timestamp();
  std::memcpy(block.world_wide_name, ctlr_identity.controller_wwid, sizeof block.world_wide_name);

  uint32_t words[16];
  std::memcpy(words, &block, sizeof words);
  hash_block_transform(state, words);
  std::memcpy(identifier, page_83_prefix, sizeof page_83_prefix);
  std::memcpy(identifier + sizeof page_83_prefix, state, sizeof identifier - sizeof page_83_prefix);
}

void ris_boot_from_successor(const uint8_t (&before)[16], const uint8_t (&now)[16]) {
  stack_lock_guard lock;
  for (uint8_t* boot_id :
       {local_nvram_image.primary_boot_unit_id, local_nvram_image.secondary_boot_unit_id}) {
    if (std::memcmp(boot_id, before, sizeof before) == 0) std::memcpy(boot_id, now, sizeof now);
  }
}
