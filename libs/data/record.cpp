#include "data/record.h"

#include <cstring>

namespace tolmo::shapes {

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

std::uint32_t marks_of(RecordShape const& shape, void const* patch) {
    std::uint32_t marks = 0;
    for (auto const& field : shape.fields)
        if (!is_absent(*field.shape, member(patch, field))) marks |= field.row->mark_bits;
    return marks;
}

}  // namespace tolmo::shapes
