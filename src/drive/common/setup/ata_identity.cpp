// What a SATA drive's IDENTIFY data say. Declared in identify.h.
#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/drive/common/drive_params.h"
#include "src/drive/common/setup/drive_pages.h"
#include "src/drive/common/setup/identify.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"
#include "src/resource/lreq.h"
#include "src/resource/memory.h"
#include "src/resource/shram.h"
#include "src/ris/state/drive_failure.h"
#include "src/tasks/io_path.h"

namespace {

struct ata_information_page {
  static constexpr uint8_t code = 0x89;
  vpd_header header;
  uint8_t translator[32];
  uint8_t signature[20];
  uint8_t command[4];
  le16 word[256];

  bool has(uint32_t number, uint32_t bit) const { return word[number] >> bit & 1; }
};
static_assert(offsetof(ata_information_page, word) == 60 && sizeof(ata_information_page) == 572);

enum identify_word : uint32_t {
  word_firmware = 23,
  word_queue_depth = 75,
  word_sata_capabilities = 76,
  word_supported = 82,
  word_more_supported = 83,
  word_enabled = 85,
  word_more_enabled = 86,
  word_security = 128,
  word_form_factor = 168,
  word_sct = 206,
  word_rotation_rate = 217,
};
enum identify_bit : uint32_t {
  bit_1_5_gbit = 1,  // these four of word_sata_capabilities
  bit_3_gbit = 2,
  bit_6_gbit = 3,
  bit_ncq = 8,
  bit_smart = 0,  // of word_supported and word_enabled, as the next
  bit_write_cache = 5,
  bit_48_bit = 10,  // of word_more_supported and word_more_enabled
  bit_sct = 0,      // of word_sct
};

void take_queue_depth(uint32_t drive, const ata_information_page& page) {
  constexpr uint16_t deepest = 32, least_believed = 3;
  uint32_t& flags = pal_device(drive).Flags;
  if (page.has(word_sata_capabilities, bit_ncq)) flags |= device_sata_ncq;
  if (!(flags & device_sata_ncq)) return;
  const uint16_t last_tag = page.word[word_queue_depth];
  drive_params[drive].wce_que_depth = drive_params[drive].wcd_que_depth =
      last_tag >= least_believed && last_tag < deepest ? last_tag + 1 : deepest;
}

void take_capabilities(uint32_t drive, const ata_information_page& page) {
  drive_params_entry& entry = drive_params[drive];
  if (page.has(word_sct, bit_sct)) {
    entry.support_flags |= support_sct;
  } else {
    entry.support_flags &= ~uint32_t{support_sct};
    entry.current_temp = UINT8_MAX;
    entry.max_temp = 0;
    entry.threshold_temp = default_temperature_limit;
  }
  if (page.has(word_more_supported, bit_48_bit) && page.has(word_more_enabled, bit_48_bit)) {
    pal_device(drive).Flags |= device_sata_48_bit;
  }
  if (page.has(word_supported, bit_smart)) entry.smart_supported = smart_is_supported;
  if (page.has(word_enabled, bit_smart)) entry.smart_supported |= smart_is_enabled;
  if (page.has(word_supported, bit_write_cache)) entry.write_cache_status |= write_cache_changeable;
}

uint8_t fastest_link_rate(const ata_information_page& page) {
  if (page.has(word_sata_capabilities, bit_6_gbit)) return link_rate_6;
  if (page.has(word_sata_capabilities, bit_3_gbit)) return link_rate_3;
  return page.has(word_sata_capabilities, bit_1_5_gbit) ? link_rate_1_5 : 0;
}

void take_description(uint32_t drive, const ata_information_page& page) {
  drive_params_entry& entry = drive_params[drive];
  memcpy(pal_device(drive).SATA_Signature, page.signature, sizeof page.signature);
  for (uint32_t i = 0; i < sizeof entry.firmware_version / 2; i++) {
    const be16 characters = uint16_t{page.word[word_firmware + i]};
    memcpy(&entry.firmware_version[2 * i], &characters, sizeof characters);
  }
  constexpr uint16_t slowest = 1025;
  const uint16_t rate = page.word[word_rotation_rate];
  entry.rpm = rate == rpm_solid_state || (rate >= slowest && rate != UINT16_MAX) ? rate : 0;
  entry.form_factor = page.word[word_form_factor] & 0x0F;
  drive_set_phy_rate_limit(drive, 0, fastest_link_rate(page));
}

}  // namespace

uint32_t drive_read_ata_information(uint32_t drive, lreq_struct* request,
                                    std::span<uint8_t> buffer) {
  if (drive >= PALMGR.MaxDrivesOnCtlr) return status_no_such_drive;
  if (!request) request = get_thread_logical();
  stack_lock_guard lock;
  constexpr uint16_t depth_without_ncq = 2;
  drive_params[drive].wce_que_depth = drive_params[drive].wcd_que_depth = depth_without_ncq;

  const uint32_t status = read_vpd_page<ata_information_page>(drive, request, buffer);
  const auto& page = page_in<ata_information_page>(buffer);
  if (command_failed(status) || page.header.length == 0) {
    fail_device(drive, request->physical, failure_identification);
    return std::max(status, status_refused);
  }
  drive_apply_ata_security(drive, page.word[word_security]);
  take_queue_depth(drive, page);
  take_capabilities(drive, page);
  take_description(drive, page);
  return status;
}

void drive_apply_ata_security(uint32_t drive, uint16_t security) {
  enum : uint16_t { supported = 0x1, enabled = 0x2, locked = 0x4 };
  if (drive >= PALMGR.MaxDrivesOnCtlr || !(security & supported)) return;
  constexpr uint32_t both = support_ata_security_enabled | support_ata_security_locked;
  const uint32_t hold = security & locked    ? both
                        : security & enabled ? support_ata_security_enabled
                                             : 0u;

  stack_lock_guard lock;
  interlocked<uint32_t>& flags = drive_params[drive].support_flags;
  if (hold) drive_hold_as_non_disk(drive);
  if ((flags & both) == hold) return;
  flags = (flags & ~both) | hold;
  if (hold == both) {
    debug_printf(0, "D%03u unsupported - ATA locked. \n", drive);
  } else if (hold) {
    debug_printf(0, "D%03u ATA Security Enabled. \n", drive);
  } else {
    drive_make_usable(drive);
    debug_printf(0, "D%03u ATA Security Disabled. \n", drive);
  }
}

void drive_check_ata_security_all() {
  if (IoPathVars.connectors_all_raid) return;
  constexpr uint32_t size = sizeof(ata_information_page);
  const std::span buffer(static_cast<uint8_t*>(SHRAM_Alloc_No_Wait(size)), size);
  if (!buffer.data()) {
    debug_printf(0, "Not able to allocate memory for checking drive state changes\n");
    return;
  }
  stack_lock_guard lock;
  const auto& page = page_in<ata_information_page>(buffer);
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    if (drive_or_non_disk_present(drive) && drive_is_hba_exposed(drive) &&
        pal_device(drive).DeviceType == device_SATA &&
        !command_failed(read_vpd_page<ata_information_page>(drive, nullptr, buffer)) &&
        page.header.length != 0) {
      drive_apply_ata_security(drive, page.word[word_security]);
    }
  }
  __mem_free(SHRAM, buffer.data());
}
