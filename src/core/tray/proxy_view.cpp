/*
 * Combines two answers of the core with the groups of the runtime configuration into one view.
 * get_proxy_view() has the providers fetched on the pool while it fetches the proxies itself, then
 * hands both to build_proxy_view() with what collect_configured_groups() has found. Configuration
 * values of an unexpected type are skipped, not reported.
 */
#include "core/tray/proxy_view.h"

#include <algorithm>
#include <ranges>

namespace tolmo {

namespace {

std::vector<Text> texts_in(Value const& value) {
    std::vector<Text> texts;
    if (auto const* list = value.untagged().list())
        for (auto const& item : *list)
            if (auto const* text = item.untagged().text()) texts.push_back(*text);
    return texts;
}

std::vector<Text> sorted_keys(Value const& value) {
    std::vector<Text> keys;
    if (auto const* mapping = value.untagged().mapping())
        for (auto const& [key, _] : *mapping)
            if (auto const* text = key.untagged().text()) keys.push_back(*text);
    std::ranges::sort(keys);
    return keys;
}

// The parts of "vmess|trojan", as they are.
std::vector<Text> excluded_types(Value const& value) {
    std::vector<Text> types;
    auto const* text = value.untagged().text();
    if (!text || text->empty()) return types;
    // Empty parts and spaces stay: "vmess|| trojan" gives "vmess", "" and " trojan".
    for (auto part : std::views::split(text->view(), '|')) types.emplace_back(std::string_view(part));
    return types;
}

}  // namespace

ConfiguredGroups collect_configured_groups(Mapping const& runtime) {
    ConfiguredGroups groups;
    auto const* configured = runtime["proxy-groups"].untagged().list();
    if (!configured) return groups;
    auto const all_providers = sorted_keys(runtime["proxy-providers"]);
    for (auto const& item : *configured) {
        auto const& group = item.untagged();
        auto const* name = group["name"].untagged().text();
        if (!name) continue;
        auto is_set = [&](std::string_view key) { return group[key].untagged().boolean(false); };
        // Either switch replaces the group's own "use" list with the sorted names of all
        // providers.
        bool takes_all = is_set("include-all") || is_set("include-all-providers");
        // This must be asked before operator[] adds the name. Of two groups with one name the
        // later settings win, but the name is listed once, at its first place.
        bool is_new = !groups.entries.contains(*name);
        groups.entries[*name] = {.uses = takes_all ? all_providers : texts_in(group["use"]),
                                 .exclude_types = excluded_types(group["exclude-type"])};
        // An empty name and GLOBAL keep their entries and are only left out of the listed names.
        if (is_new && !name->empty() && *name != "GLOBAL") groups.names.push_back(*name);
    }
    return groups;
}

Result<ProxyViewV1> get_proxy_view(std::optional<Mapping> const& runtime, corelink::Mihomo const& core,
                                   ThreadPool& pool, Wait const& wait) {
    auto asked = in_background(pool, [&] { return core.get_proxy_providers(wait); });
    auto const proxies = core.get_proxies(wait);
    // The task refers to our arguments, so it must finish first. It is cancelled with `wait`.
    auto const providers = *asked.get(Wait());
    // Only the proxies are essential. Failed providers are passed on as a null pointer, and a
    // missing runtime as an empty mapping, which yields no configured groups.
    if (!proxies) return fail("get all proxies failed, {}", proxies.failure().message());
    return build_proxy_view(*proxies, providers ? &*providers : nullptr,
                            collect_configured_groups(runtime.value_or(Mapping())));
}

}  // namespace tolmo
