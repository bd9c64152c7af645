# The target `package`: one self-extracting script that installs or updates the program.
if(TARGET brask-tolmo)
  set(packaged brask-tolmo brask-tolmo-gio brask-tolmo-picture brask-tolmo-proxy-cleanup brask-tolmo-script
               brask-tolmo-service brask-tolmo-service-install brask-tolmo-service-uninstall)
  list(TRANSFORM packaged REPLACE ".+" "$<TARGET_FILE:\\0>" OUTPUT_VARIABLE packaged_files)
  list(APPEND packaged_files ${CMAKE_BINARY_DIR}/brask-tolmo-uninstall)
  add_custom_target(package
    COMMAND ${CMAKE_SOURCE_DIR}/cmake/make-package brask-tolmo-${PROJECT_VERSION}.run ${packaged_files}
    DEPENDS ${packaged} VERBATIM)
else()
  add_custom_target(package COMMAND echo "This preset builds no window, so there is nothing to package." COMMAND false)
endif()
