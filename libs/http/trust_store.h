// Root certificates in the form in which OpenSSL uses them. Only for this library's own sources.
#pragma once

#include <string>

#include <curl/curl.h>

namespace tolmo::http {

// Makes a transfer trust these certificates (PEM) and no others. Reading a full list takes longer than most
// handshakes, so each list is read once and kept until the program ends.
void trust_only(CURL* transfer, std::string const& roots);

}  // namespace tolmo::http
