// A box is one drive enclosure: a backplane on a sideband, or a SAS enclosure with one or two IO
// modules, each with its expanders and its enclosure processor (SEP).
//
// The background task finds the boxes once the host knows its platform, and again after every
// rescan (encl_init).
#pragma once

#include <cstdint>
#include <source_location>
#include <span>

#include "src/cli/print/field_desc.h"
#include "src/cli/print/format.h"
#include "src/drive/common/drive_params.h"
#include "src/encl/ses/ses_pages.h"
#include "src/pal/devices/phys.h"

constexpr uint32_t io_modules_per_box = 2;
constexpr uint32_t no_io_module = 2;  // when claiming one: whichever is free
constexpr uint32_t expanders_per_box = 16;

enum box_protocol : uint32_t {
  box_unmanaged = 0,
  box_SGPIO = 1,
  box_SMP_SGPIO = 2,
  box_SES = 3,
  box_I2C = 4,
  box_I2C_TARVO = 5,
};

enum box_flag : uint16_t {
  box_is_hot = 0x0001,  // by its own sensors
  box_has_hot_drive = 0x0002,
  box_has_io_modules = 0x0004,  // by its SEP's sep_has_io_modules
  box_is_expander_card = 0x0008,
  box_sep_capability_1 = 0x0010,  // as its SEP reports them; only passed on to the host
  box_sep_capability_2 = 0x0020,
  box_unsupported_upstream_phy = 0x0040,
  box_io_module_errors = 0x0080,
  box_removal_logged = 0x0100,
  box_expanders_complete = 0x0200,
  box_missing_phy_link = 0x0400,
  box_modules_on_same_port = 0x0800,
};

enum alarm_bit : uint8_t {  // of `alarm_status`
  alarm_all_fans = 0x01,
  alarm_temperature = 0x02,
  alarm_power_supply = 0x08,
  alarm_some_fan = 0x10,
};
// How hosts and management processors are told of the fans.
constexpr uint8_t fan_status_of(uint8_t alarm_status) {
  return (alarm_status & alarm_some_fan ? 1 : 0) | (alarm_status & alarm_all_fans ? 2 : 0);
}

struct io_module_record {
  uint64_t wwn_id;  // of the SEP
  uint8_t state;
  uint8_t fatal_cmd_errors;
  uint16_t parent_dev_index;  // the expander or SEP that created the module
  uint16_t sep_index;         // device_not_found: none yet; sgpio_device: the backplane itself
  uint16_t module_exp_dev_index[8];
  struct error_info {
    uint32_t index;
    uint32_t flags;
  } exp_err_info[8];
  ses_page_set ses_pages;
};
FIELD_TABLE(io_module_record::error_info, FIELD(index), FIELD(flags));
FIELD_TABLE(io_module_record, FIELD(wwn_id), FIELD(state), FIELD(fatal_cmd_errors),
            FIELD(parent_dev_index), FIELD(sep_index), FIELD(module_exp_dev_index),
            FIELD(exp_err_info), FIELD(ses_pages));

// A backplane's EEPROM, as an expander keeps it. A block of LPRAM.
struct backplane_inventory {
  uint8_t eeprom_address;
  uint8_t i2c_box_number;
  uint64_t sas_address;
  uint8_t record[128];
  backplane_inventory* next;
};

// How the elements of a SES box were found to belong to its bays.
enum ses_index_method : uint8_t {
  ses_index_unassigned = 0,
  ses_index_by_additional_status = 1,
  ses_index_of_present_drives = 2,  // the same, but its slot numbers aren't the bays'
  ses_index_bays_from_0 = 3,
  ses_index_bays_from_1 = 4,
};

struct expander_list {
  uint16_t index[expanders_per_box] = {};
  uint32_t count = 0;
  const uint16_t* begin() const { return index; }
  const uint16_t* end() const { return index + count; }
};

