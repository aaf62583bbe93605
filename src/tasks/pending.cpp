// Answers for what isn't built yet.
#include "src/tasks/submit.h"

void SubmitCissRequest(CommandList_struct*, uint64_t, uint64_t, uint64_t) {}
