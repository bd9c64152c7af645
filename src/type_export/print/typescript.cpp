/*
 * Prints the commands, the events and every type they mention as TypeScript. One Printer handles
 * each direction: arguments go through the input one, results and events through the output one,
 * and each notes the named types it meets. Only after that can declarations() print those types
 * and whatever they mention in turn. A type whose two forms differ needs two names, and this shows
 * only once both are printed, so print_typescript() repeats the whole print until no such type is
 * added.
 */
#include "type_export/print/typescript.h"

#include <algorithm>
#include <set>
#include <stdexcept>

#include <fmt/ranges.h>

#include "base/white_space.h"
#include "data/json.h"
#include "type_export/built_in.h"

namespace tolmo {

namespace {

using enum AttributeRule;

constexpr std::string_view preamble =
    R"(// The program's commands and events, with their types. Printed from the C++ records and command rows: don't
// edit it, but renew it with
//     cmake --build build/release --target renew-types

// The id of a channel, through which the command sends such messages: see channel() in bridge.ts.
export type Channel<T> = string & { readonly hear?: (message: T) => void };
)";

// A JSON string is also a valid TypeScript literal, so the escaping is left to the JSON writer.
std::string quoted(std::string_view text) { return write_json(Value(text)); }

std::string as_key(std::string const& name) {
    // Takes an unsigned char, because std::isalnum is undefined for negative values. A name such
    // as "dark-mode" fails the test and is quoted.
    auto is_plain = [](unsigned char c) { return std::isalnum(c) || c == '_'; };
    return std::ranges::all_of(name, is_plain) ? name : quoted(std::string_view(name));
}

std::string comment(std::string doc, std::string_view indent) {
    // Keeps the comment on a single line.
    std::erase(doc, '\n');
    return doc.empty() ? "" : fmt::format("{}/** {} */\n", indent, trimmed(doc));
}

struct Member {
    std::string text;  // "name?: string"
    std::string doc;
};

std::string in_one_line(std::vector<Member> const& members) {
    std::vector<std::string> texts;
    for (auto const& member : members) texts.push_back(member.text);
    // In TypeScript, {} would accept nearly any value, so an object without members is written as
    // a record that can have none. The members' documentation is dropped in this form.
    return texts.empty() ? "Record<string, never>" : fmt::format("{{ {} }}", fmt::join(texts, "; "));
}

std::string in_lines(std::vector<Member> const& members) {
    std::string lines = "{\n";
    for (auto const& member : members)
        lines += fmt::format("{}    {};\n", comment(member.doc, "    "), member.text);
    return lines + "}";
}

// Prints types in one direction, and notes which named types they mention.
class Printer {
public:
    // The types in `twofold` get the suffix of the second form.
    Printer(TypeRegistry const& registry, Direction direction, std::set<TypeKey> twofold = {})
        : registry_(registry), direction_(direction), twofold_(std::move(twofold)) {}

    std::string print(TypeDescription const& type) {
        return std::visit([this](auto const& kind) { return print_kind(kind); }, type);
    }

    // Leaves out what is skipped in this direction, and puts the members of a flattened record in
    // place of the field itself.
    std::vector<Member> members(FieldDescriptions const& fields, TypeAttributes const& holder) {
        std::vector<Member> all;
        for (auto const& field : fields) {
            if (field.attributes.contains(is_input() ? skip_on_input : skip_on_output)) continue;
            if (!field.attributes.contains(flatten)) {
                all.push_back(member(field, holder));
                continue;
            }
            // Goes straight to the entry and not through print(), so the flattened type doesn't
            // count as mentioned on this account. It must be a plain record: std::get throws for
            // any other body, even for a record that keeps unknown keys.
            auto const& part =
                std::get<described::Struct>(*entry(std::get<TypeReference>(*field.type).key).body);
            // The inner fields are spelled by the rules of their own record, and not by those of
            // `holder`.
            std::ranges::move(members(part.fields, part.attributes), std::back_inserter(all));
        }
        return all;
    }

