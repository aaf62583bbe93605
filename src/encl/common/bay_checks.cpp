#include "src/encl/common/bay_checks.h"

#include <algorithm>
#include <array>

#include "project_ostrel/locks.h"
#include "src/cli/print/debug_print.h"
#include "src/cli/print/field_printer.h"
#include "src/cli/print/severity.h"
#include "src/encl/common/boxes.h"
#include "src/encl/ses/ses_boxes.h"
#include "src/hw/board/board.h"
#include "src/pal/device_table.h"

namespace {

struct index_check {
  uint8_t result;  // bay_check_result
};
constexpr bit_name result_names[] = {
    {"Bays match other bays from different bays", bay_claimed_twice},
    {"SES indexes match other SES indexes from different bays", element_claimed_twice},
    {"Bay(s) are not in a supported range and not the official invalid value", bay_out_of_range},
    {"SES indexes are not in a supported range and not the official invalid value",
     element_out_of_range},
    {"SES indexes are the official invalid value", element_unknown},
    {"Bay(s) are the official invalid value", bay_unknown},
    {"There was an error when checking the bay enumeration against the expected bay enumeration",
     numbering_unexpected},
    {"Expander check failed", expander_check_failed},
};

}  // namespace

FIELD_TABLE(index_check, FIELD_AS(result, "SES index and bay check result").bits(result_names));

namespace {

constexpr const char* table_header = "Box,Drive,SES Index,Bay,Status\n";

struct box_findings {
  uint8_t result = 0;
  uint8_t numbering = numbering_error;
  uint8_t lowest_bay = no_bay;
  uint8_t highest_bay = 0;
};

uint8_t expected_numbering_of(const SAS_ENCLOSURE_DATA& box) {
  switch (box.protocol) {
    case box_SES:
      return box.is_krv_branded ? expects_from_1 : expects_from_0_or_1;
    case box_I2C:
    case box_I2C_TARVO:
      return expects_from_1;
    default:
      return expects_unknown;
  }
}

void print_row(uint32_t box, uint32_t drive, bool good) {
  const drive_params_entry& entry = drive_params[drive];
  debug_printf(0, "%3u, D%03u,%9u,%3u,%s\n", box, drive, entry.ses_array_elem_index_1based,
               entry.phys_bay_in_box, good ? "" : "Invalid");
}

uint8_t check_place(uint32_t drive, const SAS_ENCLOSURE_DATA& box) {
  const drive_params_entry& entry = drive_params[drive];
  const uint8_t bay = entry.phys_bay_in_box, element = entry.ses_array_elem_index_1based;
  uint8_t result = bay == no_bay ? uint8_t{bay_unknown} : uint8_t{0};
  if (drive_is_direct_attached(drive)) {
    const uint32_t first = box.starting_drive_index;
    if (bay != no_bay && (bay < first || bay > first + box.bay_count)) result |= bay_out_of_range;
    if (element != no_ses_element) result |= element_out_of_range;
  } else if (element == no_ses_element) {
    result |= element_unknown;
  } else if (element == 0 || element > box.bay_count) {
    result |= element_out_of_range;
  }
  return result;
}

// Two drives in one box must not have the same element or bay.
uint8_t compare_places(uint32_t drive, uint32_t other, check_output output) {
  constexpr const char* texts[] = {"D%03u matches D%03u, ses_index=%u, this is a problem\n",
                                   "D%03u matches D%03u, bay=%u, this is a problem\n"};
  const drive_params_entry& a = drive_params[drive];
  const drive_params_entry& b = drive_params[other];
  uint8_t result = 0;
  const auto compare = [&](uint8_t one, uint8_t two, bay_check_result bit, const char* text) {
    if (one != two || one == UINT8_MAX) return;
    result |= bit;
    if (output == check_output::printed) debug_printf(0, text, drive, other, one);
  };
  compare(a.ses_array_elem_index_1based, b.ses_array_elem_index_1based, element_claimed_twice,
          texts[0]);
  compare(a.phys_bay_in_box, b.phys_bay_in_box, bay_claimed_twice, texts[1]);
  return result;
}

uint8_t find_numbering(const box_findings& found, const SAS_ENCLOSURE_DATA& box) {
  if (found.result & (bay_claimed_twice | bay_out_of_range | bay_unknown)) return numbering_error;
  if (PALMGR.Flags & manager_zoning_reported) return numbering_hidden_by_zoning;
  if (found.lowest_bay == no_bay) return numbering_error;
  const auto if_true = [](bool fits, bay_numbering numbering) {
    return fits ? numbering : numbering_error;
  };
  if (found.lowest_bay == 0) return if_true(found.highest_bay < box.bay_count, numbered_from_0);
  if (found.lowest_bay == 1) return if_true(found.highest_bay == box.bay_count, numbered_from_1);
  return if_true(found.highest_bay - found.lowest_bay + 1 == box.bay_count, numbering_not_standard);
}

void print_findings(uint32_t index, const box_findings& found) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  const uint8_t expected = expected_numbering_of(box);
  log_pass_fail(found.result & numbering_unexpected, "Bay Enumeration Check, Got=%s Expected=%s\n",
                encl_bay_enumeration_name(&found.numbering, 1, 0),
                encl_bay_enum_options_name(&expected, 1, 0));
  log_pass_fail(found.result,
                "Enclosure SES index and bay check: Box=%u ses_index_format=0x%02x (%s)\n", index,
                box.ses_index_format, encl_ses_index_format_name(&box.ses_index_format, 1));
  if (found.result) cli_print_record(index_check{found.result});
}

