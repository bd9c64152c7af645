#include "brask-tolmo-runtime-bundle/normalize.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "base/ascii_lower.h"
#include "base/folder.h"
#include "base/replace_all.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-runtime-bundle/destination.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/digest.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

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

template <class Visit>
void for_each_provider(Mapping& config, Visit visit) {
    for (auto section : provider_sections) {
        auto* value = config.edit(section);
        auto* providers = value ? value->edit_untagged().mapping() : nullptr;
        if (!providers) continue;
        for (auto [key, provider] : providers->edit())
            if (auto* fields = provider.edit_untagged().mapping()) visit(*fields);
    }
}

// The same for "./list.yaml" and "list.yaml".
std::string written_path(Mapping const& provider) {
    auto const* path = text_of(provider, "path");
    return path ? runtime_destination(*path).value_or(path->str()) : "";
}

std::string text_or_empty(Mapping const& mapping, std::string_view key) {
    auto const* text = text_of(mapping, key);
    return text ? text->str() : "";
}

// The core shows this folder's files to all who ask, without its secret, and empties it for a download. So it holds
// nothing else, and no page from another address.
void keep_dashboard_apart(Mapping& config) {
    auto const* folder = text_of(config, "external-ui");
    if (!folder || folder->empty()) {
        // With a mere name, the core would download a page into "ui" that only another configuration shows.
        for (auto key : {"external-ui", "external-ui-name"}) config.remove_in_order(key);
        return;
    }
    std::string name = "page";
    for (auto const& part : fs::path(replace_all(folder->str(), "\\", "/")))
        if (is_bare_file_name(part.native())) name = part;
    auto const place = fmt::format("{}/{}", dashboard_folder, name);
    auto const address = text_or_empty(config, "external-ui-url");
    ClaimedDestinations claimed;
    config.set("external-ui", address.empty() ? place : hashed_destination(place, address, claimed));
}

// Its folder holds the login to a network of the user's. By default the core would use one for all profiles.
void keep_logins_apart(Mapping& parent, std::string_view list, std::string_view profile) {
    auto const is_tailscale = [](Value const& node) {
        return node.untagged()["type"].untagged() == Value("tailscale");
    };
    auto* value = parent.edit(list);
    auto* nodes = value ? value->edit_untagged().list() : nullptr;
    if (!nodes || std::ranges::none_of(*nodes, is_tailscale)) return;  // edit() would copy the shared list
    for (auto& node : nodes->edit())
        if (is_tailscale(node)) {
            auto& fields = *node.edit_untagged().mapping();
            auto const written = text_or_empty(fields, "state-dir");
            fields.set("state-dir",
                       fmt::format("{}/login-{}", download_folder(profile), sha256_hex(written)));
        }
}

}  // namespace

std::string download_folder(std::string_view profile) {
    return fmt::format("downloads/{}", sha256_hex(profile));
}

void normalize_runtime_providers(Mapping& config, std::string_view profile) {
    constexpr std::string_view keys[] = {"type", "url", "path"};
    spell_as_usual(config, provider_sections);
    for_each_provider(config, [&](Mapping& provider) { spell_as_usual(provider, keys); });
    keep_dashboard_apart(config);
    keep_logins_apart(config, "proxies", profile);
    for_each_provider(config, [&](Mapping& provider) { keep_logins_apart(provider, "payload", profile); });

    std::map<std::string, std::string> downloads;  // by the path that the profile has written
    for_each_provider(config, [&](Mapping& provider) {
        if (!is_remote(provider)) return;
        auto const path = written_path(provider);
        auto const source = fmt::format("{}{}{}", path, '\0', text_or_empty(provider, "url"));
        auto const place = fmt::format("{}/{}", download_folder(profile), sha256_hex(source));
        downloads.emplace(path, place);
        provider.set("path", place);
    });
    for_each_provider(config, [&](Mapping& provider) {
        if (is_remote(provider)) return;
        auto const download = downloads.find(written_path(provider));
        if (download != downloads.end() && !download->first.empty()) provider.set("path", download->second);
    });
}

}  // namespace tolmo