    // Of every type mentioned so far, and of all that those mention.
    std::map<TypeKey, std::string> declarations() {
        std::map<TypeKey, std::string> all;
        // declare() prints types and so may add to `mentioned_`. Each pass walks a copy, and the
        // loop ends when every mentioned type has its declaration. A type that mentions itself
        // adds nothing new.
        while (all.size() < mentioned_.size())
            for (auto const& key : std::set(mentioned_))
                if (!all.contains(key)) all[key] = declare(entry(key));
        return all;
    }

    // The core's records are told from the program's own by a prefix.
    std::string name_of(TypeKey const& key) const {
        // A type Config below corelink:: becomes CoreConfig, and CoreConfigInput if it is in
        // `twofold`; a name that already starts with Core isn't prefixed again.
        auto const& name = entry(key).name;
        return fmt::format("{}{}{}", key.contains("corelink::") && !name.starts_with("Core") ? "Core" : "",
                           name, twofold_.contains(key) ? "Input" : "");
    }

    // A channel's messages come from the program, although the channel is an argument.
    Printer* messages = this;

private:
    bool is_input() const { return direction_ == Direction::input; }
    // Throws std::out_of_range for a key that was never registered.
    NamedTypeDescription const& entry(TypeKey const& key) const { return registry_.types().at(key); }

    Member member(FieldDescription const& field, TypeAttributes const& holder) {
        auto const* nullable = std::get_if<described::Nullable>(field.type.get());
        // Omission concerns only what the program writes. An optional text with skip_if is "name?:
        // string" on output, since it is left out and never null, but "name?: string | null" on
        // input, where both are accepted. Without skip_if the output is "name: string | null".
        bool const is_omitted = !is_input() && field.attributes.contains(skip_if);
        // The page may leave out whatever the program can fill in: an optional, a field with a
        // default, or any field of a container with defaults.
        bool const has_default =
            nullable || field.attributes.contains(field_default) || holder.contains(container_default);
        bool const may_be_missing = field.is_optional || is_omitted || (is_input() && has_default);
        return {fmt::format("{}{}: {}", as_key(wire_name(field.name, field.attributes, holder, direction_)),
                            may_be_missing ? "?" : "",
                            print(is_omitted && nullable ? *nullable->inner : *field.type)),
                field.doc};
    }

    std::string declare(NamedTypeDescription const& type) {
        auto const head = comment(type.doc, "") + "export";
        auto const name = name_of(type.key);
        if (auto const* cases = std::get_if<described::Enum>(type.body.get())) {
            auto const all = variants(*cases);
            auto line = fmt::format("{} type {} = {};", head, name, fmt::join(all, " | "));
            // Measured without `head`, so a long documentation comment doesn't force the union
            // onto several lines.
            if (line.size() - head.size() <= 110) return line;
            return fmt::format("{} type {} =\n    | {};", head, name, fmt::join(all, "\n    | "));
        }
        // A record that keeps the keys which it doesn't know.
        auto const* open = std::get_if<described::Intersection>(type.body.get());
        // For an intersection, the first member is the record's own part, as describe_record()
        // builds it.
        auto const* record = std::get_if<described::Struct>(open ? &open->members.front() : type.body.get());
        // Only an object with named members can be an interface. Tuples, transparent wrappers and
        // the like become aliases.
        if (!record || record->attributes.contains(transparent))
            return fmt::format("{} type {} = {};", head, name, print(*type.body));
        auto all = members(record->fields, record->attributes);
        // TypeScript demands that the named members fit the type of the index signature, and
        // `unknown` admits any of them.
        if (open) all.push_back({"[otherKey: string]: unknown"});
        return fmt::format("{} interface {} {}", head, name, in_lines(all));
    }

    std::string content(FieldDescriptions const& fields, TypeAttributes const& holder) {
        // A single unnamed field is the value itself, so it gets no braces.
        if (fields.size() == 1 && fields.front().name.empty()) return print(*fields.front().type);
        return in_one_line(members(fields, holder));
    }