box_findings encl_ses_index_check_single(uint32_t index, check_output output) {
  const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
  box_findings found;
  if (!box.present) return found;
  const bool prints = output == check_output::printed;
  if (prints) debug_printf(0, "Box=%u, Bay Count=%u\n%s", index, box.bay_count, table_header);

  std::array<uint8_t, MAX_BMIC_DRIVES> drives;
  uint32_t count = 0;
  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    if (drive_params[drive].box_index != index) continue;
    drives[count++] = static_cast<uint8_t>(drive);
    const uint8_t result = check_place(drive, box);
    found.result |= result;
    if (prints) print_row(index, drive, result == 0);
    const uint8_t bay = drive_params[drive].phys_bay_in_box;
    found.lowest_bay = std::min(found.lowest_bay, bay);
    if (bay != no_bay) found.highest_bay = std::max(found.highest_bay, bay);
  }
  if (prints) debug_printf(0, "Checking list for matching SES indexes and bays\n");
  for (uint32_t i = 0; i < count; i++)
    for (uint32_t j = i + 1; j < count; j++)
      found.result |= compare_places(drives[i], drives[j], output);

  found.numbering = find_numbering(found, box);
  if (found.numbering == numbered_from_0 && expected_numbering_of(box) == expects_from_1)
    found.result |= numbering_unexpected;
  if (prints) print_findings(index, found);
  return found;
}

uint8_t encl_ses_index_check_no_box(check_output output) {
  uint8_t result = 0;
  bool has_header = output != check_output::printed;
  for (uint32_t drive = 0; drive < drive_index_end(); drive++) {
    const drive_params_entry& entry = drive_params[drive];
    if (entry.box_index < box_count || !encl_is_drive_known(drive)) continue;
    const uint8_t bay = entry.phys_bay_in_box;
    const bool fits = drive_is_direct_attached(drive) && bay >= 1 && bay <= hw_board.number_of_phys;
    const bool has_element = entry.ses_array_elem_index_1based != no_ses_element;
    if (bay == no_bay) {
      result |= bay_unknown;
    } else if (!fits) {
      result |= bay_out_of_range;
    }
    if (has_element) result |= element_out_of_range;
    if (output != check_output::printed) continue;
    if (!has_header) debug_printf(0, "Drives Not in an Enclosure\n%s", table_header);
    has_header = true;
    print_row(entry.box_index, drive, fits && !has_element);
  }
  return result;
}

// Returns whether nothing is wrong.
bool check_bays(bay_enumeration_record& record) {
  stack_lock_guard lock;
  record = {.version = 1,
            .sub_struct_length = sizeof(bay_enumeration_record::box),
            .max_num_enclosures = box_count,
            .result_without_box = encl_ses_index_check_no_box(check_output::none)};
  uint8_t results = record.result_without_box;
  for (uint32_t index = 0; index < box_count; index++) {
    const SAS_ENCLOSURE_DATA& box = sas_enclosure[index];
    if (!box.present) continue;
    const box_findings found = encl_ses_index_check_single(index, check_output::none);
    results |= found.result;
    record.encl_test_info[index] = {.present = 1,
                                    .result = found.result,
                                    .bay_enumeration_options = expected_numbering_of(box),
                                    .bay_enumeration = found.numbering,
                                    .starting_bay = found.lowest_bay,
                                    .ending_bay = found.highest_bay,
                                    .bay_count = box.bay_count,
                                    .reserved = 0};
  }
  return results == 0;
}

}  // namespace

const char* encl_bay_enum_options_name(const void* expected, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {{"Unknown", expects_unknown},
                                       {"0 or 1 Based", expects_from_0_or_1},
                                       {"0 Based", 2},
                                       {"1 Based", expects_from_1}};
  return cli_value_name(names, expected, size, "Undefined");
}

const char* encl_bay_enumeration_name(const void* found, uint32_t size, uint32_t) {
  static constexpr bit_name names[] = {{"Error", numbering_error},
                                       {"0 Based", numbered_from_0},
                                       {"1 Based", numbered_from_1},
                                       {"Non-Standard", numbering_not_standard},
                                       {"Zoning-Unknown", numbering_hidden_by_zoning},
                                       {"Split Bays", 5}};
  return cli_value_name(names, found, size, "Undefined");
}

uint8_t encl_ses_index_check_all(check_output output) {
  stack_lock_guard lock;
  uint8_t result = 0;
  for (uint32_t box = 0; box < box_count; box++)
    result |= encl_ses_index_check_single(box, output).result;
  return result | encl_ses_index_check_no_box(output);
}

void encl_report_index_check(uint8_t result) {
  log_pass_fail(result, "Enclosure SES index and bay check, status=0x%02x\n", result);
}

void encl_get_bay_enumeration(bay_enumeration_record& record) {
  const bool all_good = check_bays(record);
  uint8_t results[box_count] = {};
  if (!encl_expander_check(results, check_output::none)) {
    for (uint32_t index = 0; index < box_count; index++)
      record.encl_test_info[index].result |= results[index];
    encl_expander_check(results, check_output::printed);
  }
  if (!all_good) encl_ses_index_check_all(check_output::printed);
}
