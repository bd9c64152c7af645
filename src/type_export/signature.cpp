/*
 * Turns command rows into signatures, and gathers in one registry the types that these rows reach.
 * The settings go first: the registry keeps the first description of a key, so the merged ITolmo
 * has to be there before a command that mentions ITolmo is described. Then come each command's
 * arguments and result, the sort into export order, and last the record of events, of which only
 * the key is kept beside the registry.
 */
#include "type_export/signature.h"

#include <algorithm>

#include "brask-tolmo-profile-script/script_run.h"
#include "config/tolmo.h"
#include "core/notify/event_payloads.h"
#include "ipc/command.h"
#include "type_export/built_in.h"
#include "type_export/describe.h"
#include "type_export/type_table.h"

namespace tolmo {

// Settings that only other operating systems have. The description of ITolmo lists them everywhere.
struct PlatformTolmoFields {
    std::optional<std::string> tray_icon;
    std::optional<std::uint16_t> tolmo_redir_port;
    std::optional<bool> tolmo_redir_enabled;
    std::optional<std::uint16_t> tolmo_tproxy_port;
    std::optional<bool> tolmo_tproxy_enabled;
    std::optional<bool> enable_tray_speed;

    static constexpr auto fields = std::array{
        field<&PlatformTolmoFields::tray_icon>(),
        field<&PlatformTolmoFields::tolmo_redir_port>(),
        field<&PlatformTolmoFields::tolmo_redir_enabled>(),
        field<&PlatformTolmoFields::tolmo_tproxy_port>(),
        field<&PlatformTolmoFields::tolmo_tproxy_enabled>(),
        field<&PlatformTolmoFields::enable_tray_speed>(),
    };
};

namespace {

void register_record(TypeRegistry& registry, RecordShape const& record, described::Struct const& body) {
    auto const row = type_row(record.full_name);
    registry.register_named_type(row.key(), [&](NamedTypeDescription& entry) {
        row.fill_header(entry);
        // Has to follow fill_header, which sets `doc` from the table's row; a record's own text
        // replaces that one.
        entry.doc = record.rules.doc;
        entry.body = boxed(body);
    });
}

// Both bodies are built by hand here, since the fields of one record are merged into the other
// before either is registered.
void register_settings(TypeRegistry& registry) {
    auto const& platform = shape_of<PlatformTolmoFields>().as<RecordShape>();
    auto platform_body = describe_fields(registry, platform);
    for (auto& field : platform_body.fields) field.is_optional = true;
    register_record(registry, platform, platform_body);

    auto const& settings = shape_of<ITolmo>().as<RecordShape>();
    auto body = describe_fields(registry, settings);
    // A field that this system's ITolmo already has is dropped and added again at the end. If it
    // has `tray_icon` itself, the result still lists that name once, in the same place and form as
    // on a system without it.
    for (auto const& field : platform_body.fields) {
        std::erase_if(body.fields, [&](auto const& own) { return own.name == field.name; });
        body.fields.push_back(field);
    }
    register_record(registry, settings, body);
}

// Free trees and the scripts' output have names of their own where a command takes or returns them whole,
// and a command's text is the built-in one, whichever string type its function uses.
TypeDescription describe_whole(TypeRegistry& registry, Shape const& shape) {
    // Looks through the optional first, so that an optional mapping becomes a nullable built-in
    // mapping and not a plain description of its shape.
    if (shape.kind == Shape::Kind::optional)
        return described::Nullable{boxed(describe_whole(registry, *shape.as<OptionalShape>().inner))};
    if (shape.kind == Shape::Kind::text) return built_in::text(registry);
    if (shape.kind == Shape::Kind::value) return built_in::yaml_value(registry);
    if (shape.kind == Shape::Kind::mapping) return built_in::yaml_mapping(registry);
    // Compares addresses, not contents, so it relies on shape_of giving the same object for a type
    // at each call.
    if (&shape == &shape_of<ItemLogs>()) return built_in::runtime_logs(registry);
    return describe(registry, shape);
}

TypeDescription describe_type(TypeRegistry& registry, CommandType const& type) {
    switch (type.kind) {
        case CommandType::Kind::none:
            // As a result, this is the success half for a command that returns nothing but can
            // fail.
            return described::Tuple();
        case CommandType::Kind::value:
            return describe_whole(registry, type.shape());
        case CommandType::Kind::bytes:
            return built_in::bytes(registry);
        case CommandType::Kind::channel:
            return built_in::channel(registry, describe(registry, type.shape()));
        // A feed's messages are either the described type or plain text. As with a channel, the
        // type goes through `describe`, so the names for whole values don't apply to it.
        case CommandType::Kind::feed:
            return built_in::channel(registry,
                                     built_in::either(describe(registry, type.shape()), PrimitiveKind::text));
    }
    std::unreachable();
}

// A command that returns nothing gives no result if it can't fail, and a result with an empty
// tuple if it can. For 128-bit numbers the row's flag decides, and the declared result type isn't
// described at all.
std::optional<TypeDescription> describe_result(TypeRegistry& registry, Command const& command) {
    if (command.result_type.kind == CommandType::Kind::none && !command.can_fail) return std::nullopt;
    auto success = command.has_128_bits ? PrimitiveKind::u128 : describe_type(registry, command.result_type);
    if (!command.can_fail) return success;
    auto failure =
        command.failure.as_text ? built_in::text(registry) : describe(registry, shape_of<CommandFailure>());
    return built_in::result(registry, success, failure);
}

CommandSignature describe_command(TypeRegistry& registry, Command const& command) {
    CommandSignature signature{.name = std::string(command.name),
                               .is_async = command.is_task,
                               .doc = std::string(command.description)};
    // The first empty name ends the list, so names must be filled without gaps: "a", "", "c" would
    // give only "a".
    for (std::size_t i = 0; i < command.arguments.size() && !command.arguments[i].empty(); ++i)
        signature.arguments.emplace_back(command.arguments[i],
                                         describe_type(registry, command.argument_types[i]));
    signature.result = describe_result(registry, command);
    return signature;
}

}  // namespace

// A plugin command that is left out is skipped before it is described, so types that only it uses
// don't enter the registry either.
CommandDescriptions collect_command_descriptions(std::vector<std::span<Command const>> const& commands,
                                                 Plugins plugins) {
    CommandDescriptions all;
    register_settings(all.registry);
    for (auto const& area : commands)
        for (auto const& command : area)
            if (plugins == Plugins::included || !command.name.starts_with("plugin:"))
                all.commands.push_back(describe_command(all.registry, command));
    // Commands without a place in the export order share one position; the stable sort keeps them
    // in the order of their areas.
    std::ranges::stable_sort(all.commands, {},
                             [](auto const& command) { return export_position(command.name); });
    // Describing the payloads also registers the types they use. std::get throws if the
    // description isn't a reference to a named type.
    all.events = std::get<TypeReference>(describe(all.registry, shape_of<TolmoEventPayloads>())).key;
    return all;
}

}  // namespace tolmo
