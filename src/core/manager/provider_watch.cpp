#include "core/manager/provider_watch.h"

#include <algorithm>
#include <fstream>

#include <fmt/ranges.h>

#include "base/white_space.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/node_use.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/manager/dashboard_download.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "core/selection/chosen_nodes.h"
#include "core/selection/empty_groups.h"
#include "core/selection/lost_nodes.h"
#include "core/service/service_core.h"
#include "core/validate/core_files.h"
#include "corelink/core_words.h"
#include "corelink/feeds.h"
#include "corelink/mihomo.h"
#include "data/content.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

// Most loads end sooner, and nobody needs to hear of those.
constexpr auto usual_reload = 500ms;
constexpr Duration first_look = 100ms, longest_between_looks = 500ms;
// Between looks at the groups while lists are missing. The log doesn't tell of all that can happen meanwhile: without a
// network, a Fallback group drops its fixed node.
constexpr Duration first_pause = 2s, longest_pause = 60s;

// The providers that the core must load: neither those within the configuration nor a section that is none.
Mapping providers_to_load(Mapping const& runtime, std::string_view section) {
    auto const* providers = runtime[section].untagged().mapping();
    Mapping found;
    if (!providers) return found;
    for (auto const& [name, provider] : *providers)
        if (provider.untagged()["type"].untagged() != Value("inline")) found.set(name, provider.untagged());
    return found;
}

bool has_providers_to_load(Mapping const& runtime) {
    return longest_provider_load(runtime) > Duration::zero();
}

// A Fallback group drops the user's node during an outage. The one that stands in for missing geo data also follows others.
bool has_group_to_follow(Mapping const& runtime) {
    auto const* groups = runtime["proxy-groups"].untagged().list();
    return groups && std::ranges::any_of(*groups, [](Value const& group) {
               return group.untagged()["type"].untagged() == Value("fallback");
           });
}

// Nothing or a web page has come, as when the list's site is gone and its host answers all the same. The core takes that, and
// has no rules then.
bool is_no_list(Value const& provider) {
    if (provider.untagged()["type"].untagged() != Value("http")) return false;
    auto const file = downloaded_list(text_in(provider.untagged()["path"]));
    std::ifstream stream(file ? *file : "");
    std::string beginning(100, '\0');
    beginning.resize(stream.read(beginning.data(), beginning.size()).gcount());
    return stream.is_open() && (beginning.empty() || trimmed(beginning).starts_with('<'));
}

void wait_for_another_network(Wait const& wait) {
    auto changes = NetworkChanges::follow();
    if (!changes) sleep_for(longest_pause, wait);
    if (changes && changes->wait_for_next(wait)) changes->wait_until_settled(wait);
}

}  // namespace

// The core downloads all providers of one kind in parallel, and gives up on each after 20 seconds.
Duration longest_provider_load(Mapping const& runtime) {
    Duration sum{};
    for (std::string_view const section : {"proxy-providers", "rule-providers"})
        if (!providers_to_load(runtime, section).empty()) sum += 20s;
    return sum;
}

ProviderWatch::ProviderWatch(Needs needs)
    : needs_(std::move(needs)),
      watch_("provider-watch", std::bind_front(&ProviderWatch::run, this),
             [](Load const&) { log_error(LogCategory::Core, "watching the core's providers panicked"); }) {}

void ProviderWatch::follow(Phase phase) { watch_.set(Load{phase, needs_.run_state.readiness()}); }

// The end of a load that is under way comes with a look of its own.
void ProviderWatch::on_list_updated() {
    if (!needs_.run_state.snapshot_run_state().loading_providers) follow(Phase::Loading);
}

void ProviderWatch::run(Load const& load, Wait const& current) {
    auto& run_state = needs_.run_state;
    auto const runtime = needs_.config.runtime.latest();
    bool const loads_something = runtime->config && has_providers_to_load(*runtime->config);
    if (load.phase == Phase::Reloading) {
        if (loads_something && sleep_for(usual_reload, current))
            run_state.set_loading_providers(load.core, true);
    } else if (!loads_something || wait_until_loaded(load.core, current)) {
        bool const was_shown = run_state.set_loading_providers(load.core, false);
        needs_.dashboard.on_core_loaded();
        auto const providers = find_providers();
        // The log is opened before the groups are looked at, and they are after the providers. Otherwise a list that comes in
        // between would go unnoticed.
        auto log = std::ranges::any_of(providers, &Provider::has_nodes) ? open_log(current) : std::nullopt;
        auto missing = find_missing(providers, current);
        needs_.chosen_nodes.look_soon();
        if (was_shown || loads_something) needs_.refresh_tray();
        if (!providers.empty() || (runtime->config && has_group_to_follow(*runtime->config)))
            follow_nodes(load.core, providers, std::move(missing), std::move(log), current);
    }
}

// False if the core has ended, or has got another configuration.
bool ProviderWatch::wait_until_loaded(Readiness core, Wait const& current) const {
    for (auto pause = first_look; sleep_for(pause, current);
         pause = std::min(pause * 2, longest_between_looks)) {
        if (needs_.run_state.readiness() != core) return false;
        auto const has_loaded = needs_.core.has_loaded(current);
        if (has_loaded && *has_loaded) return true;
        if (has_loaded) needs_.run_state.set_loading_providers(core, true);
    }
    return false;
}

std::optional<http::WebSocket> ProviderWatch::open_log(Wait const& current) const {
    auto log = corelink::open_feed(needs_.core.config(), "/logs?level=info", current);
    return log ? std::optional(log.take()) : std::nullopt;
}

