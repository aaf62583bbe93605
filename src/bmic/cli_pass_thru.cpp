#include "src/bmic/cli_pass_thru.h"

#include "src/cli/command_line.h"

handler_result bmic_cli_pass_thru(lreq_struct& request) {
  // A chunk may be short, but another one may still wait to be read.
  if (cli_pass_thru_input(&request) == 0) return good(request);
  return refuse(request, {sense_medium_error, 0x44}, command_invalid);
}
