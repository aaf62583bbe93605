// The host's entries into the device layer.
#pragma once

#include <cstdint>

struct PAL_ROOT;

PAL_ROOT* VmDriver_AddDevice(PAL_ROOT* root);
void* VmDriver_CallInitRoutine(PAL_ROOT* adapter, void* host_adapter_context, uint32_t board_id);
uint32_t PAL_API_Interrupt(uint32_t root_index, uint64_t message, uint64_t b, uint64_t c);
