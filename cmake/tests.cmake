# Tests are found by folder: tests/unit/<room>/*.cpp become one program that links the stack's
# objects; those of tests/system become one that sees only the shared library, through the host.
# Tests whose suite name starts with "WallClock" run threads side by side: they carry the label
# "wall" and also run under the thread sanitizer.
find_package(GTest REQUIRED)
include(GoogleTest)
enable_testing()

# Test code is compiled for the speed of the build, with the framework's headers precompiled once.
add_library(test_main OBJECT tests/support/main.cpp)
target_link_libraries(test_main PUBLIC host GTest::gtest GTest::gmock)
target_compile_options(test_main PUBLIC -Og -fPIC -fpch-preprocess)
target_precompile_headers(test_main PRIVATE <gmock/gmock.h> <gtest/gtest.h> <filesystem> <fstream>
                          <functional> <mutex> <random> <span> <thread>)
# Test programs are linked to a fixed address, so that they have nothing to relocate when they start.
# CMake passes that on to the linker only after this check.
include(CheckPIESupported)
check_pie_supported(LANGUAGES CXX)
set(CMAKE_POSITION_INDEPENDENT_CODE OFF)
set_target_properties(test_main PROPERTIES POSITION_INDEPENDENT_CODE OFF)

add_library(test_support STATIC tests/support/machine_fixture.cpp tests/support/pool_fixture.cpp
            tests/support/stack_state.cpp
            tests/support/test_image.cpp)
target_link_libraries(test_support PRIVATE test_main)
target_precompile_headers(test_support REUSE_FROM test_main)

# Under the thread sanitizer only files with wall-clock tests are built, and the fixtures beside them.
function(keep_wall_clock_tests list)
  set(kept)
  set(any FALSE)
  foreach(source ${${list}})
    if(source MATCHES "_test\\.cpp$")
      set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${source})
      file(STRINGS ${source} found REGEX "WallClock")
      if(NOT found)
        continue()
      endif()
      set(any TRUE)
    endif()
    list(APPEND kept ${source})
  endforeach()
  if(NOT any)
    set(kept "")
  endif()
  set(${list} "${kept}" PARENT_SCOPE)
endfunction()

set(test_properties TIMEOUT 300)
function(add_test_program name)
  add_executable(${name} ${ARGN})
  target_link_libraries(${name} PRIVATE test_main)
  target_precompile_headers(${name} REUSE_FROM test_main)
  set_target_properties(${name} PROPERTIES ENABLE_EXPORTS ON)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST NO_PRETTY_VALUES TEST_PREFIX ${name}.
                       TEST_FILTER -WallClock* PROPERTIES ${test_properties})
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST NO_PRETTY_VALUES TEST_PREFIX ${name}.
                       TEST_FILTER WallClock* TEST_LIST ${name}_wall PROPERTIES ${test_properties} LABELS wall)
endfunction()

file(GLOB rooms CONFIGURE_DEPENDS LIST_DIRECTORIES true tests/unit/*)
foreach(room ${rooms})
  file(GLOB sources CONFIGURE_DEPENDS ${room}/*.cpp)
  if(SANITIZE STREQUAL "thread")
    keep_wall_clock_tests(sources)
  endif()
  if(sources)
    get_filename_component(name ${room} NAME)
    add_test_program(unit_${name} ${sources} $<TARGET_OBJECTS:stack>)
    target_link_libraries(unit_${name} PRIVATE test_support)
  endif()
endforeach()

include(cmake/hardware_layer.cmake)
add_library(ostrel_with_module SHARED ${layer_sources} ${objects_below_layer})
target_compile_options(ostrel_with_module PRIVATE ${stack_options})
target_link_options(ostrel_with_module PRIVATE ${watched_routines}
                    -Wl,--version-script=${CMAKE_SOURCE_DIR}/project_ostrel/exports.map)
set_target_properties(ostrel_with_module PROPERTIES POSITION_INDEPENDENT_CODE ON)
add_dependencies(ostrel_with_module stack)

set(fixture_sources tests/system/fixtures/controller_fixture.cpp tests/system/fixtures/pool_levels.cpp
    tests/system/fixtures/stored_copy.cpp tests/system/fixtures/unit_fixture.cpp
    tests/system/fixtures/module_board.cpp tests/system/fixtures/redundancy.cpp)
list(TRANSFORM fixture_sources PREPEND ${CMAKE_SOURCE_DIR}/)
add_library(system_fixtures STATIC ${fixture_sources})
target_link_libraries(system_fixtures PRIVATE test_main)
target_precompile_headers(system_fixtures REUSE_FROM test_main)

file(GLOB_RECURSE system_sources CONFIGURE_DEPENDS tests/system/*.cpp)
list(REMOVE_ITEM system_sources ${fixture_sources})
list(FILTER system_sources EXCLUDE REGEX "/tests/system/storm/")
if(SANITIZE STREQUAL "thread")
  keep_wall_clock_tests(system_sources)
endif()
if(system_sources)
  add_test_program(system_tests ${system_sources})
  add_dependencies(system_tests ostrel_with_module)
  target_link_libraries(system_tests PRIVATE system_fixtures)
endif()

# The storm is a program of its own, because it also runs by the thousand in the release build.
# It adds seeds until it has met every rare event, so it may take long. COST: the longest start first.
file(GLOB storm_sources CONFIGURE_DEPENDS tests/system/storm/*.cpp)
set(test_properties TIMEOUT 900 COST 1000)
add_test_program(storm ${storm_sources})
add_dependencies(storm ostrel_with_module)
target_link_libraries(storm PRIVATE system_fixtures)
if(NOT SANITIZE)
  set_source_files_properties(${storm_sources} PROPERTIES COMPILE_OPTIONS -O2
                              SKIP_PRECOMPILE_HEADERS ON)
endif()

add_test(NAME room_order COMMAND ${CMAKE_SOURCE_DIR}/tests/room_order.sh)

if(NOT SANITIZE STREQUAL "thread")
  add_test(NAME console_scripts
           COMMAND ${CMAKE_SOURCE_DIR}/tests/console/scripts.sh $<TARGET_FILE:console>)
  set_tests_properties(console_scripts PROPERTIES COST 1000)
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

# The bench of the whole data path sees only the shared library, as a host does.
if(NOT SANITIZE)
  file(GLOB data_path_sources CONFIGURE_DEPENDS bench/data_path/*.cpp)
  add_executable(bench_data_path ${data_path_sources} tests/system/fixtures/stored_copy.cpp)
  target_link_libraries(bench_data_path PRIVATE host GTest::gtest)
  set_target_properties(bench_data_path PROPERTIES ENABLE_EXPORTS ON)
endif()
