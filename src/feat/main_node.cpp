#include "feat/main_node.h"

#include "config/config.h"
#include "data/json.h"

namespace tolmo {

namespace {

using corelink::ProxyType;

constexpr std::uint32_t time_limit = 5000;  // in milliseconds

// The group or node to which the core sends what no single rule is about.
Result<Text> main_target(Config const& config, corelink::Mihomo const& core, Wait const& wait) {
    auto const mode = config.core_config.data()->get_mode();
    if (mode == "global") return Text("GLOBAL");
    if (mode == "direct") return Text("DIRECT");
    auto const rules = TRY(core.get_rules(wait));
    auto const last = std::ranges::find(rules.list, corelink::RuleType::Match, &corelink::Rule::type);
    return last == rules.list.end() ? Text("DIRECT") : last->proxy;
}

Result<bool> is_dead(Config const& config, corelink::Mihomo const& core, Wait const& wait) {
    auto const target = TRY(main_target(config, core, wait));
    auto const proxies = TRY(core.get_proxies(wait)).proxies;
    auto const settings = config.settings.data();
    auto address = value_of<&ITolmo::default_latency_test>(*settings);

    auto const* node = proxies.find(target);
    if (node && !node->test_url.value_or("").empty()) address = *node->test_url;
    // A node can be called like its group. The core lists one of them, so a group may seem to use itself.
    constexpr int most_groups = 100;
    for (int i = 0; i < most_groups && node && !node->now.value_or("").empty(); ++i)
        node = proxies.find(*node->now);
    if (!node || node->type == ProxyType::Direct || node->type == ProxyType::Compatible) return false;

    auto const answer =
        TRY(core.ask(corelink::endpoint("delay_proxy_by_name"),
                     {{"proxyName", target},
                      {"testUrl", address.empty() ? Text("https://www.gstatic.com/generate_204") : address},
                      {"timeout", time_limit}},
                     wait));
    return TRY(read_json<corelink::ProxyDelay>(answer)).delay == 0;
}

}  // namespace

bool is_main_node_dead(Config const& config, corelink::Mihomo const& core, Wait const& wait) {
    return is_dead(config, core, wait).value_or(false) && !wait.ended();
}

}  // namespace tolmo