struct SAS_ENCLOSURE_DATA {
  uint8_t* drive_missing_map;  // SHRAM, as the following; bit 0 is bay 1
  uint16_t* bay_hotplug_cnt;   // `bay_count` of them, or null
  io_module_record io_module[io_modules_per_box];
  uint8_t present;
  uint8_t external;
  uint8_t bay_count;
  uint32_t protocol;  // box_protocol
  uint8_t internal_connector_num;
  char connector_name[8];
  uint8_t num_seps;
  uint8_t num_expanders;
  uint16_t active_sep_index;
  uint8_t control_page_update_needed;
  uint8_t box_on_port;
  uint8_t starting_drive_index;
  uint8_t num_drive_entries;
  uint8_t starting_drive_phy_index;
  uint16_t flags;                             // box_flag
  uint16_t exp_dev_index[expanders_per_box];  // 0: free
  struct {
    uint8_t alarm_status;
    uint8_t temp_status;
    uint8_t valid_alarm_bits;
    uint16_t alarm_count;
    uint16_t specific_alarm_counts[8];
  } alarm_data;
  uint8_t io_module_present_map;
  uint8_t num_io_module;
  uint8_t active_io_module;  // or no_io_module
  uint8_t io_module_failed_map;
  uint32_t io_module_err_map;
  uint16_t num_hops;
  uint8_t i2c_drive_bp_id[2];
  backplane_inventory* dovrik_bp_inventory_head;
  uint8_t tarvo_pic_application_firmware_version;
  uint8_t tarvo_pic_bootloader_firmware_version;
  uint8_t tarvo_pic_type;
  uint8_t tarvo_pic_in_bootloader;
  char tarvo_pic_product_string[16];
  uint8_t i2c_box_phy_rate;
  uint32_t ghost_bandwidth;
  struct {
    uint8_t header[4];
    uint8_t supported_pages[256];
  } supported_pages_info;
  uint8_t kr_ses_2_sep_supported;
  uint8_t sep_mode;
  uint8_t is_krv_branded;
  uint8_t ses_index_format;  // ses_index_method

  // Without the free entries that removed ones have left.
  expander_list expanders() const;
};

// Formatters.
const char* encl_protocol_name(const void* protocol, uint32_t size, uint32_t depth = 0);
const char* encl_ses_index_format_name(const void* format, uint32_t size, uint32_t depth = 0);

FIELD_TABLE(decltype(SAS_ENCLOSURE_DATA::alarm_data), FIELD(alarm_status), FIELD(temp_status),
            FIELD(valid_alarm_bits), FIELD(alarm_count), FIELD(specific_alarm_counts));
FIELD_TABLE(decltype(SAS_ENCLOSURE_DATA::supported_pages_info), FIELD(header).as_block(),
            FIELD(supported_pages).as_block());
FIELD_TABLE(SAS_ENCLOSURE_DATA, FIELD(drive_missing_map), FIELD(bay_hotplug_cnt), FIELD(io_module),
            FIELD(present), FIELD(external), FIELD(bay_count),
            FIELD(protocol).suffix(encl_protocol_name), FIELD(internal_connector_num),
            FIELD(connector_name), FIELD(num_seps), FIELD(num_expanders), FIELD(active_sep_index),
            FIELD(control_page_update_needed), FIELD(box_on_port), FIELD(starting_drive_index),
            FIELD(num_drive_entries), FIELD(starting_drive_phy_index), FIELD(flags),
            FIELD(exp_dev_index), FIELD(alarm_data), FIELD(io_module_present_map),
            FIELD(num_io_module), FIELD(active_io_module), FIELD(io_module_failed_map),
            FIELD(io_module_err_map), FIELD(num_hops), FIELD(i2c_drive_bp_id).as_block(),
            FIELD(dovrik_bp_inventory_head), FIELD(tarvo_pic_application_firmware_version),
            FIELD(tarvo_pic_bootloader_firmware_version), FIELD(tarvo_pic_type),
            FIELD(tarvo_pic_in_bootloader), FIELD(tarvo_pic_product_string),
            FIELD(i2c_box_phy_rate).suffix(phy_rate_name), FIELD(ghost_bandwidth),
            FIELD(supported_pages_info), FIELD(kr_ses_2_sep_supported), FIELD(sep_mode),
            FIELD(is_krv_branded), FIELD(ses_index_format).suffix(encl_ses_index_format_name));

