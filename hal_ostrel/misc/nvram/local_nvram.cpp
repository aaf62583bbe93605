#include "hal_ostrel/misc/nvram/local_nvram.h"

#include <cstring>

#include "hal_ostrel/hw/hal_api.h"
#include "hal_ostrel/hw/shared_info.h"
#include "hal_ostrel/misc/checksum.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "project_ostrel/locks.h"
#include "src/bkgnd/surface_analysis.h"
#include "src/cache/cache.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/severity.h"
#include "src/drive/common/connector_mode.h"
#include "src/drive/common/phy_settings.h"
#include "src/hw/board/board.h"
#include "src/resource/lpram_record.h"
#include "src/tasks/io_path.h"

local_nvram local_nvram_image;
uint8_t local_nvram_loaded;
uint8_t nvram_flags_at_start;
uint8_t sanitize_policy_in_effect;
lockup_context last_cleared_lockup;

namespace {

constexpr uint32_t first_written_byte = 6;

// The two copies, by their offsets on the device.
enum image_copy : uint32_t { primary_copy = 0, redundant_copy = sizeof(local_nvram) };
constexpr image_copy other_than(image_copy copy) {
  return copy == primary_copy ? redundant_copy : primary_copy;
}

constexpr uint32_t host_nvram_size = 256;
constexpr uint32_t cache_nvram_size = 256;
constexpr uint32_t cache_nvram_checked = 128;  // its first bytes sum to 0
constexpr uint32_t spd_info_size = 80;

constexpr uint16_t unlimited_queue_depth = 0xFFFF;

// Where the controller sits on the PCI bus: the same on every server.
constexpr uint8_t controller_slot = 0x1F;
constexpr local_nvram_pci controller_location = {
    .slot = controller_slot, .bus = 0x01, .device = 0x00, .function = 0x07};

// What the device holds, as far as the stack knows. Loads run alone, and saves take turns.
local_nvram device_copy;
uint32_t outdated_copies;     // so many copies don't hold device_copy
image_copy first_to_rewrite;  // it may be torn, so the other must stay until this one is whole
// The last load couldn't read them: a save would destroy them.
interlocked<uint8_t> stored_settings_unknown;
bool saving;  // or loading late; guarded by the stack lock

uint8_t cache_nvram_copy[cache_nvram_size];
bool look_for_missing_spares;

struct controller_place {
  char host_serial_number[16];
  uint16_t extented_pci_slot;
} place_at_start;

uint8_t* bytes_of(local_nvram& image) { return reinterpret_cast<uint8_t*>(&image); }

uint8_t sum_from_first(const local_nvram& image, uint32_t end) {
  return sum_bytes8(reinterpret_cast<const uint8_t*>(&image) + first_written_byte,
                    end - first_written_byte);
}

bool hal_area_is_good(const local_nvram& image) {
  return sum_from_first(image, sizeof image.hal) == 0;
}
bool image_is_good(const local_nvram& image) { return sum_from_first(image, sizeof image) == 0; }

void set_checksums(local_nvram& image) {
  image.hal.checksum = 0;
  image.hal.checksum = static_cast<uint8_t>(-sum_from_first(image, sizeof image.hal));
  image.checksum = 0;
  image.checksum = static_cast<uint8_t>(-sum_from_first(image, offsetof(local_nvram, checksum)));
}

enum class read_result : uint8_t { good, damaged, unreadable };

read_result read_copy(image_copy copy, local_nvram& image) {
  // One bit that the bus got wrong doesn't make the stored image bad.
  constexpr uint32_t reads = 2;
  for (uint32_t i = 0; i < reads; i++) {
    if (board_nvram_read(nvram_local, &image, copy, sizeof image) != sizeof image) {
      return read_result::unreadable;
    }
    if (hal_area_is_good(image) && image_is_good(image)) return read_result::good;
  }
  return read_result::damaged;
}

// Overwrites device_copy: a second image is too large for a kernel stack.
bool redundant_copy_equals(local_nvram& image) {
  return board_nvram_read(nvram_local, &device_copy, redundant_copy, sizeof image) ==
             sizeof image &&
         memcmp(bytes_of(device_copy) + first_written_byte, bytes_of(image) + first_written_byte,
                sizeof image - first_written_byte) == 0;
}

// A copy that differs from the good one is rewritten by the next save, which every start makes.
uint32_t load_local_image(void* buffer) {
  local_nvram& image = *static_cast<local_nvram*>(buffer);
  const bool two_copies = hw_board.redundant_copy_of_local_nvram;
  read_result result = read_copy(primary_copy, image);
  first_to_rewrite = primary_copy;
  outdated_copies = 1;
  if (result == read_result::good) {
    outdated_copies = two_copies && !redundant_copy_equals(image);
    if (outdated_copies) first_to_rewrite = redundant_copy;
  } else if (result == read_result::damaged) {
    if (!hal_area_is_good(image)) log_error("local nvram HAL area checksum is bad\n");
    if (two_copies) {
      result = read_copy(redundant_copy, device_copy);
      memcpy(bytes_of(image) + first_written_byte, bytes_of(device_copy) + first_written_byte,
             sizeof image - first_written_byte);
    }
  }
  device_copy = image;
  stored_settings_unknown = result == read_result::unreadable;
  if (result == read_result::good) return sizeof image;
  outdated_copies = two_copies ? 2 : 1;
  memset(bytes_of(image) + first_written_byte, 0, sizeof image - first_written_byte);
  return 0;
}

// Returns the bytes written; 0 when the next start might not find device_copy.
uint32_t rewrite_outdated_copies() {
  uint32_t written = 0;
  bool primary_is_new = outdated_copies == 1 && first_to_rewrite == redundant_copy;
  for (; outdated_copies > 0; outdated_copies--) {
    const image_copy copy = first_to_rewrite;
    const uint32_t skipped = copy == primary_copy ? first_written_byte : 0;
    const uint32_t length = sizeof device_copy - skipped;
    if (board_nvram_write(nvram_local, bytes_of(device_copy) + skipped, copy + skipped, length) !=
        length) {
      return primary_is_new ? sizeof device_copy - first_written_byte : 0;
    }
    written += length;
    primary_is_new |= copy == primary_copy;
    first_to_rewrite = other_than(copy);
  }
  first_to_rewrite = primary_copy;
  return written;
}

uint32_t load_whole(uint32_t handle, void* buffer, uint32_t size) {
  if (board_nvram_read(handle, buffer, 0, size) == size) return size;
  memset(buffer, 0, size);
  return 0;
}

uint32_t load_cache_nvram(void* buffer) {
  // The device is read outside the stack lock only. A caller that holds it gets the last copy,
  // which counts as no bytes.
  if (!OS_stack_lock_not_held()) {
    debug_printf(0, "Recovering cached cache i2c\n");
    memcpy(buffer, cache_nvram_copy, cache_nvram_size);
    return 0;
  }
  const uint32_t size = load_whole(nvram_cache, buffer, cache_nvram_size);
  memcpy(cache_nvram_copy, buffer, cache_nvram_size);
  if (size == 0 || sum_bytes8(buffer, cache_nvram_checked) == 0) return size;
  memset(buffer, 0, cache_nvram_checked);
  cache_nvram_status |= cache_nvram_bad_checksum;
  return 0;
}

// The highest link rate that the board can do, within its limits.
uint8_t board_link_rate() {
  uint8_t rate = 0;
  for (uint8_t code = link_rate_1_5; code <= link_rate_22_5; code++)
    if (hw_board.link_rates >> (code - link_rate_1_5) & 1) rate = code;
  const bool possible = rate >= hw_board.min_sas_link_rate && rate <= hw_board.max_sas_link_rate;
  return possible ? rate : hw_board.max_sas_link_rate;
}

void limit_link_rates(local_nvram& image) {
  const uint8_t rate = board_link_rate();
  for (uint32_t i = 0; i < sizeof image.connector_phy_rate_limits; i++) {
    phy_set_connector_rate_limit(i, rate);
    image.connector_phy_rate_limits[i] = rate;  // also of connectors that the board lacks
  }
}

void set_spares_flag() {
  if (look_for_missing_spares) local_nvram_image.hal.more_nvram_flags |= more_nvram_flag_spares;
}

void accept_version(local_nvram& image) {
  switch (image.hal.major_version) {
    case 0:
      log_warning("Local NVRAM HAL data format is invalid.  returning to factory default state.\n");
      local_nvram_factory_defaults(false);
      break;
    case 1:
      image.hal.nvram_flags &= static_cast<uint8_t>(~0x0C);  // no flags in later versions
      connector_mode_update_globals();
      image.hal.major_version = local_nvram_major_version;
      save_local_nvram(image);
      break;
    case 2:
    case 3:
      break;
    default:
      log_warning(
          "Local NVRAM HAL data format %u.%u is higher than the currently supported version "
          "(%u.%u)\n",
          image.hal.major_version, image.hal.minor_version, local_nvram_major_version, 0);
  }
}

void apply_settings(local_nvram& image) {
  connector_mode_update_globals();
  if (image.surface_scan_period_seconds > longest_scan_hour)
    image.surface_scan_period_seconds = longest_scan_hour;
  surface_set_scan_period(image.surface_scan_period_seconds);
  if (image.max_drive_queue_depth == 0) image.max_drive_queue_depth = unlimited_queue_depth;
  if (image.hal.more_nvram_flags & more_nvram_flag_override_qdepth) {
    IoPathVars.diags_options |= diags_override_queue_depth;
  } else {
    IoPathVars.diags_options &= ~diags_override_queue_depth;
  }
}

void update_location(local_nvram& image) {
  if (image.pci.slot != controller_slot || image.extented_pci_slot != controller_slot)
    debug_printf(0, "Updating slot.  Was %x (ext= %x)\n", image.pci.slot, image.extented_pci_slot);
  image.pci = controller_location;
  image.extented_pci_slot = controller_slot;
  save_local_nvram(image);
}

// Loads the working image, unless it is already in use: then it must not change with what the
// device holds.
bool image_is_accessible() {
  if (!local_nvram_loaded)
    return load_nvram(nvram_local, &local_nvram_image) == sizeof local_nvram_image;
  uint8_t version[4];
  return board_nvram_read(nvram_local, version, offsetof(local_nvram_hal_area, major_version),
                          sizeof version) == sizeof version;
}

void clear_old_flags(local_nvram& image) {
  uint8_t flags = image.hal.nvram_flags;
  if (flags == 0) return;
  debug_printf(0, "I2C_Init: Clearing HAL nvram flags.  Was set to 0x%x\n", flags);
  image.hal.nvram_flags = 0;
  save_local_nvram(image);
  constexpr uint32_t offset = offsetof(local_nvram_hal_area, nvram_flags);
  if (board_nvram_read(nvram_local, &flags, offset, sizeof flags) != sizeof flags || flags != 0)
    debug_printf(0, "\nI2C_Init: Unable to clear NVRAM flags!!! flag=0x%x\n", flags);
}

// The configuration that runs now, whose signature couldn't be stored, is the newer one.
void take_stored_settings(const local_nvram& stored) {
  local_nvram& image = local_nvram_image;
  const uint32_t signature = image.global_config_sig;
  image = stored;
  if (signature != 0) image.global_config_sig = signature;
}

void use_settings(local_nvram& image) {
  accept_version(image);
  set_spares_flag();
  apply_settings(image);
}

void map_option_rom_data(const local_nvram& image) {
  if (host_shared_info_present()) {
    debug_printf(0, "orom data already present\n");
    return;
  }
  const uint64_t address = uint64_t{image.option_rom_address_h} << 32 | image.option_rom_address_l;
  if (address == 0) return;
  const uint32_t success = HOST_map_orom_region(address);
  debug_printf(0, "Mapping orom region addr %llx: success=%d. valid=%d\n", address, success,
               host_shared_info_present());
}

}  // namespace

