# The library once more, for a board with a cache module: each source in tests/hardware_layer takes
# the place of the stack's own of that name.
file(GLOB layer_sources CONFIGURE_DEPENDS tests/hardware_layer/*.cpp)
list(TRANSFORM layer_sources REPLACE ".*/" "" OUTPUT_VARIABLE replaced)
list(JOIN replaced "|" replaced)
set(objects_below_layer "$<FILTER:$<TARGET_OBJECTS:stack>,EXCLUDE,/(${replaced})[.]o(bj)?$>")