// The last record stands for "not in a box" and is never set up. Guarded by the stack lock.
extern SAS_ENCLOSURE_DATA sas_enclosure[box_count + 1];

// Drives have lower indexes; the expanders and SEPs of boxes begin here.
uint32_t drive_index_end();

// Both release what a box holds and leave it empty. Backplanes are no devices: a search for devices
// keeps their boxes, and with them the drives' bays, until init_i2c_enclosure fills each box anew.
void encl_reset_box(uint32_t box);
enum class boxes_to_reset : uint8_t { all, all_but_backplanes };
void encl_reset_boxes(boxes_to_reset which);
// The box is gone. It keeps its flags, its list of expanders and its maps of modules.
void encl_clear_box(uint32_t box);
void encl_release_inventory(SAS_ENCLOSURE_DATA& box);
void encl_init_i2c_box(uint32_t box, uint32_t bay_count);
// Sets up an expander's box as one that no enclosure processor manages.
void encl_init_expander_box(uint32_t device);
void alloc_bay_hotplug_count(SAS_ENCLOSURE_DATA& box, uint32_t bay_count);

enum class expander_set : uint8_t { unchecked, check_complete };
// False when the expander has no box, or the box no room.
bool add_expander_to_enclosure_list(uint32_t expander, expander_set check);

// Claims a module; no_io_module when it is taken.
uint32_t get_io_module(uint32_t box, uint32_t wanted);
// Releases a claimed module. An active one first hands the box over to the other, and waits for its
// enclosure processor.
void free_io_module(uint32_t box, uint32_t module);
void encl_select_active_io_module(uint32_t box, uint32_t module);
uint32_t encl_get_io_module_of_expander(uint32_t box, uint32_t expander);

// The box's bays belong to the controller's phys, whatever drive sits in them. Takes any
// `box_index`.
bool encl_is_sideband_box(uint32_t box);
// The active enclosure processor of one of the maker's own boxes, if it has this feature;
// device_not_found otherwise. Takes any `box_index`.
uint32_t encl_sep_offering(uint32_t box, sep_feature feature);
// Bit n: box n has an I2C backplane connected.
uint32_t get_backplane_presence_map();

struct box_summary {
  struct counts {
    uint8_t one_module;  // without box_has_io_modules
    uint8_t two_modules;
    uint8_t one_io_module;  // with it
    uint8_t no_module;
  } internal, external;
  char external_name[8];  // the connector of the last box with two modules
  char internal_name[8];
};
static_assert(sizeof(box_summary) == 24);
// The number of present boxes. `summary` may be null.
uint32_t encl_count_boxes(box_summary* summary);

enum enclosure_error : uint32_t {
  encl_error_no_active_module = 0,
  encl_error_bay_number = 1,
  encl_error_page_length = 2,
  encl_error_element_number = 3,
  encl_error_once = 0x80,  // added to a type: told only once for each box
};
void encl_log_error(std::source_location place, uint32_t box, uint32_t type, const char* text);
template <class... Arguments>
void SetEnclError(std::source_location place, uint32_t box, uint32_t type, const char* format,
                  const Arguments&... arguments) {
  char text[96];
  bounded_snprintf(text, sizeof text, format, arguments...);
  encl_log_error(place, box, type, text);
}

// A character that is no hexadecimal digit counts as 0.
uint8_t encl_hex_pair_to_byte(const char* digits);
