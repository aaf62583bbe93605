// How long a drive may take for a command, and which commands of the host's may take longer.
#pragma once

#include <cstdint>

#include "src/resource/preq.h"

struct drive_queue_struct;

// How long a drive may take, in seconds: for most commands; for those that are known to take
// longer; and to store new firmware.
constexpr uint32_t usual_timeout = 20;
constexpr uint32_t long_timeout = 60;
constexpr uint32_t download_timeout = 600;

// In blocks. While a drive has a larger one, all its commands get a longer time limit.
constexpr uint32_t largest_usual_transfer = 1024;

// For the gate. In seconds, of a command that is no read or write.
uint32_t timeout_of_other_command(const preq_struct& request);
// Starts the request's clock. `seconds` hold for its opcode; the request may have its own limit.
void arm_timeout(preq_struct& request, uint32_t type, uint32_t seconds, drive_queue_struct& queue);

// The host has passed the drive a command that may take long, such as an erase or a download. A
// routine question would time out behind it, and the reset that follows would end it.
bool drive_runs_long_host_command(uint32_t drive);
bool is_long_host_command(const preq_struct& request);
// A READ, or a tool's ATA command that reads blocks.
bool reads_blocks(const preq_struct& request);
// A bit for each drive that has a command of the stack behind a captive self-test.
uint32_t drives_held_up_by_self_tests();
// In either form, SCSI or ATA. `cdb` has 16 bytes.
bool is_firmware_download(const uint8_t* cdb);
