// The status and the sense data with which a request goes back to the stack.
#pragma once

#include "src/pal/ahci/state.h"
#include "src/resource/request_status.h"

void set_good(preq_struct& request);
// Without sense data.
void set_failed(preq_struct& request, request_status error, scsi_status status = scsi_good);
// Invalid field in CDB. False, as builders answer when there is no command to issue.
[[gnu::cold]] bool refuse(preq_struct& request);

// The command has failed, whatever `result` says. `lba` is what the drive has left in its registers
// or its log, and names a block only after a medium error.
void AhciSetTaskFileError(const AhciPort& port, ata::task_file result, uint64_t lba,
                          preq_struct& request);

// What a packet device answers to REQUEST SENSE.
struct packet_sense {
  uint8_t bytes[18];
};
void set_packet_error(preq_struct& request, const packet_sense& sense);

// For an ATA PASS-THROUGH that asks for the registers with which its command has ended. Where they
// are the whole answer, tools look for them in a descriptor, whatever form the drive is set to.
void AhciAtaReturnSense(preq_struct& request, const AhciPort& port, bool moved_data);
