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

}  // namespace tolmo::standin
