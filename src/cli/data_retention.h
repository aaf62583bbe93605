// The test that the cache's memory keeps its contents over power cycles.
#pragma once

// At every start that finds a write region: a running test keeps the cache away from it.
void diags_data_retention_boot_check();
