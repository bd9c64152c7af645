#include <cmath>

#include "base/json.h"

namespace tolmo {

namespace {

class Writer {
public:
    Result<void> write(Value const& value) {
        switch (value.kind()) {
            case Value::Kind::text:
                write_text(*value.text());
                break;
            case Value::Kind::list:
                return write_list(*value.list());
            case Value::Kind::mapping:
                return write_mapping(*value.mapping());
            case Value::Kind::tagged:
                out_ += '{';
                write_text(*value.tag());
                out_ += ':';
                TRY(write(value.without_tag()));
                out_ += '}';
                break;
            default:
                write_plain(value);
        }
        return {};
    }
    std::string take() { return std::move(out_); }

private:
    Result<void> write_list(List const& list) {
        out_ += '[';
        for (auto const& item : list) {
            if (&item != list.begin()) out_ += ',';
            TRY(write(item));
        }
        out_ += ']';
        return {};
    }

    Result<void> write_mapping(Mapping const& mapping) {
        out_ += '{';
        for (auto const& entry : mapping) {
            if (&entry != mapping.begin()) out_ += ',';
            if (auto* text = entry.key.text()) {
                write_text(*text);
            } else if (entry.key.is_boolean() || entry.key.is_number()) {
                out_ += '"';
                write_plain(entry.key);
                out_ += '"';
            } else {
                return fail("key must be a string");
            }
            out_ += ':';
            TRY(write(entry.value));
        }
        out_ += '}';
        return {};
    }

    void write_plain(Value const& value) {
        if (value.is_null())
            out_ += "null";
        else if (value.is_boolean())
            out_ += value.boolean(false) ? "true" : "false";
        else if (auto number = value.integer())
            out_ += fmt::to_string(*number);
        else if (auto large = value.integer<std::uint64_t>())
            out_ += fmt::to_string(*large);
        else if (!std::isfinite(*value.number()))
            out_ += "null";
        else {
            auto text = fmt::to_string(*value.number());
            out_ += text;
            if (text.find_first_of(".e") == text.npos) out_ += ".0";
        }
    }

    void write_text(std::string_view text) {
        out_ += '"';
        for (char c : text) {
            if (c == '"' || c == '\\')
                (out_ += '\\') += c;
            else if (static_cast<unsigned char>(c) >= 0x20)
                out_ += c;
            else if (c == '\n')
                out_ += "\\n";
            else if (c == '\r')
                out_ += "\\r";
            else if (c == '\t')
                out_ += "\\t";
            else if (c == '\b')
                out_ += "\\b";
            else if (c == '\f')
                out_ += "\\f";
            else
                out_ += fmt::format("\\u{:04x}", static_cast<int>(c));
        }
        out_ += '"';
    }

    std::string out_;
};

}  // namespace

Result<std::string> write_json(Value const& value) {
    Writer writer;
    TRY(writer.write(value));
    return writer.take();
}

}  // namespace tolmo
