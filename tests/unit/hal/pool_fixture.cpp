// The tests of the DMA engine use the pools' fixture.
#include "tests/unit/resource/pool_fixture.cpp"
