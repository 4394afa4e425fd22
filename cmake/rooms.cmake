# A room is a folder of src/ with a CMakeLists.txt that says, in one call, what it may use:
#
#   kelbrant_room(CALLS rivize wire USES libzstd TESTS_USE protobuf)
#
#   CALLS       the rooms whose headers it may include; `make lint` holds it to them
#   USES        libraries: pkg-config modules, or CMake targets (with `::`) or flags (with `-`)
#   TESTS_CALL  further rooms, for its tests and fixtures alone
#   TESTS_USE   further libraries, for its tests alone
#
# Files are found by name, in the folder and in subfolders that are not rooms themselves. For the
# room graph/text:
#
#   *_test.cc     the program graph_text_test, which ctest runs
#   testing/*.cc  the library graph_text_testing: fixtures for its tests and for those of its callers
#   *_main.cc     left to the room's own add_executable
#   other *.cc    the library graph_text

# Turns the entries of USES into things that can be linked.
function(kelbrant_libraries out)
  set(libraries)
  foreach(name IN LISTS ARGN)
    if(name MATCHES "::|^-")
      list(APPEND libraries ${name})
    else()
      string(MAKE_C_IDENTIFIER ${name} id)
      if(NOT TARGET PkgConfig::${id})
        pkg_check_modules(${id} REQUIRED QUIET IMPORTED_TARGET GLOBAL ${name})
      endif()
      list(APPEND libraries PkgConfig::${id})
    endif()
  endforeach()
  set(${out} ${libraries} PARENT_SCOPE)
endfunction()

# Adds a static library, or an interface when there is nothing to compile.
function(kelbrant_library name sources)
  if(sources)
    add_library(${name} STATIC ${sources})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} ${PROJECT_SOURCE_DIR}/src)
  target_link_libraries(${name} ${scope} ${ARGN})
endfunction()

function(kelbrant_room)
  cmake_parse_arguments(PARSE_ARGV 0 arg "" "" "CALLS;USES;TESTS_CALL;TESTS_USE")
  file(RELATIVE_PATH room ${PROJECT_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  string(REPLACE "/" "_" room ${room})
  list(TRANSFORM arg_CALLS REPLACE "/" "_")

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cc)
  file(GLOB_RECURSE sub_rooms CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CMakeLists.txt)
  list(REMOVE_ITEM sub_rooms CMakeLists.txt)
  foreach(sub_room IN LISTS sub_rooms)
    cmake_path(GET sub_room PARENT_PATH sub_room)
    list(FILTER sources EXCLUDE REGEX "^${sub_room}/")
  endforeach()
  list(FILTER sources EXCLUDE REGEX "_main\\.cc$")
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cc$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cc$")
  set(fixtures ${sources})
  list(FILTER fixtures INCLUDE REGEX "(^|/)testing/")
  list(FILTER sources EXCLUDE REGEX "(^|/)testing/")

  kelbrant_libraries(libraries ${arg_USES})
  kelbrant_library(${room} "${sources}" ${arg_CALLS} ${libraries})
  set(CMAKE_UNITY_BUILD OFF)  # tests may name their fixtures alike

  list(TRANSFORM arg_TESTS_CALL REPLACE "/" "_")
  list(TRANSFORM arg_CALLS APPEND _testing OUTPUT_VARIABLE called_fixtures)
  list(TRANSFORM arg_TESTS_CALL APPEND _testing OUTPUT_VARIABLE test_fixtures)
  kelbrant_library(${room}_testing "${fixtures}" ${room} ${called_fixtures} ${test_fixtures}
                   GTest::gmock)

  if(tests)
    kelbrant_libraries(test_libraries ${arg_TESTS_USE})
    add_executable(${room}_test ${tests})
    target_link_libraries(${room}_test PRIVATE ${room}_testing ${test_libraries})
    gtest_discover_tests(${room}_test TEST_PREFIX ${room}. NO_PRETTY_VALUES
                         DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 1800)
  endif()
endfunction()

# A program of bench/, built from NAME.cc: kelbrant_bench(NAME CALLS rooms... USES libraries...).
function(kelbrant_bench name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "CALLS;USES")
  list(TRANSFORM arg_CALLS REPLACE "/" "_")
  kelbrant_libraries(libraries ${arg_USES})
  add_executable(${name} ${name}.cc)
  target_link_libraries(${name} PRIVATE ${arg_CALLS} ${libraries})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bench)
endfunction()
