// Writes compact JSON, event by event.
#pragma once

#include <string>
#include <string_view>

#include "data/output.h"
#include "data/shape.h"
#include "data/value.h"

namespace tolmo {

// Keeps no stack of open lists and mappings: the last character written tells whether a comma is
// due. Callers must pair begin and end, and give a key before each value in a mapping.
class JsonEmitter {
public:
    void plain(Value const& scalar);  // null, a boolean or a number
    void boolean(bool yes) {
        begin_value();
        if (yes)
            out_.put("true");
        else
            out_.put("false");
    }
    void text(std::string_view text) {
        begin_value();
        quote(text);
    }
    void begin_list() {
        begin_value();
        out_.put('[');
    }
    void end_list() { out_.put(']'); }
    void begin_mapping() {
        begin_value();
        out_.put('{');
    }
    void end_mapping() { out_.put('}'); }
    void key(std::string_view key) {
        if (out_.last() != '{') out_.put(',');
        quote(key);
        out_.put(':');
    }
    void key(FieldShape const& field) {
        std::string_view key = field.json_key;
        // The prepared key starts with its comma, which the first member must not have.
        if (out_.last() == '{') key.remove_prefix(1);
        out_.put_padded(key);
    }

    std::string take() { return out_.take(); }

private:
    // Separates the items of a list.
    void begin_value() {
        auto last = out_.last();
        // After the 1 in [1,2] a comma is due; after a key, an opening bracket or at the very
        // start none. A text ends with its quote, so its content can't mislead this.
        if (last != ':' && last != '[' && last != '\0') out_.put(',');
    }
    void quote(std::string_view text);

    Output out_;
};

void emit(Value const& value, JsonEmitter& out);

}  // namespace tolmo
