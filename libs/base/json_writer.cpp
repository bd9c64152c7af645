#include <cmath>

#include "base/json.h"

namespace tolmo {

namespace {

class Writer {
public:
    void write(Value const& value) {
        if (auto* text = value.text())
            write_text(*text);
        else if (auto* list = value.list())
            write_list(*list);
        else if (auto* mapping = value.mapping())
            write_mapping(*mapping);
        else if (auto* tag = value.tag())
            write_mapping({{*tag, value.without_tag()}});
        else
            write_plain(value);
    }
    std::string take() { return std::move(out_); }

private:
    void write_list(List const& list) {
        out_ += '[';
        for (auto const& item : list) {
            if (&item != list.begin()) out_ += ',';
            write(item);
        }
        out_ += ']';
    }

    void write_mapping(Mapping const& mapping) {
        out_ += '{';
        for (auto const& entry : mapping) {
            if (&entry != mapping.begin()) out_ += ',';
            if (auto* text = entry.key.text())
                write_text(*text);
            else
                write_text(write_json(entry.key));
            out_ += ':';
            write(entry.value);
        }
        out_ += '}';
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

std::string write_json(Value const& value) {
    Writer writer;
    writer.write(value);
    return writer.take();
}

}  // namespace tolmo
