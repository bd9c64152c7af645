/*
 * Holds the core's requests as a constant table and the few functions that read it. A caller picks
 * a row with `endpoint`, or goes through them all with `endpoints`, and has `fill_in` put
 * arguments into the request and the body. `Endpoint::arguments` runs the same `fill_in` to
 * collect the names, so both agree on what counts as one. The templates before the table tie a
 * row's reply to a type.
 */
#include "corelink/endpoints.h"

#include <algorithm>

#include "corelink/base_config.h"
#include "corelink/connection.h"
#include "corelink/frames.h"
#include "corelink/provider.h"
#include "corelink/rule.h"
#include "corelink/version.h"

namespace tolmo::corelink {

using namespace std::chrono_literals;

namespace {

// Reads the answer into a T and writes that out again, so the page gets what T can hold, under the
// keys of its `fields`, and not the core's own text.
template <class T>
Result<std::string> rewrite(std::string_view answer) {
    return write_json(TRY(read_json<T>(answer)));
}
// Takes the conversion and the shape from the same T, so that the two can't disagree.
template <class T>
constexpr ForPage web_form{rewrite<T>, &shape_of<T>};
// For feeds whose messages go on unchanged: T is not read here and only tells their shape.
template <class T>
constexpr ForPage passed_on{nullptr, &shape_of<T>};

// Designated initialisers must follow the order in which `Endpoint` declares its members, and what
// a row leaves out keeps its default. Rows without a request are commands that send nothing to the
// core. Two commands may share a request, as the two feeds of "/connections" do, but a command
// must be there only once, since the first match is used. Of the feeds, only `ws_logs` drops
// messages for a slow page.
constexpr Endpoint table[] = {
    {.command = "update_controller"},
    {.command = "update_secret"},

    // The core itself
    {.command = "get_version",
     .request = "GET /version",
     .for_page = web_form<MihomoVersion>,
     .doing = "get mihomo version"},
    {.command = "flush_fakeip", .request = "POST /cache/fakeip/flush", .doing = "flush fakeip cache"},
    {.command = "flush_dns", .request = "POST /cache/dns/flush", .doing = "flush dns cache"},

    // Connections
    {.command = "get_connections",
     .request = "GET /connections",
     .for_page = web_form<Connections>,
     .doing = "get all connections"},
    {.command = "close_all_connections", .request = "DELETE /connections", .doing = "close all connections"},
    {.command = "close_connection",
     .request = "DELETE /connections/{connectionId}",
     .doing = "close connection"},

    // Groups
    {.command = "get_groups",
     .request = "GET /group",
     .for_page = web_form<Groups>,
     .doing = "get all groups"},
    {.command = "get_group_by_name",
     .request = "GET /group/{groupName}",
     .for_page = web_form<Proxy>,
     .doing = "get group[{groupName}]"},
    {.command = "delay_group",
     .request = "GET /group/{groupName}/delay?url={testUrl}&timeout={timeout}",
     .for_page = web_form<GroupDelays>,
     .doing = "delay group[{groupName}]"},

    // Providers of nodes
    {.command = "get_proxy_providers",
     .request = "GET /providers/proxies",
     .for_page = web_form<ProxyProviders>,
     .doing = "get all proxy providers"},
    {.command = "get_proxy_provider_by_name",
     .request = "GET /providers/proxies/{providerName}",
     .for_page = web_form<ProxyProvider>,
     .doing = "get proxy provider[{providerName}]"},
    {.command = "update_proxy_provider",
     .request = "PUT /providers/proxies/{providerName}",
     .doing = "update proxy provider[{providerName}]",
     .limit = 30s},
    {.command = "healthcheck_proxy_provider",
     .request = "GET /providers/proxies/{providerName}/healthcheck",
     .doing = "healthcheck proxy provider[{providerName}]",
     .limit = 60s},
    {.command = "healthcheck_node_in_provider",
     .request =
         "GET /providers/proxies/{providerName}/{proxyName}/healthcheck?url={testUrl}&timeout={timeout}",
     .for_page = web_form<ProxyDelay>,
     .doing = "healthcheck node[{proxyName}]",
     .refused = "healthcheck node[{proxyName}] error: "},

    // Nodes
    {.command = "get_proxies",
     .request = "GET /proxies",
     .for_page = web_form<Proxies>,
     .doing = "get all proxies"},
    {.command = "get_proxy_by_name",
     .request = "GET /proxies/{proxyName}",
     .for_page = web_form<Proxy>,
     .doing = "get proxy[{proxyName}]"},
    {.command = "select_node_for_group",
     .request = "PUT /proxies/{groupName}",
     .body = R"({"name":{node}})",
     .doing = "select node[{node}] for group[{groupName}]",
     .limit = 10s},  // a Fallback group first tests a node that has failed, for up to 5 s
    {.command = "unfixed_proxy",
     .request = "DELETE /proxies/{groupName}",
     .doing = "unfixed group[{groupName}]"},
    {.command = "delay_proxy_by_name",
     .request = "GET /proxies/{proxyName}/delay?timeout={timeout}&url={testUrl}",
     .for_page = web_form<ProxyDelay>,
     .doing = "delay proxy[{proxyName}]",
     .refused = "delay proxy[{proxyName}], mark it timeout, response error message: "},

    // Rules
    {.command = "get_rules", .request = "GET /rules", .for_page = web_form<Rules>, .doing = "get all rules"},
    {.command = "get_rule_providers",
     .request = "GET /providers/rules",
     .for_page = web_form<RuleProviders>,
     .doing = "get all rule providers"},
    {.command = "update_rule_provider",
     .request = "PUT /providers/rules/{providerName}",
     .doing = "update rule provider[{providerName}]",
     .limit = 30s},

    // Settings and maintenance
    {.command = "get_base_config",
     .request = "GET /configs",
     .for_page = web_form<BaseConfig>,
     .doing = "get base config"},
    // It answers once the providers of the earlier and of the new configuration are there or have failed, 40 s each. The
    // program itself waits no longer than its configurations need (CoreManager::reload_limit).
    {.command = "reload_config",
     .request = "PUT /configs?force={force}",
     .body = R"({"path":{configPath}})",
     .doing = "reload base config",
     .limit = 140s},
    {.command = "patch_base_config",
     .request = "PATCH /configs",
     .body = "{data}",
     .doing = "patch base config"},
    {.command = "update_geo", .request = "POST /configs/geo", .doing = "update geo database", .limit = 60s},
    {.command = "restart", .request = "POST /restart", .doing = "restart core"},
    {.command = "upgrade_core",
     .request = "POST /upgrade?channel={channel}&force={force}",
     .doing = "upgrade core",
     .limit = 90s},
    {.command = "upgrade_ui", .request = "POST /upgrade/ui", .doing = "upgrade ui", .limit = 90s},
    {.command = "upgrade_geo", .request = "POST /upgrade/geo", .doing = "upgrade geo database", .limit = 90s},

    // Feeds
    {.command = "ws_traffic", .request = "FEED /traffic", .for_page = passed_on<Traffic>},
    {.command = "ws_memory", .request = "FEED /memory", .for_page = passed_on<Memory>},
    {.command = "ws_connections", .request = "FEED /connections", .for_page = passed_on<Connections>},
    {.command = "ws_connections_count",
     .request = "FEED /connections",
     .for_page = {connections_count_body, &shape_of<ConnectionsCount>}},
    {.command = "ws_logs",
     .request = "FEED /logs?level={level}",
     .for_page = {log_line_body, &shape_of<LogLine>, dropped_log_lines}},
    {.command = "ws_disconnect"},
    {.command = "clear_all_ws_connections"},
};

// Tells an argument such as `{node}` from a brace of JSON, which a quote follows in these bodies.
// Only the first letter counts, so `testUrl` is a name as well.
bool begins_name(char c) { return c >= 'a' && c <= 'z'; }

}  // namespace

// The table has static storage, so the span and the texts in its rows stay valid as long as the
// program runs.
std::span<Endpoint const> endpoints() { return table; }

Endpoint const& endpoint(std::string_view command) {
    // The result of the search is used without a look at the end of the table; the caller's
    // promise that the command exists is what makes this valid.
    return *std::ranges::find(table, command, &Endpoint::command);
}

std::string fill_in(std::string_view text,
                    std::function<std::string(std::string_view name)> const& argument) {
    std::string filled;
    // With `{"name":{node}}`, the first brace is passed over because a quote follows it.
    // `{"name":` is copied, `argument("node")` is added, and the next round copies the last brace
    // and ends.
    while (!text.empty()) {
        // A brace that no lowercase letter follows is part of the JSON body.
        auto start = text.find('{');
        while (start < text.size() && !begins_name(text[start + 1])) start = text.find('{', start + 1);
        // If no name is left, `start` is npos and this copies the whole rest, so the loop can end
        // right after it.
        filled += text.substr(0, start);
        if (start >= text.size()) break;
        // Relies on each name being closed by a brace.
        auto end = text.find('}', start);
        // The result goes in as it is and is not searched for names again, so a value with braces
        // does no harm to the rest. Encoding is up to `argument`: `{node}` has no quotes around it
        // in the body, so a JSON text must bring its own.
        filled += argument(text.substr(start + 1, end - start - 1));
        text.remove_prefix(end + 1);
    }
    return filled;
}

std::vector<std::string_view> Endpoint::arguments() const {
    std::vector<std::string_view> names;
    // Notes the name and returns an empty text, as only the visit matters here and the filled text
    // is thrown away. The names are views into the row's own texts, not copies.
    auto add = [&](std::string_view name) { return names.push_back(name), std::string(); };
    // The request comes before the body, which sets the order: `select_node_for_group` gives
    // `groupName`, then `node`.
    fill_in(request, add);
    fill_in(body, add);
    // Moves `timeout` to the end and leaves the others in their order. `delay_proxy_by_name` has
    // it before the address, so `proxyName, timeout, testUrl` becomes `proxyName, testUrl,
    // timeout`, the same order as in `delay_group`. An unstable partition could mix up the rest.
    std::ranges::stable_partition(names, [](auto name) { return name != "timeout"; });
    return names;
}

}  // namespace tolmo::corelink
