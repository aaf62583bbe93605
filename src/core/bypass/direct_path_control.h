// The debug commands of the direct path.
#pragma once

#include <cstdint>

void cli_show_aio_config(uint32_t argc, char** argv);
void cli_test_aio(uint32_t argc, char** argv);
void cli_set_monitor_aio_qdepth(uint32_t argc, char** argv);
