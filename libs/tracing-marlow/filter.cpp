#include "tracing-marlow/filter.h"

#include <algorithm>

#include "base/number.h"
#include "base/print_error.h"
#include "base/white_space.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

// The core's interface: its lines are too many to be enabled by a directive.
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

// Removes and returns the text before the first separator that stands outside of brackets.
std::string_view take_until(std::string_view& text, char separator) {
    std::size_t end = 0;
    for (bool in_brackets = false; end < text.size() && (in_brackets || text[end] != separator); ++end)
        in_brackets = text[end] == '[' || (in_brackets && text[end] != ']');
    auto taken = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
    return trimmed(taken);
}

}  // namespace

std::optional<LogLevel> level_override(std::string_view variable) { return level_named(trimmed(variable)); }

LogFilter::LogFilter(LogLevel level, std::string_view directives) {
    if (auto parsed = parse(directives))
        directives_ = parsed.take();
    else
        print_error("tracing-marlow: ignoring invalid {} directives: {}\n", log_variable,
                    parsed.failure().message());
    for (auto const& directive : directives_)
        if (directive.span) Span::are_wanted = true;
    directives_.push_back({"", level});
    directives_.push_back({std::string(core_interface), level});
}

Result<std::vector<LogFilter::Directive>> LogFilter::parse(std::string_view directives) {
    std::vector<Directive> parsed;
    while (!directives.empty()) {
        auto const directive = take_until(directives, ',');
        auto rest = directive;
        auto const selector = take_until(rest, '=');
        auto const bracket = selector.find('[');
        auto const target = selector.substr(0, bracket);
        if (selector.size() == directive.size() || is_core_interface(target)) continue;
        auto level = read_level(rest);
        if (!level) return fail("\"{}\" has no level", directive);
        parsed.push_back({std::string(target), *level});
        if (bracket == selector.npos) continue;
        if (!selector.ends_with(']')) return fail("\"{}\" has text after its span", directive);
        parsed.back().span = SpanSelector::parse(selector.substr(bracket + 1, selector.size() - bracket - 2));
    }
    return parsed;
}

LogFilter::SpanSelector LogFilter::SpanSelector::parse(std::string_view text) {
    if (text.ends_with('}')) text.remove_suffix(1);
    SpanSelector selector{.name = std::string(take_until(text, '{'))};
    while (!text.empty()) {
        auto value = take_until(text, ',');
        bool const has_value = value.contains('=');
        auto const name = take_until(value, '=');
        if (value.size() >= 2 && value.starts_with('"') && value.ends_with('"'))
            value = value.substr(1, value.size() - 2);
        selector.fields.emplace_back(name, has_value ? std::optional<std::string>(value) : std::nullopt);
    }
    return selector;
}

bool LogFilter::SpanSelector::is_entered() const {
    for (Span const* span = Span::innermost(); span; span = span->outer()) {
        auto is_recorded = [&](auto const& field) {
            auto found = span->fields().find(field.first);
            return found != span->fields().end() && (!field.second || *field.second == found->second);
        };
        if ((name.empty() || name == span->name()) && std::ranges::all_of(fields, is_recorded)) return true;
    }
    return false;
}

bool LogFilter::passes(LogLevel level, std::string_view target) const {
    Directive const* closest = nullptr;
    for (auto const& directive : directives_) {
        if (!target.starts_with(directive.target)) continue;
        if (directive.span) {
            if (level <= directive.level && directive.span->is_entered()) return true;
        } else if (!closest || directive.target.size() >= closest->target.size()) {
            closest = &directive;
        }
    }
    return level <= closest->level;
}

LogLevel LogFilter::most_verbose() const {
    return std::ranges::max(directives_, {}, &Directive::level).level;
}

}  // namespace tolmo
