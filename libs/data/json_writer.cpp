/*
 * Turns a Value into compact JSON. `emit` walks the tree and calls itself for nested values, while
 * a JsonEmitter receives the pieces in document order and `write_json` takes the finished text.
 * Strings are copied and examined in the same pass, on the assumption that nothing needs an
 * escape, and are written again byte by byte if something does. Reals get the shortest spelling
 * that still tells them from whole numbers.
 */
#include <charconv>
#include <cmath>

#include "data/json.h"
#include "data/json_emitter.h"

namespace tolmo {

namespace {

// Whether one of eight bytes needs an escape: a control character, a quote or a backslash.
bool needs_escape(std::uint64_t eight) {
    constexpr std::uint64_t each = 0x0101010101010101;
    // Marks the highest bit of each byte that is below the limit.
    auto below = [](std::uint64_t bytes, std::uint64_t limit) { return (bytes - each * limit) & ~bytes; };
    // XOR turns a byte equal to the sought one into 0, the one value below 1. A borrow can mark a
    // byte wrongly, but only above one that is marked rightly, so whether the result is zero is
    // exact.
    return (below(eight, 0x20) | below(eight ^ each * '"', 1) | below(eight ^ each * '\\', 1)) & each * 0x80;
}

// Copies a text, and returns whether nothing in it needs an escape. It goes by
// whole words; the last one may overlap the one before.
bool copy_if_clean(char* to, std::string_view text) {
    bool is_clean = true;
    auto copy = [&]<class Word>(Word word, std::size_t at) {
        std::memcpy(&word, text.data() + at, sizeof word);
        std::memcpy(to + at, &word, sizeof word);
        // A shorter word is filled up with what needs no escape.
        auto rest = sizeof word < 8 ? 0x2020202020202020 << sizeof word * 8 % 64 : 0;
        is_clean &= !needs_escape(word | rest);
    };
    auto const size = text.size();
    if (size >= 8) {
        // Stops short of the last word, which is copied from the end: 13 bytes go as words at 0
        // and 5, 8 bytes as a single word. After a word that needs an escape the copy stays
        // incomplete, which `quote` allows for.
        for (std::size_t at = 0; at + 8 < size && is_clean; at += 8) copy(std::uint64_t(), at);
        copy(std::uint64_t(), size - 8);
    } else if (size >= 4) {
        copy(std::uint32_t(), 0);
        copy(std::uint32_t(), size - 4);
    } else {
        for (std::size_t at = 0; at < size; ++at) copy(std::uint8_t(), at);
    }
    return is_clean;
}

void put_escaped(Output& out, std::string_view text) {
    for (char c : text) {
        switch (c) {
            case '"':
                out.put("\\\"");
                break;
            case '\\':
                out.put("\\\\");
                break;
            case '\b':
                out.put("\\b");
                break;
            case '\f':
                out.put("\\f");
                break;
            case '\n':
                out.put("\\n");
                break;
            case '\r':
                out.put("\\r");
                break;
            case '\t':
                out.put("\\t");
                break;
            default:
                if (static_cast<std::uint8_t>(c) < 0x20)
                    out.put(fmt::format("\\u{:04x}", static_cast<int>(c)));
                else
                    out.put(c);
        }
    }
}

// The shortest digits that read back as the same number: 2.0, 0.00001, 1.5e30. Fingerprints that users have
// confirmed depend on this form.
std::string spell_real(double real) {
    auto const size = std::abs(real);
    bool const is_plain = size == 0 || (size >= 1e-5 && size < 1e16);
    // Holds the longest spelling of a finite number, 24 characters as in -1.2345678901234567e-308.
    std::array<char, 32> digits;
    auto [end, error] = std::to_chars(digits.begin(), digits.end(), real,
                                      is_plain ? std::chars_format::fixed : std::chars_format::scientific);
    std::string text(digits.begin(), end);
    auto exponent = text.find('e');
    // `to_chars` gives the exponent a sign and at least two digits; going through a number makes
    // 1.5e+30 into 1.5e30 and 1e-07 into 1e-7.
    if (exponent != text.npos)
        return text.substr(0, exponent + 1) + std::to_string(std::stoi(text.substr(exponent + 1)));
    return text.find('.') == text.npos ? text + ".0" : text;
}

}  // namespace

void JsonEmitter::plain(Value const& scalar) {
    if (scalar.is_boolean()) return boolean(scalar.boolean(false));
    begin_value();
    // Whole numbers are tried before reals. Infinity and NaN have no spelling in JSON and end up
    // as null.
    if (auto whole = scalar.integer()) {
        fmt::format_int digits(*whole);
        out_.put({digits.data(), digits.size()});
    } else if (auto large = scalar.integer<std::uint64_t>()) {
        out_.put(fmt::to_string(*large));
    } else if (auto real = scalar.number(); real && std::isfinite(*real)) {
        out_.put(spell_real(*real));
    } else {
        out_.put("null");
    }
}

void JsonEmitter::quote(std::string_view text) {
    auto* to = out_.room(text.size() + 2);
    to[0] = '"';
    if (copy_if_clean(to + 1, text)) {
        to[text.size() + 1] = '"';
        return out_.add(text.size() + 2);
    }
    // Keeps just the opening quote; what was copied behind it is written over by the escaped text.
    out_.add(1);
    put_escaped(out_, text);
    out_.put('"');
}

void emit(Value const& value, JsonEmitter& out) {
    if (auto* text = value.text()) {
        out.text(*text);
    } else if (auto* list = value.list()) {
        out.begin_list();
        for (auto const& item : *list) emit(item, out);
        out.end_list();
    } else if (auto* mapping = value.mapping()) {
        out.begin_mapping();
        for (auto const& [key, item] : *mapping) {
            // JSON keys are strings, so another key is written as JSON first: the number 1 becomes
            // the key "1".
            if (auto* text = key.text())
                out.key(*text);
            else
                out.key(write_json(key));
            emit(item, out);
        }
        out.end_mapping();
    } else if (auto* tag = value.tag()) {
        // A tagged value becomes a mapping with one entry, such as {"!x":1}. Its content is
        // emitted without the tag, or this branch would be taken again without end.
        out.begin_mapping();
        out.key(*tag);
        emit(value.without_tag(), out);
        out.end_mapping();
    } else {
        out.plain(value);
    }
}

std::string write_json(Value const& value) {
    JsonEmitter out;
    emit(value, out);
    return out.take();
}

}  // namespace tolmo
