# The library is compiled as for the thread sanitizer, but its calls go to host/races.
set(watched -fno-omit-frame-pointer -fsanitize=thread -fno-sanitize-recover=all)
target_compile_options(stack BEFORE PRIVATE ${watched})
list(APPEND stack_options ${watched})
# The compiler leaves these to the sanitizer's run-time library.
set(watched_routines -Wl,--wrap=memcpy,--wrap=memmove,--wrap=memset,--wrap=memcmp)
target_link_options(ostrel PRIVATE ${watched_routines})

# One object, so that the entries, which only the library calls, are linked with the rest.
file(GLOB watch_sources CONFIGURE_DEPENDS host/races/*.cpp)
add_library(race_watch OBJECT ${watch_sources})
set_target_properties(race_watch PROPERTIES UNITY_BUILD ON)
target_compile_options(race_watch PRIVATE -O2 -fno-semantic-interposition -Wno-subobject-linkage)
target_compile_definitions(race_watch PRIVATE WATCH_RACES
                           KNOWN_RACES="${CMAKE_SOURCE_DIR}/tests/known_races.txt")
target_compile_definitions(host PRIVATE WATCH_RACES)
target_sources(host PRIVATE $<TARGET_OBJECTS:race_watch>)
