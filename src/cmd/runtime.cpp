/*
 * Shows the latest runtime configuration as a mapping, as YAML, or by its logs and its chain, and
 * hands a new chain to `Changes`. The readers ask for `latest()` anew at each call and keep
 * nothing in between. The two that render YAML go through `generated_config`, which makes a
 * failure of a missing configuration, while `get_runtime_config` passes on the empty optional.
 */
#include "config/runtime.h"
#include "cmd/commands.h"
#include "config/layer.h"
#include "config/mihomo_yaml.h"
#include "config/proxy_chain.h"
#include "core/manager/changes.h"

namespace tolmo {

namespace {

using Runtime = Layer<IRuntime>;

std::optional<Mapping> get_runtime_config(Runtime& runtime, Wait const&) { return runtime.latest()->config; }

ItemLogs get_runtime_logs(Runtime& runtime, Wait const&) { return runtime.latest()->item_logs; }

Result<Mapping> generated_config(Runtime& runtime) {
    // A copy, so that moving out of it below leaves the shared runtime as it is.
    auto config = runtime.latest()->config;
    if (!config) return fail("failed to parse config to yaml file");
    return *std::move(config);
}

Result<std::string> get_runtime_yaml(Runtime& runtime, Wait const&) {
    return render_mihomo_yaml(TRY(generated_config(runtime)));
}

Result<std::string> get_runtime_proxy_chain_config(Runtime& runtime, Wait const&, std::string exit_node) {
    auto const config = TRY(generated_config(runtime));
    // Points into `config`, which therefore has to live until the text is rendered.
    auto* proxies = config["proxies"].list();
    if (!proxies) return fail("failed to get proxies or proxy-groups");
    return render_mihomo_yaml(Mapping{{"proxies", proxy_chain_to(*proxies, exit_node)}});
}

Result<ValidationOutcome> update_proxy_chain(Changes& changes, Wait const& wait,
                                             std::optional<Value> const& chain) {
    // No value and a value that is no list, such as a text, both come to an empty list of names.
    auto const* names = chain ? chain->list() : nullptr;
    return changes.set_proxy_chain(names ? *names : List(), wait);
}

// Empty if none is set. The links that a profile makes by itself are no chain in this sense.
std::vector<Text> get_proxy_chain(Runtime& runtime, Wait const&) {
    std::vector<Text> names;
    // `latest` is held for the whole loop, which walks through names that belong to it. Names that
    // are no text are left out.
    if (auto const latest = runtime.latest(); latest->chain)
        for (auto const& name : latest->chain->names)
            if (auto const* text = name.text()) names.push_back(*text);
    return names;
}

}  // namespace

std::span<Command const> runtime_commands() {
    static constexpr Command rows[] = {
        command<get_runtime_config>("get_runtime_config").may_fail(),
        command<get_runtime_yaml>("get_runtime_yaml"),
        command<get_runtime_logs>("get_runtime_logs").may_fail(),
        command<get_runtime_proxy_chain_config>("get_runtime_proxy_chain_config", {"proxy_chain_exit_node"}),
        command<get_proxy_chain>("get_proxy_chain"),
        command<update_proxy_chain>("update_proxy_chain_config_in_runtime", {"proxy_chain_config"}),
    };
    return rows;
}

}  // namespace tolmo
