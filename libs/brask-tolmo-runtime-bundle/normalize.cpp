#include "brask-tolmo-runtime-bundle/normalize.h"

#include <algorithm>
#include <map>

#include "base/ascii_lower.h"
#include "base/folder.h"
#include "base/replace_all.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "data/record.h"
#include "platform/digest.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

struct Provider {
    std::string_view section;
    Value key;
};

// The providers that use one file, by their address; those that only read it have none.
using SharedFile = std::map<std::string, std::vector<Provider>>;

Result<std::string> destination_of(fs::path const& root, std::string_view path, bool remote) {
    if (!remote)
        if (auto file = resolve_local_provider(root, path))
            if (auto destination = destination_below(root, *file)) return destination;
    return resolve_remote_destination(root, path);
}

// Whether the core or this file gives such a name to a list, by its address. A profile that knows the address of another
// one's list could otherwise take its place.
bool is_given_name(std::string_view destination) {
    return is_core_file(destination) || destination.substr(destination.rfind('/') + 1).starts_with("btn-");
}

// Whether a download there would replace what the core, a dashboard or a node keeps in its folder, or fail since a folder
// lies there. A name without an extension is left to the folders of nodes, and to providers without "path".
bool is_misplaced(fs::path const& root, std::string_view destination) {
    auto const top = destination.substr(0, destination.find('/'));
    if (top == dashboard_folder || top == "tailscale" || is_core_file(top) || is_given_name(destination) ||
        !fs::path(destination).has_extension())
        return true;
    std::error_code error;
    return is_directory(fs::status(root / destination, error)) || error == std::errc::not_a_directory;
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

// Whether the file holds what another address has sent. The first address gets the file as it is.
bool belongs_to_other_address(Mapping& origins, std::string const& destination, std::string const& url) {
    Value const origin = sha256_hex(url);
    auto const* known = origins.find(destination);
    if (!known) origins.set(destination, origin);
    return known && *known != origin;
}

// The core shows this folder's files to all who ask, without its secret, and empties it for a download. So it holds
// nothing else, and no page from another address.
void keep_dashboard_apart(Mapping& config, Mapping& origins, ClaimedDestinations& claimed) {
    auto const* folder = text_of(config, "external-ui");
    if (!folder || folder->empty()) return;
    std::string name = "page";
    for (auto const& part : fs::path(replace_all(folder->str(), "\\", "/")))
        if (is_bare_file_name(part.native())) name = part;
    auto place = fmt::format("{}/{}", dashboard_folder, name);
    auto const* url = text_of(config, "external-ui-url");
    auto const address = url ? url->str() : "";
    if (belongs_to_other_address(origins, place, address))
        place = hashed_destination(place, address, claimed);
    config.set("external-ui", place);
}

// Which of its users' addresses a file belongs to: an empty one if to none, and nothing if to another profile's. What
// nobody has downloaded is the user's own. A missing file goes to the only address that asks for it.
std::optional<std::string> find_owner(Mapping& origins, fs::path const& root, std::string const& destination,
                                      SharedFile const& users) {
    auto const* known = origins.find(destination);
    std::error_code unknown;
    if (auto const& last = users.rbegin()->first;
        !known && users.size() == 1 + users.count("") && !fs::exists(root / destination, unknown)) {
        origins.set(destination, sha256_hex(last));
        return last;
    }
    if (!known) return "";
    for (auto const& [url, _] : users)
        if (*known == Value(sha256_hex(url))) return url;
    return std::nullopt;
}

void move_provider(Mapping& config, Provider const& provider, std::string_view from, std::string const& to) {
    auto* section = config.edit(provider.section)->edit_untagged().mapping();
    section->edit_or_add(provider.key).edit_untagged().mapping()->set("path", to);
    log_warn(LogCategory::Config, "provider {}/{} shared cache {:?} with another source; using {:?}",
             provider.section, debug_text(provider.key), from, to);
}

}  // namespace

Result<> normalize_runtime_providers(Mapping& config, fs::path const& config_root, Mapping& origins,
                                     bool is_users_own) {
    auto root = TRY(resolve_existing(config_root));
    spell_providers_as_usual(config);
    ClaimedDestinations claimed;
    keep_dashboard_apart(config, origins, claimed);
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
            // The core accepts ".." in a path that doesn't leave its folder.
            if (!destination)
                destination =
                    resolve_remote_destination(root, (root / path->view()).lexically_normal().native());
            if (!destination) continue;
            claimed.insert(*destination);
            // The core tests nodes through any other that the profile names, which then sees their passwords.
            if (remote || section == "proxy-providers")
                files[*destination][remote && url ? url->str() : ""].push_back({section, key});
        }
    }

    std::error_code unknown;
    for (auto const& [destination, users] : files) {
        bool const misplaced = is_misplaced(root, destination);
        std::optional<std::string> owner;
        if (!is_given_name(destination))
            owner = misplaced ? "" : find_owner(origins, root, destination, users);
        // Move it to the top level, since a folder on its way can be in the wrong place, too.
        auto const name = misplaced ? destination.substr(destination.rfind('/') + 1) : destination;
        for (auto const& [url, providers] : users) {
            if (url.empty() ? is_users_own || owner : url == owner) continue;
            auto own_file = hashed_destination(name, url, claimed);
            while (fs::is_directory(root / own_file, unknown))
                own_file = hashed_destination(name, url, claimed);
            for (auto const& provider : providers) move_provider(config, provider, destination, own_file);
        }
    }
    return {};
}

}  // namespace tolmo
