# The certificates of http/roots.h: Mozilla's, which Node.js carries. The system's also include what this machine's owner
# trusts.
execute_process(COMMAND node -p [[require("tls").rootCertificates.map(root => `R"pem(${root}\n)pem"`).join("\n")]]
                OUTPUT_VARIABLE roots COMMAND_ERROR_IS_FATAL ANY)
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/builtin_roots.inc CONTENT "@roots@" @ONLY)
