// The microcontroller that serves all bays of a Tarvo backplane.
#pragma once

#include <array>
#include <cstdint>

enum tarvo_register : uint8_t {
  tarvo_application_version = 0,
  tarvo_boot_loader_version = 1,
  tarvo_type = 2,
  tarvo_status = 3,  // bit 0: the boot loader runs
  tarvo_control_1 = 4,
  tarvo_control_2 = 5,  // keys
  tarvo_box_number = 6,
  tarvo_box_strap = 7,
  tarvo_drive_install = 8,     // a bit for each bay
  tarvo_activity_oneshot = 9,  // the same; cleared by reading
  tarvo_id_string = 16,        // 16 characters
  tarvo_first_bay_leds = 40,   // backplane_led; one for each bay
  tarvo_record_port = 58,
};
constexpr uint8_t tarvo_in_boot_loader = 0x01;
using tarvo_registers = std::array<uint8_t, 48>;

bool get_tarvo_pic_registers(uint32_t box, tarvo_registers& registers);

void init_tarvo_bkpl_enclosure(uint32_t box);
// Takes in a backplane that was silent when its box was set up, as soon as it answers.
void ask_silent_tarvo_again(uint32_t box);
void tarvo_set_drive_led_state(uint32_t drive, uint8_t leds);
// Whether the drive's bay saw activity since this was last asked for any bay of the backplane.
bool tarvo_read_activity_oneshot(uint32_t drive);
void tarvo_print_registers(const tarvo_registers& registers);

// Whether the microcontroller runs the image's firmware afterwards.
bool tarvo_backplane_pic_flash(uint32_t box, const char* image, uint32_t image_length);
