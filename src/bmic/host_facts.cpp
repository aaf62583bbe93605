#include "src/bmic/host_facts.h"

#include <algorithm>
#include <cstring>

#include "hal_ostrel/misc/nvram/local_nvram.h"
#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/host_time.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/pal/device_table.h"
#include "src/tasks/intake/cfg_table.h"
#include "src/tasks/io_path.h"

constinit int13_unit int13_unit_table[9] = {};
uint8_t host_facts_received;
char host_driver_version[32];

namespace {

constexpr char signature[] = {'<', 'H', 'W', '>'};

// A value may be shorter than the fact, or longer: it is all that the list holds of it.
using fact_value = std::span<const uint8_t>;

bool serial_number_received;

void take_pci_slot(fact_value value) {
  if (value.size() < sizeof(le16)) return;
  const uint16_t slot = from_bytes<le16>(value.data());
  local_nvram_image.extented_pci_slot = slot;
  local_nvram_image.pci.slot = static_cast<uint8_t>(std::min<uint16_t>(slot, UINT8_MAX));
  debug_printf(0, "Host: PCI slot is %u\n", slot);
}

void take_pci_address(fact_value value) {
  if (value.size() < 3) return;
  local_nvram_image.pci.bus = value[0];
  local_nvram_image.pci.device = value[1];
  local_nvram_image.pci.function = value[2];
}

void take_driver_version(fact_value value) {
  memset(host_driver_version, 0, sizeof host_driver_version);
  memcpy(host_driver_version, value.data(), std::min(value.size(), sizeof host_driver_version - 1));
  debug_printf(0, "Host: Driver version is %s\n", host_driver_version);
}

void take_int13_unit(fact_value value) {
  host_facts_received = 1;
  int13_unit unit = {};
  memcpy(&unit, value.data(), std::min(value.size(), sizeof unit));
  if (unit.flags == 0) return;
  for (int13_unit& entry : int13_unit_table) {
    if (entry.flags != 0 && entry.bios_unit != unit.bios_unit) continue;
    entry = unit;
    break;
  }
  const uint64_t lun = unit.lun;
  debug_printf(0, "Host: Int13 BIOS unit 0x%02X is CISS LUN 0x%08X%08X %s\n", unit.bios_unit,
               static_cast<uint32_t>(lun), static_cast<uint32_t>(lun >> 32),
               unit.flags & int13_unit_is_removable ? "TAPE/CD" : "");
}

// The drives' carriers name the server that they are in.
void move_to_server(const char (&serial_number)[16]) {
  local_nvram& image = local_nvram_image;
  memmove(image.old_host_serial_numbers[1], image.old_host_serial_numbers[0],
          2 * sizeof image.old_host_serial_numbers[0]);
  memcpy(image.old_host_serial_numbers[0], image.host_serial_number, sizeof serial_number);
  memcpy(image.host_serial_number, serial_number, sizeof serial_number);
  image.hal.nvram_flags &= ~nvram_flag_failsafe;
  for (uint32_t drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
    save_yarrow_carrier_tray_data(drive, 0, tray_data_drive_found);
  }
}

void take_serial_number(fact_value value) {
  char serial_number[16] = {};
  memcpy(serial_number, value.data(), std::min(value.size(), sizeof serial_number));
  serial_number_received = true;
  if (!std::ranges::equal(serial_number, local_nvram_image.host_serial_number)) {
    move_to_server(serial_number);
  }
  const auto is_zero = [](char character) { return character == 0; };
  if (cfg_table && std::ranges::all_of(cfg_table->server_serial_number, is_zero)) {
    std::ranges::copy(serial_number, cfg_table->server_serial_number);
  }
}

void take_server_options(fact_value value) {
  if (value.size() >= sizeof(le32)) {
    local_nvram_image.server_options = from_bytes<le32>(value.data());
  }
}

void take_time(fact_value value) {
  struct bcd_time {
    uint8_t hour, minute, second, ignored, month, day, century, year;
  };
  if (value.size() < sizeof(bcd_time)) return;
  const auto time = from_bytes<bcd_time>(value.data());
  const auto number = [](uint8_t bcd) -> uint32_t { return (bcd >> 4) * 10 + (bcd & 0xF); };
  host_time_set(number(time.century), number(time.year), number(time.month), number(time.day),
                number(time.hour), number(time.minute), number(time.second));
}

struct fact {
  char tag[2];
  void (*take)(fact_value value);
};
constexpr fact facts[] = {
    {{'P', 'S'}, take_pci_slot},       {{'B', 'D'}, take_pci_address},
    {{'D', 'V'}, take_driver_version}, {{'I', 'V'}, take_int13_unit},
    {{'S', 'N'}, take_serial_number},  {{'S', 'O'}, take_server_options},
    {{'T', 'D'}, take_time},
};
constexpr char use_nothing_else[] = {'D', 'W'};
constexpr char end_of_list[] = {'Z', 'Z'};

struct entry_header {
  char tag[2];
  le16 length;
};

}  // namespace

bool wellness_host_facts(std::span<const uint8_t> list) {
  if (memcmp(list.data(), signature, sizeof signature) != 0) return false;
  stack_lock_guard lock;
  list = list.subspan(sizeof signature);
  bool nothing_else = false;
  while (list.size() >= sizeof(entry_header)) {
    const auto entry = from_bytes<entry_header>(list.data());
    list = list.subspan(sizeof entry);
    if (std::ranges::equal(entry.tag, end_of_list)) break;
    if (std::ranges::equal(entry.tag, use_nothing_else)) nothing_else = true;
    const fact_value value = list.first(std::min<size_t>(entry.length, list.size()));
    for (const fact& known : facts) {
      if (std::ranges::equal(entry.tag, known.tag)) known.take(value);
    }
    list = list.subspan(value.size());
  }
  if (nothing_else) return true;
  if (!serial_number_received) {
    memset(local_nvram_image.host_serial_number, 0, sizeof local_nvram_image.host_serial_number);
  }
  save_local_nvram(local_nvram_image);
  return false;
}
