// Answers for what isn't built yet.
#include "src/pal/virtual_pal.h"

PAL_ROOT* VmDriver_AddDevice(PAL_ROOT*) { return nullptr; }
void* VmDriver_CallInitRoutine(PAL_ROOT*, void*, uint32_t) { return nullptr; }
uint32_t PAL_API_Interrupt(uint32_t, uint64_t, uint64_t, uint64_t) { return 0; }
