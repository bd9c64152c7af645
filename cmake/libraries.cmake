# library(FOLDER USES TARGET...) — everything in FOLDER as one library, its `*_test.cpp` as one test
# program, its `*_bench.cpp` as one measurement, and in the preset `fuzz` each `*_fuzz.cpp` as a fuzzer.
# Libraries are named by their folder: `libs/base`.
#   PRIVATE ...     what only its .cpp files see: an outside library that the library hides
#   WITHOUT REGEX   leaves out the paths that match, such as "src/cmd/app.cpp"
#   TEST_USES ...   what only the tests need
#   TEST_UNDER ...  a command that runs the test program: a display for the window's

# What nearly every file includes, compiled once for all libraries, and once more with what every test includes.
file(WRITE ${CMAKE_BINARY_DIR}/precompiled.cpp "")
add_library(precompiled OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
target_precompile_headers(precompiled PRIVATE ${CMAKE_SOURCE_DIR}/libs/base/precompiled.h)
target_link_libraries(precompiled fmt::fmt)
add_library(precompiled_for_tests OBJECT ${CMAKE_BINARY_DIR}/precompiled.cpp)
target_precompile_headers(precompiled_for_tests PRIVATE ${CMAKE_SOURCE_DIR}/libs/base/precompiled.h <gmock/gmock.h>)
target_link_libraries(precompiled_for_tests fmt::fmt GTest::gmock)
set(LIBRARY_INCLUDES ${CMAKE_SOURCE_DIR} ${CMAKE_SOURCE_DIR}/libs ${CMAKE_SOURCE_DIR}/src ${CMAKE_BINARY_DIR}/generated)

set(RUN_TEST ${CMAKE_SOURCE_DIR}/tests/own-machine)
if(SANITIZE STREQUAL "address")
  list(PREPEND RUN_TEST env LSAN_OPTIONS=suppressions=${CMAKE_SOURCE_DIR}/tests/leaks:print_suppressions=0)
elseif(SANITIZE STREQUAL "thread")
  list(APPEND RUN_TEST setarch -R)  # it can't find its memory among widely scattered addresses
endif()

# libs/base -> libs_base, since a target's name has no slash
function(library_targets out)
  set(names "")
  foreach(name IN LISTS ARGN)
    string(REPLACE "/" "_" name "${name}")
    list(APPEND names ${name})
  endforeach()
  set(${out} ${names} PARENT_SCOPE)
endfunction()

function(library folder)
  cmake_parse_arguments(LIBRARY "" "WITHOUT" "USES;PRIVATE;TEST_USES;TEST_UNDER" ${ARGN})
  library_targets(target ${folder})
  library_targets(uses ${LIBRARY_USES})
  library_targets(test_uses ${LIBRARY_TEST_USES})

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR} ${folder}/*.cpp)
  if(LIBRARY_WITHOUT)
    list(FILTER sources EXCLUDE REGEX "${LIBRARY_WITHOUT}")
  endif()
  set(tests ${sources})
  set(benches ${sources})
  set(fuzzers ${sources})
  list(FILTER fuzzers INCLUDE REGEX "_fuzz\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_(test|bench|fuzz)\\.cpp$")

  if(sources)
    add_library(${target} STATIC ${sources})
    target_precompile_headers(${target} REUSE_FROM precompiled)
    target_link_libraries(${target} PRIVATE ${LIBRARY_PRIVATE})
    set(scope PUBLIC)
  else()
    add_library(${target} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${target} ${scope} ${LIBRARY_INCLUDES})
  target_link_libraries(${target} ${scope} ${uses})

  if(tests)
    add_executable(${target}_test ${tests})
    target_precompile_headers(${target}_test REUSE_FROM precompiled_for_tests)
    target_link_libraries(${target}_test ${target} ${test_uses} GTest::gmock GTest::gtest_main)
    add_test(NAME ${folder} COMMAND ${RUN_TEST} ${LIBRARY_TEST_UNDER} $<TARGET_FILE:${target}_test>)
    set_tests_properties(${folder} PROPERTIES TIMEOUT 300)
  endif()
  if(benches)
    add_executable(${target}_bench ${benches})
    target_precompile_headers(${target}_bench REUSE_FROM precompiled)
    target_link_libraries(${target}_bench ${target} ${test_uses} benchmark::benchmark_main)
  endif()
  if(SANITIZE STREQUAL "fuzzer")
    foreach(source IN LISTS fuzzers)
      cmake_path(GET source STEM name)
      add_executable(${name} ${source})
      target_precompile_headers(${name} REUSE_FROM precompiled)
      target_link_libraries(${name} ${target} -fsanitize=fuzzer)
    endforeach()
  endif()
endfunction()

# program(NAME SOURCE USES LIBRARY...) — what `run` and the tests start.
function(program name source)
  cmake_parse_arguments(PROGRAM "" "" "USES" ${ARGN})
  library_targets(uses ${PROGRAM_USES})
  add_executable(${name} ${source})
  target_precompile_headers(${name} REUSE_FROM precompiled)
  target_link_libraries(${name} ${uses})
  add_dependencies(programs ${name})
endfunction()
add_custom_target(programs)
