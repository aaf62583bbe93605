// The copies that some expanders keep of their backplanes' EEPROMs. Declared in enclosures.h.
#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/checksum.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/common/boxes.h"
#include "src/encl/common/enclosures.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/ses/ses_buffer.h"
#include "src/pal/device_table.h"
#include "src/resource/alloc_waiters.h"
#include "src/resource/memory.h"
#include "src/tasks/runtime/task_table.h"

namespace {

constexpr uint32_t eeprom_address_at = sizeof(backplane_record);
constexpr uint32_t box_number_at = eeprom_address_at + 1;

enum read_mode : uint8_t { mode_data = 0x01, mode_descriptor = 0x03 };

bool read_nvram(uint32_t sep, read_mode mode, uint32_t offset, uint8_t* data, uint32_t length) {
  constexpr uint32_t nvram_buffer = 0x03 << 24;  // above the offset
  return data && !command_failed(run_internal_command({.opcode = SCSI_RD_BUFFER,
                                                       .drive = sep,
                                                       .options = mode,
                                                       .buffer = data,
                                                       .lba = nvram_buffer | offset,
                                                       .length = length}));
}

uint32_t parent_of(uint32_t device) { return device_path(device).ParentDevIndex; }

class nvram_reader {
 public:
  nvram_reader(uint32_t box, uint32_t sep, expander_backplane kind)
      : index_(box), sep_(sep), on_card_(kind == expander_backplane::on_expander_card) {}

  void run() {
    if (!read_size()) return;
    for (uint32_t slot = 0; slot < slot_count_; slot++) {
      const ses_buffer data(slot_size_);
      if (!read_nvram(sep_, mode_data, slot * slot_distance, data.bytes(), slot_size_)) {
        log_error("D%03u - Expander backplane NVRAM read failed (backplane NVRAM slot=%d)\n", sep_,
                  slot);
      } else if (sum_bytes8(data.bytes(), sizeof(backplane_record)) != 0) {
        log_alert("D%03u - Expander backplane NVRAM checksum not valid (backplane NVRAM slot=%d)\n",
                  sep_, slot);
      } else {
        take_slot(slot, data.bytes());
      }
      if (drive_params[sep_].box_index != index_ || !sas_enclosure[index_].present) return;
    }
  }

 private:
  static constexpr uint32_t slot_distance = 256;

  bool read_size() {
    constexpr uint32_t smallest_shift = 7, largest_shift = 12, most_slots = 16;
    const ses_buffer descriptor(4);
    const uint8_t* const bytes = descriptor.bytes();
    const bool worked = read_nvram(sep_, mode_descriptor, 0, descriptor.bytes(), 4);
    const uint32_t capacity = worked ? bytes[1] | bytes[2] << 8 | bytes[3] << 16 : 0;
    if (capacity == 0) {
      debug_printf(0, "D%03u - Expander backplane NVRAM descriptor read failed\n", sep_);
      return false;
    }
    const uint32_t shift = bytes[0];
    if (shift < smallest_shift || shift > largest_shift) {
      debug_printf(0, "D%03u - Expander reports backplane NVRAM size too large\n", sep_);
      return false;
    }
    slot_size_ = 1u << shift;
    slot_count_ = std::min(capacity >> shift, most_slots);
    return true;
  }

  void take_slot(uint32_t slot, const uint8_t* data) {
    constexpr uint32_t bays_of_card = 4;
    const auto& record = *reinterpret_cast<const backplane_record*>(data);
    const uint32_t bays = on_card_ ? bays_of_card : record.total_sas_bay_count;
    all_bays_ += bays;
    if (record.id() < 128 || record.id() == 0xFFFF) {
      log_info("D%03u - Expander backplane NVRAM ID not valid (backplane NVRAM slot=%d)\n", sep_,
               slot);
      return;
    }
    auto* const node =
        static_cast<backplane_inventory*>(__mem_alloc(LPRAM, false, sizeof(backplane_inventory)));
    if (!node) return;
    SAS_ENCLOSURE_DATA& box = sas_enclosure[index_];
    if (all_bays_ > box.bay_count)
      log_alert("NVRAM %u: has more drives than enclosure %u\n", slot, index_);
    if (bays == 0) log_alert("NVRAM %u: has no bays! enclosure %u\n", slot, index_);

    const bool has_address = slot_size_ > eeprom_address_at;
    *node = {.eeprom_address = has_address ? data[eeprom_address_at] : no_i2c_address,
             .i2c_box_number = number_drives(slot, bays, data),
             .sas_address = device_path(sep_).WWN,
             .record = {},
             .next = box.dovrik_bp_inventory_head};
    memcpy(node->record, data, sizeof node->record);
    box.dovrik_bp_inventory_head = node;
  }

  // Gives the backplane's drives its identifier. Returns the number of its box.
  uint8_t number_drives(uint32_t slot, uint32_t bays, const uint8_t* data) const {
    const auto& record = *reinterpret_cast<const backplane_record*>(data);
    uint8_t number = 0;
    bool has_number = false;
    for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
      drive_params_entry& entry = drive_params[drive];
      const uint32_t element = entry.ses_array_elem_index_1based;
      const bool is_here = drive_or_non_disk_present(drive) &&
                           parent_of(drive) == parent_of(sep_) && element != no_ses_element &&
                           element > all_bays_ - bays && element <= all_bays_;
      if (!is_here) continue;
      entry.i2c_drive_bp_id[0] = record.backplane_id_MSB;
      entry.i2c_drive_bp_id[1] = record.backplane_id_LSB;
      if (std::exchange(has_number, true)) continue;
      number = on_card_ ? entry.i2c_box_number : box_number_in(slot, data);
    }
    return number;
  }

  uint8_t box_number_in(uint32_t slot, const uint8_t* data) const {
    if (slot_size_ > box_number_at) return data[box_number_at];
    log_alert("NVRAM %u: I2C box number out of buffer! size: %u, enclosure %u\n", slot, slot_size_,
              index_);
    return 0;
  }

  const uint32_t index_, sep_;
  const bool on_card_;
  uint32_t slot_size_ = 0, slot_count_ = 0;
  uint32_t all_bays_ = 0;  // of the slots so far
};

}  // namespace

void encl_read_expander_bp_nvram(uint32_t box, uint32_t sep, expander_backplane kind) {
  // Requests wait for these tasks, which therefore leave out the many reads that this takes.
  if (has_own_memory(current_task())) return;
  stack_lock_guard lock;
  if (sep == 0 || sep >= device_count || pal_device(sep).DeviceType != device_SES) {
    log_error("Invalid SEP index (D%03u) - skip reading backplane NVRAM IDs from Dovrik\n", sep);
    return;
  }
  if (box < box_count) nvram_reader(box, sep, kind).run();
}
