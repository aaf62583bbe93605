// Identification decides what a device is: a disk in service, a non-disk device, or failed.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

struct drive_inquiry;  // src/drive/common/drive_params.h
struct lreq_struct;    // src/resource/lreq.h

// What every step of setting a drive up may need: identification, parameters, bring-up.
constexpr uint32_t drive_setup_buffer_size = 16384;
using drive_setup_buffer = std::span<uint8_t, drive_setup_buffer_size>;

// The controller's own enclosure processor. Its entry outlives a discovery.
constexpr uint32_t controller_sep = 27;

// Inside a SAS switch the stack identifies nothing but enclosure processors.
bool switch_mode_skips_device(uint32_t device);

// For the fixed-width texts of INQUIRY data.
template <size_t size>
constexpr bool text_starts_with(const char (&text)[size], std::string_view start) {
  return start.size() <= size && std::string_view(text, start.size()) == start;
}
bool names_server_maker(const drive_inquiry& inquiry);  // as its vendor

void identify_device(uint32_t device, lreq_struct& request, drive_setup_buffer buffer);

// Reads the drive's `serial_number`. Returns the status of the command. `request` may be null.
uint32_t drive_read_unit_serial_number(uint32_t drive, lreq_struct* request,
                                       std::span<uint8_t> buffer);
// Takes over a SATA drive's IDENTIFY data, or fails the drive. The buffer has at least 572 bytes.
uint32_t drive_read_ata_information(uint32_t drive, lreq_struct* request,
                                    std::span<uint8_t> buffer);

// `security` is word 128 of the IDENTIFY data.
void drive_apply_ata_security(uint32_t drive, uint16_t security);
// The host may lock and unlock the drives that are presented to it.
void drive_check_ata_security_all();

// Overwrites the drive's `serial_number` with `why`, which listings then show.
void drive_note_setup_failure(uint32_t drive, std::string_view why);
// The same, after failing the drive for the request's last command.
void drive_fail_setup(uint32_t drive, const lreq_struct& request, uint8_t reason,
                      std::string_view why);

void drive_hold_as_non_disk(uint32_t drive);
void drive_make_usable(uint32_t drive);  // whatever it was held for

void drive_check_model_quirks(uint32_t drive);
