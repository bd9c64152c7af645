/*
 * Turns a Shape into a TypeDescription by recursion over its kind. Primitives and containers are
 * described on the spot, while records, choices and enumerations go through describe_named, which
 * registers an entry and fills it in a callback, so nested types are registered on the way. Names
 * stay as declared; renaming, omission and defaults are recorded as attributes, which the printers
 * apply later for each direction. The enumeration rows of the type table are checked against the
 * types here, and a contradiction throws.
 */
#include "type_export/describe.h"

#include <stdexcept>

#include "type_export/built_in.h"
#include "type_export/type_table.h"

namespace tolmo {

namespace {

using enum AttributeRule;
using Kind = Shape::Kind;

// A rule that doesn't hold is left out altogether, since readers test for the key and not for its
// text.
void add_if(TypeAttributes& attributes, AttributeRule rule, bool holds) {
    if (holds) attributes[rule] = "";
}
// An empty text means that there is no such rule. Stored, it would make wire_name() rename the
// item to nothing.
void add_text(TypeAttributes& attributes, AttributeRule rule, std::string_view text) {
    if (!text.empty()) attributes[rule] = text;
}

TypeAttributes renaming_all(Spelling written, Spelling read) {
    // Indexed by the number of the Spelling, so the order here must follow that enumeration. The
    // empty first style leaves no attribute behind.
    constexpr std::string_view styles[] = {"", "camelCase", "snake_case", "kebab-case"};
    TypeAttributes attributes;
    add_text(attributes, rename_all_on_output, styles[std::to_underlying(written)]);
    add_text(attributes, rename_all_on_input, styles[std::to_underlying(read)]);
    return attributes;
}

FieldDescription describe_field(TypeRegistry& registry, Field const& row, Rules const& rules) {
    bool const is_optional = row.shape().kind == Kind::optional;
    // One optional layer is taken off first, so that the tests below see the kind of the value
    // itself. The layer comes back as Nullable around the finished type.
    auto const& inner = is_optional ? *row.shape().as<OptionalShape>().inner : row.shape();

    auto const machine_word = inner.expected == "i64" ? PrimitiveKind::isize : PrimitiveKind::usize;
    // describe() runs only in the last case, so a field that is a machine word or is `keeping`
    // doesn't register the types of its shape.
    auto type = row.is_machine_word ? machine_word
                : row.keeping       ? built_in::text(registry)
                                    : describe(registry, inner);
    FieldDescription field{.name = std::string(row.is_unnamed ? "" : row.name),
                           .type = boxed(is_optional ? described::Nullable{boxed(type)} : type),
                           .doc = std::string(row.doc_text)};
    auto& attributes = field.attributes;
    add_text(attributes, rename_on_output, row.key_written);
    add_text(attributes, rename_on_input, row.key_read);
    // Only an optional or a map has a state that can be left out. With `all_omitted`, an absent
    // optional gets "is_absent" and a map "is_empty", but a plain number gets no rule.
    if ((row.is_omitted || rules.all_omitted) && (is_optional || inner.kind == Kind::map))
        attributes[skip_if] = is_optional ? "is_absent" : "is_empty";
    add_if(attributes, field_default, row.has_default);
    add_if(attributes, custom_writer, row.keeping);
    add_if(attributes, custom_reader, row.keeping);
    add_if(attributes, skip_on_output, row.is_in_memory);
    add_if(attributes, skip_on_input, row.is_in_memory);
    add_if(attributes, flatten, row.is_flattened);
    add_if(attributes, nullable, is_optional);
    add_if(attributes, type_override, row.keeping || row.is_converted || inner.kind == Kind::value);
    return field;
}

TypeDescription describe_record(TypeRegistry& registry, RecordShape const& record) {
    auto own = describe_fields(registry, record);
    if (!record.other_keys) return own;
    // The record's own fields must come first: the TypeScript printer takes the front member as
    // the record and adds an index signature for the rest.
    return described::Intersection{{std::move(own), built_in::json_object(registry)}};
}

TypeDescription describe_choice(TypeRegistry& registry, ChoiceShape const& choice) {
    // A case has one text, for both directions.
    described::Enum body{.attributes = renaming_all(choice.rules.keys_written, choice.rules.keys_written)};
    // Without a tag the attribute is missing, and a case with fields is then printed as an object
    // whose single key is the case's name.
    add_text(body.attributes, tag_key, choice.rules.tag);
    add_text(body.attributes, content_key, choice.rules.content);
    for (auto const& one : choice.cases) {
        // Each case brings the rules of its own record, so its fields are spelled by those and not
        // by the choice's. The case's record gets no entry of its own.
        auto [fields, attributes] = describe_fields(registry, *one.record);
        body.variants.push_back({.name = one.record->name,
                                 .fields = std::move(fields),
                                 .doc = std::string(one.record->rules.doc),
                                 .attributes = std::move(attributes)});
    }
    return body;
}

TypeDescription describe_enumeration(EnumerationShape const& enumeration, TypeRow const& row) {
    described::Enum body;
    add_text(body.attributes, rename_all_on_output, row.case_style);
    add_text(body.attributes, rename_all_on_input, row.case_style);
    for (auto const& word : enumeration.words) {
        // The variant keeps its declared name, found by using the word's value as an index into
        // `members`.
        auto& variant = body.variants.emplace_back(std::string(enumeration.members[word.value]));
        // In snake_case, UpdateChanged becomes "update_changed". A word "updateChanged" differs
        // from that, and so contradicts a row that states this style. With no style the name is
        // compared as declared, and a differing word becomes a renaming in both directions.
        if (in_case_style(variant.name, row.case_style) == word.text) continue;
        if (!row.case_style.empty())
            throw std::logic_error(
                fmt::format("the type table says that {} is written in {}, but {} is written \"{}\"",
                            row.name, row.case_style, variant.name, word.text));
        variant.attributes = {{rename_on_output, std::string(word.text)},
                              {rename_on_input, std::string(word.text)}};
    }
    return body;
}

TypeDescription describe_named(TypeRegistry& registry, Shape const& shape) {
    auto const row = type_row(shape.full_name);
    return registry.register_named_type(row.key(), [&](NamedTypeDescription& entry) {
        row.fill_header(entry);
        if (shape.kind == Kind::enumeration) {
            entry.body = boxed(describe_enumeration(shape.as<EnumerationShape>(), row));
            return;
        }
        // These two columns serve enumerations alone. Records and choices take their documentation
        // from their rules, which would overwrite the row's.
        if (!row.case_style.empty() || !row.doc.empty())
            throw std::logic_error(
                fmt::format("the type table takes {} for an enumeration, which it isn't", row.name));
        if (shape.kind == Kind::record) {
            entry.doc = shape.as<RecordShape>().rules.doc;
            entry.body = boxed(describe_record(registry, shape.as<RecordShape>()));
        } else {
            entry.doc = shape.as<ChoiceShape>().rules.doc;
            entry.body = boxed(describe_choice(registry, shape.as<ChoiceShape>()));
        }
    });
}

TypeDescription describe_tuple(TypeRegistry& registry, RecordShape const& record) {
    described::Tuple tuple;
    // A list has positions and no keys, so only the shapes matter here; names, documentation and
    // attributes of the fields are dropped.
    for (auto const& field : record.fields) tuple.elements.push_back(describe(registry, *field.shape));
    return tuple;
}

}  // namespace

described::Struct describe_fields(TypeRegistry& registry, RecordShape const& record) {
    described::Struct body{.attributes = renaming_all(record.rules.keys_written, record.rules.keys_read)};
    add_if(body.attributes, container_default, record.rules.all_defaulted);
    // The row for unknown keys isn't a field with a name on the wire. describe_record() accounts
    // for it with an intersection.
    for (auto const& row : record.rows)
        if (!row.holds_other_keys) body.fields.push_back(describe_field(registry, row, record.rules));
    return body;
}

TypeDescription describe(TypeRegistry& registry, Shape const& shape) {
    switch (shape.kind) {
        case Kind::nothing:
            return described::Tuple();
        case Kind::boolean:
            return PrimitiveKind::boolean;
        case Kind::whole:
        case Kind::real:
            // `expected` must be the name of a PrimitiveKind, such as "i64"; value() throws for
            // any other text.
            return parse<PrimitiveKind>(shape.expected).value();
        case Kind::text:
        case Kind::printed:
            return PrimitiveKind::text;
        case Kind::string:
            // A reference to std::String with the primitive inline, so it prints just like
            // Kind::text but has an entry in the registry.
            return built_in::text(registry);
        case Kind::open:
            return built_in::either(describe(registry, *shape.as<OpenShape>().known), PrimitiveKind::text);
        case Kind::optional:
            return described::Nullable{boxed(describe(registry, *shape.as<OptionalShape>().inner))};
        case Kind::list:
            return built_in::list(registry, describe(registry, *shape.as<ListShape>().item));
        case Kind::map:
            return built_in::map(registry, PrimitiveKind::text,
                                 describe(registry, *shape.as<MapShape>().item));
        case Kind::record:
            // A record written as a list becomes a tuple on the spot, without a name or an entry.
            // Any other record falls through to the named types.
            if (shape.as<RecordShape>().rules.as_list)
                return describe_tuple(registry, shape.as<RecordShape>());
            [[fallthrough]];
        case Kind::enumeration:
        case Kind::choice:
            return describe_named(registry, shape);
        case Kind::value:
        case Kind::unread:
            return built_in::json_value(registry);
        case Kind::mapping:
            return built_in::json_object(registry);
    }
    // A new Kind needs a case above, since reaching this line is undefined behaviour.
    std::unreachable();
}

}  // namespace tolmo
