// The picture of boxes and bays as a whole, and whether their cabling is one the stack supports.
#pragma once

#include <cstdint>
#include <span>

#include "src/base/interlocked.h"

struct drive_inquiry;    // src/drive/common/drive_params.h
struct PAL_DEVICE_INFO;  // src/pal/device_table.h

// Finds the boxes anew and places every drive.
void encl_init();
// Set once encl_init has run after the start. Events that name a bay wait for this.
extern interlocked<uint8_t> encl_boxes_are_known;
// Set by a discovery: the background task runs encl_init.
extern interlocked<uint8_t> encl_init_needed;

// Finds out anew where the boxes are cabled, and reports what isn't supported: boxes with and
// without redundant modules together, both modules of a box on one port, and loops.
void encl_check_redundant_cabling();
// Logs every problem that it finds.
bool encl_validate_sas_cabling();
bool encl_is_exp_x8_wide_port(const PAL_DEVICE_INFO& expander);

// A bit for each bay with a drive, from the first bay on.
void get_enclosure_drive_present_map(uint32_t box, std::span<uint8_t> map);

// Of a SEP: the box is the maker's expander card.
bool is_expander_card(const drive_inquiry& inquiry);

enum class expander_backplane : uint8_t { in_server, on_expander_card };
void encl_read_expander_bp_nvram(uint32_t box, uint32_t sep, expander_backplane kind);

// The debug commands of boxes.
void encl_cli_register();
