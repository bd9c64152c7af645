/*
 * Tries an expression with std::regex and puts its error into the core's words; an empty text
 * means that no fault was found.
 */
#include "standins/core/expressions.h"

#include <regex>

#include <fmt/format.h>

namespace tolmo::standin {

// The real core's expressions can do more than std::regex, so those with "(?", "\p" or "{" are trusted.
std::string fault_in(std::string const& expression) {
    // std::regex has no inline flags, so a leading "(?i)" is dropped for the trial: "(?i)a(" is
    // tried as "a(", while the message quotes it whole.
    auto const tried = expression.starts_with("(?i)") ? expression.substr(4) : expression;
    if (tried.contains("(?") || tried.contains("\\p") || tried.contains('{')) return "";
    try {
        std::regex{tried};
        return "";
    } catch (std::regex_error const& error) {
        auto const why = error.code() == std::regex_constants::error_paren   ? "missing closing )"
                         : error.code() == std::regex_constants::error_brack ? "unterminated [] set"
                         : error.code() == std::regex_constants::error_escape
                             ? "illegal \\ at end of pattern"
                             : "missing argument to repetition operator";
        return fmt::format("error parsing regexp: {} in `{}`", why, expression);
    }
}

}  // namespace tolmo::standin
