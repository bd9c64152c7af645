#include "brask-tolmo-runtime-bundle/normalize.h"

#include <algorithm>
#include <map>

#include "base/ascii_lower.h"
#include "brask-tolmo-runtime-bundle/destination.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/digest.h"

namespace tolmo {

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

// Equal for "./list.yaml" and "list.yaml".
std::string written_path(Mapping const& provider) {
    auto const* path = text_of(provider, "path");
    return path ? runtime_destination(*path).value_or(path->str()) : "";
}

}  // namespace

std::string download_folder(std::string_view profile) {
    return fmt::format("downloads/{}", sha256_hex(profile));
}

void normalize_runtime_providers(Mapping& config, std::string_view profile) {
    constexpr std::string_view keys[] = {"type", "url", "path", "payload"};
    spell_as_usual(config, provider_sections);
    for_each_provider(config, [&](Mapping& provider) { spell_as_usual(provider, keys); });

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
