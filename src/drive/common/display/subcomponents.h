// The firmware versions of an enclosure's fans, power supplies and other parts, which the listing
// of devices shows below the enclosure's processor.
#pragma once

#include <cstdint>

struct sub_component_info_message {
  sub_component_info_message* next;
  char name[6];
  char text[27];
};
static_assert(sizeof(sub_component_info_message) == 48);

// Asks the enclosure, if it is of a model that tells. Does nothing under the stack lock.
void encl_read_subcomponent_info(uint32_t device);
struct drive_inquiry;  // src/drive/common/drive_params.h
// By the model: the enclosure tells the versions in the texts of its elements.
bool describes_its_components(const drive_inquiry& inquiry);
// Appends to the device's list.
void add_sub_component_info_message(uint32_t device, const char* name, const char* text);
void show_sub_component_info(uint32_t device);
void free_sub_component_info(uint32_t device);
