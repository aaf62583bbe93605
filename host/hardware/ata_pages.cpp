#include "host/hardware/ata_pages.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "src/base/byte_order.h"

namespace host {

namespace {

class words {
 public:
  void set(unsigned word, uint64_t value, unsigned count = 1) {
    for (unsigned i = 0; i < count; i++) words_[word + i] = static_cast<uint16_t>(value >> 16 * i);
  }
  // Blanks fill the rest; the first character of each word is its upper byte.
  void set_text(unsigned word, unsigned count, std::string text) {
    text.resize(2 * count, ' ');
    for (unsigned i = 0; i < count; i++)
      words_[word + i] = static_cast<uint16_t>(text[2 * i] << 8 | text[2 * i + 1]);
  }
  ata_page page() const { return std::bit_cast<ata_page>(words_); }

 private:
  std::array<le16, 256> words_{};
};

constexpr uint16_t bit(unsigned number) { return static_cast<uint16_t>(1 << number); }
constexpr uint16_t valid = bit(14);  // in words that are else left out by old disks

struct smart_attribute {
  uint8_t id;
  le16 flags;
  uint8_t value;
  uint8_t worst;
  uint8_t raw[6];
  uint8_t reserved;
};
static_assert(sizeof(smart_attribute) == 12);

struct smart_threshold {
  uint8_t id;
  uint8_t value;
  uint8_t reserved[10];
};

enum : uint8_t { attribute_power_on_hours = 0x09, attribute_wear = 0xAD };
constexpr uint8_t lowest_life_left = 5;

template <class Entry>
void put_entries(ata_page& page, std::initializer_list<Entry> entries) {
  std::memcpy(&page[2], entries.begin(), entries.size() * sizeof(Entry));
}

// A value of a statistics page, with the mark that it is there and valid.
void put_statistic(ata_page& page, unsigned offset, uint64_t value) {
  const le64 entry = value | uint64_t{0xC0} << 56;
  std::memcpy(&page[offset], &entry, sizeof entry);
}

}  // namespace

void close_with_sum(ata_page& page) {
  page[511] = 0;
  page[511] = static_cast<uint8_t>(-std::accumulate(page.begin(), page.end(), 0));
}

ata_page identify_page(const disk_options& options, const disk_identity& identity) {
  constexpr uint64_t limit_of_28_bits = 0x0FFF'FFFF;
  constexpr uint16_t smart = bit(0), security = bit(1), write_cache = bit(5);
  constexpr uint16_t microcode = bit(0), addresses_of_48_bits = bit(10), flush = bit(12) | bit(13);
  constexpr uint16_t more_words = bit(15);
  constexpr uint16_t logs = bit(5), world_wide_name = bit(8);
  constexpr uint16_t write_uncorrectable = bit(2), microcode_in_parts = bit(4);
  constexpr uint16_t supported = 0x0001, enabled_and_locked = 0x0007;  // of security
  const uint16_t log_by_dma = options.logs_by_dma ? bit(3) : 0;

  words page;
  page.set(0, 0x0040);
  page.set_text(10, 10, identity.serial_number);
  page.set_text(23, 4, identity.revision);
  page.set_text(27, 20, options.model);
  page.set(49, 0x2F00);  // LBA, DMA
  page.set(50, valid);
  page.set(53, 0x0006);
  page.set(60, std::min(identity.blocks, limit_of_28_bits), 2);
  page.set(63, 0x0007);
  page.set(64, 0x0003);
  page.set(65, 0x0078'0078'0078'0078, 4);

  // Host-managed zones show in the signature only.
  page.set(69,
           options.zones == zone_model::host_managed ? 0 : static_cast<uint16_t>(options.zones));

  uint16_t speeds = 0;
  for (unsigned speed = 1; speed <= options.link_speed; speed++) speeds |= bit(speed);
  page.set(75, options.queued_commands ? options.queue_places - 1 : 0);
  page.set(76,
           speeds | (options.queued_commands ? bit(8) : 0) | (options.logs_by_dma ? bit(15) : 0));

  const uint16_t named = options.world_wide_name ? world_wide_name : 0;
  const uint16_t locks = options.locked ? security : 0;
  page.set(80, 0x07F0);
  page.set(82, smart | security | write_cache);
  page.set(83, valid | microcode | addresses_of_48_bits | flush);
  page.set(84, valid | logs | named);
  page.set(85, smart | locks | (identity.write_cache ? write_cache : 0));
  page.set(86, more_words | microcode | addresses_of_48_bits | flush);
  page.set(87, valid | logs | named);
  page.set(88, 0x407F);
  page.set(100, identity.blocks, 4);

  const unsigned exponent = std::countr_zero(options.physical_block_size / options.block_size);
  page.set(106,
           valid | exponent | (exponent ? bit(13) : 0) | (options.block_size > 512 ? bit(12) : 0));
  if (options.world_wide_name)
    for (unsigned i = 0; i < 4; i++) page.set(108 + i, identity.world_wide_name >> 16 * (3 - i));
  if (options.block_size > 512) page.set(117, options.block_size / 2, 2);
  page.set(119, valid | write_uncorrectable | log_by_dma | microcode_in_parts);
  page.set(120, valid | write_uncorrectable | log_by_dma | microcode_in_parts);
  page.set(128, options.security_word.value_or(options.locked ? enabled_and_locked : supported));
  page.set(168, options.solid_state ? 3 : 2);  // 2.5 and 3.5 inches
  page.set(206, 0x0001);
  page.set(209, valid | options.alignment);
  page.set(217, options.solid_state ? 1 : 7200);
  page.set(222, 0x10FF);  // Serial ATA
  page.set(255, 0x00A5);

  ata_page result = page.page();
  close_with_sum(result);
  return result;
}

ata_page identify_packet_page() {
  words page;
  page.set(0, 0x85C0);  // a removable optical drive that takes packets of 12 bytes
  page.set_text(10, 10, "SIM200000001");
  page.set_text(23, 4, "SIM1");
  page.set_text(27, 20, "SIMULATED OPTICAL DRIVE");
  page.set(49, 0x0F00);
  page.set(53, 0x0006);
  page.set(63, 0x0007);
  page.set(76, 0x0002);
  page.set(80, 0x00F0);
  page.set(82, 0x4010);
  page.set(85, 0x4010);
  page.set(88, 0x203F);
  return page.page();
}

std::optional<ata_page> statistics_page(uint16_t number, const disk_health& health,
                                        bool solid_state) {
  enum : uint8_t { list = 0, general = 1, transport = 6, solid_state_statistics = 7 };
  ata_page page{};
  page[0] = 1;  // revision
  page[2] = static_cast<uint8_t>(number);
  switch (number) {
    case list: {
      constexpr uint8_t pages[] = {list, general, transport, solid_state_statistics};
      page[8] = solid_state ? 4 : 3;
      std::copy_n(pages, page[8], &page[9]);
      return page;
    }
    case general:
      put_statistic(page, 16, health.power_on_hours);
      return page;
    case transport:
      put_statistic(page, 24, health.transfer_errors);
      return page;
    case solid_state_statistics:
      if (!solid_state) return std::nullopt;
      put_statistic(page, 8, health.percent_used);
      return page;
  }
  return std::nullopt;
}

ata_page smart_attributes(const disk_health& health, bool solid_state) {
  ata_page page{0x10};
  const le32 hours = health.power_on_hours;
  smart_attribute age{.id = attribute_power_on_hours, .flags = 0x32, .value = 100, .worst = 100};
  std::memcpy(age.raw, &hours, sizeof hours);
  const auto left = static_cast<uint8_t>(100 - std::min<int>(health.percent_used, 100));
  smart_attribute wear{.id = attribute_wear, .flags = 0x33, .value = left, .worst = left};
  wear.raw[0] = health.percent_used;
  solid_state ? put_entries(page, {age, wear}) : put_entries(page, {age});
  close_with_sum(page);
  return page;
}

ata_page smart_thresholds(bool solid_state) {
  ata_page page{0x10};
  const smart_threshold age{.id = attribute_power_on_hours, .value = 0};
  const smart_threshold wear{.id = attribute_wear, .value = lowest_life_left};
  solid_state ? put_entries(page, {age, wear}) : put_entries(page, {age});
  close_with_sum(page);
  return page;
}

ata_page temperature_status(const disk_health& health) {
  ata_page page{3};  // format version
  page[200] = health.temperature;
  page[204] = health.highest_temperature;
  page[205] = health.temperature_limit;
  return page;
}

}  // namespace host
