#include "src/bmic/cli_pass_thru.h"

#include "src/cli/command_line.h"

handler_result bmic_cli_pass_thru(lreq_struct& request) {
  constexpr sense_code not_taken = {sense_medium_error, 0x44};
  if (cli_pass_thru_input(&request)) return refuse(request, not_taken, command_invalid);
  return good(request);
}
