// Identifying devices again without a discovery.
#pragma once

#include <cstdint>

void perform_device_rescan(uint32_t device);
