/*
 * Prepares what readers and writers look up for records and choices: spelled keys, field offsets
 * and the texts of cases. The constructors work these out once, and later reads and writes use the
 * finished tables. Only the lookup of keys goes on learning: find tries the field that followed
 * last time, and search scans all fields and remembers the hit when that guess misses.
 */
#include "data/shape.h"

#include <algorithm>
#include <stdexcept>

#include "base/ascii_lower.h"
#include "data/json.h"
#include "data/output.h"

namespace tolmo {

namespace {

bool is_upper(char c) { return c >= 'A' && c <= 'Z'; }
char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

}  // namespace

std::string spell(std::string_view name, Spelling spelling) {
    if (spelling == Spelling::as_named) return std::string(name);
    std::string key;
    bool starts_word = false;
    // An underscore or a capital starts a new word, though never at the front: ReadOnly gives
    // read-only in kebab_case, and read_only gives readOnly in camelCase.
    for (char c : name) {
        if (c == '_') {
            starts_word = true;
            continue;
        }
        starts_word = !key.empty() && (starts_word || is_upper(c));
        if (starts_word && spelling != Spelling::camelCase)
            key += spelling == Spelling::snake_case ? '_' : '-';
        key += starts_word && spelling == Spelling::camelCase ? upper(c) : ascii_lower(c);
        starts_word = false;
    }
    return key;
}

std::optional<int> find_word(std::span<Word const> words, std::string_view text) {
    // An empty other_spelling means there is none, so an empty text must not match it.
    for (auto const& word : words)
        if (word.text == text || (word.other_spelling == text && !text.empty())) return word.value;
    return std::nullopt;
}

namespace shapes {

static FieldShape resolve(Field const& row, Rules const& rules) {
    auto key = [&](std::string_view own, Spelling spelling) {
        return own.empty() ? spell(row.name, spelling) : std::string(own);
    };
    FieldShape field{.row = &row, .shape = &row.shape(), .offset = row.offset(), .is_wanted = row.is_wanted};
    field.key_read = key(row.key_read, rules.keys_read);
    field.key_written = key(row.key_written, rules.keys_written);
    field.json_key = fmt::format(",{}:", write_json(Value(field.key_written)));
    field.json_key.reserve(field.json_key.size() + Output::padding);
    field.is_required =
        field.shape->kind != Shape::Kind::optional && !row.has_default && !rules.all_defaulted;
    field.is_omitted = row.is_omitted || rules.all_omitted;
    return field;
}

}  // namespace shapes

RecordShape::RecordShape(std::string_view full_name, void (*copy)(void*, void const*),
                         std::span<Field const> rows, Rules rules)
    : Shape{Kind::record, {}, copy, full_name},
      name(bare_name(full_name)),
      expected_text(fmt::format("struct {}", name)),
      rows(rows),
      rules(rules) {
    // A view into this object's own string, as other_keys is a pointer into it, so the shape must
    // stay where it was built.
    expected = expected_text;
    for (auto const& row : rows) {
        if (row.is_in_memory) continue;
        auto field = shapes::resolve(row, rules);
        if (row.holds_other_keys) {
            other_keys_ = std::move(field);
            other_keys = &*other_keys_;
            continue;
        }
        if (row.is_flattened) {
            for (auto part : field.shape->as<RecordShape>().fields) {
                // The inner offset counts from the inner record: a part at 8 in a record at 16
                // ends up at 24.
                part.offset += field.offset;
                fields.push_back(std::move(part));
            }
            continue;
        }
        fields.push_back(std::move(field));
    }
    has_required = std::ranges::any_of(fields, &FieldShape::is_required);
    if (fields.size() > most_fields) throw std::length_error(fmt::format("{} has too many fields", name));
    // Slot 0 is for the first key, as no_field plus one wraps to 0. Slot i starts by guessing
    // field i, so keys in field order need no search.
    follower_ = std::make_unique<std::atomic<std::uint8_t>[]>(fields.size() + 1);
    for (std::size_t i = 0; i < fields.size(); ++i) follower_[i] = static_cast<std::uint8_t>(i);
}

std::size_t RecordShape::search(std::string_view key, std::size_t previous) const {
    for (std::size_t position = 0; position < fields.size(); ++position) {
        if (fields[position].key_read != key) continue;
        // Relaxed order is enough: find compares the guess with the key, so a stale one costs just
        // a search. If position 2 follows position 0, slot 1 becomes 2.
        follower_[previous + 1].store(static_cast<std::uint8_t>(position), std::memory_order_relaxed);
        return position;
    }
    return no_field;
}

ChoiceShape::ChoiceShape(std::string_view full_name, void (*copy)(void*, void const*),
                         std::vector<Case> cases, std::size_t (*index)(void const*), Rules rules)
    : Shape{Kind::choice, {}, copy, full_name},
      name(bare_name(full_name)),
      expected_text(fmt::format("internally tagged enum {}", name)),
      cases(std::move(cases)),
      index(index),
      rules(rules) {
    expected = expected_text;
    // The parameter cases has been moved from by now, hence this->cases.
    for (auto& one : this->cases) one.text = spell(one.record->name, rules.keys_written);
}

}  // namespace tolmo
