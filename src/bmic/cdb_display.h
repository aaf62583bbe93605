// How the debug output shows command descriptor blocks.
#pragma once

#include <cstdint>

// Formatters: of a field that holds a CDB, printed whole, and of the codes in it.
const char* bmic_cdb_field_show(const void* cdb, uint32_t size, uint32_t depth);
const char* bmic_command_name(const void* code, uint32_t size, uint32_t depth);
const char* scsi_opcode_name(const void* opcode, uint32_t size, uint32_t depth);

void bmic_cdb_show(const uint8_t (&cdb)[16], uint32_t depth);
