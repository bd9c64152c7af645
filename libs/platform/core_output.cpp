#include "platform/core_output.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/mask.h"
#include "base/shortened.h"
#include "base/utf8.h"

namespace tolmo {

namespace {

// Where the core wants a list, it quotes the first ten bytes of the value that it got, such as a password:
// "line 9: cannot unmarshal !!str `me:secret` into []string". In its log line, one byte can take six.
std::string without_quoted_values(std::string text) {
    constexpr std::string_view closing = "` into ";
    constexpr std::size_t longest = 60;
    std::size_t start = 0;
    for (auto end = text.find(closing); end != text.npos; end = text.find(closing, start)) {
        auto const from = std::max(start, end - std::min(end, longest));
        auto const opening = std::string_view(text).substr(from, end - from).find(" `");
        if (opening != text.npos) std::fill(text.begin() + from + opening + 2, text.begin() + end, '*');
        start = end + 1;
    }
    return text;
}

// Where the core's words about a node, a number or a key begin, which may quote any value: `proxy 7: cannot parse 'port' as
// int: strconv.ParseInt: parsing "secret": invalid syntax`. A password that begins with "*" is an anchor's name in YAML.
std::size_t find_refused_value(std::string_view line) {
    constexpr std::string_view opening = "proxy ", digits = "0123456789";
    auto const other_fault = std::min(
        {line.find("strconv."), line.find("invalid age-secret-key: "), line.find("unknown anchor '")});
    for (auto at = line.find(opening); at < other_fault; at = line.find(opening, at)) {
        auto const number = at + opening.size();
        at = std::min(line.find_first_not_of(digits, number), line.size());
        for (std::string_view const end : {": ", " error: "})
            if (at > number && line.substr(at).starts_with(end)) return at + end.size();
    }
    return other_fault;
}

// The names of keys stand in single quotes. A word without digits may be a protocol for which this core is too old.
bool may_be_secret(std::string_view word, std::string_view before, bool is_last) {
    if (word.starts_with('\'')) return before == "anchor";
    if (word.starts_with('/') || word.find_first_of("0123456789") != word.npos) return true;
    return before == "cipher:" ||
           (is_last && before.ends_with(':') && before != "fields:" && before != "type:");
}

std::string without_refused_values(std::string_view line) {
    auto const start = std::min(find_refused_value(line), line.size());
    std::string text(line.substr(start));
    bool const ends_message = text.ends_with('"') && line.substr(0, start).contains("msg=\"");
    if (ends_message) text.pop_back();
    if (auto const quoted = text.find('"'); quoted != text.npos) {
        auto const from = quoted - (quoted > 0 && text[quoted - 1] == '\\');
        text.replace(from, text.rfind('"') + 1 - from, "***");
    }
    std::string masked(line.substr(0, start));
    std::string_view before;
    for (std::string_view rest = text; !rest.empty();) {
        auto const word = rest.substr(0, rest.find(' '));
        rest.remove_prefix(word.size());
        auto const mark = word.find_last_not_of(":,") + 1;
        masked += may_be_secret(word, before, rest.empty()) ? fmt::format("***{}", word.substr(mark)) : word;
        before = word;
        if (rest.empty()) break;
        masked += ' ';
        rest.remove_prefix(1);
    }
    if (ends_message) masked += '"';
    return masked;
}

}  // namespace

std::string readable_core_output(std::string_view output) {
    // The names of what is wrong stand at the beginning of a line, and what is wrong with it at the end. Addresses are
    // masked first: the rest of one that was cut looks like any other text.
    auto const text = without_quoted_values(mask_urls_in_text(repair_utf8(output)));
    std::string readable;
    for (std::string_view rest = text; !rest.empty();) {
        auto const line = rest.substr(0, rest.find('\n'));
        readable += shortened(without_refused_values(line), 700, 300);
        rest.remove_prefix(line.size());
        if (rest.empty()) break;
        readable += '\n';
        rest.remove_prefix(1);
    }
    return shortened(readable, 5000, 5000);
}

}  // namespace tolmo