uint32_t load_nvram(uint32_t handle, void* buffer) {
  switch (handle) {
    case 0:
      log_alert("Detected an attempt to read from I2C index 0\n");
      return 0;
    case nvram_host:
      return load_whole(handle, buffer, host_nvram_size);
    case nvram_cache:
      return load_cache_nvram(buffer);
    case nvram_spd_info:
      return load_whole(handle, buffer, spd_info_size);
    case nvram_local:
      return load_local_image(buffer);
    default:
      return 0;
  }
}

uint32_t save_local_nvram(local_nvram& image) {
  stack_lock_guard lock;
  // The device is written outside the stack lock, so another task may be at it. A halted caller
  // doesn't wait: that task may never get the lock back.
  while (saving && stack_lock_enabled) {
    sleep_ticks(1);
  }
  if (stored_settings_unknown) {
    log_error("Local NVRAM not saved: the stored settings could not be read\n");
    return 0;
  }
  set_checksums(image);
  if (memcmp(&image, &device_copy, sizeof image) != 0) {
    device_copy = image;
    outdated_copies = hw_board.redundant_copy_of_local_nvram ? 2 : 1;
  }
  if (outdated_copies == 0) return sizeof image;

  saving = true;
  const uint32_t written = rewrite_outdated_copies();
  saving = false;
  if (written == 0) log_error("Local NVRAM not saved: the device took only a part of it\n");
  return written;
}

