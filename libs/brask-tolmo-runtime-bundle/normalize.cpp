#include "brask-tolmo-runtime-bundle/normalize.h"

#include <algorithm>
#include <map>

#include "base/ascii_lower.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "data/record.h"
#include "platform/digest.h"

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

// The core takes a tagged key for the plain one, and "Path" for "path". It would write where no check looked.
void spell_as_usual(Mapping& mapping, std::span<std::string_view const> names) {
    std::vector<Value> odd_keys;
    for (auto const& [key, value] : mapping)
        if (auto const* text = key.untagged().text();
            text && (key.tag() || std::ranges::count(names, text->view()) == 0) &&
            std::ranges::count(names, ascii_lower(*text)) > 0)
            odd_keys.push_back(key);
    for (auto const& key : odd_keys) {
        auto value = *mapping.remove_in_order(key);
        if (auto const name = ascii_lower(*key.untagged().text()); !mapping.contains(name))
            mapping.set(name, std::move(value));
    }
}

void spell_providers_as_usual(Mapping& config) {
    constexpr std::string_view keys[] = {"type", "url", "path"};
    spell_as_usual(config, provider_sections);
    for (auto section : provider_sections) {
        auto* value = config.edit(section);
        auto* providers = value ? value->edit_untagged().mapping() : nullptr;
        if (!providers) continue;
        for (auto [key, provider] : providers->edit())
            if (auto* fields = provider.edit_untagged().mapping()) spell_as_usual(*fields, keys);
    }
}

// The core shows this folder's files to all who ask, without its secret, and can replace them by a download.
void keep_dashboard_apart(Mapping& config, std::filesystem::path const& root,
                          std::span<std::string_view const> own_names) {
    constexpr std::string_view key = "external-ui";
    auto const* folder = text_of(config, key);
    if (!folder || folder->empty()) return;
    auto const place = resolve_remote_destination(root, (root / folder->view()).lexically_normal().native());
    auto const* why = place ? nullptr : place.failure().find<RuntimeBundleError>();
    bool const is_root = why && why->kind == RuntimeBundleError::Kind::LocalDestinationEmpty;
    if (!is_root && !(place && is_ours(*place, own_names))) return;
    log_warn(LogCategory::Config, "{} {:?} holds the program's own files and is left out", key,
             folder->view());
    config.remove_in_order(key);
}

// Whether the file holds what another address has sent. The first address gets the file as it is.
bool belongs_to_other_address(Mapping& origins, std::string const& destination, std::string const& url) {
    Value const origin = sha256_hex(url);
    auto const* known = origins.find(destination);
    if (!known) origins.set(destination, origin);
    return known && *known != origin;
}

void move_provider(Mapping& config, Provider const& provider, std::string_view from, std::string const& to) {
    auto* section = config.edit(provider.section)->edit_untagged().mapping();
    section->edit_or_add(provider.key).edit_untagged().mapping()->set("path", to);
    log_warn(LogCategory::Config, "provider {}/{} shared cache {:?} with another source; using {:?}",
             provider.section, debug_text(provider.key), from, to);
}

}  // namespace

Result<> normalize_runtime_providers(Mapping& config, std::filesystem::path const& config_root,
                                     std::span<std::string_view const> own_names, Mapping& origins) {
    auto root = TRY(resolve_existing(config_root));
    spell_providers_as_usual(config);
    keep_dashboard_apart(config, root, own_names);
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
        bool const taken = !contested && !ours && !file.also_local &&
                           belongs_to_other_address(origins, destination, file.by_url.begin()->first);
        if (!contested && !ours && !taken) continue;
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
