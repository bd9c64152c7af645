/*
 * Joins what the running core reports with what its configuration says into the view for the page.
 * The providers are fetched on a pool thread while the calling thread gets the node list and
 * corrects it; both then go to build_proxy_view() along with the configured groups. If the
 * providers can't be fetched, the view is built without them, but a failure of the node list or
 * its correction ends the call. The configuration is read leniently: what has the wrong type is
 * skipped or counts as empty.
 */
#include "feat/proxy_view.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "brask-tolmo-faults/fault.h"

namespace tolmo {

namespace {

// What isn't a list gives no texts, and items of another type are dropped: [y, 5, x] gives y and
// x, in that order.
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

// All or nothing: the first provider that fails discards those already fetched.
Result<corelink::ProxyProviders> fetch_providers(std::vector<Text> const& names, corelink::Mihomo const& core,
                                                 Wait const& wait) {
    corelink::ProxyProviders all;
    for (auto const& name : names)
        all.providers[name] = TRY(core.get_proxy_provider_by_name(name.view(), wait));
    return all;
}

// Of nodes with one name, the core's list holds any. If it holds a provider's in place of one that the configuration
// lists itself, the latter is taken from the provider "default", which has all of those.
Result<> restore_own_nodes(corelink::Proxies& proxies, Mapping const& config, corelink::Mihomo const& core,
                           Wait const& wait) {
    // Names that the configuration lists itself but for which the core's list holds a provider's
    // node.
    std::set<Text> hidden;
    if (auto const* own = config["proxies"].untagged().list())
        for (auto const& node : *own)
            if (auto const* name = node.untagged()["name"].untagged().text())
                if (auto const* listed = proxies.proxies.find(*name);
                    listed && !listed->provider_name.empty())
                    hidden.insert(*name);
    // Spares the core a request in the usual case without such a clash.
    if (hidden.empty()) return {};
    for (auto& node : TRY(core.get_proxy_provider_by_name("default", wait)).proxies)
        if (hidden.contains(node.name)) proxies.proxies[node.name] = std::move(node);
    return {};
}

// The parts of "vmess|trojan", as they are.
std::vector<Text> excluded_types(Value const& value) {
    std::vector<Text> types;
    auto const* text = value.untagged().text();
    if (!text || text->empty()) return types;
    // Blanks and empty parts are kept: "vmess|| trojan|" gives "vmess", "", " trojan" and "".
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
        // A missing key or a value that isn't a boolean counts as false, even the text 'true'.
        auto is_set = [&](std::string_view key) { return group[key].untagged().boolean(false); };
        bool takes_all = is_set("include-all") || is_set("include-all-providers");
        // Must be asked before the assignment below, which creates the entry. Of groups with one
        // name, the first fixes the place in `names` and the last the contents.
        bool is_new = !groups.entries.contains(*name);
        groups.entries[*name] = {.uses = takes_all ? all_providers : texts_in(group["use"]),
                                 .exclude_types = excluded_types(group["exclude-type"])};
        // The unnamed group and "GLOBAL" keep their entries but aren't listed. The match is exact,
        // so "global" is listed.
        if (is_new && !name->empty() && *name != "GLOBAL") groups.names.push_back(*name);
    }
    return groups;
}

Result<ProxyViewV1> get_proxy_view(std::optional<Mapping> const& runtime, corelink::Mihomo const& core,
                                   ThreadPool& pool, Wait const& wait) {
    auto const config = runtime.value_or(Mapping());
    auto asked = in_background(
        pool, [&] { return fetch_providers(sorted_keys(config["proxy-providers"]), core, wait); });
    auto proxies = core.get_proxies(wait);
    // The failure is kept in `proxies` rather than returned here, as the task may still be reading
    // `config`.
    if (proxies)
        if (auto restored = restore_own_nodes(*proxies, config, core, wait); !restored)
            proxies = restored.failure();
    // The task refers to our arguments, so it must finish first. It is cancelled with `wait`.
    auto const providers = *asked.get(Wait());
    if (!proxies) return retold(proxies.failure(), "get all proxies failed, {}", proxies.failure().message());
    return build_proxy_view(*proxies, providers ? &*providers : nullptr, collect_configured_groups(config));
}

}  // namespace tolmo