// The log has a line for each connection, so it is read only while lists of nodes are missing. One of rules may stay so for
// good.
void ProviderWatch::follow_nodes(Readiness core, std::vector<Provider> const& providers,
                                 std::vector<Provider> missing, std::optional<http::WebSocket> log,
                                 Wait const& current) {
    auto const runtime = needs_.config.runtime.latest();
    bool const follows_groups = std::ranges::any_of(providers, &Provider::has_nodes) ||
                                (runtime->config && has_group_to_follow(*runtime->config));
    for (auto pause = first_pause;; pause = std::min(pause + pause / 4, longest_pause)) {
        if (!std::ranges::any_of(missing, &Provider::has_nodes)) log.reset();
        Wait const next_look(current, missing.empty() ? longest_pause : pause);
        if (!log || !wait_for_list(*log, next_look)) wait_for_another_network(next_look);
        if (current.ended() || needs_.run_state.readiness() != core) return;
        std::vector<Provider> watched;
        std::ranges::copy_if(missing, std::back_inserter(watched), &Provider::has_nodes);
        // Also those that are there: an update can replace them by a web page.
        std::ranges::copy_if(providers, std::back_inserter(watched), std::not_fn(&Provider::has_nodes));
        auto still_missing = find_missing(watched, current);
        if (still_missing.size() < missing.size()) {
            needs_.refresh_tray();
            needs_.events.announce_refresh(TolmoEvent::RefreshProxy);
        }
        missing = std::move(still_missing);
        // The core updates the others by itself, too, and a node that the user has chosen may go or come. A Fallback
        // group drops it during an outage.
        if (follows_groups) needs_.chosen_nodes.look_soon();
    }
}

// False if the log ends before.
bool ProviderWatch::wait_for_list(http::WebSocket& log, Wait const& wait) {
    for (;;) {
        auto const event = log.next(wait);
        if (event.kind != http::WebSocket::Event::message) return false;
        if (corelink::is_about_provider(event.text)) return true;
    }
}

std::vector<ProviderWatch::Provider> ProviderWatch::find_providers() const {
    std::vector<Provider> found;
    auto const runtime = needs_.config.runtime.latest();
    if (!runtime->config) return found;
    for (auto const& [has_nodes, section] : {std::pair(true, "proxy-providers"), {false, "rule-providers"}})
        for (auto const& [key, provider] : providers_to_load(*runtime->config, section))
            if (auto name = core_key_name(key.untagged()))
                found.push_back(
                    {has_nodes, name->str(), provider["url"].is_null() ? provider["path"] : provider["url"]});
    return found;
}

// Returns those without nodes or rules, and tells of them. Without an answer, the core may be busy.
std::vector<ProviderWatch::Provider> ProviderWatch::find_missing(std::vector<Provider> const& providers,
                                                                 Wait const& wait) {
    std::vector<Provider> missing, empty;
    bool const has_rules = !std::ranges::all_of(providers, &Provider::has_nodes);
    auto const config = needs_.config.runtime.latest()->config.value_or(Mapping());
    auto const rules = has_rules ? needs_.core.get_rule_providers(wait) : corelink::RuleProviders();
    for (auto const& provider : providers) {
        bool is_answered = false, is_there = false;
        if (provider.has_nodes) {
            auto const answer = needs_.core.get_proxy_provider_by_name(provider.name, wait);
            is_answered = answer.ok();
            is_there = answer && !answer->proxies.empty();
        } else if (rules) {
            auto const* list = rules->providers.find(provider.name);
            is_answered = true;
            is_there = list && !list->updated_at.view().starts_with("0001-") &&  // never
                       !is_no_list(config["rule-providers"][provider.name]);
        }
        if (is_there) {
            std::erase_if(told_, [&](Told const& told) { return told.provider == provider; });
            continue;
        }
        missing.push_back(provider);
        if (is_answered || std::ranges::count(told_, provider, &Told::provider) > 0)
            empty.push_back(provider);
    }
    tell_of_missing(empty, wait);
    return missing;
}

// Only of those without which something may connect directly that would go through a node.
void ProviderWatch::tell_of_missing(std::vector<Provider> missing, Wait const& wait) {
    auto const config = needs_.config.runtime.latest()->config.value_or(Mapping());
    if (!missing.empty()) {
        auto const groups = needs_.core.get_groups(wait);
        if (!groups) return;
        bool const needs_nodes = has_group_without_nodes(*groups, config);
        auto const needed = rule_sets_for_nodes(config, rest_connects_directly(*groups, config));
        std::erase_if(missing, [&](Provider const& one) {
            return one.has_nodes ? !needs_nodes : !needed.contains(one.name);
        });
    }

    auto& run_state = needs_.run_state;
    auto const printed = missing.empty() ? std::vector<std::string>()
                                         : get_core_logs(run_state, needs_.output, needs_.service_core, wait);
    std::vector<MissingProvider> nodes, rules;
    std::vector<std::string> untold;
    for (auto const& provider : missing) {
        auto told = std::ranges::find(told_, provider, &Told::provider);
        if (told == told_.end()) {
            if (provider.has_nodes) untold.push_back(provider.name);
            told = told_.insert(told, {provider, ""});
        }
        auto reason =
            corelink::provider_failure_in(printed, provider.has_nodes ? "proxy" : "rule", provider.name);
        if (!reason.empty()) told->reason = std::move(reason);
        (provider.has_nodes ? nodes : rules).push_back({provider.name, told->reason});
    }
    run_state.set<&RunFacts::missing_providers>(std::move(nodes));
    run_state.set<&RunFacts::missing_rules>(std::move(rules));
    if (!untold.empty())
        needs_.events.notify_if_page_is_hidden(
            {DesktopNotice::ProvidersNotLoaded, {{"names", fmt::format("{}", fmt::join(untold, ", "))}}});
}

}  // namespace tolmo
