# What the program's publisher sets: cmake -DUPDATE_KEY=… . The code reads
# them from "build_settings.h".
set(APP_IDENTIFIER "app.brask.tolmo" CACHE STRING "Names the user's data folder")
set(APP_AUTHORS "brask:tolmo" CACHE STRING "Handles, separated by colons")

# Where releases are published, and two mirrors that deliver any address appended to theirs.
set(RELEASE_HOST "https://releases.example" CACHE STRING "")
set(RELEASE_MIRROR_1 "https://mirror-1.example" CACHE STRING "")
set(RELEASE_MIRROR_2 "https://mirror-2.example" CACHE STRING "")

# Where the core's releases are published, and the name of its build for this platform. Of those for x86-64, only the
# first runs on every processor.
set(CORE_RELEASES "https://github.com/MetaCubeX/mihomo/releases" CACHE STRING "")
if(CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
  set(core_platform "amd64-v1")
elseif(CMAKE_SYSTEM_PROCESSOR STREQUAL "aarch64")
  set(core_platform "arm64")
else()
  set(core_platform "${CMAKE_SYSTEM_PROCESSOR}")
endif()
set(CORE_ASSET "mihomo-linux-${core_platform}" CACHE STRING "")

# The client tokens that two of the media checks send.
set(NETFLIX_SPEED_TEST_TOKEN "" CACHE STRING "")
set(DISNEY_CLIENT_TOKEN "" CACHE STRING "")

# Scheme and host of the service "Muse AI", without a final "/". Without it, the service isn't checked.
set(MUSE_AI_ORIGIN "" CACHE STRING "")

# Hosted pages that may talk to the core directly, once the user has opened its control address. The settings offer them.
set(DASHBOARD_ORIGIN_1 "" CACHE STRING "Such as https://board.example")
set(DASHBOARD_ORIGIN_2 "" CACHE STRING "")
set(DASHBOARD_ORIGIN_3 "" CACHE STRING "")

# A minisign public key file in Base64. The secret half of this one was not kept, so a build
# without a key of its own installs no update.
set(UPDATE_KEY "dW50cnVzdGVkIGNvbW1lbnQ6IG1pbmlzaWduIHB1YmxpYyBrZXk6IEY3ODY4QzE3QUZDQTg2QjkKUldTNWhzcXZGNHlHOThseGV6UnN0aXhYazRzejltY2V5VkRJTElkcDU5Rmw5eXhYVkpJUUZGQ2IK"
    CACHE STRING "")

configure_file(cmake/build_settings.h.in ${CMAKE_BINARY_DIR}/generated/build_settings.h @ONLY)
configure_file(cmake/uninstall.sh ${CMAKE_BINARY_DIR}/brask-tolmo-uninstall @ONLY)
