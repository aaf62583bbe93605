// Whether the picture of boxes and bays makes sense: for the debug line and for configuration
// tools.
#pragma once

#include <cstdint>

#include "src/cli/print/field_desc.h"
#include "src/drive/common/drive_params.h"

// What is wrong.
enum bay_check_result : uint8_t {
  bay_claimed_twice = 0x01,
  element_claimed_twice = 0x02,
  bay_out_of_range = 0x04,
  element_out_of_range = 0x08,
  element_unknown = 0x10,
  bay_unknown = 0x20,
  numbering_unexpected = 0x40,
  expander_check_failed = 0x80,
};

enum bay_numbering : uint8_t {  // as it was found
  numbering_error = 0,
  numbered_from_0 = 1,
  numbered_from_1 = 2,
  numbering_not_standard = 3,
  numbering_hidden_by_zoning = 4,
};
enum expected_numbering : uint8_t {
  expects_unknown = 0,
  expects_from_0_or_1 = 1,
  expects_from_1 = 3
};

// Formatters.
const char* encl_bay_enum_options_name(const void* expected, uint32_t size, uint32_t depth);
const char* encl_bay_enumeration_name(const void* found, uint32_t size, uint32_t depth);

struct bay_enumeration_record {
  uint8_t version;
  uint8_t sub_struct_length;
  uint8_t max_num_enclosures;
  uint8_t result_without_box;  // bay_check_result
  struct box {
    uint8_t present;
    uint8_t result;  // bay_check_result
    uint8_t bay_enumeration_options;
    uint8_t bay_enumeration;
    uint8_t starting_bay;  // no_bay: none
    uint8_t ending_bay;
    uint8_t bay_count;
    uint8_t reserved;
  } encl_test_info[box_count];
};
static_assert(sizeof(bay_enumeration_record) == 132);
FIELD_TABLE(bay_enumeration_record::box, FIELD(present),
            FIELD_AS(result, "SES index and bay check"),
            FIELD(bay_enumeration_options).suffix(encl_bay_enum_options_name),
            FIELD(bay_enumeration).suffix(encl_bay_enumeration_name), FIELD(starting_bay),
            FIELD(ending_bay), FIELD(bay_count));
FIELD_TABLE(bay_enumeration_record, FIELD(version), FIELD(sub_struct_length),
            FIELD(max_num_enclosures),
            FIELD_AS(result_without_box, "SES index and bay check for drives not in encl"),
            FIELD(encl_test_info));

enum class check_output : uint8_t { none, printed };
// The results of all boxes, and of the drives in none, in one byte of bay_check_result.
uint8_t encl_ses_index_check_all(check_output output);
// Tells the result in a line.
void encl_report_index_check(uint8_t result);
// Fills the record, and prints what is wrong.
void encl_get_bay_enumeration(bay_enumeration_record& record);

// Whether the expanders of each box fit together. Sets expander_check_failed for those that don't.
bool encl_expander_check(uint8_t (&results)[box_count], check_output output);
