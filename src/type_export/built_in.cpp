/*
 * Builds descriptions for containers and free trees, which have no record to walk. Generic types
 * go through `instance`, which keeps one registry entry per key, with a body written in terms of
 * its parameters, and returns a reference that carries the actual arguments. `inlined` adds a body
 * with those arguments filled in, so that a printer can write the container in place. Named trees
 * go through `named`, which builds the body in a callback while the entry is already registered;
 * that is what lets JsonValue mention itself.
 */
#include "type_export/built_in.h"

#include "data/shape.h"
#include "type_export/type_table.h"

namespace tolmo::built_in {

namespace {

using enum AttributeRule;
using Arguments = std::vector<std::pair<std::string, TypeDescription>>;

// All instances of a generic type share one entry; the arguments travel in the reference.
TypeReference instance(TypeRegistry& registry, std::string_view key, Arguments arguments,
                       std::optional<TypeDescription> const& generic_body) {
    // The callback reads `arguments`, so they may be moved into the reference only after this
    // call.
    auto reference = registry.register_named_type(TypeKey(key), [&](NamedTypeDescription& entry) {
        entry.name = bare_name(key);
        // "std::List" has its last "::" at 3, which leaves "std" as the module path.
        entry.module_path = key.substr(0, key.rfind("::"));
        // Only the names go into the shared entry. The argument types differ from one instance to
        // the next, and belong to the reference.
        for (auto const& [name, _] : arguments) entry.generic_parameters.push_back({name});
        if (generic_body) entry.body = boxed(*generic_body);
    });
    reference.generic_arguments = std::move(arguments);
    return reference;
}

// The key stays in the reference beside the body, so a reader may use either the name or the
// written-out type.
TypeDescription inlined(TypeReference reference, TypeDescription body) {
    reference.inline_body = boxed(std::move(body));
    return reference;
}

BoxedDescription parameter(std::string name) { return boxed(described::Generic{std::move(name)}); }

VariantDescription holding(std::string name, BoxedDescription type, TypeAttributes attributes = {}) {
    return {.name = std::move(name),
            .fields = {{.type = std::move(type), .attributes = std::move(attributes)}}};
}

// Takes the body as a function, because a finished value would have to be built before its entry
// exists, and a type that holds itself would then recurse without end.
TypeDescription named(TypeRegistry& registry, std::string_view name,
                      std::function<TypeDescription()> const& body) {
    auto const row = type_row(name);
    return registry.register_named_type(row.key(), [&](NamedTypeDescription& entry) {
        row.fill_header(entry);
        entry.body = boxed(body());
    });
}

// Written as its one field alone.
TypeDescription wrapper(TypeDescription inner, TypeAttributes attributes) {
    // The field has no name, and the TypeScript printer relies on that: it prints a lone unnamed
    // field as its bare type.
    return described::Struct{
        .fields = {{.type = boxed(std::move(inner)), .attributes = std::move(attributes)}},
        .attributes = {{transparent, ""}}};
}

TypeAttributes by_hand() { return {{type_override, ""}}; }

}  // namespace

TypeDescription text(TypeRegistry& registry) {
    return inlined(instance(registry, "std::String", {}, PrimitiveKind::text), PrimitiveKind::text);
}

TypeDescription list(TypeRegistry& registry, TypeDescription const& element) {
    // For a list of text, the entry's body is a list of T, the reference says that T is text, and
    // the inline body is a list of text.
    return inlined(instance(registry, "std::List", {{"T", element}}, described::List{parameter("T")}),
                   described::List{boxed(element)});
}

TypeDescription map(TypeRegistry& registry, TypeDescription const& key, TypeDescription const& value) {
    return inlined(instance(registry, "std::Map", {{"K", key}, {"V", value}},
                            described::Map{parameter("K"), parameter("V")}),
                   described::Map{boxed(key), boxed(value)});
}

TypeDescription result(TypeRegistry& registry, TypeDescription const& success,
                       TypeDescription const& failure) {
    // Without an inline body, the printer gets to see the key, by which it tells a result from
    // other types.
    return instance(registry, result_key, {{"T", success}, {"E", failure}},
                    described::Enum{{holding("Ok", parameter("T")), holding("Err", parameter("E"))}});
}

TypeDescription channel(TypeRegistry& registry, TypeDescription const& message) {
    return instance(registry, channel_key, {{"T", message}}, std::nullopt);
}

TypeDescription bytes(TypeRegistry& registry) { return instance(registry, bytes_key, {}, std::nullopt); }

TypeDescription either(TypeDescription const& first, TypeDescription const& second) {
    // Being untagged, the cases print as "first | second" in TypeScript; the names First and
    // Second don't show there.
    return described::Enum{{holding("First", boxed(first)), holding("Second", boxed(second))},
                           {{untagged, ""}}};
}

TypeDescription json_value(TypeRegistry& registry) {
    return named(registry, "JsonValue", [&] {
        // The Array and Object cases ask for JsonValue again while its entry is still being built.
        // They get a reference by name, without an inline body, which ends the recursion.
        return described::Enum{{
                                   holding("Null", boxed(described::Tuple())),
                                   holding("Bool", boxed(PrimitiveKind::boolean)),
                                   holding("Number", boxed(PrimitiveKind::f64)),
                                   holding("String", boxed(text(registry))),
                                   holding("Array", boxed(list(registry, json_value(registry))), by_hand()),
                                   holding("Object", boxed(json_object(registry)), by_hand()),
                               },
                               {{untagged, ""}}};
    });
}

TypeDescription json_object(TypeRegistry& registry) {
    return map(registry, text(registry), json_value(registry));
}

TypeDescription yaml_value(TypeRegistry& registry) {
    // The wrapper is transparent, so this prints as an alias of JsonValue and not as an interface.
    return named(registry, "YamlValue", [&] { return wrapper(json_value(registry), by_hand()); });
}

TypeDescription yaml_mapping(TypeRegistry& registry) {
    return named(registry, "YamlMapping", [&] { return wrapper(json_object(registry), by_hand()); });
}

TypeDescription runtime_logs(TypeRegistry& registry) {
    return named(registry, "RuntimeLogs", [&] {
        // Each text leads to a list of pairs, printed as { [key: string]: [string, string][] }.
        described::Tuple const level_and_text{{PrimitiveKind::text, PrimitiveKind::text}};
        return wrapper(map(registry, PrimitiveKind::text, list(registry, level_and_text)), {});
    });
}

}  // namespace tolmo::built_in
