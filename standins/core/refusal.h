// What the interface answers when it can't do as asked.
#pragma once

#include <string>

namespace tolmo::standin {

struct Refusal {
    int status;
    std::string text;
    std::string const& message() const { return text; }
};

inline Refusal not_found() { return {404, "Resource not found"}; }
inline Refusal body_invalid() { return {400, "Body invalid"}; }

}  // namespace tolmo::standin
