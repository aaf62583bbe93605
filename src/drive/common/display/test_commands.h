// Debug commands that pretend something of a drive, or ask one for its zones.
#pragma once

#include <cstdint>

void cli_test_set_predict_fail_drive(uint32_t argc, char** argv);
void cli_test_clear_predict_fail_drive(uint32_t argc, char** argv);
void cli_test_ssd_wearout(uint32_t argc, char** argv);
void cli_test_report_zones(uint32_t argc, char** argv);
