#include "brask-tolmo-config-render/rule.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/ascii_lower.h"
#include "base/white_space.h"

namespace tolmo {

namespace {

std::string take_until(std::string_view& line, std::size_t end) {
    std::string part(trimmed(line.substr(0, end)));
    line.remove_prefix(end < line.size() ? end + 1 : line.size());
    return part;
}

}  // namespace

Rule parse_rule(std::string_view line) {
    static constexpr std::string_view with_commas[] = {
        "AND", "OR", "NOT", "SUB-RULE", "DOMAIN-REGEX", "PROCESS-NAME-REGEX", "PROCESS-PATH-REGEX"};
    Rule rule;
    rule.type = take_until(line, line.find(','));
    for (auto& letter : rule.type)
        if (letter >= 'a' && letter <= 'z') letter = static_cast<char>(letter - 'a' + 'A');
    bool const ends_with_target = std::ranges::count(with_commas, rule.type) > 0;
    if (rule.type != "MATCH")
        rule.payload = take_until(line, ends_with_target ? line.rfind(',') : line.find(','));
    rule.target = take_until(line, line.find(','));
    if (!line.empty()) rule.options = fmt::format(",{}", line);
    return rule;
}

std::optional<Text> target_of_match(Value const& rules) {
    auto const* list = rules.untagged().list();
    if (!list) return std::nullopt;
    for (auto const& rule : *list) {  // the core never reaches a second one
        auto const* text = rule.untagged().text();
        // It's mostly the last of thousands.
        if (!text || ascii_lower(trimmed(*text).substr(0, 5)) != "match") continue;
        if (auto const parts = parse_rule(*text); parts.type == "MATCH") return parts.target;
    }
    return std::nullopt;
}

}  // namespace tolmo