    // Take a case "moved" with a number x. Untagged it is { x: number }, and without a tag key {
    // moved: { x: number } }. With the tag key "kind" it is { kind: "moved"; x: number }, and with
    // the content key "data" as well, { kind: "moved"; data: { x: number } }.
    std::string variant(VariantDescription const& one, TypeAttributes const& holder) {
        if (holder.contains(untagged)) return content(one.fields, one.attributes);
        auto const name = wire_name(one.name, one.attributes, holder, direction_);
        if (!holder.contains(tag_key)) {
            // A case that holds nothing is written as its name alone, not as an object.
            if (one.fields.empty()) return quoted(std::string_view(name));
            return fmt::format("{{ {}: {} }}", as_key(name), content(one.fields, one.attributes));
        }
        std::vector<Member> all{
            {fmt::format("{}: {}", as_key(holder.at(tag_key)), quoted(std::string_view(name)))}};
        // With a content key, a case without fields has only its tag, and the content key is left
        // out.
        if (!holder.contains(content_key))
            std::ranges::move(members(one.fields, one.attributes), std::back_inserter(all));
        else if (!one.fields.empty())
            all.push_back(
                {fmt::format("{}: {}", as_key(holder.at(content_key)), content(one.fields, one.attributes))});
        return in_one_line(all);
    }

    std::vector<std::string> variants(described::Enum const& cases) {
        std::vector<std::string> all;
        for (auto const& one : cases.variants)
            if (!one.is_skipped) all.push_back(variant(one, cases.attributes));
        return all;
    }

    std::vector<std::string> print_all(std::vector<TypeDescription> const& types) {
        std::vector<std::string> all;
        for (auto const& type : types) all.push_back(print(type));
        return all;
    }

    std::string print_kind(PrimitiveKind kind) {
        if (kind == PrimitiveKind::boolean) return "boolean";
        // Every numeric kind becomes number, whatever its width.
        return kind == PrimitiveKind::text || kind == PrimitiveKind::character ? "string" : "number";
    }
    std::string print_kind(described::List const& list) {
        auto element = print(*list.element);
        // [] binds more tightly than |, so "string | null" must become "(string | null)[]". The
        // test also finds a bar deeper inside the element, where the extra brackets change
        // nothing.
        return element.contains(" | ") ? fmt::format("({})[]", element) : element + "[]";
    }
    std::string print_kind(described::Map const& map) {
        // The key's type isn't printed, and so isn't noted as mentioned either.
        return fmt::format("{{ [key: string]: {} }}", print(*map.value));
    }
    std::string print_kind(described::Struct const& record) {
        return content(record.fields, record.attributes);
    }
    std::string print_kind(described::Enum const& cases) {
        return fmt::format("{}", fmt::join(variants(cases), " | "));
    }
    // What may be absent is left out at a tuple's end.
    std::string print_element(TypeDescription const& type) {
        auto const* nullable = std::get_if<described::Nullable>(&type);
        // A text followed by an optional text gives [string, string?].
        return nullable ? print(*nullable->inner) + "?" : print(type);
    }
    std::string print_kind(described::Tuple const& tuple) {
        // Stands for no value, which is null on the wire, whereas [] would be an empty array.
        if (tuple.elements.empty()) return "null";
        std::vector<std::string> all;
        for (auto const& type : tuple.elements) all.push_back(print_element(type));
        return fmt::format("[{}]", fmt::join(all, ", "));
    }
    std::string print_kind(described::Nullable const& nullable) { return print(*nullable.inner) + " | null"; }
    std::string print_kind(described::Intersection const& all) {
        return fmt::format("{}", fmt::join(print_all(all.members), " & "));
    }
    std::string print_kind(described::Generic const& parameter) { return parameter.name; }
    std::string print_kind(TypeReference const& reference) {
        // Returns before the key is noted, so containers such as std::List never get a
        // declaration.
        if (reference.inline_body) return print(*reference.inline_body);
        if (reference.key == built_in::bytes_key) return "Uint8Array";
        // The message type is printed by `messages`, which also makes that printer the one to
        // declare it, in its output form.
        if (reference.key == built_in::channel_key)
            return fmt::format("Channel<{}>", messages->print(reference.generic_arguments.front().second));
        if (reference.key == built_in::result_key) {
            print(reference.generic_arguments.back().second);  // the call rejects with it; only declare it
            return print(reference.generic_arguments.front().second);
        }
        // Channels and raw bytes have returned by now. They have no body, and declare()
        // dereferences the body of every key noted here.
        mentioned_.insert(reference.key);
        return name_of(reference.key);
    }

