// Transfers to and from the area that the stack reserves on every drive. A `sector` counts 512
// bytes from the drive's metadata_start; a `length` counts bytes; a status is a driver_status.
#pragma once

#include <cstdint>

struct internal_command_desc;
struct lreq_struct;
struct preq_struct;

// These two block, and try three times. The write uses the logical request's own physical one, and
// gives 0 for a write that is refused. After a read the caller gives the physical request back.
uint8_t ris_write_drive_region(uint32_t drive, uint32_t sector, uint32_t length, const void* buffer,
                               lreq_struct& logical);
enum class ris_read : uint8_t { plain, probe };  // a probe gives up sooner
uint8_t ris_read_drive_region(uint32_t drive, uint32_t sector, uint32_t length, void* buffer,
                              preq_struct& physical, lreq_struct& logical, ris_read kind);

// A probing read through the logical request's own physical one. True when it succeeded.
bool ris_probe_region(uint32_t drive, uint32_t sector, void* buffer, uint32_t length,
                      lreq_struct& logical);

struct ris_write {
  uint32_t drive;
  uint32_t sector;
  const void* data;
  uint32_t length;
  const void* header = nullptr;  // goes in front of the data; like that from XRRAM or SHRAM
  uint32_t header_length = 0;
};
// Fills the descriptor. False: the drive must not be written to, or not with this length.
[[nodiscard]] bool ris_prepare_write(const ris_write& write, internal_command_desc& command,
                                     preq_struct& physical, lreq_struct& logical);
// The caller sets the logical request's physical_count; the transfer that brings it to 0 ends the
// wait_for_internal_commands of the calling task. Gives the status if the descriptor asks to wait
// or the drives are gone, else 0.
uint8_t ris_issue_io(const internal_command_desc& command);
// For the completion of physical requests: a chunk of such a transfer has ended.
void ris_complete_request(preq_struct& request);

// Also true when the drive could not be read: it may carry a configuration. Notes that in
// disk_RIS_read_success, and fails a drive that times out again and again meanwhile.
bool drive_has_tessaro_metadata(uint32_t drive, lreq_struct& logical, void* buffer, uint32_t size);
// So many zero bytes where a copy would begin mean that there is none.
constexpr uint32_t ris_blank_test_bytes = 256 * 1024;
bool ris_starts_blank(const void* buffer);
// False, too, when it can't be read.
bool ris_area_is_blank(uint32_t drive, lreq_struct& logical, uint32_t sector);

// Wipes the copies of the image off the drive. Blocks. False: they may still be there.
bool ris_erase_drive_metadata(uint32_t drive);
// The same for each drive of the bit map that no unit uses.
void ris_clear_unconfigured_drives(uint32_t drives);
