/*
 * One function that returns the included certificate text as a new string.
 */
#include "http/roots.h"

namespace tolmo::http {

std::string builtin_roots() {
    return {
#include "builtin_roots.inc"
    };
}

}  // namespace tolmo::http
