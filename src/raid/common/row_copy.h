// Copies and compares a range between two members of a unit.
#pragma once

// `callback_sub` of the zero check of a physical request.
void zero_check_dma_done(void* request);
