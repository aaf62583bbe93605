// What the stack and the microcontrollers of carriers and backplanes have agreed on beside their
// registers. The simulated devices use it too.
#pragma once

#include <string_view>

// Written byte by byte to a carrier's second control register. The number of the key follows the
// tag.
constexpr std::string_view carrier_key_select_tag = "YCSELKEY";

// Written the same way, these make a microcontroller show its acknowledgement in the same register
// and start its boot loader.
constexpr std::string_view carrier_flash_key = "YCFLASH!1";
constexpr char carrier_flash_acknowledgement = 'Y';
constexpr std::string_view tarvo_flash_key = "TVUNLOCK5";
constexpr char tarvo_flash_acknowledgement = 'T';
static_assert(carrier_key_select_tag.size() == 8);
static_assert(carrier_flash_key.size() == 9 && tarvo_flash_key.size() == 9);

// A firmware image begins with one of these, then "0x" and its version in two digits.
constexpr std::string_view carrier_type_1_image_tag = "Drive Carrier 1 Image Rev=";
constexpr std::string_view carrier_type_3_image_tag = "Drive Carrier Type3 Image Rev=";
constexpr std::string_view tarvo_backplane_image_tag = "Tarvo Backplane Type=1 Rev=";
constexpr std::string_view tarvo_5_bay_image_tag = "Tarvo 5 Bay Type=2 Rev=";
static_assert(carrier_type_1_image_tag.size() == 26 && carrier_type_3_image_tag.size() == 30);
