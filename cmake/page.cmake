# Builds the web interface whenever something below web/ has changed, and links it into library `web`.
set(page ${CMAKE_SOURCE_DIR}/web)
set(page_installed ${page}/node_modules/.package-lock.json)
set(page_carried ${CMAKE_BINARY_DIR}/page_carried.cpp)

# The tools are shared by all build folders, so only one build at a time installs them.
add_custom_command(
  OUTPUT ${page_installed}
  COMMAND flock ${page} npm ci --include=dev --include=optional --no-audit --no-fund --loglevel=error
  COMMAND ${CMAKE_COMMAND} -E touch ${page_installed}
  DEPENDS ${page}/package.json ${page}/package-lock.json ${page}/.npmrc
  WORKING_DIRECTORY ${page}
  COMMENT "Installing the tools of the web interface"
  VERBATIM)

file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS ${page}/src/*)
add_custom_command(
  OUTPUT ${page_carried}
  COMMAND ${CMAKE_COMMAND} -E env "DASHBOARD_ORIGINS=${DASHBOARD_ORIGIN_1} ${DASHBOARD_ORIGIN_2} ${DASHBOARD_ORIGIN_3}" "MUSE_AI_ORIGIN=${MUSE_AI_ORIGIN}"
    node build.mjs ${CMAKE_BINARY_DIR}/dist
  COMMAND node carry.mjs ${CMAKE_BINARY_DIR}/dist ${page_carried}
  DEPENDS ${page_sources} ${page}/index.html ${page}/build.mjs ${page}/carry.mjs ${CMAKE_SOURCE_DIR}/icons/128x128.png
    ${page_installed}
  WORKING_DIRECTORY ${page}
  COMMENT "Building the web interface"
  VERBATIM)

target_sources(web PRIVATE ${page_carried})
add_test(NAME web/types COMMAND ${RUN_TEST} npm run --silent check WORKING_DIRECTORY ${page})
add_test(NAME web/page COMMAND ${RUN_TEST} npm run --silent test WORKING_DIRECTORY ${page})
set_tests_properties(web/types web/page PROPERTIES TIMEOUT ${TEST_TIME_LIMIT})
