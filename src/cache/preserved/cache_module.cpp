/*
 * Finds out what memory module is fitted, which region of it survives a power loss, and what the
 * cache's NVRAM says. cache_module_init runs the steps in order: the SPD bytes give size and kind,
 * the hardware layer gives the region, and the NVRAM image is loaded. The results go into the
 * globals cache_module_info and cache_nvram, both written under the stack lock from local copies,
 * so readers under the lock don't see them half filled. The size from the SPD is kept beside the
 * region's size, and neither corrects the other. Two CLI commands show the NVRAM image and change
 * one field of it.
 */
#include "src/cache/preserved/cache_module.h"

#include <optional>
#include <span>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "hal_ostrel/misc/nvram/nvram.h"
#include "src/cache/cache.h"
#include "src/cli/parameters.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/hw/board/board.h"

cache_nvram_image cache_nvram;
cache_module_record cache_module_info;
uint32_t cache_nvram_status;
uint8_t cache_board_latched;
void (*cache_module_start)();

namespace {

enum spd_offset : uint32_t {
  spd_memory_type = 2,
  spd_density = 4,
  spd_ddr3_organisation = 7,
  spd_ddr3_bus_width = 8,
  spd_ddr4_organisation = 12,
  spd_ddr4_bus_width = 13,
  spd_module_id = 96,
  spd_manufacturing_data = 180,
};
constexpr uint8_t type_ddr3 = 0x0B;
constexpr uint8_t type_ddr4 = 0x0C;
constexpr uint32_t cache_nvram_unreadable = 0x01;

// Anything but exactly one byte read counts as unreadable, and the callers turn the empty result
// into 0.
std::optional<uint8_t> spd_byte(spd_offset offset) {
  uint8_t value;
  if (board_nvram_read(nvram_spd_info, &value, offset, 1) != 1) return std::nullopt;
  return value;
}

// Each of these gives 0 for what it can't read or doesn't know.
uint32_t density_in_mbit(std::optional<uint8_t> byte) {
  if (!byte) return 0;
  const uint32_t code = *byte & 0x0F;
  // The low four bits are a power of two over 256 Mbit: code 0 gives 256, code 4 gives 4096 and
  // code 7 gives 32768.
  if (code < 8) return 256u << code;
  debug_printf(0, "Unknown DDR module size in SPD density=0x%x\n", code);
  return 0;
}

// `narrowest` is the width for code 0, and each further code doubles it: with 8, code 3 gives a
// 64-bit bus; with 4, code 1 gives 8-bit devices. Bits above the low three are ignored.
uint32_t width_in_bits(std::optional<uint8_t> byte, uint32_t narrowest, const char* name) {
  if (!byte) return 0;
  const uint32_t code = *byte & 7;
  if (code < 4) return narrowest << code;
  debug_printf(0, "Unknown DDR module %s width in SPD 0x%x\n", name, code);
  return 0;
}

uint32_t rank_count(std::optional<uint8_t> byte) {
  if (!byte) return 0;
  // The shift binds before the mask, so this takes bits 3 to 5. A byte of 0x09 gives code 1 here,
  // thus 2 ranks, while its low bits give width_in_bits a device width of 8.
  const uint32_t code = *byte >> 3 & 7;
  if (code < 4) return code + 1;
  debug_printf(0, "Unknown DDR module number of ranks in SPD 0x%x\n", code);
  return 0;
}

uint32_t spd_module_mib(const char* type, spd_offset bus, spd_offset organisation) {
  const uint32_t density = density_in_mbit(spd_byte(spd_density));
  const uint32_t bus_width = width_in_bits(spd_byte(bus), 8, "memory Bus");
  const std::optional<uint8_t> devices = spd_byte(organisation);
  const uint32_t device_width = width_in_bits(devices, 4, "device");
  const uint32_t ranks = rank_count(devices);
  uint32_t mib = 0;
  if (density && bus_width && device_width && ranks) {
    // One rank has bus_width / device_width devices of density / 8 MiB each. With 4096 Mbit, a
    // 64-bit bus, 8-bit devices and 2 ranks that is 2 * (64 * 512 / 8) = 8192 MiB. The test above
    // keeps a zero device width out of the division; a single unknown value makes the whole size
    // 0.
    mib = ranks * (bus_width * (density / 8) / device_width);
  } else {
    log_alert("Failed retrieving SPD over i2C\n");
  }
  debug_printf(0, "%s SPD: %u MiB (bus width=0x%x, density=0x%x, dev_width=0x%x, ranks=0x%x)\n",
               type, mib, bus_width, density, device_width, ranks);
  return mib;
}

cache_module_kind kind_of(uint8_t module_id) {
  switch (module_id) {
    case 0x6A:
    case 0x6B:
      return module_with_manufacturing_data;
    case 0x6D:
      return module_kind_1;
    case 0x6E:
      return module_kind_2;
    default:
      return module_unknown;
  }
}

void read_manufacturing_data(module_manufacturing_data& data) {
  // A short read counts as a failure as well, and the record is zeroed so that no half-filled
  // letters get printed.
  if (board_nvram_read(nvram_spd_info, &data, spd_manufacturing_data, sizeof data) != sizeof data) {
    debug_printf(0, "Unable to read cache module mfg info from SPD\n");
    data = {};
  }
}

void identify(cache_module_record& module) {
  const uint8_t type = spd_byte(spd_memory_type).value_or(0);
  // Any type but DDR4 is measured by the DDR3 offsets, even one that the next line reports as
  // unsupported. An unreadable type byte counts as 0 and takes the same way.
  module.spd_mib = type == type_ddr4 ? ddr4_spd_module_mib() : ddr3_spd_module_mib();
  if (type != type_ddr3 && type != type_ddr4) log_alert("Unsupported DRAM type 0x%x\n", type);
  module.kind = type == type_ddr3 ? kind_of(spd_byte(spd_module_id).value_or(0)) : module_unknown;
  if (module.kind == module_with_manufacturing_data) {
    read_manufacturing_data(module.manufacturing);
    // This kind of module needs no check; with the pointer null, the power source counts as right
    // below.
    module.check_power_source = nullptr;
  }
  module.power_source_is_right = !module.check_power_source || module.check_power_source();
  if (!module.power_source_is_right) {
    debug_printf(0, "Wrong power source detected! Cache will be disabled!\n");
  }
}

// Walks the regions by index until the hardware layer returns an error. Without a preserved region
// the result is empty, and cache_module_init then arrives at a size of 0 MiB.
hal_mem_region first_preserved_region() {
  uint8_t count;
  hal_mem_region region;
  for (uint32_t i = 0; HAL_API_GetMemRegion(i, &count, &region) == 0; i++) {
    if (region.flags & region_preserved) return region;
  }
  return {};
}

void load_cache_nvram() {
  cache_nvram_image image;
  // Cleared before the load, so that the bits tested afterwards belong to this attempt.
  cache_nvram_status = 0;
  uint32_t loaded;
  {
    // The load runs without the stack lock, which is why it fills a local image; the global is
    // replaced in one go once the lock is held again.
    stack_lock_pause outside;
    loaded = load_nvram(nvram_cache, &image);
  }
  // A bad checksum counts no bytes either, and has its own report.
  if (loaded != sizeof image && !(cache_nvram_status & cache_nvram_bad_checksum)) {
    cache_nvram_status |= cache_nvram_unreadable;
  }
  // Any bit besides the checksum one makes it a read error, even when the checksum bit is set too;
  // the checksum report is for that bit alone.
  if (cache_nvram_status & ~cache_nvram_bad_checksum) {
    log_alert("FAILED: Cache NV Data Read Error, status:0x%x\n", cache_nvram_status);
    log_error("Unable to load cache nv data content\n");
  } else if (cache_nvram_status != 0) {
    log_alert("FAILED: Cache NV Data Checksum Error - data zeroed out, status:%u\n",
              cache_nvram_status);
  }
  // Whatever size was stored, each start begins without a RAM drive.
  image.ram_drive_mb = 0;
  stack_lock_guard lock;
  cache_nvram = image;
}

constexpr bit_name dram_vendors[] = {{"Elpida", 'E'}, {"Hynix", 'H'},  {"Micron", 'M'},
                                     {"Nanya", 'N'},  {"ProMOS", 'P'}, {"Samsung", 'S'}};
constexpr bit_name buffer_vendors[] = {
    {"Not applicable, U-DIMM", 0}, {"IDT", 'I'}, {"INPHI", 'P'}, {"TI", 'T'}};
constexpr bit_name pcb_vendors[] = {
    {"BoardTek", 'B'}, {"Compeq", 'C'}, {"GCE", 'G'}, {"Tripod", 'T'}};
constexpr bit_name flash_vendors[] = {{"Micron", 'M'}};
constexpr uint8_t industrial_grade = 'I';

// Leaves the line open: print_revision ends it, and for the PCB, which has no revision, the caller
// does.
void print_vendor(const char* part, std::span<const bit_name> vendors, uint8_t letter) {
  if (const char* name = cli_value_name(vendors, &letter, sizeof letter, nullptr)) {
    debug_printf(0, "   %-30s = %s", part, name);
  } else {
    debug_printf(0, "   %-30s = Unknown vendor 0x%02X", part, letter);
  }
}

// `no_letter` is the wording for a value outside A to Z, which is then printed in hex.
void print_revision(uint8_t revision, const char* no_letter) {
  if (revision >= 'A' && revision <= 'Z') {
    debug_printf(0, " rev %c\n", revision);
  } else {
    debug_printf(0, " %s %02X\n", no_letter, revision);
  }
}

void print_manufacturing_data(const module_manufacturing_data& data) {
  debug_printf(0, "DIMM Manufacturer Info\n");
  print_vendor("DRAM", dram_vendors, data.dram_vendor);
  print_revision(data.dram_revision, "Unknown rev");
  print_vendor("Registered Buffer", buffer_vendors, data.buffer_vendor);
  print_revision(data.buffer_revision, "rev");
  print_vendor("PCB Vendor", pcb_vendors, data.pcb_vendor);
  debug_printf(0, "\n");
  if (!hw_board.data_preservation_type) {
    debug_printf(0, "No data preservation hardware present\n\n");
    return;
  }
  print_vendor("NAND Flash", flash_vendors, data.flash_vendor);
  print_revision(data.flash_revision, "rev");
  debug_printf(0, "   NAND Flash Temperature Grade   = %s\n",
               data.temperature_grade == industrial_grade ? "Industrial" : "Commercial");
}

}  // namespace

