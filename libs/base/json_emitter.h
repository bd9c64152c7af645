// Writes compact JSON, event by event.
#pragma once

#include <string>
#include <string_view>

#include "base/shape.h"
#include "base/value.h"

namespace tolmo {

// Calls must come in the order of the document, a key before each value of a mapping; nothing here
// checks that. The text built so far is the only state.
class JsonEmitter {
public:
    void plain(Value const& scalar);  // null, a boolean or a number
    void text(std::string_view text) { append_quoted(next(), text); }
    void begin_list() { next() += '['; }
    void end_list() { out_ += ']'; }
    void begin_mapping() { next() += '{'; }
    void end_mapping() { out_ += '}'; }
    void key(std::string_view key) {
        append_quoted(next(), key);
        out_ += ':';
    }
    // The stored key is appended as it stands, so it has to bring its quotes and colon along.
    void key(FieldShape const& field) { next() += field.json_key; }

    std::string take() { return std::move(out_); }

private:
    // Separates from what came before.
    std::string& next() {
        // The last character decides: after "[" no comma, after "[1" one.
        if (!out_.empty() && out_.back() != '{' && out_.back() != '[' && out_.back() != ':') out_ += ',';
        return out_;
    }
    static void append_quoted(std::string& out, std::string_view text);

    std::string out_;
};

void emit(Value const& value, JsonEmitter& out);

}  // namespace tolmo
