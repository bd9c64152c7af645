#include <cmath>

#include "base/yaml.h"
#include "base/yaml_scalar.h"

namespace tolmo {

namespace {

// Other readers take `0123` for a number.
bool is_digits(std::string_view text) {
    if (text[0] == '+' || text[0] == '-') text.remove_prefix(1);
    return text.find_first_not_of("0123456789") == text.npos;
}

// Whether a text reads back as itself without quotes: as text, and not as the start of something else.
bool can_be_plain(std::string_view text) {
    if (text.empty() || text.front() == ' ' || text.back() == ' ' || text.back() == ':') return false;
    if (std::string_view("!&*|>%@`\"'#,[]{}").contains(text[0])) return false;
    if (std::string_view("-?:").contains(text[0]) && (text.size() == 1 || text[1] == ' ')) return false;
    if (text.starts_with("---") || text.starts_with("...") || text == "<<" || text == "=") return false;
    if (text.contains(": ") || text.contains(" #")) return false;
    return !resolve_plain_scalar(text) && !is_digits(text);
}

// Line breaks beyond the line feed, the byte-order mark and what isn't printable need escapes.
bool needs_escapes(std::string_view text) {
    for (auto c : text)
        if (static_cast<unsigned char>(c) < 0x20 || c == 0x7f) return true;
    for (auto special :
         {"\xc2\x85", "\xe2\x80\xa8", "\xe2\x80\xa9", "\xef\xbb\xbf", "\xef\xbf\xbe", "\xef\xbf\xbf"})
        if (text.contains(special)) return true;
    for (std::size_t at = text.find('\xc2'); at != text.npos; at = text.find('\xc2', at + 1))
        if (static_cast<unsigned char>(text[at + 1]) < 0xa0) return true;
    return false;
}

class Writer {
public:
    void write_document(Value const& value) { write(value, 0, Place::line_start); }
    std::string take() { return std::move(out_); }

private:
    // What stands before a value on its line. Collections begin a new line after a key or a tag.
    enum class Place { line_start, after_dash, after_key, after_tag };

    void write(Value const& value, std::size_t indent, Place place) {
        auto* list = value.list();
        auto* mapping = value.mapping();
        if (list && !list->empty()) {
            // Items stand as deep as the key above them.
            write_list(*list, place == Place::after_key ? indent - 2 : indent, place);
        } else if (mapping && !mapping->empty()) {
            write_mapping(*mapping, indent, place);
        } else {
            if (place >= Place::after_key) out_ += ' ';
            if (auto* tag = value.tag()) {
                out_ += tag->view();
                return write(value.without_tag(), indent,
                             place == Place::after_key ? place : Place::after_tag);
            }
            write_scalar(value);
            out_ += '\n';
        }
    }

    void write_list(List const& list, std::size_t depth, Place place) {
        for (auto const& item : list) {
            begin_entry(depth, place, &item == list.begin());
            out_ += "- ";
            write(item, depth + 2, Place::after_dash);
        }
    }

    void write_mapping(Mapping const& mapping, std::size_t depth, Place place) {
        for (auto const& entry : mapping) {
            begin_entry(depth, place, &entry == mapping.begin());
            write_key(entry.key, depth);
            write(entry.value, depth + 2, Place::after_key);
        }
    }

    void begin_entry(std::size_t depth, Place place, bool is_first) {
        if (is_first && place < Place::after_key) return;
        if (is_first) out_ += '\n';
        out_.append(depth, ' ');
    }

    void write_key(Value const& key, std::size_t indent) {
        auto start = out_.size();
        if (!key.list() && !key.mapping() && !key.tag()) {
            write_scalar(key);
            if (out_.size() - start <= 1000) {
                out_ += ':';
                return;
            }
            out_.resize(start);
        }
        out_ += "? ";
        write(key, indent + 2, Place::after_dash);
        out_.append(indent, ' ');
        out_ += ':';
    }

    void write_scalar(Value const& value) {
        switch (value.kind()) {
            case Value::Kind::null:
                out_ += "null";
                break;
            case Value::Kind::boolean:
                out_ += value.boolean(false) ? "true" : "false";
                break;
            case Value::Kind::integer:
                if (auto number = value.integer())
                    out_ += fmt::to_string(*number);
                else
                    out_ += fmt::to_string(*value.integer<std::uint64_t>());
                break;
            case Value::Kind::real:
                write_real(*value.number());
                break;
            case Value::Kind::list:
                out_ += "[]";
                break;
            case Value::Kind::mapping:
                out_ += "{}";
                break;
            default:
                write_text(*value.text());
        }
    }

    void write_real(double number) {
        if (std::isnan(number))
            out_ += ".nan";
        else if (std::isinf(number))
            out_ += number < 0 ? "-.inf" : ".inf";
        else
            out_ += fmt::format("{}", number);
        // Whole ones need a mark that they aren't whole numbers.
        if (std::isfinite(number) && fmt::format("{}", number).find_first_of(".e") == std::string::npos)
            out_ += ".0";
    }

    void write_text(std::string_view text) {
        if (needs_escapes(text)) return write_escaped(text);
        if (can_be_plain(text)) {
            out_ += text;
            return;
        }
        out_ += '\'';
        for (char c : text) out_.append(c == '\'' ? 2 : 1, c);
        out_ += '\'';
    }

    void write_escaped(std::string_view text) {
        out_ += '"';
        for (std::size_t at = 0; at < text.size(); ++at) {
            auto c = static_cast<unsigned char>(text[at]);
            if (c == '"' || c == '\\')
                (out_ += '\\') += text[at];
            else if (c == '\n')
                out_ += "\\n";
            else if (c == '\t')
                out_ += "\\t";
            else if (c == '\r')
                out_ += "\\r";
            else if (c < 0x20 || c == 0x7f)
                out_ += fmt::format("\\x{:02x}", c);
            else if (c == 0xc2 && static_cast<unsigned char>(text[at + 1]) < 0xa0)
                out_ += fmt::format("\\x{:02x}", static_cast<unsigned char>(text[++at]));
            else if (auto three = text.substr(at, 3); three == "\xe2\x80\xa8" || three == "\xe2\x80\xa9" ||
                                                      three == "\xef\xbb\xbf" || three == "\xef\xbf\xbe" ||
                                                      three == "\xef\xbf\xbf") {
                out_ +=
                    fmt::format("\\u{:04x}", (c & 0xf) << 12 | (three[1] & 0x3f) << 6 | (three[2] & 0x3f));
                at += 2;
            } else
                out_ += text[at];
        }
        out_ += '"';
    }

    std::string out_;
};

}  // namespace

std::string write_yaml(Value const& value) {
    Writer writer;
    writer.write_document(value);
    return writer.take();
}

}  // namespace tolmo
