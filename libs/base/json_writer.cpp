/*
 * Writes a Value as JSON on one line. write_json hands a new JsonEmitter to emit, which walks the
 * tree recursively and reports what it meets as events, while the emitter sets commas, quotes and
 * escapes. Entries are written in the order in which the mapping yields them.
 */
#include <cmath>

#include "base/json.h"
#include "base/json_emitter.h"

namespace tolmo {

void JsonEmitter::plain(Value const& scalar) {
    auto& out = next();
    if (scalar.is_boolean()) {
        out += scalar.boolean(false) ? "true" : "false";
    } else if (auto whole = scalar.integer()) {
        out += fmt::format_int(*whole).c_str();
    } else if (auto large = scalar.integer<std::uint64_t>()) {
        out += fmt::format_int(*large).c_str();
    } else if (auto real = scalar.number(); real && std::isfinite(*real)) {
        // Only this number's own characters may be searched. In [1.5,2.0] the point of 1.5 would
        // otherwise be found, and 2.0 would be written as "2".
        auto start = out.size();
        fmt::format_to(std::back_inserter(out), "{}", *real);
        // Whole ones keep a sign that they are no whole numbers.
        if (out.find_first_of(".e", start) == out.npos) out += ".0";
    } else {
        out += "null";
    }
}

// Copies stretches that need no escape in one go, then escapes the single byte that stopped it.
// The cast to unsigned keeps bytes from 0x80 on from looking like control characters, so UTF-8
// passes unchanged.
void JsonEmitter::append_quoted(std::string& out, std::string_view text) {
    out += '"';
    for (std::size_t start = 0;;) {
        auto at = start;
        while (at < text.size() && static_cast<unsigned char>(text[at]) >= 0x20 && text[at] != '"' &&
               text[at] != '\\')
            ++at;
        out.append(text, start, at - start);
        if (at == text.size()) break;
        switch (auto c = text[at]) {
            case '"':
                out += "\\\"";
                break;
            case '\\':
                out += "\\\\";
                break;
            case '\b':
                out += "\\b";
                break;
            case '\f':
                out += "\\f";
                break;
            case '\n':
                out += "\\n";
                break;
            case '\r':
                out += "\\r";
                break;
            case '\t':
                out += "\\t";
                break;
            default:
                out += fmt::format("\\u{:04x}", static_cast<int>(c));
        }
        start = at + 1;
    }
    out += '"';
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
            // Names in JSON are texts, so another key is written as JSON first and that text is
            // then quoted: true becomes "true".
            if (auto* text = key.text())
                out.key(*text);
            else
                out.key(write_json(key));
            emit(item, out);
        }
        out.end_mapping();
    } else if (auto* tag = value.tag()) {
        out.begin_mapping();
        out.key(*tag);
        // Without its tag the value takes another branch; passing it on unchanged would recurse
        // forever.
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
