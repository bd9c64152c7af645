#include "brask-tolmo-runtime-bundle/normalize.h"

#include <map>

#include "brask-tolmo-runtime-bundle/destination.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/digest.h"

namespace tolmo {

namespace {

// The core reads the whole answer into its memory, and ends once that is full. Subscriptions have the same limit.
constexpr std::int64_t largest_list = 32 << 20;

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
    std::map<std::string, std::string> downloads;  // by the path that the profile has written
    for_each_provider(config, [&](Mapping& provider) {
        if (!is_remote(provider)) return;
        auto const path = written_path(provider);
        auto const source = fmt::format("{}{}{}", path, '\0', text_or_empty(provider, "url"));
        auto const place = fmt::format("{}/{}", download_folder(profile), sha256_hex(source));
        downloads.emplace(path, place);
        provider.set("path", place);
        auto const limit = provider["size-limit"].untagged().integer().value_or(0);  // 0 is none
        if (limit <= 0 || limit > largest_list) provider.set("size-limit", largest_list);
    });
    for_each_provider(config, [&](Mapping& provider) {
        if (is_remote(provider)) return;
        auto const download = downloads.find(written_path(provider));
        if (download != downloads.end() && !download->first.empty()) provider.set("path", download->second);
    });
}

}  // namespace tolmo
