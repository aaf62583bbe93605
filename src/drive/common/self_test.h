// Self tests of failed drives.
#pragma once

#include <cstdint>

// Looks whether the drive's test, if one runs, is over.
void drive_self_test_control(uint32_t drive);
