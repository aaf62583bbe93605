// The scatter-gather list of a host command.
#pragma once

struct ciss_cmd;
struct lreq_struct;

// Gives the request one plain list: the command list's own elements, or a buffer with the segments
// that chain elements point to. False: the command is refused.
bool ciss_build_sg_list(ciss_cmd& command, lreq_struct& request);

// False when a read or write of a unit came with less memory than its blocks take, or with empty
// elements in it, which no drive would take: the command is refused.
bool covers_its_blocks(ciss_cmd& command, const lreq_struct& request);

// The strict check that IoPathVars.validate_command_list asks for. False: the command is refused.
bool validate_command_list_sg(ciss_cmd& command, const lreq_struct& request);
