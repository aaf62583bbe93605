#include "host/driver/server.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <numeric>

#include "host/hardware/bootstrap_nvram.h"
#include "host/kernel/memory.h"

namespace host {

namespace {

constexpr uint32_t shared_size = 64 << 20;
constexpr uint32_t read_cache_size = 64 << 20;
constexpr uint32_t processor_memory_size = 1 << 20;

std::filesystem::path file_in(const std::string& directory, const std::string& name) {
  if (directory.empty()) return {};
  std::filesystem::create_directories(directory);
  return std::filesystem::path(directory) / name;
}

constexpr unsigned phys_of_a_board = 14;
constexpr unsigned phys_of_a_backplane = 4;  // the last one has what remains
constexpr unsigned bus_of_first_backplane = 5;

void describe_connectors(host_port_map& map, const std::vector<sata_connector>& connectors) {
  map.signature = port_map_signature;
  map.version = 1;
  map.record_count = 0;
  for (const auto& [number, first, last] : connectors) {
    host_port_map_record record = {
        .start = port_map_record_start,
        .type_and_letter = port_map_sata << 4,
        .select_code = static_cast<uint8_t>(2 + first / phys_of_a_backplane),
        .connector = number,
        .first = first,
        .last = last};
    const auto* bytes = reinterpret_cast<const uint8_t*>(&record);
    record.checksum = static_cast<uint8_t>(-std::accumulate(bytes, bytes + sizeof record, 0));
    map.record[map.record_count++] = record;
  }
}

// A disk whose phy has no connector isn't in a backplane.
std::vector<unsigned> phys_in_backplane(unsigned number,
                                        const std::vector<sata_connector>& connectors) {
  std::vector<unsigned> phys;
  const unsigned first = phys_of_a_backplane * number;
  for (unsigned phy = first; phy < std::min(first + phys_of_a_backplane, phys_of_a_board); phy++) {
    const auto has_phy = [phy](const sata_connector& each) {
      return each.number != port_map_no_connector && each.first_phy <= phy && phy <= each.last_phy;
    };
    if (std::ranges::any_of(connectors, has_phy)) phys.push_back(phy);
  }
  return phys;
}

}  // namespace

Server::Server(const server_options& options)
    : log_file_(file_in(options.directory, "log")),
      line_interrupts_(options.line_interrupts),
      machine_(options.machine),
      shared_memory_(add_segment(segment_shared, shared_size)),
      read_cache_(add_segment(segment_read_cache, read_cache_size)),
      processor_memory_(add_segment(segment_management_processor, processor_memory_size)),
      logic_device_(options.logic_device),
      local_nvram_({}, {}, file_in(options.directory, "eeprom-a4")),
      bootstrap_nvram_({},
                       host::bootstrap_nvram(standard_bootstrap_entries(
                           options.logic_device == logic_device_kind::qvd4_fet)),
                       file_in(options.directory, "eeprom-ac")) {
  if (options.management_processor) processor_.emplace(processor_memory_, processor_memory_size);
  logic_device_.bus(1).attach(0xA4, local_nvram_);
  logic_device_.bus(1).attach(0xAC, bootstrap_nvram_);
  add_missing_entries(bootstrap_nvram_, standard_bootstrap_entries());

  host_adapter_table& table = adapter_table_;
  table.adapter_count = 1;
  table.host_start_option_flags = options.start_options;
  table.host_software_type = 1;
  table.logic_device_registers = reinterpret_cast<uintptr_t>(logic_device_.registers());
  table.board_value = options.logic_device == logic_device_kind::qvd5 ? board_qvd5 : board_qvd4;

  table.adapter.board_id = board_amd;
  table.adapter.interrupt_vectors = 1;
  pci_header& pci = table.adapter.pci;
  pci.vendor_id = 0x4B52;
  pci.device_id = 0x0100;
  pci.command = 0x0006;
  pci.status = pci_status_capabilities;
  pci.base_class = 1;
  pci.subclass = 4;
  pci.subsystem_vendor_id = table.board_value & 0xFFFF;
  pci.subsystem_id = static_cast<uint16_t>(table.board_value >> 16);
  pci.capabilities = 0x40;
  const uint8_t capabilities[] = {1,    0x50, 3, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  // power
                                  0x10, 0,    2, 0};  // PCI Express
  std::memcpy(reinterpret_cast<uint8_t*>(&pci) + pci.capabilities, capabilities,
              sizeof capabilities);
  table.second_pci = pci;

  for (ahci_options chosen : options.ahci) {
    chosen.bus = ++table.secondary_count;
    table.secondary[chosen.bus - 1] = {
        .adapter_id = chosen.bus, .board_id = chosen.board_id, .flags = secondary_present};
    ahci_.push_back(std::make_unique<ahci_controller>(chosen));
  }
  add_drives(options);
  add_backplanes(options);
  machine_.on_power_cut = [this] { power_cycle(); };

  host_shared_info_block& info = shared_info();
  info.signature = shared_info_signature;
  std::memcpy(info.component_info, "Simulated server", 16);
  std::memcpy(info.adapter_instance, "0", 1);
  std::memcpy(info.firmware_version, "1.00", 4);
  info.firmware_build = 1;
  std::memcpy(info.driver_description, "Simulated driver", 16);
  info.driver_version = 1;
  describe_connectors(info.port_map, options.connectors);
}

Server::~Server() {
  machine_.on_power_cut = nullptr;  // devices of a test's own on the buses may be gone
  // Nothing of the stack may run while its hardware goes away.
  machine_.cut_power();
  take_back_memory(shared_memory_);
  take_back_memory(read_cache_);
  take_back_memory(processor_memory_);
}

void Server::add_drives(const server_options& options) {
  for (const auto& controller : ahci_)
    for (unsigned i = 0; i < controller->options().ports; i++)
      if (controller->options().has_port(i)) bays_.push_back(&controller->port(i));

  for (unsigned i = 0; i < options.disks.size(); i++)
    disks_.push_back(std::make_unique<disk>(
        bay(i), i, options.disks[i], file_in(options.directory, "disk-" + std::to_string(i))));
  if (options.optical_drive)
    optical_drive_ = std::make_unique<optical_drive>(bay(static_cast<unsigned>(disks_.size())));
  for (const auto& controller : ahci_) controller->reset();
}

void Server::add_backplanes(const server_options& options) {
  if (options.backplanes.empty()) return;
  for (unsigned i = 0; i < disks_.size(); i++) {
    carriers_.push_back(std::make_unique<drive_carrier>(
        file_in(options.directory, "carrier-" + std::to_string(i))));
    disks_[i]->on_replace = [&carrier = *carriers_.back()] { carrier.renew(); };
  }

  std::vector<ahci_port*> by_phy;
  for (const auto& controller : ahci_)
    for (unsigned i = 0; i < controller->options().ports; i++)
      by_phy.push_back(controller->options().has_port(i) ? &controller->port(i) : nullptr);
  by_phy.resize(phys_of_a_board);

  for (unsigned i = 0; i < options.backplanes.size(); i++) {
    backplanes_.emplace_back();
    const std::vector<unsigned> phys = phys_in_backplane(i, options.connectors);
    if (options.backplanes[i] == backplane_kind::none || phys.empty()) continue;
    std::vector<ahci_port*> ports;
    std::vector<drive_carrier*> at_home;
    for (const unsigned phy : phys) {
      const auto disk = std::ranges::find(bays_, by_phy[phy]) - bays_.begin();
      ports.push_back(by_phy[phy]);
      at_home.push_back(disk < std::ssize(carriers_) ? carriers_[disk].get() : nullptr);
    }
    backplanes_.back() = std::make_unique<backplane>(
        options.backplanes[i], logic_device_.bus(bus_of_first_backplane + i), ports, phys[0] + 1,
        at_home, [this](const sata_drive* drive) { return carrier_of(drive); });
  }
}

const disk* Server::disk_in(unsigned bay) const {
  return bay < bays_.size() ? dynamic_cast<const disk*>(bays_[bay]->attached()) : nullptr;
}

drive_carrier* Server::carrier_of(const sata_drive* drive) const {
  for (size_t i = 0; i < carriers_.size(); i++)
    if (disks_[i].get() == drive) return carriers_[i].get();
  return nullptr;
}

std::optional<backplane::place> Server::place_of(unsigned disk) const {
  for (const auto& backplane : backplanes_)
    if (const auto place = backplane ? backplane->find(*disks_.at(disk)) : std::nullopt)
      return place;
  return {};
}

void Server::power_cycle() {
  logic_device_.power_cycle();
  for (const auto& controller : ahci_) controller->power_cycle();
}

void* Server::add_segment(memory_segment_type type, uint32_t size) {
  void* const memory = hand_out_memory(size);
  const uint64_t address = reinterpret_cast<uintptr_t>(memory);
  adapter_table_.segment[adapter_table_.segment_count++] = {.virtual_address = address,
                                                            .size = size,
                                                            .reserved = 0,
                                                            .second_address = bus_address(memory),
                                                            .type = type,
                                                            .extra = 0};
  return memory;
}

uint32_t platform_record(uint32_t type, void* buffer, uint32_t* length) {
  // Type, length, handle, then numbers of the texts that follow the structure.
  static constexpr char firmware[] =
      "\x00\x18\x00\x00\x01\x02\x00\x00\x03\x00\x00\x00\x00\x00\x00"
      "\x00\x00\x00\x00\x00\x01\x00\xFF\xFF"
      "Maker\0001.00\0002026-01-01\0";
  static constexpr char system[] =
      "\x01\x1B\x01\x00\x01\x02\x03\x04\x00\x01\x02\x03\x04\x05\x06"
      "\x07\x08\x09\x0A\x0B\x0C\x0D\x0E\x0F\x06\x00\x00"
      "Maker\0Simulated server\0001\000SIM0001\0";
  const std::string_view record = type == 0 ? std::string_view(firmware, sizeof firmware)
                                            : std::string_view(system, sizeof system);
  if (type > 1 || *length < record.size()) return 0;
  std::memcpy(buffer, record.data(), record.size());
  *length = static_cast<uint32_t>(record.size());
  return 1;
}

}  // namespace host
