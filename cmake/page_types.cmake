# web/src/program.ts is printed from the commands' rows. It is committed, so that the page builds without
# C++ and a changed interface shows in the diff.
add_executable(brask-tolmo-types src/type_export/print/main.cpp)
target_link_libraries(brask-tolmo-types src_type_export_print src_cmd)

set(page_types ${CMAKE_SOURCE_DIR}/web/src/program.ts)
add_custom_target(renew-types
  COMMAND brask-tolmo-types > ${CMAKE_BINARY_DIR}/program.ts
  COMMAND ${CMAKE_COMMAND} -E copy_if_different ${CMAKE_BINARY_DIR}/program.ts ${page_types})
add_test(NAME web/types-are-fresh COMMAND ${RUN_TEST} sh -c [[
  "$0" | diff "$1" - || { echo "$1 is stale. Renew it: cmake --build build/release --target renew-types"; exit 1; }
  ]] $<TARGET_FILE:brask-tolmo-types> ${page_types})
foreach(test page-types faults)
  string(REPLACE "-" "_" file ${test})
  add_test(NAME tests/${test} COMMAND ${RUN_TEST} node --test tests/${file}_test.mjs WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
  set_tests_properties(tests/${test} PROPERTIES TIMEOUT ${TEST_TIME_LIMIT} ENVIRONMENT "DRIVER=$<TARGET_FILE:brask-tolmo-driver>")
endforeach()
