// Which log events are wanted.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"
#include "tracing-marlow/event.h"

namespace tolmo {

// The environment variable that overrides the settings: a level, or directives for single targets.
inline constexpr auto log_variable = "BRASK_TOLMO_LOG";

// The level, if the variable holds nothing but a level's name.
std::optional<LogLevel> level_override(std::string_view variable);

// One level for all targets, and others for some of them, as the user's directives say:
// "app=debug,other::part=off". A level is a name, a number from 0 (off) to 5 (trace), or nothing
// for all. A directive without "=" has no effect. The core's interface always follows the common
// level. "[span]=debug" and "app[span{field=value,other}]=debug" let more pass while the calling thread is
// inside such a span (span.h).
class LogFilter {
public:
    // If one directive is invalid, all are ignored, with a message on standard error.
    explicit LogFilter(LogLevel level, std::string_view directives = {});

    bool passes(LogLevel level, std::string_view target) const;
    LogLevel most_verbose() const;

private:
    struct SpanSelector {
        std::string name;  // empty for any
        std::vector<std::pair<std::string, std::optional<std::string>>>
            fields;  // with any value, or this one

        static SpanSelector parse(std::string_view text);
        bool is_entered() const;
    };
    struct Directive {
        std::string target;  // counts for all targets that begin so; the longest wins
        LogLevel level;
        std::optional<SpanSelector> span;
    };
    static Result<std::vector<Directive>> parse(std::string_view directives);

    std::vector<Directive> directives_;
};

}  // namespace tolmo
