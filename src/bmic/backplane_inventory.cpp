#include "src/bmic/backplane_inventory.h"

#include <algorithm>
#include <cstring>

#include "project_ostrel/locks.h"
#include "src/base/byte_order.h"
#include "src/encl/common/boxes.h"
#include "src/encl/i2c_backplane/backplane_records.h"
#include "src/encl/i2c_backplane/backplanes.h"
#include "src/resource/lpram_record.h"
#include "src/resource/lreq.h"

namespace {

enum inventory_kind : uint8_t { inventory_of_backplane = 0x01, inventory_of_expander = 0x81 };

struct inventory_entry {
  uint8_t kind;  // inventory_kind
  uint8_t eeprom_address;
  uint8_t reserved;
  uint8_t box;
  le64 sas_address;  // of the expander
  uint8_t record[128];
};
static_assert(sizeof(inventory_entry) == 140);

constexpr uint32_t most_entries = 14;
struct inventory_reply {
  uint8_t format_version = 1;
  uint8_t reserved;
  le16 length = 4;
  inventory_entry entry[most_entries];
};
static_assert(sizeof(inventory_reply) == 1964);

class inventory {
 public:
  explicit inventory(inventory_reply& data) : data_(data) {}

  void add(const inventory_entry& entry) {
    if (count_ == most_entries) return;
    data_.entry[count_++] = entry;
    data_.length = static_cast<uint16_t>(data_.length + sizeof entry);
  }

 private:
  inventory_reply& data_;
  uint32_t count_ = 0;
};

void add_expander_backplanes(const SAS_ENCLOSURE_DATA& box, inventory& list) {
  for (const backplane_inventory* node = box.dovrik_bp_inventory_head; node; node = node->next) {
    inventory_entry entry = {.kind = inventory_of_expander,
                             .eeprom_address = node->eeprom_address,
                             .box = node->i2c_box_number,
                             .sas_address = node->sas_address};
    std::ranges::copy(node->record, entry.record);
    list.add(entry);
  }
}

void add_i2c_backplane(uint32_t number, inventory& list) {
  const bp_data* const backplane = backplane_of_box(number);
  if (!i2c_backplane_api_initialized || !backplane) return;
  inventory_entry entry = {.kind = inventory_of_backplane,
                           .box = sas_enclosure[number].box_on_port};
  if (backplane->eeprom_addr != no_i2c_address) entry.eeprom_address = backplane->eeprom_addr;
  memcpy(entry.record, &backplane->record, sizeof entry.record);
  list.add(entry);
}

void list_backplanes(inventory_reply& data) {
  stack_lock_guard lock;
  inventory list(data);
  for (uint32_t number = 0; number < box_count; number++) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[number];
    if (box.protocol == box_SES) {
      add_expander_backplanes(box, list);
    } else if (box.protocol == box_I2C || box.protocol == box_I2C_TARVO) {
      add_i2c_backplane(number, list);
    }
  }
}

}  // namespace

handler_result bmic_get_bp_inventory(lreq_struct& request) {
  const lpram_record<inventory_reply> data;
  list_backplanes(*data);
  return reply(request, *data);
}
