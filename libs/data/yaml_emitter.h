// Writes a YAML document in block style, event by event.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "data/output.h"
#include "data/shape.h"
#include "data/value.h"

namespace tolmo {

class YamlEmitter {
public:
    void plain(Value const& scalar);  // null, a boolean or a number
    void boolean(bool yes) { append(yes ? "true" : "false"); }
    void text(std::string_view text);
    void tag(std::string_view tag);
    void begin_list() { begin(Kind::list); }
    void end_list() { end("[]"); }
    void begin_mapping() { begin(Kind::mapping); }
    void end_mapping() { end("{}"); }
    void key(std::string_view key);
    void key(FieldShape const& field) { key(field.key_written); }
    void any_key(Value const& key);

    // The whole value, as in JSON. Returns false, without writing anything, if a part of it has no such form.
    bool on_one_line(Value const& value);

    std::string take() { return out_.take(); }

private:
    // What stands before the next value on its line. Collections begin a new line after a key or a tag.
    enum class Place : std::uint8_t { line_start, after_dash, after_key, after_tag };
    enum class Kind : std::uint8_t { list, mapping, key };
    struct Frame {
        std::size_t depth;  // of its entries
        Kind kind;
        Place begun_at;
        bool is_empty = true;
    };

    void begin(Kind kind);
    void end(std::string_view if_empty);
    void begin_value();
    void begin_entry();
    void end_key(std::size_t start);
    void append(std::string_view scalar);

    Output out_;
    std::vector<Frame> frames_;
    Place place_ = Place::line_start;
};

void emit(Value const& value, YamlEmitter& out);

}  // namespace tolmo
