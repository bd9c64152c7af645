// The commands and all types that they reach, described from the commands' rows.
//
//     auto const all = collect_command_descriptions(all_commands(), Plugins::left_out);
//     for (auto const& command : all.commands) …
#pragma once

#include <span>

#include "type_export/registry.h"

namespace tolmo {

struct Command;

struct CommandSignature {
    std::string name;
    bool is_async = false;
    // Under their declared names; the page writes them in camelCase.
    std::vector<std::pair<std::string, TypeDescription>> arguments;
    std::optional<TypeDescription> result;  // absent where the command returns nothing and can't fail
    std::string doc;
    std::optional<DeprecationNote> deprecation;
};

struct CommandDescriptions {
    std::vector<CommandSignature> commands;
    TypeRegistry registry;
    TypeKey events;  // the record with one field for each event
};

enum class Plugins { left_out, included };  // the commands named "plugin:…|…"

// Throws std::logic_error if a row of the type table contradicts its type.
CommandDescriptions collect_command_descriptions(std::vector<std::span<Command const>> const& commands,
                                                 Plugins plugins);

}  // namespace tolmo