bool save_setting(bool has_changed, bool& is_saved) {
  stack_lock_guard lock;
  if (has_changed) is_saved = false;
  if (save_local_nvram(local_nvram_image) != 0) is_saved = true;
  return is_saved;
}

bool local_nvram_factory_defaults(bool keep_identity) {
  stack_lock_guard lock;
  local_nvram& image = local_nvram_image;
  static local_nvram old;  // too large for a kernel stack; guarded by the stack lock
  old = image;
  memset(bytes_of(image) + first_written_byte, 0, sizeof image - first_written_byte);
  image.hal.major_version = local_nvram_major_version;
  image.ctrlr_mode = old.ctrlr_mode;
  connector_mode_update_globals();
  limit_link_rates(image);
  set_spares_flag();
  if (keep_identity) {
    memcpy(image.host_serial_number, old.host_serial_number, sizeof old.host_serial_number);
    image.pci = old.pci;
    image.kivo_addr_l = old.kivo_addr_l;
    image.kivo_addr_h = old.kivo_addr_h;
    image.ocsd_addr_l = old.ocsd_addr_l;
    image.ocsd_addr_h = old.ocsd_addr_h;
    image.extented_pci_slot = old.extented_pci_slot;
    image.write_verify_status = old.write_verify_status;
  }
  image.surface_scan_period_seconds = longest_scan_hour;
  image.max_drive_queue_depth = unlimited_queue_depth;
  return save_local_nvram(image) != 0;
}

