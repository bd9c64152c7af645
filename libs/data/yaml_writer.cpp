/*
 * Turns a Value into YAML text by driving an emitter entry by entry. emit() walks the value
 * recursively, while the emitter keeps a stack of open collections with their depths. `place_`
 * says what stands last on the current line, and from it the next call knows whether a space, a
 * dash or a new line is due. write_core_yaml() differs from write_yaml() in that a mapping inside
 * a top-level list goes on one line where it fits.
 */
#include <cmath>

#include "data/json.h"
#include "data/yaml.h"
#include "data/yaml_emitter.h"
#include "data/yaml_text.h"

namespace tolmo {

namespace {

// Readers take longer keys only after a "? ".
constexpr std::size_t longest_key = 1000;

// Null, a boolean or a number.
std::string spell(Value const& scalar) {
    if (auto const* spelling = scalar.spelling()) return spelling->str();
    if (auto const whole = scalar.integer()) return fmt::format_int(*whole).str();
    // JSON has no words for NaN and the infinities, so they are caught before write_json().
    if (auto real = scalar.number(); real && !std::isfinite(*real))
        return std::isnan(*real) ? ".nan" : *real < 0 ? "-.inf" : ".inf";
    return write_json(scalar);
}

// A tag has no place there, nor has a key that needs a "? ".
bool fits_on_one_line(Value const& value) {
    constexpr std::size_t longest_escape = 4;  // of one byte
    auto const fits = [](Entry const& entry) {
        auto* key = entry.key.text();
        // A key of up to 249 bytes, at four bytes each and with two quotes, takes at most 249 * 4
        // + 2 = 998 bytes, which stays within longest_key.
        return key && key->size() < longest_key / longest_escape && fits_on_one_line(entry.value);
    };
    if (auto* list = value.list()) return std::ranges::all_of(*list, fits_on_one_line);
    if (auto* mapping = value.mapping()) return std::ranges::all_of(*mapping, fits);
    return !value.tag();
}

// Only for a value that passed fits_on_one_line(): the text of a key is dereferenced here without
// a check.
void put_like_json(Output& out, Value const& value) {
    std::string_view separator;
    auto const put_text = [&](std::string_view text) { put_on_one_line(out, text, YamlStyle::escaped); };
    if (auto* text = value.text()) {
        put_text(*text);
    } else if (auto* list = value.list()) {
        out.put('[');
        for (auto const& item : *list) {
            out.put(std::exchange(separator, ", "));
            put_like_json(out, item);
        }
        out.put(']');
    } else if (auto* mapping = value.mapping()) {
        out.put('{');
        for (auto const& [key, item] : *mapping) {
            out.put(std::exchange(separator, ", "));
            put_text(*key.text());
            out.put(": ");
            put_like_json(out, item);
        }
        out.put('}');
    } else {
        out.put(spell(value));
    }
}

}  // namespace

// Lines

void YamlEmitter::begin_entry() {
    auto& frame = frames_.back();
    // The first entry of a collection begun at a line's start or after a dash continues that line,
    // as in "- a: 1". After a key or a tag it goes to a new line.
    if (std::exchange(frame.is_empty, false)) {
        if (frame.begun_at < Place::after_key) return;
        out_.put('\n');
    }
    out_.put(frame.depth, ' ');
}

void YamlEmitter::begin_value() {
    if (place_ >= Place::after_key) return out_.put(' ');
    if (frames_.empty() || frames_.back().kind != Kind::list) return;
    begin_entry();
    out_.put("- ");
    place_ = Place::after_dash;
}

void YamlEmitter::begin(Kind kind) {
    // After a key or a tag no space is put yet. Entries will start a new line, where it would
    // trail; end() adds it if the collection stays empty.
    if (place_ < Place::after_key) begin_value();
    std::size_t depth = 0;
    if (!frames_.empty()) {
        // The items of a list stand as deep as the key above them.
        bool is_beside_key = kind == Kind::list && place_ == Place::after_key;
        // A list inside a list of depth 0 gets depth 2, so its second dash lines up with the inner
        // one of "- - a".
        depth = frames_.back().depth + (is_beside_key ? 0 : 2);
    }
    frames_.push_back({depth, kind, place_});
    place_ = Place::line_start;
}

void YamlEmitter::end(std::string_view if_empty) {
    auto frame = frames_.back();
    frames_.pop_back();
    place_ = Place::line_start;
    if (!frame.is_empty) return;
    if (frame.begun_at >= Place::after_key) out_.put(' ');
    out_.put(if_empty);
    out_.put('\n');
}

// Keys

void YamlEmitter::key(std::string_view key) {
    begin_entry();
    // Taken after the indentation, so that a "? " inserted later lands right before the key.
    auto start = out_.size();
    put_on_one_line(out_, key, style_of(key));
    end_key(start);
}

void YamlEmitter::any_key(Value const& key) {
    if (auto* text = key.text()) return this->key(*text);
    begin_entry();
    if (!key.list() && !key.mapping() && !key.tag()) {
        out_.put(spell(key));
        return end_key(out_.size());
    }
    out_.put("? ");
    // As after a dash, a collection starts on this line. The frame on top is no list, so
    // begin_value() puts no dash, and nested entries stand two deeper than the "?".
    place_ = Place::after_dash;
    frames_.push_back({frames_.back().depth, Kind::key, place_});
    emit(key, *this);
    frames_.pop_back();
    out_.put(frames_.back().depth, ' ');
    out_.put(':');
    place_ = Place::after_key;
}

void YamlEmitter::end_key(std::size_t start) {
    // What counts is the key as written, with its quotes and escapes.
    if (out_.size() - start > longest_key) {
        out_.insert(start, "? ");
        out_.put('\n');
        out_.put(frames_.back().depth, ' ');
    }
    out_.put(':');
    place_ = Place::after_key;
}

// Values

void YamlEmitter::tag(std::string_view tag) {
    begin_value();
    put_tag(out_, tag);
    place_ = Place::after_tag;
}

void YamlEmitter::plain(Value const& scalar) { append(spell(scalar)); }

void YamlEmitter::append(std::string_view scalar) {
    begin_value();
    out_.put(scalar);
    out_.put('\n');
    place_ = Place::line_start;
}

void YamlEmitter::text(std::string_view text) {
    begin_value();
    if (auto style = style_of(text); style == YamlStyle::block)
        put_block(out_, text, frames_.empty() ? 2 : frames_.back().depth + 2);
    else
        put_on_one_line(out_, text, style);
    out_.put('\n');
    place_ = Place::line_start;
}

bool YamlEmitter::on_one_line(Value const& value) {
    // Nothing is written yet when this fails, so the caller can still emit the value in another
    // form.
    if (!fits_on_one_line(value)) return false;
    begin_value();
    put_like_json(out_, value);
    out_.put('\n');
    place_ = Place::line_start;
    return true;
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

std::string write_core_yaml(Mapping const& config) {
    YamlEmitter out;
    out.begin_mapping();
    for (auto const& [key, value] : config) {
        out.any_key(key);
        auto* list = value.list();
        if (!list) {
            emit(value, out);
            continue;
        }
        out.begin_list();
        // on_one_line() both tests and writes, so emit() runs only where it wrote nothing, or for
        // items that are no mappings.
        for (auto const& item : *list)
            if (!item.mapping() || !out.on_one_line(item)) emit(item, out);
        out.end_list();
    }
    out.end_mapping();
    return out.take();
}

}  // namespace tolmo
