// Answers for what isn't built yet.
#include "src/pal/ahci/adapter.h"

void AhciInitAdapter(PAL_ROOT*, void*) {}