uint32_t ddr3_spd_module_mib() {
  return spd_module_mib("DDR3", spd_ddr3_bus_width, spd_ddr3_organisation);
}

uint32_t ddr4_spd_module_mib() {
  return spd_module_mib("DDR4", spd_ddr4_bus_width, spd_ddr4_organisation);
}

void cache_module_init() {
  // Built in a local record and published at the end. The board's check is carried over from the
  // global first, or the final assignment would wipe it.
  cache_module_record module = {.check_power_source = cache_module_info.check_power_source};
  identify(module);
  module.region = first_preserved_region();
  // KiB to MiB, rounded down: 2097152 KiB gives 2048.
  module.size_mib = module.region.size_kib / 1024;
  debug_printf(0, "Found %u MiB of cache memory\n", module.size_mib);
  load_cache_nvram();
  if (module.kind == module_with_manufacturing_data) print_manufacturing_data(module.manufacturing);
  debug_printf(0, "\n");
  module.initialised = true;
  stack_lock_guard lock;
  cache_module_info = module;
}

void cli_show_cache_nvram(uint32_t, char**) {
  debug_printf(0, "Cache NVRAM:\n");
  cli_print_record(cache_nvram);
}

void cli_set_mram_test_status(uint32_t argc, char** argv) {
  // A wrong number of arguments becomes 0, which the range test below rejects with the usage text.
  const uint64_t status = argc == 1 ? cli_parse_number(argv[0]) : 0;
  if (status < 1 || status > 4) {
    debug_printf(0, "   Usage: cache set_mram_test_status <1|2|3|4>\n");
    return;
  }
  stack_lock_guard lock;
  // The range was tested on the 64-bit value, so the cast can't turn 257 into a valid 1.
  cache_nvram.diags_mram_test_status = static_cast<uint8_t>(status);
}
