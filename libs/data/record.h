// Records that list their fields once, and all that follows from the list.
//
//     struct Item {
//         std::optional<Text> uid;
//         std::optional<Text> type;
//         std::optional<Text> url;
//         std::optional<std::uint64_t> updated;
//
//         static constexpr auto fields = std::array{
//             field<&Item::uid>("uid"),
//             field<&Item::type>("type"),
//             field<&Item::url>("url").omitted(),   // left out when absent, not written as null
//             field<&Item::updated>("updated"),
//         };
//     };
//
// (A field that is called like its member can do without the name: `field<&Item::uid>()`.)
//
//     auto item = TRY(read_yaml<Item>(text));       // or read_json<Item>, or from_value<Item>(argument)
//     text = TRY(write_yaml(item));                 // or write_json(item)
//     merge(item, patch);                           // takes over what the patch has
//     log("{}", debug_text(item));                  // Item { uid: "R1", type: … }
//
// A member can be a bool, a number, a Text or std::string, a Value or Mapping, an enumeration (see
// data/enumeration.h), another record, a choice, and a std::optional, std::vector, std::map or NameMap of
// these. Records of a million texts read faster with Text.
//
// Reading. Unknown keys are skipped, a known key that stands twice is a failure. An optional field
// may be missing or null. Any other one is required, unless its row says `defaulted()` or the record
// `all_defaulted`; then it keeps the value that the member has in a new record. In JSON, a list of
// the values in their order is accepted as well. The first failure ends the read and says what was
// found, what was expected and where: "invalid type: null, expected a string at line 1 column 9".
//
// Rows may say:
//     .key("type")                the key, where the field's name isn't it; read_as sets it for reading only
//     .omitted()                  left out when absent or an empty map
//     .defaulted()                may be missing
//     .read_if<&Item::has_url>()  skipped unless the fields before it say that it is wanted
//     .unpatched()                left alone by merge
//     .in_memory()                neither read nor written
//     .kept_as(encryption)        how the text is kept in YAML files
//     .marks(restart | tray)      bits of the owner's own, see marks_of
//     .counts_as(5)               what it means when absent, for `value_of`; if not said: no, zero or empty
//     .starts_as(5)               its value in `first_values`
//     .defaults_to(5)             both
//     .machine_word()             a std::size_t, which is otherwise a u64
//     .unnamed()                  the only field of a case that holds just a value
//     .flattened()                a record whose fields stand in its place
//     .converted()                a text that stands for something else, such as a time
//     .doc(" For readers.")
//
// A record may say, for all its fields:
//     static constexpr Rules rules{.keys_read = Spelling::kebab_case, .keys_written = Spelling::camelCase,
//                                  .all_defaulted = true};
// and keep the keys that it doesn't know, which are written after its own:
//     Mapping extra_keys;  …  other_keys<&Proxy::extra_keys>(),
//
// A choice between records is a class derived from std::variant. Its cases are told apart by a tag,
// their own names in the given spelling: {"status": "direct_fallback", "message": "…"}
//     struct Applied {};
//     struct DirectFallback { std::string message; static constexpr auto fields = …; };
//     struct ProxyOutcome : std::variant<Applied, DirectFallback> {
//         using variant::variant;
//         static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "status"};
//     };
#pragma once

#include <array>

#include "data/shape.h"

