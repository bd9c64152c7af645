/*
 * Writes a tree of values as YAML in block style. emit() walks the tree and calls the emitter,
 * which appends to one string and keeps a stack of open collections and the place reached on the
 * current line; these two decide on dashes, spaces, line breaks and indentation. A finished value
 * ends its line, while a key or tag leaves the line open for what follows. Depending on its
 * characters, a text becomes a literal block, plain, single-quoted or escaped.
 */
#include <cmath>

#include "base/json.h"
#include "base/yaml.h"
#include "base/yaml_emitter.h"
#include "base/yaml_scalar.h"

namespace tolmo {

namespace {

// Readers take longer keys only after a "? ".
constexpr std::size_t longest_key = 1000;

// Other readers take `0123` for a number.
bool is_digits(std::string_view text) {
    // Needs a text that isn't empty, which can_be_plain() checks first. A lone "+" counts as
    // digits and so gets quotes.
    if (text[0] == '+' || text[0] == '-') text.remove_prefix(1);
    return text.find_first_not_of("0123456789") == text.npos;
}

// What readers take for line breaks, or refuse, besides control characters.
std::string_view special_character(std::string_view text) {
    for (std::string_view special :
         {"\xe2\x80\xa8", "\xe2\x80\xa9", "\xef\xbb\xbf", "\xef\xbf\xbe", "\xef\xbf\xbf"})
        if (text.starts_with(special)) return special;
    if (text.size() > 1 && text[0] == '\xc2' && static_cast<unsigned char>(text[1]) < 0xa0)
        return text.substr(0, 2);
    return {};
}

bool needs_escapes(std::string_view text) {
    for (std::size_t at = 0; at < text.size(); ++at) {
        auto c = static_cast<unsigned char>(text[at]);
        // Line breaks and tabs pass, since a literal block can hold them; append_on_one_line()
        // looks for line breaks itself.
        if ((c < 0x20 && c != '\n' && c != '\t') || c == 0x7f) return true;
        if ((c == 0xc2 || c == 0xe2 || c == 0xef) && !special_character(text.substr(at)).empty()) return true;
    }
    return false;
}

// Whether a text reads back as itself without quotes: as text, and not as the start of something else.
bool can_be_plain(std::string_view text) {
    if (text.empty() || text.front() == ' ' || text.back() == ' ' || text.back() == ':') return false;
    if (std::string_view("!&*|>%@`\"'#,[]{}").contains(text[0])) return false;
    if (std::string_view("-?:").contains(text[0]) && (text.size() == 1 || text[1] == ' ')) return false;
    if (text.starts_with("---") || text.starts_with("...") || text == "<<" || text == "=") return false;
    if (text.contains(": ") || text.contains(" #") || text.contains('\t')) return false;
    return !resolve_plain_scalar(text) && !is_digits(text);
}

// A literal block keeps every line break. It can't hold blanks before one, or line breaks alone.
bool can_be_block(std::string_view text) {
    return text.contains('\n') && text.find_first_not_of('\n') != text.npos && text.back() != ' ' &&
           text.back() != '\t' && !text.contains(" \n") && !text.contains("\t\n");
}

void append_single_quoted(std::string& out, std::string_view text) {
    out += '\'';
    // Inside single quotes a quote is written twice: it's becomes 'it''s'.
    for (char c : text) out.append(c == '\'' ? 2 : 1, c);
    out += '\'';
}

void append_escaped(std::string& out, std::string_view text) {
    out += '"';
    for (std::size_t at = 0; at < text.size(); ++at) {
        auto c = static_cast<unsigned char>(text[at]);
        if (auto special = special_character(text.substr(at)); special.size() == 3) {
            out += fmt::format("\\u{:04x}", (c & 0xf) << 12 | (special[1] & 0x3f) << 6 | (special[2] & 0x3f));
            at += 2;
        } else if (special.size() == 2) {
            // After c2 the second byte equals the code point, so c2 85 becomes \x85.
            out += fmt::format("\\x{:02x}", static_cast<unsigned char>(special[1]));
            at += 1;
        } else if (c == '"' || c == '\\') {
            (out += '\\') += text[at];
        } else if (c == '\n') {
            out += "\\n";
        } else if (c == '\t') {
            out += "\\t";
        } else if (c < 0x20 || c == 0x7f) {
            out += fmt::format("\\x{:02x}", c);
        } else {
            out += text[at];
        }
    }
    out += '"';
}

void append_on_one_line(std::string& out, std::string_view text) {
    if (needs_escapes(text) || text.contains('\n'))
        append_escaped(out, text);
    else if (can_be_plain(text))
        out += text;
    else
        append_single_quoted(out, text);
}

}  // namespace

// Lines

void YamlEmitter::begin_entry() {
    auto& frame = frames_.back();
    if (std::exchange(frame.is_empty, false)) {
        // The first entry goes on the line where the collection began, as in "- a: 1", unless that
        // was after a key or tag; then it needs a line of its own.
        if (frame.begun_at < Place::after_key) return;
        out_ += '\n';
    }
    out_.append(frame.depth, ' ');
}

void YamlEmitter::begin_value() {
    // A tag has already written the dash for its value.
    if (place_ == Place::after_tag || frames_.empty() || frames_.back().kind != Kind::list) return;
    begin_entry();
    out_ += "- ";
    place_ = Place::after_dash;
}

void YamlEmitter::begin(Kind kind) {
    begin_value();
    std::size_t depth = 0;
    if (!frames_.empty()) {
        // The items of a list stand as deep as the key above them.
        bool beside_key =
            frames_.back().kind == Kind::mapping && kind == Kind::list && place_ == Place::after_key;
        // Under a key at depth 0, a list has its dashes at depth 0, but a mapping has its keys at
        // depth 2. After a tag the place is no longer after_key, so a list goes 2 deeper as well.
        depth = frames_.back().depth + (beside_key ? 0 : 2);
    }
    frames_.push_back({depth, kind, place_});
    place_ = Place::line_start;
}

void YamlEmitter::end(std::string_view if_empty) {
    auto frame = frames_.back();
    frames_.pop_back();
    place_ = Place::line_start;
    // An empty collection has written no entry, so if_empty goes on the line where it began.
    if (!frame.is_empty) return;
    if (frame.begun_at >= Place::after_key) out_ += ' ';
    (out_ += if_empty) += '\n';
}

// Keys

void YamlEmitter::key(std::string_view key) {
    begin_entry();
    auto start = out_.size();
    append_on_one_line(out_, key);
    end_key(start);
}

void YamlEmitter::any_key(Value const& key) {
    if (auto* text = key.text()) return this->key(*text);
    begin_entry();
    auto start = out_.size();
    if (!key.list() && !key.mapping() && !key.tag()) {
        out_ += spell(key);
        return end_key(start);
    }
    // A collection or tagged value as a key takes the explicit form. The frame of Kind::key keeps
    // begin_value() from writing a dash and puts nested entries 2 deeper, past the "? ". emit()
    // ends the line, so the ":" gets one of its own, indented like the "?".
    out_ += "? ";
    place_ = Place::after_dash;
    frames_.push_back({frames_.back().depth, Kind::key, place_});
    emit(key, *this);
    frames_.pop_back();
    out_.append(frames_.back().depth, ' ');
    out_ += ':';
    place_ = Place::after_key;
}

void YamlEmitter::end_key(std::size_t start) {
    // The length is known only once the key is written, so the "? " is put in front of it
    // afterwards. Quotes and escapes count.
    if (out_.size() - start > longest_key) {
        out_.insert(start, "? ");
        out_ += '\n';
        out_.append(frames_.back().depth, ' ');
    }
    out_ += ':';
    place_ = Place::after_key;
}

// Values

void YamlEmitter::tag(std::string_view tag) {
    begin_value();
    if (place_ == Place::after_key) out_ += ' ';
    out_ += tag;
    place_ = Place::after_tag;
}

void YamlEmitter::append(std::string_view scalar) {
    begin_value();
    if (place_ >= Place::after_key) out_ += ' ';
    (out_ += scalar) += '\n';
    place_ = Place::line_start;
}

std::string YamlEmitter::spell(Value const& scalar) {
    // JSON has no spelling for these.
    if (auto real = scalar.number(); real && !std::isfinite(*real))
        return std::isnan(*real) ? ".nan" : *real < 0 ? "-.inf" : ".inf";
    return write_json(scalar);
}

void YamlEmitter::text(std::string_view text) {
    begin_value();
    if (place_ >= Place::after_key) out_ += ' ';
    if (can_be_block(text) && !needs_escapes(text))
        append_block(text);
    else
        append_on_one_line(out_, text);
    out_ += '\n';
    place_ = Place::line_start;
}

void YamlEmitter::append_block(std::string_view text) {
    auto depth = frames_.empty() ? 2 : frames_.back().depth + 2;
    out_ += '|';
    if (text[0] == ' ' || text[0] == '\n') out_ += '2';  // else the first line tells the depth
    // Without a line break at the end of the text, "-" strips the one that text() adds.
    if (text.back() != '\n')
        out_ += '-';
    else if (text.ends_with("\n\n"))
        out_ += '+';
    else
        text.remove_suffix(1);
    // "a\nb\n" has lost its last line break above and gives "a" and "b", each on a new line and
    // indented by depth; text() then ends the last one. Empty lines get no indentation.
    for (std::size_t start = 0; start <= text.size();) {
        auto end = std::min(text.find('\n', start), text.size());
        out_ += '\n';
        if (end > start) out_.append(depth, ' ');
        out_ += text.substr(start, end - start);
        start = end + 1;
    }
}

void emit(Value const& value, YamlEmitter& out) {
    if (auto* text = value.text()) {
        out.text(*text);
    } else if (auto* list = value.list()) {
        out.begin_list();
        for (auto const& item : *list) emit(item, out);
        out.end_list();
    } else if (auto* mapping = value.mapping()) {
        out.begin_mapping();
        for (auto const& [key, item] : *mapping) {
            out.any_key(key);
            emit(item, out);
        }
        out.end_mapping();
    } else if (auto* tag = value.tag()) {
        out.tag(*tag);
        emit(value.untagged(), out);
    } else {
        out.plain(value);
    }
}

std::string write_yaml(Value const& value) {
    YamlEmitter out;
    emit(value, out);
    return out.take();
}

}  // namespace tolmo