uint32_t I2C_Init() {
  uint8_t header[8];
  if (board_nvram_read(nvram_bootstrap, header, hal_info.bootstrap_offset, sizeof header) !=
      sizeof header)
    debug_printf(0, "I2C_Init: Bootstrap NVRAM not accessible!!!\n");
  if (image_is_accessible()) {
    local_nvram_loaded = 1;
  } else {
    debug_printf(0, "I2C_Init: Local NVRAM not accessible!!!\n");
  }
  {
    stack_lock_guard lock;
    clear_old_flags(local_nvram_image);
    look_for_missing_spares = true;
    set_spares_flag();
  }
  map_option_rom_data(local_nvram_image);
  return 0;
}

void local_nvram_start() {
  local_nvram& image = local_nvram_image;
  if (load_nvram(nvram_local, &image) != sizeof image) {
    log_error("Unable to read Local NVRAM.  Returning to factory default state\n");
    local_nvram_factory_defaults(false);
  }
  use_settings(image);
  memcpy(place_at_start.host_serial_number, image.host_serial_number,
         sizeof image.host_serial_number);
  place_at_start.extented_pci_slot = image.extented_pci_slot;
  local_nvram_loaded = 1;
  update_location(image);
  nvram_flags_at_start = image.hal.nvram_flags;
  sanitize_policy_in_effect = image.sanitize_policy;
  debug_printf(0, "Local NV Data: nv_flags=0x%02X/0x%08X, cfg_sig=0x%08X\n", image.hal.nvram_flags,
               image.hal.more_nvram_flags, image.global_config_sig);
  local_nvram_cli_register();
}

bool local_nvram_is_unread() { return stored_settings_unknown; }

void local_nvram_read_late() {
  if (!stored_settings_unknown) return;
  // A dead bus takes minutes to say so, and the saves don't wait for that.
  uint8_t byte;
  if (board_nvram_read(nvram_local, &byte, 0, sizeof byte) != sizeof byte) return;

  const lpram_record<local_nvram> stored;
  stack_lock_guard lock;
  saving = true;
  const bool found = load_nvram(nvram_local, &*stored) == sizeof *stored;
  if (found) take_stored_settings(*stored);
  saving = false;
  if (stored_settings_unknown) return;
  debug_printf(0, "Local NVRAM can be read again\n");
  use_settings(local_nvram_image);
  update_location(local_nvram_image);
}

uint32_t last_lockup_code() {
  const uint32_t code = local_nvram_image.last_lockup_context.code;
  return code ? code : last_cleared_lockup.code;
}

bool local_nvram_moved_slot() {
  const local_nvram& image = local_nvram_image;
  return memcmp(image.host_serial_number, place_at_start.host_serial_number,
                sizeof image.host_serial_number) != 0 ||
         image.extented_pci_slot != place_at_start.extented_pci_slot;
}
