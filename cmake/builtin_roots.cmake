# The certificates of http/roots.h. Not the bundle in /etc, which also holds what this machine's owner trusts.
set(PUBLIC_ROOTS_FOLDER /usr/share/ca-certificates/mozilla CACHE PATH "Public root certificates, as *.crt")

file(GLOB root_files CONFIGURE_DEPENDS ${PUBLIC_ROOTS_FOLDER}/*.crt)
if(NOT root_files)
  message(FATAL_ERROR "No root certificates in ${PUBLIC_ROOTS_FOLDER}: install ca-certificates")
endif()
set(roots "")
foreach(root_file IN LISTS root_files)
  file(READ ${root_file} root)
  string(APPEND roots "R\"pem(${root}\n)pem\"\n")
endforeach()
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/builtin_roots.inc CONTENT "@roots@" @ONLY)
