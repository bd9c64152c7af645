// The public root certificates that were put into the program when it was built, for machines whose own
// are missing or out of date.
//
//     http::send({.url = url, .tls = {.roots = http::builtin_roots()}}, wait);
#pragma once

#include <string>

namespace tolmo::http {

// In PEM form.
std::string builtin_roots();

}  // namespace tolmo::http
