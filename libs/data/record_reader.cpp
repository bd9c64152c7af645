/*
 * Turns a stream of events (keys, single values, begins and ends) into a record in memory, led by
 * its Shape. frames_ holds the open lists and mappings, slot_ the place for the next value,
 * skipping_ the depth inside something unwanted. What can't be filled event by event is gathered
 * in tree_ and stored at its outermost end. Begins and ends must pair up, and a key comes before
 * its value. A step that fails returns false, and the caller must stop there. play() makes these
 * events from a Value, which is how from_value works.
 */
#include "data/record_reader.h"

#include <fmt/ranges.h>

#include "data/json.h"
#include "data/record.h"
#include "data/yaml_scalar.h"

namespace tolmo::shapes {

namespace {

// How many lists and mappings may be open at once, those in tree_ included. Skipped ones are only
// counted in skipping_ and don't come under this limit.
constexpr std::size_t deepest = 127;

std::string describe(Value const& found, Source source) {
    switch (found.kind()) {
        case Value::Kind::null:
            return source == Source::tree ? "unit value" : "null";
        case Value::Kind::boolean:
            return fmt::format("boolean `{}`", write_json(found));
        case Value::Kind::integer:
            return fmt::format("integer `{}`", write_json(found));
        case Value::Kind::real:
            return fmt::format("floating point `{}`", write_json(found));
        case Value::Kind::text:
            return fmt::format("string {}", debug_text(*found.text()));
        case Value::Kind::list:
            return "sequence";
        default:
            return "map";
    }
}

// `a`; `a` or `b`; one of `a`, `b`, `c`
std::string one_of(std::vector<std::string_view> const& texts) {
    // The separator closes one pair of backticks and opens the next, so the outer pair in the
    // format completes the first and the last name.
    auto list = fmt::format("`{}`", fmt::join(texts, texts.size() == 2 ? "` or `" : "`, `"));
    return texts.size() > 2 ? "one of " + list : list;
}

std::string unknown_variant(std::string_view text, std::vector<std::string_view> const& known) {
    return fmt::format("unknown variant `{}`, expected {}", text, one_of(known));
}

// What is written in two spellings is always a text.
bool can_be_mapping(Shape const& shape) {
    // The first word speaks for the whole enumeration, so there must be at least one.
    return shape.kind == Shape::Kind::enumeration &&
           shape.as<EnumerationShape>().words.front().other_spelling.empty();
}

}  // namespace

// Where the next value goes

bool RecordReader::take_slot(Slot& slot) {
    if (!frames_.empty()) {
        auto& frame = frames_.back();
        if (frame.kind == Frame::Kind::list) {
            auto const& list = frame.slot.shape->as<ListShape>();
            // The item is appended before its value is known and then filled in place. It has no
            // row of its own, hence no field.
            slot = {list.item, list.append(frame.slot.target), nullptr};
            // A slot without a shape tells the callers to accept the value and drop it.
            if (list.item->kind == Shape::Kind::unread) slot = {};
            return true;
        }
        if (frame.kind == Frame::Kind::positions && !take_position(frame)) return false;
    }
    // Set by the last key or position; with no frame open it is the whole target.
    slot = slot_;
    return true;
}

// JSON fails at the first surplus item. A tree lets them pass but counts them, so four values for
// two fields end as `invalid length 4` in check_length.
bool RecordReader::take_position(Frame& frame) {
    auto const& fields = frame.slot.shape->as<RecordShape>().fields;
    auto position = frame.items++;
    if (position < fields.size())
        slot_ = {fields[position].shape, member(frame.slot.target, fields[position]), &fields[position]};
    else if (source_ == Source::tree)
        slot_ = {};  // the end of the list will tell how many there were
    else
        return fail("trailing characters");
    return true;
}

bool RecordReader::key(std::string_view key) {
    if (skipping_ > 0) return true;
    auto& frame = frames_.back();
    if (frame.kind != Frame::Kind::record) return other_key(frame, key);

    auto const& record = frame.slot.shape->as<RecordShape>();
    auto position = record.find(key, frame.last_field);
    if (position == RecordShape::no_field) return other_key(frame, key);
    // One bit per field: field 70 is bit 6 of the second word.
    auto& seen = frame.seen[position / 64];
    auto bit = std::uint64_t{1} << position % 64;
    if (seen & bit) return fail(fmt::format("duplicate field `{}`", key));
    // Set before is_wanted is asked, so even an unwanted field may not stand twice.
    seen |= bit;
    frame.last_field = position;
    auto const& field = record.fields[position];
    // Asked of the record as filled so far, so the fields that decide this must come earlier in
    // the text.
    if (field.is_wanted && !field.is_wanted(frame.slot.target)) {
        slot_ = {};
        is_direct_ = false;
        return true;
    }
    slot_ = {field.shape, member(frame.slot.target, field), &field};
    // Marks slot_ as a known field of the record; other_key, begin and the two ends take that
    // back.
    is_direct_ = true;
    return true;
}

bool RecordReader::other_key(Frame& frame, std::string_view key) {
    is_direct_ = false;
    switch (frame.kind) {
        case Frame::Kind::tree:
            tree_.add_text(key);
            return true;
        case Frame::Kind::map: {
            auto const& map = frame.slot.shape->as<MapShape>();
            slot_ = {map.item, map.insert(frame.slot.target, texts_.make(key)), nullptr};
            return true;
        }
        case Frame::Kind::word:
            if (frame.items++ > 0) return fail("invalid value: map, expected map with a single key");
            // The one key is the word itself. The value behind it gets a slot without a target,
            // since nothing of it is kept.
            slot_ = {&shape_of<std::monostate>(), nullptr, nullptr};
            return store_word(frame.slot, key);
        default:
            break;
    }
    // An unknown key is skipped with its value, unless the record has a field for such keys.
    // other_key_ then holds the name until store_tree files the value under it.
    slot_ = {};
    if (auto const* other_keys = frame.slot.shape->as<RecordShape>().other_keys) {
        other_key_ = key;
        slot_ = {other_keys->shape, member(frame.slot.target, *other_keys), other_keys};
    }
    return true;
}

bool RecordReader::push(Frame::Kind kind, Slot const& slot) {
    if (frames_.size() + tree_.depth() >= deepest) return fail("recursion limit exceeded");
    frames_.push_back({.kind = kind, .slot = slot});
    return true;
}

// Such a field is a Mapping, but what arrives for it is one value at a time, of whatever kind.
// That is why the stores and begin() let scalars and lists through here that another Mapping would
// refuse.
bool RecordReader::holds_other_keys(Slot const& slot) {
    return slot.field && slot.field->row->holds_other_keys;
}

// Single values

bool RecordReader::place_plain(Value const& scalar) {
    if (skipping_ > 0) return true;
    if (is_in_tree()) {
        tree_.add(scalar);
        return true;
    }
    Slot slot;
    return take_slot(slot) && (!slot.shape || store_plain(slot, scalar));
}

bool RecordReader::place_text(std::string_view text) {
    if (skipping_ > 0) return true;
    if (is_in_tree()) {
        tree_.add_text(text);
        return true;
    }
    Slot slot;
    return take_slot(slot) && (!slot.shape || store_text(slot, text));
}

// A bare `5` in YAML can be a number or a text, so the target's shape decides: a Text gets the
// characters as written, a number gets the resolved value.
bool RecordReader::unquoted(std::string_view text) {
    if (skipping_ > 0) return true;
    auto resolved = resolve_plain_scalar(text);
    if (is_in_tree()) {
        if (resolved)
            tree_.add(*std::move(resolved));
        else
            tree_.add_text(text);
        return true;
    }
    Slot slot;
    if (!take_slot(slot)) return false;
    if (!slot.shape) return true;

    auto const* shape = slot.shape;
    if (shape->kind == Shape::Kind::optional) {
        // Without this, a null meant for an optional text would be stored as the word that was
        // written.
        if (resolved && resolved->is_null()) return store_plain(slot, *resolved);
        // Only the decision looks inside the optional. The slot stays as it is, since the store
        // must still emplace the value and see how the row keeps it.
        shape = shape->as<OptionalShape>().inner;
    }
    switch (shape->kind) {
        case Shape::Kind::text:
        case Shape::Kind::string:
        case Shape::Kind::open:
        case Shape::Kind::enumeration:
            return store_text(slot, text);
        case Shape::Kind::list:
        case Shape::Kind::map:
        case Shape::Kind::mapping:
            if (text.empty()) return true;
            break;
        case Shape::Kind::record:
            // Opened and closed like an empty mapping, so that a missing required field is still
            // named.
            if (text.empty()) return push(Frame::Kind::record, slot) && end_mapping();
            break;
        default:
            break;
    }
    return resolved ? store_plain(slot, *resolved) : store_text(slot, text);
}

bool RecordReader::store_plain(Slot const& slot, Value const& scalar) {
    switch (slot.shape->kind) {
        case Shape::Kind::optional: {
            auto const& optional = slot.shape->as<OptionalShape>();
            if (!scalar.is_null())
                return store_plain({optional.inner, optional.emplace(slot.target), slot.field}, scalar);
            optional.reset(slot.target);
            return true;
        }
        case Shape::Kind::nothing:
            if (!scalar.is_null()) break;
            return true;
        case Shape::Kind::boolean:
            if (!scalar.is_boolean()) break;
            *static_cast<bool*>(slot.target) = scalar.boolean(false);
            return true;
        case Shape::Kind::whole:
            // `5.0` is a real and isn't taken for a whole number.
            if (scalar.kind() != Value::Kind::integer) break;
            if (slot.shape->as<WholeShape>().set(slot.target, scalar)) return true;
            // The type is right but the number doesn't fit, such as 70000 in 16 bits, which end at
            // 65535. That makes it an invalid value, not an invalid type.
            return fail(
                fmt::format("invalid value: {}, expected {}", describe(scalar, source_), expected(slot)));
        case Shape::Kind::real:
            if (!scalar.is_number()) break;
            *static_cast<double*>(slot.target) = *scalar.number();
            return true;
        case Shape::Kind::value:
            return store_tree(slot, scalar);
        case Shape::Kind::mapping:
            if (holds_other_keys(slot)) return store_tree(slot, scalar);
            break;
        default:
            break;
    }
    // A number or boolean meant for a text ends here too. In YAML, unquoted() has already sent
    // such a scalar to store_text.
    return wrong_type(describe(scalar, source_), slot);
}

bool RecordReader::store_text(Slot const& slot, std::string_view text) {
    switch (slot.shape->kind) {
        case Shape::Kind::optional: {
            // Only an optional field is asked for its keeping, and only in YAML; elsewhere the
            // text is taken as it stands.
            if (slot.field && slot.field->row->keeping && source_ == Source::yaml)
                return store_kept(slot, text);
            auto const& optional = slot.shape->as<OptionalShape>();
            return store_text({optional.inner, optional.emplace(slot.target), slot.field}, text);
        }
        case Shape::Kind::text:
            *static_cast<Text*>(slot.target) = texts_.make(text);
            return true;
        case Shape::Kind::string:
            static_cast<std::string*>(slot.target)->assign(text);
            return true;
        case Shape::Kind::open:
            slot.shape->as<OpenShape>().set(slot.target, text);
            return true;
        case Shape::Kind::enumeration:
            return store_word(slot, text);
        case Shape::Kind::value:
            return store_tree(slot, text);
        case Shape::Kind::mapping:
            if (holds_other_keys(slot)) return store_tree(slot, text);
            break;
        default:
            break;
    }
    return wrong_type(describe(text, source_), slot);
}

bool RecordReader::store_word(Slot const& slot, std::string_view text) {
    auto const& enumeration = slot.shape->as<EnumerationShape>();
    auto found = find_word(enumeration.words, text);
    if (!found) {
        std::vector<std::string_view> known;
        for (auto const& word : enumeration.words) known.push_back(word.text);
        for (auto const& word : enumeration.words)
            if (!word.other_spelling.empty()) known.push_back(word.other_spelling);
        return fail(unknown_variant(text, known));
    }
    // The low bytes of the position become the enumeration, the reverse of word_at. Both rely on
    // low bytes coming first in memory.
    std::memcpy(slot.target, &*found, enumeration.size);
    return true;
}

bool RecordReader::store_kept(Slot const& slot, std::string_view text) {
    auto plain = slot.field->row->keeping->read(text);
    if (!plain.ok()) return fail(plain.failure().message());
    auto const& optional = slot.shape->as<OptionalShape>();
    if (!*plain) {
        optional.reset(slot.target);
        return true;
    }
    // The row is left out, as the text is plain now and must not be taken for its kept form again.
    return store_text({optional.inner, optional.emplace(slot.target), nullptr}, **plain);
}

// Lists and mappings

bool RecordReader::begin_list() { return begin(false); }
bool RecordReader::begin_mapping() { return begin(true); }

bool RecordReader::begin(bool is_mapping) {
    is_direct_ = false;
    // Nesting is counted so that the matching end stops the skipping: for an unknown x, `x: {a:
    // [1]}` takes skipping_ through 1, 2, 1 and 0.
    if (skipping_ > 0) return ++skipping_, true;
    if (is_in_tree()) return begin_tree();
    Slot slot;
    if (!take_slot(slot)) return false;
    if (!slot.shape) return ++skipping_, true;
    if (slot.shape->kind == Shape::Kind::optional) {
        auto const& optional = slot.shape->as<OptionalShape>();
        slot = {optional.inner, optional.emplace(slot.target), slot.field};
    }
    switch (slot.shape->kind) {
        case Shape::Kind::record:
            if (is_mapping) return push(Frame::Kind::record, slot);
            // A list may give a record's values in order, but not in YAML, and not where unknown
            // keys are kept, since a list has no keys.
            if (source_ == Source::yaml || slot.shape->as<RecordShape>().other_keys) break;
            return push(Frame::Kind::positions, slot);
        case Shape::Kind::list:
            if (is_mapping) break;
            // end_list tells usual_size how long each list became, and the next one of this shape
            // reserves by it. Maps do the same.
            slot.shape->as<ListShape>().reserve(slot.target, slot.shape->as<ListShape>().usual_size.get());
            return push(Frame::Kind::list, slot);
        case Shape::Kind::map:
            if (!is_mapping) break;
            slot.shape->as<MapShape>().reserve(slot.target, slot.shape->as<MapShape>().usual_size.get());
            return push(Frame::Kind::map, slot);
        case Shape::Kind::enumeration:
            if (!is_mapping || !can_be_mapping(*slot.shape)) break;
            return push(Frame::Kind::word, slot);
        case Shape::Kind::mapping:
            if (!is_mapping && !holds_other_keys(slot)) break;
            [[fallthrough]];
        case Shape::Kind::value:
        case Shape::Kind::choice:
            // The frame only remembers the slot; tree_ gathers the content. A choice needs this
            // because its tag may come after its fields.
            return push(Frame::Kind::tree, slot) && begin_tree();
        default:
            break;
    }
    return wrong_type(is_mapping ? "map" : "sequence", slot);
}

bool RecordReader::begin_tree() {
    // The tree's own frame already counts for its first level, hence `>` where push has `>=`. With
    // 126 frames outside it, 127 + 0 still opens one level, and 127 + 1 fails.
    if (frames_.size() + tree_.depth() > deepest) return fail("recursion limit exceeded");
    tree_.begin();
    return true;
}

bool RecordReader::end_list() {
    is_direct_ = false;
    if (skipping_ > 0) return --skipping_, true;
    if (is_in_tree()) return end_in_tree(false);
    auto frame = frames_.back();
    frames_.pop_back();
    if (frame.kind == Frame::Kind::positions) return check_length(frame);
    auto const& list = frame.slot.shape->as<ListShape>();
    list.usual_size.set(list.items(frame.slot.target).second);
    return true;
}

bool RecordReader::end_mapping() {
    is_direct_ = false;
    if (skipping_ > 0) return --skipping_, true;
    if (is_in_tree()) return end_in_tree(true);
    auto frame = frames_.back();
    frames_.pop_back();
    // other_key refuses a second key; this refuses a mapping without one.
    if (frame.kind == Frame::Kind::word && frame.items == 0)
        return fail("invalid value: map, expected map with a single key");
    if (frame.kind == Frame::Kind::map) {
        auto const& map = frame.slot.shape->as<MapShape>();
        map.usual_size.set(map.size(frame.slot.target));
    }
    return frame.kind != Frame::Kind::record || check_required(frame);
}

bool RecordReader::check_required(Frame const& frame) {
    auto const& record = frame.slot.shape->as<RecordShape>();
    if (!record.has_required) return true;
    // The first gap in the order of the rows is named. A field whose key came but was unwanted
    // counts as seen.
    for (std::size_t i = 0; i < record.fields.size(); ++i)
        if (record.fields[i].is_required && !(frame.seen[i / 64] >> i % 64 & 1))
            return fail(fmt::format("missing field `{}`", record.fields[i].key_read));
    return true;
}

bool RecordReader::check_length(Frame const& frame) {
    auto const& record = frame.slot.shape->as<RecordShape>();
    auto const count = record.fields.size();
    // Only a tree gets here with too many; JSON has failed in take_position.
    if (frame.items > count)
        return fail(fmt::format("invalid length {}, expected fewer elements in array", frame.items));
    // Values may stop early: two for three fields fail only if the third is required.
    for (auto i = frame.items; i < count; ++i)
        if (record.fields[i].is_required)
            return fail(fmt::format("invalid length {}, expected {} with {} element{}", frame.items,
                                    expected(frame.slot), count, count == 1 ? "" : "s"));
    return true;
}

// Trees

bool RecordReader::end_in_tree(bool is_mapping) {
    auto slot = frames_.back().slot;
    bool is_last = tree_.depth() == 1;
    // The outermost mapping of a choice is closed as a list: `{status: a, message: b}` becomes
    // status, a, message, b. So a tag that stands twice is still there for store_choice to find.
    bool is_choice = is_last && slot.shape->kind == Shape::Kind::choice;
    if (is_mapping && !is_choice)
        tree_.end_mapping();
    else
        tree_.end_list();
    // An inner end only closes its level; the value is stored when the outermost one comes.
    if (!is_last) return true;

    frames_.pop_back();
    auto value = tree_.take();
    return is_choice ? store_choice(slot, *value.list(), is_mapping) : store_tree(slot, std::move(value));
}

bool RecordReader::store_tree(Slot const& slot, Value const& value) {
    auto form = json_form(value);
    if (!form.ok()) return fail(form.failure().message());
    // The order of the keys is given up here, unlike for a whole mapping in from_value.
    form = with_sorted_keys(form.take());
    if (slot.shape->kind == Shape::Kind::value)
        *static_cast<Value*>(slot.target) = form.take();
    else if (holds_other_keys(slot))
        static_cast<Mapping*>(slot.target)->set(other_key_, form.take());
    else
        *static_cast<Mapping*>(slot.target) = *form->mapping();
    return true;
}

// A choice can be made once all of its keys are known. `parts` are its keys and values in turn, or,
// given as a list, the tag and then the values of the fields.
bool RecordReader::store_choice(Slot const& slot, List const& parts, bool by_key) {
    auto const& choice = slot.shape->as<ChoiceShape>();
    Value const* tag = by_key || parts.empty() ? nullptr : &parts[0];
    for (std::size_t i = 0; by_key && i < parts.size(); i += 2) {
        // The tag may stand anywhere among the keys. The search goes on after a hit, to notice a
        // second one.
        if (parts[i] != choice.rules.tag) continue;
        if (tag) return fail(fmt::format("duplicate field `{}`", choice.rules.tag));
        tag = &parts[i + 1];
    }
    if (!tag) return fail(fmt::format("missing field `{}`", choice.rules.tag));
    if (!tag->text())
        return fail(fmt::format("invalid type: {}, expected variant identifier", describe(*tag, source_)));

    auto found = std::ranges::find(choice.cases, tag->text()->view(), &ChoiceShape::Case::text);
    if (found == choice.cases.end()) {
        std::vector<std::string_view> known;
        for (auto const& one : choice.cases) known.push_back(one.text);
        return fail(unknown_variant(*tag->text(), known));
    }
    auto* target = found->emplace(slot.target);
    // A case without fields ignores further keys. A list is still read on, so that one value after
    // the tag fails as `invalid length 1`.
    if (found->record->fields.empty() && by_key) return true;

    // A second reader fills the chosen case from the gathered parts. It words and counts as for a
    // tree, even if the text was JSON.
    RecordReader fields(*found->record, target, Source::tree);
    fields.choice_ = choice.name;
    bool read = by_key ? fields.begin_mapping() : fields.begin_list();
    // In a list the tag is item 0, so the fields begin at 1. Among keys it can be anywhere and is
    // passed over below.
    for (std::size_t i = by_key ? 0 : 1; read && i < parts.size(); i += by_key ? 2 : 1) {
        if (by_key && parts[i] == choice.rules.tag) continue;
        read = by_key ? fields.key(*parts[i].text()) && play(parts[i + 1], fields) : play(parts[i], fields);
    }
    // The inner reader's problem is handed on as this one's.
    return (read && (by_key ? fields.end_mapping() : fields.end_list())) || fail(fields.problem_);
}

bool play(Value const& value, RecordReader& reader) {
    if (auto* text = value.text()) return reader.text(*text);
    if (auto* list = value.list()) {
        if (!reader.begin_list()) return false;
        for (auto const& item : *list)
            if (!play(item, reader)) return false;
        return reader.end_list();
    }
    if (auto* mapping = value.mapping()) {
        std::vector<Entry const*> entries;
        for (auto const& entry : *mapping) entries.push_back(&entry);
        // Keys that aren't text compare as empty and so come first.
        std::ranges::sort(entries, {}, [](Entry const* entry) {
            return entry->key.text() ? entry->key.text()->view() : "";
        });
        if (!reader.begin_mapping()) return false;
        // A key that isn't text goes by its JSON form: the number 5 is looked up as `5`.
        for (auto const* entry : entries)
            if (!reader.key(entry->key.text() ? entry->key.text()->str() : write_json(entry->key)) ||
                !play(entry->value, reader))
                return false;
        return reader.end_mapping();
    }
    // A tag is dropped and the value under it is played as if it stood alone.
    return value.tag() ? play(value.without_tag(), reader) : reader.plain(value);
}

// Failures

std::string RecordReader::expected(Slot const& slot) const {
    // end_list pops the frame before check_length, so with no frame open it is the case as a whole
    // that has the wrong length. Inside it, the slot's own shape is named.
    if (!choice_.empty() && frames_.empty())
        return fmt::format("struct variant {}::{}", choice_, slot.shape->as<RecordShape>().name);
    if (slot.field && slot.field->row->is_machine_word)
        return slot.shape->expected == "i64" ? "isize" : "usize";
    return std::string(slot.shape->expected);
}

bool RecordReader::wrong_type(std::string_view found, Slot const& slot) {
    if (can_be_mapping(*slot.shape)) {
        // For an enumeration that could also be a mapping, the JSON message doesn't say what was
        // found.
        if (source_ == Source::json) return fail("expected value");
        return fail(fmt::format("invalid type: {}, expected string or map", found));
    }
    return fail(fmt::format("invalid type: {}, expected {}", found, expected(slot)));
}

// What was stored before a failure stays in the target, so the caller must not use it then.
Result<void> from_value(Value const& value, Shape const& shape, void* target) {
    // A whole mapping keeps its order, such as that of the DNS settings.
    if (shape.kind == Shape::Kind::mapping && value.mapping()) {
        auto const form = json_form(value);
        if (!form) return fail("{}", form.failure().message());
        *static_cast<Mapping*>(target) = *form->mapping();
        return {};
    }
    RecordReader reader(shape, target, Source::tree);
    if (!play(value, reader)) return fail("{}", reader.problem());
    return {};
}

}  // namespace tolmo::shapes
