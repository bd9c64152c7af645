#include "data/yaml_text.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

#include "data/yaml_scalar.h"

namespace tolmo {

namespace {

// What a byte may mean. Most texts have none of these marks, and need no closer look.
enum Mark : std::uint8_t {
    control = 1,        // must be escaped
    line_break = 2,     //
    separator = 4,      // ends a plain scalar beside a blank
    maybe_special = 8,  // may begin one of the characters below
    indicator = 16,     // begins something else at the start of a text
    maybe_value = 32,   // may begin a number, null or a boolean
    quoted = 64,        // must be escaped between double quotes
};

constexpr std::array<std::uint8_t, 256> marks = [] {
    std::array<std::uint8_t, 256> marks{};
    auto mark = [&](std::string_view bytes, Mark mark) {
        for (char c : bytes) marks[static_cast<std::uint8_t>(c)] |= mark;
    };
    for (int c = 0; c < 0x20; ++c) marks[c] = control;
    marks[0x7f] = control;
    marks['\n'] = line_break;
    marks['\t'] = separator;
    mark(":#", separator);
    mark("\xc2\xe2\xef", maybe_special);
    mark(" !&*|>%@`\"'#,[]{}", indicator);
    mark("0123456789+-.~nNtTfF<=?:", maybe_value);
    mark("\"\\\t", quoted);
    return marks;
}();

// What readers take for line breaks, or refuse, besides control characters: U+0080 to U+009F, U+2028,
// U+2029, U+FEFF, U+FFFE and U+FFFF.
std::string_view special_character(std::string_view text) {
    auto byte = [&](std::size_t at) { return at < text.size() ? static_cast<std::uint8_t>(text[at]) : 0; };
    switch (byte(0)) {
        case 0xc2:
            return byte(1) < 0xa0 ? text.substr(0, 2) : "";
        case 0xe2:
            return byte(1) == 0x80 && (byte(2) == 0xa8 || byte(2) == 0xa9) ? text.substr(0, 3) : "";
        case 0xef: {
            bool is_mark = byte(1) == 0xbb && byte(2) == 0xbf;
            bool is_none = byte(1) == 0xbf && byte(2) >= 0xbe;
            return is_mark || is_none ? text.substr(0, 3) : "";
        }
        default:
            return "";
    }
}

// `2001-1-1`, with or without a time, is a date to the core's reader.
bool begins_like_a_date(std::string_view text) {
    return text.size() > 5 && text.find_first_not_of("0123456789") == 4 && text[4] == '-' && text[5] >= '0' &&
           text[5] <= '9';
}

bool reads_as_something_else(std::string_view text) {
    if (std::string_view("-?:").contains(text[0]) && (text.size() == 1 || text[1] == ' ')) return true;
    if (text.starts_with("---") || text.starts_with("...") || text == "<<" || text == "=") return true;
    return resolve_plain_scalar(text) || resolve_core_scalar(text) || begins_like_a_date(text);
}

bool has_separator(std::string_view text) {
    return text.back() == ':' || text.contains(": ") || text.contains(" #") || text.contains('\t');
}

// A literal block keeps every line break. It can't hold blanks before one, or line breaks alone.
bool can_be_block(std::string_view text) {
    return text.find_first_not_of('\n') != text.npos && text.back() != ' ' && text.back() != '\t' &&
           !text.contains(" \n") && !text.contains("\t\n");
}

void put_escaped(Output& out, std::string_view text) {
    auto const may_need_escape = [](char c) {
        return marks[static_cast<std::uint8_t>(c)] & (control | line_break | maybe_special | quoted);
    };
    if (std::ranges::none_of(text, may_need_escape)) return out.put(text);
    for (std::size_t at = 0; at < text.size(); ++at) {
        auto c = static_cast<std::uint8_t>(text[at]);
        if (auto special = special_character(text.substr(at)); special.size() == 3) {
            out.put(
                fmt::format("\\u{:04x}", (c & 0xf) << 12 | (special[1] & 0x3f) << 6 | (special[2] & 0x3f)));
            at += 2;
        } else if (special.size() == 2) {
            out.put(fmt::format("\\x{:02x}", static_cast<std::uint8_t>(special[1])));
            at += 1;
        } else if (c == '\n') {
            out.put("\\n");
        } else if (c == '\t') {
            out.put("\\t");
        } else if (c < 0x20 || c == 0x7f) {
            out.put(fmt::format("\\x{:02x}", c));
        } else {
            if (c == '"' || c == '\\') out.put('\\');
            out.put(text[at]);
        }
    }
}

}  // namespace

YamlStyle style_of(std::string_view text) {
    if (text.empty()) return YamlStyle::single_quoted;
    std::uint8_t all = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        auto mark = marks[static_cast<std::uint8_t>(text[at])];
        all |= mark;
        if (mark & (control | maybe_special)) [[unlikely]]
            if (mark & control || !special_character(text.substr(at)).empty()) return YamlStyle::escaped;
    }
    if (all & line_break) return can_be_block(text) ? YamlStyle::block : YamlStyle::escaped;
    auto first = marks[static_cast<std::uint8_t>(text[0])];
    if (first & indicator || text.back() == ' ' || (all & separator && has_separator(text)) ||
        (first & maybe_value && reads_as_something_else(text)))
        return YamlStyle::single_quoted;
    return YamlStyle::plain;
}

void put_on_one_line(Output& out, std::string_view text, YamlStyle style) {
    if (style == YamlStyle::plain) return out.put(text);
    auto quote = style == YamlStyle::single_quoted ? '\'' : '"';
    out.put(quote);
    if (style != YamlStyle::single_quoted)
        put_escaped(out, text);
    else
        for (char c : text) out.put(c == '\'' ? 2 : 1, c);
    out.put(quote);
}

void put_block(Output& out, std::string_view text, std::size_t indent) {
    out.put('|');
    if (std::string_view(" \t\n").contains(text[0]))
        out.put('2');  // else the first line tells the indentation
    if (text.back() != '\n')
        out.put('-');
    else if (text.ends_with("\n\n"))
        out.put('+');
    if (text.back() == '\n') text.remove_suffix(1);  // the writer ends every scalar with one
    for (std::size_t start = 0; start <= text.size();) {
        auto end = std::min(text.find('\n', start), text.size());
        out.put('\n');
        if (end > start) out.put(indent, ' ');
        out.put(text.substr(start, end - start));
        start = end + 1;
    }
}

void put_tag(Output& out, std::string_view tag) {
    auto is_plain = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
               std::string_view("_-.:/").contains(c);
    };
    if (tag.size() > 1 && std::ranges::all_of(tag.substr(1), is_plain)) return out.put(tag);
    out.put("!<");
    for (char c : tag)
        if (is_plain(c) || c == '!')
            out.put(c);
        else
            out.put(fmt::format("%{:02x}", static_cast<std::uint8_t>(c)));
    out.put('>');
}

}  // namespace tolmo
