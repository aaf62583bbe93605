// The drives' LEDs. A task of their own writes them: the background may wait for a slow drive,
// while somebody looks for the bay.
#pragma once

#include <cstddef>
#include <cstdint>

#include "project_ostrel/services.h"
#include "src/cli/print/field_desc.h"
#include "src/pal/device_info.h"
#include "src/parse/command_handler.h"

constexpr uint32_t every_drive = 0xFFFF;

// Asks for a refresh of one drive's LEDs, or every drive's. Any lock state.
void drive_led_request_update(uint32_t drive);

extern event_group led_events;
void drive_leds_task(uintptr_t);
// Does what was asked for, unless the background is asked to pause. In the LEDS task only.
void update_drive_leds();
// The task is at work, with the drives and boxes as they were when it began.
bool drive_leds_are_written();

// For a drive that is about to be identified: makes its LEDs inactive, and overrides nothing.
void drive_led_reset(uint32_t drive);
// The LEDs show what the host asks for, not what the stack knows.
bool drive_led_use_overrides(uint32_t drive);

// Whether a drive that predicts its failure shows it, which invites the user to pull it.
enum class predictive_led : uint8_t {
  not_predicted,
  lit_in_carrier,
  dark_unit_needs_it,
  dark_old_unit_needs_it,
  lit_redundant,
  lit_unconfigured,
};
predictive_led drive_predictive_led(uint32_t drive);

// What the host last asked to blink, and drives that seek meanwhile. Times are in ticks, and in the
// host's buffers in tenths of a second.
enum blink_flag : uint8_t { blink_led = 0x01, blink_full_stroke = 0x02, blink_sweep = 0x04 };
struct blink_record {
  uint32_t duration;  // 0: nothing blinks
  uint32_t elapsed;
  uint8_t legacy[256];
  uint16_t offset_to_ebse_array;
  uint16_t max_devices_supported;
  uint32_t total_structure_length;
  uint32_t fixed_fields_length;
  uint8_t drive[MAX_BMIC_DRIVES];  // blink_flag
};
static_assert(offsetof(blink_record, drive) == 276);
static_assert(sizeof(blink_record) == 308);
FIELD_TABLE(blink_record, FIELD(duration), FIELD(elapsed), FIELD(legacy).as_block(),
            FIELD_AS(offset_to_ebse_array, "offset to EBSE array"),
            FIELD_AS(max_devices_supported, "max devices supported"),
            FIELD_AS(total_structure_length, "total structure length"),
            FIELD_AS(fixed_fields_length, "fixed fields length"), FIELD(drive));
extern blink_record blink_request;

handler_result bmic_blink_drive_leds(lreq_struct& request);
handler_result bmic_sense_blinking(lreq_struct& request);

void drive_leds_initialize();
