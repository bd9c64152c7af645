/*
 * Puts a name to a JSON error by a loose scan of the text before it, without parsing it a second
 * time. `look_at` boils that text down to the open brackets and the last mark, and
 * `describe_json_fault` matches these against the first character from the fault on that isn't
 * blank.
 */
#include "data/json_syntax.h"

#include <algorithm>
#include <string>

namespace tolmo {

namespace {

constexpr std::string_view blanks = " \t\r\n";
constexpr std::string_view marks = "[]{}:,\"";

std::size_t end_of_string(std::string_view text, std::size_t at) {
    // A backslash takes the next character with it, so `\"` doesn't end the string. Without a
    // closing quote the result is greater than text.size(), by which `look_at` knows that the
    // string is still open.
    for (++at; at < text.size() && text[at] != '"'; ++at)
        if (text[at] == '\\') ++at;
    return at + 1;
}

// What stands before the fault: the lists and objects that are open, and the last mark; a key counts
// as 'k' and a whole value as 'v', and a text that hasn't ended as its quote.
struct Before {
    std::string open;
    char last = ' ';

    char innermost() const { return open.empty() ? ' ' : open.back(); }
};

Before look_at(std::string_view text) {
    Before before;
    for (auto at = text.find_first_not_of(blanks); at < text.size();
         at = text.find_first_not_of(blanks, at)) {
        char c = text[at];
        if (c == '"') {
            // In `{"a":"b"` the first string follows `{` and is a key, the second follows `:` and
            // is a value.
            bool is_key = before.innermost() == '{' && before.last != ':';
            before.last = is_key ? 'k' : 'v';
            at = end_of_string(text, at);
            if (at > text.size()) return {before.open, '"'};
        } else if (!marks.contains(c)) {
            before.last = 'v';
            at = std::min(text.find_first_of("[]{}:,\" \t\r\n", at), text.size());
        } else {
            if (c == '[' || c == '{') before.open += c;
            bool is_end = c == ']' || c == '}';
            if (is_end && !before.open.empty()) before.open.pop_back();
            before.last = is_end ? 'v' : c;
            ++at;
        }
    }
    return before;
}

}  // namespace

std::string_view describe_json_fault(std::string_view text, std::size_t at) {
    auto const before = look_at(text.substr(0, at));
    bool in_object = before.innermost() == '{';
    bool wants_key = in_object && (before.last == '{' || before.last == ',');
    // The blank is the initial `last`: nothing stands before the fault, so a value is due.
    bool wants_value = !wants_key && std::string_view(" :[,").contains(before.last);
    at = std::min(text.find_first_not_of(blanks, at), text.size());

    if (at == text.size()) {
        if (before.last == '"') return "EOF while parsing a string";
        if (wants_value || before.open.empty()) return "EOF while parsing a value";
        return in_object ? "EOF while parsing an object" : "EOF while parsing a list";
    }
    if (before.last == '"') return "";
    // Has to come before the next two checks, which would answer `[1,]` with "expected value" and
    // `{"a":1,}` with "key must be a string".
    if (before.last == ',' && (text[at] == ']' || text[at] == '}')) return "trailing comma";
    if (wants_key) return text[at] == '"' ? "" : "key must be a string";
    if (wants_value) return text[at] == '"' ? "" : "expected value";
    if (before.last == 'k') return "expected `:`";
    return in_object ? "expected `,` or `}`" : before.open.empty() ? "" : "expected `,` or `]`";
}

}  // namespace tolmo
