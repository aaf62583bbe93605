// The list of blocks that drives could not read.
#pragma once

void media_error_list_init();
// Tries to repair one of them.
void media_error_repair();
