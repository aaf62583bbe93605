// Answers for what isn't built yet.
#include "src/encl/common/enclosures.h"

void encl_read_expander_bp_nvram(uint32_t, uint32_t, expander_backplane) {}
void encl_cli_register() {}