namespace tolmo {

namespace shapes {

template <class R, class M>
M member_type(M R::*);

// The distance from a record's start; this is how a pointer to member is represented.
template <auto member>
std::size_t offset() {
    return std::bit_cast<std::size_t>(member);
}

}  // namespace shapes

template <auto member>
constexpr Field field(std::string_view name = name_in_code<member>()) {
    return {.name = name,
            .shape = &shape_of<decltype(shapes::member_type(member))>,
            .offset = &shapes::offset<member>};
}

template <auto member>
constexpr Field other_keys() {
    auto row = field<member>("");
    row.holds_other_keys = true;
    return row;
}

// What has no form of its own as a Value goes through its shape.
template <class T>
concept Described = !std::convertible_to<T const&, Value>;

namespace shapes {
Result<void> read_yaml(std::string_view text, Shape const& shape, void* target);
Result<void> read_json(std::string_view text, Shape const& shape, void* target);
Result<void> from_value(Value const& value, Shape const& shape, void* target);
Result<std::string> write_yaml(Shape const& shape, void const* source);
std::string write_json(Shape const& shape, void const* source);
void merge(RecordShape const& shape, void* into, void const* patch);
std::uint32_t marks_of(RecordShape const& shape, void const* patch);
void fill_in(RecordShape const& shape, void* record);
void set_first_values(RecordShape const& shape, void* record);
std::string debug_text(Shape const& shape, void const* source, bool in_lines);

// For code that walks a record by its shape.
inline void* member(void* record, FieldShape const& field) {
    return static_cast<char*>(record) + field.offset;
}
inline void const* member(void const* record, FieldShape const& field) {
    return static_cast<char const*>(record) + field.offset;
}
bool is_absent(Shape const& shape, void const* source);
Word const& word_at(EnumerationShape const& shape, void const* source);
}  // namespace shapes

template <class T>
Result<T> read_yaml(std::string_view text) {
    T record{};
    TRY(shapes::read_yaml(text, shape_of<T>(), &record));
    return record;
}

template <class T>
Result<T> read_json(std::string_view text) {
    T record{};
    TRY(shapes::read_json(text, shape_of<T>(), &record));
    return record;
}

// From a tree, such as a call's argument: as JSON, but failures have no place, and of two wrong
// fields the one whose key comes first in byte order is named.
template <class T>
Result<T> from_value(Value const& value) {
    T record{};
    TRY(shapes::from_value(value, shape_of<T>(), &record));
    return record;
}

// Fails only where a field's own way of keeping it does.
template <Described T>
Result<std::string> write_yaml(T const& record) {
    return shapes::write_yaml(shape_of<T>(), &record);
}

template <Described T>
std::string write_json(T const& record) {
    return shapes::write_json(shape_of<T>(), &record);
}

// Copies every field that the patch has; an absent one changes nothing. Lists, maps and records in
// a field are replaced whole.
template <Record T>
void merge(T& into, T const& patch) {
    shapes::merge(shape_of<T>().template as<RecordShape>(), &into, &patch);
}

// The marks of all fields that the patch has, together.
template <Record T>
std::uint32_t marks_of(T const& patch) {
    return shapes::marks_of(shape_of<T>().template as<RecordShape>(), &patch);
}

namespace shapes {

template <auto member, class R>
consteval Field const& row_of() {
    for (auto const& row : R::fields)
        if (row.name == name_in_code<member>()) return row;  // GCC's sanitizers can't compare addresses here
    throw "no row names this member";
}

}  // namespace shapes

// The value of a field that may be absent: value_of<&Settings::port>(settings)
template <auto member, Record R>
auto value_of(R const& record) {
    using T = typename std::remove_cvref_t<decltype(record.*member)>::value_type;
    constexpr auto if_absent = shapes::row_of<member, R>().if_absent;
    if (auto const& value = record.*member) return *value;
    if constexpr (std::holds_alternative<std::monostate>(if_absent))
        return T();
    else if constexpr (std::same_as<T, bool>)
        return std::get<bool>(if_absent);
    else if constexpr (std::integral<T>)
        return static_cast<T>(std::get<std::int64_t>(if_absent));
    else
        return T(std::get<std::string_view>(if_absent));
}

// A record with a value in each field, for readers that don't know the rows.
template <Record T>
T with_absent_values(T record) {
    shapes::fill_in(shape_of<T>().template as<RecordShape>(), &record);
    return record;
}

// What a new record begins with.
template <Record T>
T first_values() {
    T record;
    shapes::set_first_values(shape_of<T>().template as<RecordShape>(), &record);
    return record;
}

// For log lines and failures: `Sysproxy { host: "127.0.0.1", port: 7897 }`, `Unavailable("no answer")`,
// `NotInstalled`. A type whose form doesn't follow from its fields defines `debug_form` (data/shape.h).
template <class T>
std::string debug_text(T const& value) {
    return shapes::debug_text(shape_of<T>(), &value, false);
}
// Like `debug_text`, with each field on a line of its own.
template <class T>
std::string debug_lines(T const& value) {
    return shapes::debug_text(shape_of<T>(), &value, true);
}

}  // namespace tolmo
