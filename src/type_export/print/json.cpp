/*
 * Writes the descriptions as one JSON document through a family of to_json overloads that call
 * each other down the tree. A named type is written in full once, under its key in "types";
 * elsewhere a reference gives the key, the arguments and any inline body. This keeps recursive
 * types finite. Names are the declared ones, and the attributes stand beside them, so a reader has
 * to apply the renamings itself.
 */
#include "type_export/print/json.h"

#include "data/json.h"

namespace tolmo {

namespace {

// The vector template below finds only the overloads declared before it, because
// argument-dependent lookup doesn't search an unnamed namespace. A new kind of item therefore
// needs its declaration up here.
Value to_json(TypeDescription const& type);
Value to_json(FieldDescription const& field);
Value to_json(VariantDescription const& variant);
Value to_json(CommandSignature const& command);

// A null pointer is an ordinary case: a channel's entry has no body, and a reference by name has
// no inline one.
Value to_json(BoxedDescription const& type) { return type ? to_json(*type) : Value(); }
Value to_json(GenericParameter const& parameter) { return parameter.name; }
Value to_json(std::pair<std::string, TypeDescription> const& argument) {
    return Mapping{{"name", argument.first}, {"type", to_json(argument.second)}};
}

template <class T>
Value to_json(std::vector<T> const& items) {
    List list;
    for (auto const& item : items) list.append(to_json(item));
    return list;
}

Value to_json(TypeAttributes const& attributes) {
    Mapping all;
    for (auto const& [rule, text] : attributes)
        all.set(text_of(rule), text.empty() ? Value(true) : Value(text));
    return all;
}

Value to_json(FieldDescription const& field) {
    return Mapping{{"name", field.name},
                   {"type", to_json(field.type)},
                   {"doc", field.doc},
                   {"attributes", to_json(field.attributes)},
                   {"optional", field.is_optional}};
}

Value to_json(VariantDescription const& variant) {
    return Mapping{{"name", variant.name},
                   {"fields", to_json(variant.fields)},
                   {"doc", variant.doc},
                   {"attributes", to_json(variant.attributes)}};
}

// One overload for each alternative of TypeDescription. std::visit doesn't compile if one is
// missing, so a new alternative can't be forgotten here. A primitive is a bare text, and
// everything else an object with a "kind".
struct KindToJson {
    Value operator()(PrimitiveKind kind) const { return text_of(kind); }
    Value operator()(described::List const& list) const {
        return Mapping{{"kind", "list"}, {"element", to_json(list.element)}};
    }
    Value operator()(described::Map const& map) const {
        return Mapping{{"kind", "map"}, {"key", to_json(map.key)}, {"value", to_json(map.value)}};
    }
    Value operator()(described::Struct const& record) const {
        return Mapping{{"kind", "struct"},
                       {"fields", to_json(record.fields)},
                       {"attributes", to_json(record.attributes)}};
    }
    Value operator()(described::Enum const& cases) const {
        return Mapping{{"kind", "enum"},
                       {"variants", to_json(cases.variants)},
                       {"attributes", to_json(cases.attributes)}};
    }
    Value operator()(described::Tuple const& tuple) const {
        return Mapping{{"kind", "tuple"}, {"elements", to_json(tuple.elements)}};
    }
    Value operator()(described::Nullable const& nullable) const {
        return Mapping{{"kind", "nullable"}, {"inner", to_json(nullable.inner)}};
    }
    Value operator()(described::Intersection const& all) const {
        return Mapping{{"kind", "intersection"}, {"members", to_json(all.members)}};
    }
    Value operator()(described::Generic const& parameter) const {
        return Mapping{{"kind", "generic"}, {"name", parameter.name}};
    }
    // Doesn't look up the key. Following it into the registry would never end for a type such as
    // JsonValue, whose array case leads back to itself.
    Value operator()(TypeReference const& reference) const {
        return Mapping{{"kind", "reference"},
                       {"key", reference.key},
                       {"arguments", to_json(reference.generic_arguments)},
                       {"inline", to_json(reference.inline_body)}};
    }
};

Value to_json(TypeDescription const& type) { return std::visit(KindToJson(), type); }

Value to_json(CommandSignature const& command) {
    return Mapping{{"name", command.name},
                   {"is_async", command.is_async},
                   {"arguments", to_json(command.arguments)},
                   {"result", command.result ? to_json(*command.result) : Value()},
                   {"doc", command.doc}};
}

Value to_json(NamedTypeDescription const& type) {
    // Binds by position, so the names must keep the order in which DeclaredAt declares its
    // members.
    auto const& [file, line, column] = type.location;
    return Mapping{{"name", type.name},
                   {"module_path", type.module_path},
                   {"doc", type.doc},
                   {"generic_parameters", to_json(type.generic_parameters)},
                   {"location", Mapping{{"file", file}, {"line", line}, {"column", column}}},
                   {"body", to_json(type.body)}};
}

}  // namespace

std::string print_json(CommandDescriptions const& all) {
    Mapping types;
    // Takes every registered type, whether or not a command mentions it; the TypeScript printer
    // declares only what is mentioned.
    for (auto const& [key, type] : all.registry.types()) types.set(key, to_json(type));
    return write_json(Value(Mapping{{"commands", to_json(all.commands)}, {"types", types}})) + "\n";
}

}  // namespace tolmo
