// The commands that read and send pages. Declared in ses_pages.h, and ses_buffer.h.
#include "src/base/byte_order.h"
#include "src/core/internal/internal_command.h"
#include "src/encl/ses/ses_buffer.h"
#include "src/encl/ses/ses_pages.h"

namespace {

constexpr uint32_t length_at = 2, length_end = 4;

// Fails unless the whole length has come: the rest of the buffer would be taken for news.
uint32_t receive(uint8_t code, uint32_t sep, uint8_t* page, uint32_t length) {
  lreq_struct& request = *get_thread_logical();
  const uint32_t status = run_internal_command({.opcode = SCSI_RCV_DIAG_RESULTS,
                                                .drive = sep,
                                                .options = code,
                                                .buffer = page,
                                                .length = length,
                                                .logical = &request});
  if (request.physical->iop_error != SMGR_ERR_UNDERFLOW) return status;
  return request.physical->iop_residual ? uint32_t{FATAL_ERROR} : 0;
}

}  // namespace

uint32_t ses_announced_size(const uint8_t* page) {
  return from_bytes<be16>(page + length_at) + length_end;
}

uint32_t encl_ses_get_page_length(uint8_t code, uint32_t sep, uint32_t* length) {
  constexpr uint32_t longest = UINT16_MAX;  // that a command can ask for
  const ses_buffer header(length_end);
  if (!header) return FATAL_ERROR;
  const uint32_t status = receive(code, sep, header.bytes(), length_end);
  if (command_failed(status)) return status;
  *length = ses_announced_size(header.bytes());
  return *length <= longest ? status : uint32_t{FATAL_ERROR};
}

uint32_t encl_ses_receive_diagnostic(uint8_t code, uint32_t sep, uint8_t* page, uint32_t length) {
  if (!page || length < length_end) return FATAL_ERROR;
  const uint32_t status = receive(code, sep, page, length);
  if (command_failed(status)) return status;
  return page[0] == code && ses_announced_size(page) >= length ? status : uint32_t{FATAL_ERROR};
}

uint32_t encl_ses_send_diagnostic(uint32_t sep, const uint8_t* page, uint32_t length) {
  constexpr uint8_t is_a_page = 0x10;
  if (!page || length == 0) return FATAL_ERROR;
  const ses_buffer copy(length);
  if (!copy) return FATAL_ERROR;
  memcpy(copy.bytes(), page, length);
  return run_internal_command({.opcode = SCSI_SEND_DIAG,
                               .drive = sep,
                               .options = is_a_page,
                               .buffer = copy.bytes(),
                               .length = length});
}
