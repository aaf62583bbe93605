// The tests of the tasks use the pools' fixture.
#include "tests/unit/resource/pool_fixture.cpp"