    TypeRegistry const& registry_;
    Direction const direction_;
    std::set<TypeKey> const twofold_;
    std::set<TypeKey> mentioned_;
};

// Treats the arguments as fields of a record with camelCase keys, so an optional argument gets its
// "?" by the same rules as a field.
Member print_command(CommandSignature const& command, Printer& input, Printer& output) {
    FieldDescriptions arguments;
    for (auto const& [name, type] : command.arguments)
        arguments.push_back({.name = name, .type = boxed(type)});
    auto const members = input.members(arguments, {{rename_all_on_input, "camelCase"}});
    // A command without arguments gets an empty parameter list, and one without a result returns
    // null.
    return {fmt::format("{}({}): {}", as_key(command.name),
                        members.empty() ? "" : "args: " + in_one_line(members),
                        command.result ? output.print(*command.result) : "null"),
            command.doc};
}

// Adds to `twofold` the types whose two forms turn out to differ; the text is right once there are no more.
std::string print_once(CommandDescriptions const& all, std::set<TypeKey>& twofold) {
    // Only the input printer knows `twofold`, so the output form keeps the plain name and the
    // input form gets the suffix.
    Printer output(all.registry, Direction::output), input(all.registry, Direction::input, twofold);
    // Has to be set before the first command is printed, or channel messages would be printed and
    // declared in their input form.
    input.messages = &output;

    std::vector<Member> commands;
    for (auto const& command : all.commands) commands.push_back(print_command(command, input, output));
    // Sorted by text, so the order of the commands' rows doesn't show in the result.
    std::ranges::sort(commands, {}, &Member::text);
    auto const& events = std::get<described::Struct>(*all.registry.types().at(all.events).body);
    // Commands and event members must be printed before declarations() is called, because printing
    // them is what notes the types to declare.
    auto text = fmt::format("{}\nexport interface Commands {}\n\nexport interface Events {}\n", preamble,
                            in_lines(commands), in_lines(output.members(events.fields, events.attributes)));

    std::map<std::string, std::pair<TypeKey, std::string>> by_name;
    for (auto* printer : {&output, &input}) {
        for (auto const& [key, declaration] : printer->declarations()) {
            // The output printer comes first, so its declaration is the one kept under a shared
            // name. try_emplace leaves it alone when the input printer arrives with the same name.
            auto const& [name, first] = *by_name.try_emplace(printer->name_of(key), key, declaration).first;
            // Two different types under one name would leave one of them undeclared, so this stops
            // the print.
            if (first.first != key)
                throw std::logic_error(
                    fmt::format("both {} and {} would be called {}", first.first, key, name));
            // A record with a defaulted field has "name: string" on output and "name?: string" on
            // input. The text of this round is then wrong, but the next one calls the input form
            // by its own name and declares both.
            if (first.second != declaration) twofold.insert(key);
        }
    }
    for (auto const& [_, declared] : by_name) text += fmt::format("\n{}\n", declared.second);
    return text;
}

}  // namespace

std::string print_typescript(CommandDescriptions const& all) {
    // If A holds B and only B differs, the first round adds B. In the second, A's input form
    // mentions BInput, so A differs too. The third adds nothing, and its text is returned. The set
    // only grows and holds registered keys alone, so this ends.
    for (std::set<TypeKey> twofold;;) {
        auto const known = twofold.size();
        auto text = print_once(all, twofold);
        if (twofold.size() == known) return text;
    }
}

// `record` must point to an object of the very type that `shape` describes, since the type is lost
// in the void pointer and members are reached through the shape.
std::string print_constant(std::string_view name, std::string_view doc, RecordShape const& shape,
                           void const* record) {
    std::string lines = fmt::format("\n{}export const {} = {{\n", comment(std::string(doc), ""), name);
    // The written key is already spelled for the wire, so wire_name() isn't needed. The values are
    // JSON, which TypeScript takes as expressions.
    for (auto const& field : shape.fields)
        lines += fmt::format("    {}: {},\n", as_key(field.key_written),
                             shapes::write_json(*field.shape, shapes::member(record, field)));
    return lines + "};\n";
}

}  // namespace tolmo
