// What a value looks like on its way between page and program, as plain data.
//
//     TypeDescription names = described::List{boxed(PrimitiveKind::text)};
//     if (auto const* list = std::get_if<described::List>(&names)) …
//
// Fields and variants keep their declared names. The names on the wire follow from the attributes: see
// wire_name().
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "data/enumeration.h"

namespace tolmo {

enum class PrimitiveKind : std::uint8_t {
    i8,
    i16,
    i32,
    i64,
    i128,
    isize,
    u8,
    u16,
    u32,
    u64,
    u128,
    usize,
    f16,
    f32,
    f64,
    f128,
    boolean,
    character,
    text
};
constexpr auto words(PrimitiveKind) { return words_as_named<PrimitiveKind>(); }

// How a container, a field or a variant is written and read; its holder gives a rule its scope.
enum class AttributeRule : std::uint8_t {
    rename_all_on_output,
    rename_all_on_input,
    tag_key,
    content_key,
    untagged,
    transparent,
    container_default,
    rename_on_output,
    rename_on_input,
    skip_if,
    field_default,
    custom_writer,
    custom_reader,
    skip_on_output,
    skip_on_input,
    flatten,
    nullable,
    type_override,  // the type was given by hand, and isn't the one in memory
};
constexpr auto words(AttributeRule) { return words_as_named<AttributeRule>(); }

// The rule's text; empty for a rule that only holds or doesn't.
using TypeAttribute = std::string;
using TypeAttributes = std::map<AttributeRule, TypeAttribute>;

// A named type's module path, "::" and its name.
using TypeKey = std::string;

struct DeprecationNote {
    std::string note;
    std::optional<std::string> since;
};

struct TypeDescription;
using BoxedDescription = std::shared_ptr<TypeDescription const>;

struct FieldDescription {
    std::string name;  // empty for an unnamed field
    BoxedDescription type;
    std::string doc;
    std::optional<DeprecationNote> deprecation;
    TypeAttributes attributes;
    bool is_optional = false;  // it may be missing altogether, not only null
};
// All named, all unnamed, or none at all.
using FieldDescriptions = std::vector<FieldDescription>;

struct VariantDescription {
    std::string name;
    FieldDescriptions fields;
    std::string doc;
    std::optional<DeprecationNote> deprecation;
    TypeAttributes attributes;
    bool is_skipped = false;
};

struct TypeReference {
    TypeKey key;
    std::vector<std::pair<std::string, TypeDescription>> generic_arguments;
    BoxedDescription inline_body;  // null for a reference by name
};

namespace described {
struct List {
    BoxedDescription element;
    std::optional<std::size_t> length;
    bool is_unique = false;
};
struct Map {
    BoxedDescription key, value;
};
struct Struct {
    FieldDescriptions fields;
    TypeAttributes attributes;
};
struct Enum {
    std::vector<VariantDescription> variants;
    TypeAttributes attributes;
};
// The empty one stands for no value, and is written as null.
struct Tuple {
    std::vector<TypeDescription> elements;
};
struct Nullable {
    BoxedDescription inner;
};
// Has the fields of all its members.
struct Intersection {
    std::vector<TypeDescription> members;
};
// A parameter of the named type in whose body it stands.
struct Generic {
    std::string name;
};
}  // namespace described

struct TypeDescription : std::variant<PrimitiveKind, described::List, described::Map, described::Struct,
                                      described::Enum, described::Tuple, described::Nullable,
                                      described::Intersection, described::Generic, TypeReference> {
    using variant::variant;
};

inline BoxedDescription boxed(TypeDescription type) {
    return std::make_shared<TypeDescription const>(std::move(type));
}

struct GenericParameter {
    std::string name;
};

struct DeclaredAt {
    std::string_view file;
    std::uint32_t line = 0, column = 0;
};

struct NamedTypeDescription {
    TypeKey key;
    std::string name;
    std::string module_path;
    std::string doc;
    std::optional<DeprecationNote> deprecation;
    std::vector<GenericParameter> generic_parameters;
    BoxedDescription body;  // null while it is being built, and for the event channel
    DeclaredAt location;
};

// "camelCase", "snake_case", "kebab-case" or "lowercase"; any other style leaves the name as it is.
std::string in_case_style(std::string_view name, std::string_view style);

enum class Direction { output, input };  // from the program to the page, and back
// Of a field or a variant, by its own attributes and those of what holds it.
std::string wire_name(std::string_view name, TypeAttributes const& own, TypeAttributes const& holder,
                      Direction direction);

}  // namespace tolmo
