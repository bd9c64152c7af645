#include "tracing-marlow/filter.h"

#include <algorithm>

#include "base/number.h"
#include "base/white_space.h"

namespace tolmo {

namespace {

// The core's interface: its lines are too many to be switched on by the way.
constexpr std::string_view core_interface = "corelink";

bool is_core_interface(std::string_view target) {
    return target == core_interface || target.starts_with(fmt::format("{}::", core_interface));
}

std::optional<LogLevel> read_level(std::string_view text) {
    if (text.empty()) return LogLevel::Trace;
    if (auto level = level_named(text)) return level;
    auto number = parse_decimal<unsigned>(text);
    if (!number || *number > static_cast<unsigned>(LogLevel::Trace)) return std::nullopt;
    return static_cast<LogLevel>(*number);
}

}  // namespace

std::optional<LogLevel> level_wished_for(std::string_view wishes) { return level_named(trimmed(wishes)); }

LogFilter::LogFilter(LogLevel level, std::string_view directives) {
    if (auto parsed = parse(directives))
        directives_ = parsed.take();
    else
        fmt::print(stderr, "tracing-marlow: ignoring invalid {} directives: {}\n", log_variable,
                   parsed.failure().message());
    directives_.push_back({"", level});
    directives_.push_back({std::string(core_interface), level});
}

Result<std::vector<LogFilter::Directive>> LogFilter::parse(std::string_view directives) {
    std::vector<Directive> parsed;
    while (!directives.empty()) {
        auto comma = std::min(directives.find(','), directives.size());
        auto directive = trimmed(directives.substr(0, comma));
        directives.remove_prefix(std::min(comma + 1, directives.size()));

        auto equals = directive.find('=');
        auto target = directive.substr(0, equals);
        if (equals == directive.npos || is_core_interface(target)) continue;
        auto level = read_level(directive.substr(equals + 1));
        if (!level) return fail("\"{}\" has no level", directive);
        parsed.push_back({std::string(target), *level});
    }
    return parsed;
}

bool LogFilter::passes(LogLevel level, std::string_view target) const {
    Directive const* closest = nullptr;
    for (auto const& directive : directives_)
        if (target.starts_with(directive.target) &&
            (!closest || directive.target.size() >= closest->target.size()))
            closest = &directive;
    return level <= closest->level;
}

LogLevel LogFilter::most_verbose() const {
    return std::ranges::max(directives_, {}, &Directive::level).level;
}

}  // namespace tolmo
