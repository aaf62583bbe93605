# Tests are found by folder: tests/unit/<room>/*.cpp become one program that links the stack's
# objects; tests/system/*.cpp become one that sees only the shared library, through the host.
# Tests whose suite name starts with "WallClock" run threads side by side: they carry the label
# "wall" and also run under the thread sanitizer.
find_package(GTest REQUIRED)
include(GoogleTest)
enable_testing()


function(add_test_program name)
  add_executable(${name} ${ARGN} tests/support/main.cpp)
  target_link_libraries(${name} PRIVATE host GTest::gtest GTest::gmock)
  set_target_properties(${name} PROPERTIES ENABLE_EXPORTS ON)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST TEST_PREFIX ${name}.
                       TEST_FILTER -WallClock* PROPERTIES TIMEOUT 300)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST TEST_PREFIX ${name}.
                       TEST_FILTER WallClock* TEST_LIST ${name}_wall PROPERTIES TIMEOUT 300 LABELS wall)
endfunction()

file(GLOB rooms CONFIGURE_DEPENDS LIST_DIRECTORIES true tests/unit/*)
foreach(room ${rooms})
  file(GLOB sources CONFIGURE_DEPENDS ${room}/*.cpp)
  if(sources)
    get_filename_component(name ${room} NAME)
    add_test_program(unit_${name} ${sources} tests/support/machine_fixture.cpp
                     tests/support/pool_fixture.cpp $<TARGET_OBJECTS:stack>)
  endif()
endforeach()

file(GLOB system_sources CONFIGURE_DEPENDS tests/system/*.cpp)
if(system_sources)
  add_test_program(system_tests ${system_sources})
endif()

find_package(benchmark QUIET)
file(GLOB bench_sources CONFIGURE_DEPENDS bench/*.cpp)
if(benchmark_FOUND AND bench_sources AND NOT SANITIZE)
  foreach(source ${bench_sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(bench_${name} ${source} $<TARGET_OBJECTS:stack>)
    target_link_libraries(bench_${name} PRIVATE host benchmark::benchmark benchmark::benchmark_main)
    set_target_properties(bench_${name} PROPERTIES ENABLE_EXPORTS ON)
  endforeach()
endif()
