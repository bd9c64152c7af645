/*
 * Merges patches, collects marks and sets defaults by walking the rows of a record's shape,
 * without knowing its type. Fields are reached by their offsets, so each pointer must be to a
 * record of exactly that shape. is_absent decides which fields merge, marks_of and fill_in act on.
 */
#include "data/record.h"

#include <cstring>

namespace tolmo::shapes {

// An empty list is present, as are zero and false. So a patch can empty a list, but not a map that
// isn't optional.
bool is_absent(Shape const& shape, void const* source) {
    switch (shape.kind) {
        case Shape::Kind::optional:
            return !shape.as<OptionalShape>().get(source);
        case Shape::Kind::map:
            return shape.as<MapShape>().size(source) == 0;
        case Shape::Kind::mapping:
            return static_cast<Mapping const*>(source)->empty();
        default:
            return false;
    }
}

// An enumeration is stored as the position of its word, in shape.size bytes. The zeroed size_t
// keeps the upper bytes 0. The value must be one of the listed words.
Word const& word_at(EnumerationShape const& shape, void const* source) {
    std::size_t position = 0;
    std::memcpy(&position, source, shape.size);
    return shape.words[position];
}

void merge(RecordShape const& shape, void* into, void const* patch) {
    for (auto const& field : shape.fields)
        if (field.row->is_patched && !is_absent(*field.shape, member(patch, field)))
            field.shape->copy(member(into, field), member(patch, field));
}

// is_patched plays no part here: a field that merge leaves alone still gives its marks.
std::uint32_t marks_of(RecordShape const& shape, void const* patch) {
    std::uint32_t marks = 0;
    for (auto const& field : shape.fields)
        if (!is_absent(*field.shape, member(patch, field))) marks |= field.row->mark_bits;
    return marks;
}

namespace {

void set(FieldShape const& field, void* record, Constant const& constant) {
    if (std::holds_alternative<std::monostate>(constant)) return;
    auto const value = std::visit(
        [](auto value) {
            if constexpr (std::same_as<decltype(value), std::monostate>)
                return Value();
            else
                return Value(value);
        },
        constant);
    // Defaults pass the same checks as values that are read. One that doesn't fit is a mistake in
    // the row, so it throws.
    if (auto taken = from_value(value, *field.shape, member(record, field)); !taken)
        throw std::logic_error(fmt::format("the default of {}: {}", field.row->name, taken.failure().full()));
}

}  // namespace

void fill_in(RecordShape const& shape, void* record) {
    for (auto const& field : shape.fields) {
        if (field.shape->kind != Shape::Kind::optional || !is_absent(*field.shape, member(record, field)))
            continue;
        auto const& optional = field.shape->as<OptionalShape>();
        // Emplaced first, so that a row without a default still leaves a value; set() then
        // overwrites it where there is one.
        auto* const value = optional.emplace(member(record, field));
        if (optional.inner->kind == Shape::Kind::value) *static_cast<Value*>(value) = Mapping();
        set(field, record, field.row->if_absent);
    }
}

void set_first_values(RecordShape const& shape, void* record) {
    for (auto const& field : shape.fields) set(field, record, field.row->at_first);
}

}  // namespace tolmo::shapes
