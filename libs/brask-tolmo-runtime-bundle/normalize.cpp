#include "brask-tolmo-runtime-bundle/normalize.h"

#include <algorithm>
#include <map>

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "data/record.h"

namespace tolmo {

namespace {

struct Provider {
    std::string_view section;
    Value key;
};

// The providers that use one file.
struct SharedFile {
    std::map<std::string, std::vector<Provider>> by_url;
    bool also_local = false;
};

Result<std::string> destination_of(std::filesystem::path const& root, std::string_view path, bool remote) {
    if (!remote)
        if (auto file = resolve_local_provider(root, path))
            if (auto destination = destination_below(root, *file)) return destination;
    return resolve_remote_destination(root, path);
}

bool is_ours(std::string_view destination, std::span<std::string_view const> own_names) {
    auto top = destination.substr(0, destination.find('/'));
    return std::ranges::count(own_names, top) > 0;
}

void move_provider(Mapping& config, Provider const& provider, std::string_view from, std::string const& to) {
    auto* section = config.edit(provider.section)->edit_untagged().mapping();
    section->edit_or_add(provider.key).edit_untagged().mapping()->set("path", to);
    log_warn(LogCategory::Config, "provider {}/{} shared cache {:?} with another source; using {:?}",
             provider.section, debug_text(provider.key), from, to);
}

}  // namespace

Result<> normalize_runtime_providers(Mapping& config, std::filesystem::path const& config_root,
                                     std::span<std::string_view const> own_names) {
    auto root = TRY(resolve_existing(config_root));
    auto claimed = reserved_runtime_names();
    std::map<std::string, SharedFile> files;
    for (auto section : provider_sections) {
        auto* providers = config[section].untagged().mapping();
        if (!providers) continue;
        for (auto const& [key, value] : *providers) {
            auto* provider = value.untagged().mapping();
            auto* path = provider ? text_of(*provider, "path") : nullptr;
            if (!path) continue;
            auto* url = text_of(*provider, "url");
            bool remote = is_remote(*provider);
            auto destination = destination_of(root, *path, remote);
            if (!destination) {
                // The core accepts ".." in a path, which can lead back to the program's own files.
                destination =
                    resolve_remote_destination(root, (root / path->view()).lexically_normal().native());
                if (!destination || !is_ours(*destination, own_names)) continue;
            }
            claimed.insert(*destination);
            auto& file = files[*destination];
            if (remote && url)
                file.by_url[url->str()].push_back({section, key});
            else
                file.also_local = true;
        }
    }

    for (auto const& [destination, file] : files) {
        bool contested = file.by_url.size() > 1 && !file.also_local;
        bool const ours = is_ours(destination, own_names);
        if (!contested && !ours) continue;
        // Move it to the top level: "tolmo.yaml/x" would otherwise create a folder named like our file.
        auto const name = ours ? destination.substr(destination.rfind('/') + 1) : destination;
        for (auto const& [url, providers] : file.by_url) {
            auto own_file = hashed_destination(name, url, claimed);
            for (auto const& provider : providers) move_provider(config, provider, destination, own_file);
        }
    }
    return {};
}

}  // namespace tolmo
