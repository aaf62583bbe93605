// Debug commands that hold the stack up, and that take and give back its resources by hand.
#pragma once

#include <cstdint>

void cli_test_hang(uint32_t argc, char** argv);
void cli_test_sleep(uint32_t argc, char** argv);
void cli_test_set_event_flag(uint32_t argc, char** argv);
void cli_test_lreq_sgl(uint32_t argc, char** argv);
void cli_test_mem_defrag(uint32_t argc, char** argv);
void cli_test_alloc(uint32_t argc, char** argv);
void cli_test_free(uint32_t argc, char** argv);
