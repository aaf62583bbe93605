// The tests of the events use the pools' fixture.
#include "tests/unit/resource/pool_fixture.cpp"
