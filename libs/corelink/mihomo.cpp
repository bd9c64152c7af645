/*
 * Sends commands to the core over its local socket or over HTTP and turns the replies into typed
 * results. Most of the typed methods name an endpoint and call ask_for, which decodes what ask
 * returns. ask checks connection ids, holds the lock for orders to a group and passes on news of
 * groups; send below it fills in the request, limits its time, counts configuration changes and
 * sorts out failures. config_ may be updated from other threads, so it is guarded by mutex_ and
 * copied once per request.
 */
#include "corelink/mihomo.h"

#include <algorithm>

#include "base/replace_all.h"
#include "brask-tolmo-faults/fault.h"
#include "data/json.h"
#include "http/encoding.h"
#include "platform/core_output.h"
#include "tracing-marlow/event.h"

namespace tolmo::corelink {

namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;

// The body of a reply with an error status.
struct ErrorResponse {
    // Stays empty if the body is a JSON object without this key, which still counts as a readable
    // reply.
    std::string message;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&ErrorResponse::message>()};
};

// The settings that the program itself asks the core for.
struct OpenPorts {
    std::uint16_t mixed_port = 0;
    std::int64_t geo_update_interval = 0;  // until the first configuration is loaded
    std::optional<Value> tun;              // null for a moment after the start

    // Reads keys such as "mixed-port"; an absent one leaves the default above.
    static constexpr auto rules = from_kebab_case;
    static constexpr auto fields = std::array{
        field<&OpenPorts::mixed_port>(), field<&OpenPorts::geo_update_interval>(), field<&OpenPorts::tun>()};
};

struct LoadedGroups {
    // An absent key gives the same as null.
    std::optional<std::vector<Proxy>> proxies;  // null until the core has loaded them

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&LoadedGroups::proxies>()};
};

// Everything but reading may change the configuration: a reload, a patch, a restart.
bool changes_configuration(Endpoint const& endpoint) {
    auto const& request = endpoint.request;
    // The space ties each pattern to the start of the path: "PATCH /configs" counts, "PUT
    // /x/configs" doesn't. An upgrade counts only if a query follows directly.
    return !request.starts_with("GET") && !request.starts_with("FEED") &&
           (request.ends_with(" /configs") || request.contains(" /configs?") ||
            request.contains(" /restart") || request.contains(" /upgrade?"));
}

std::string plain_text(Value const& argument) {
    auto const* text = argument.text();
    // Text is used without quotes; any other value as its JSON, so 5 becomes "5" and true becomes
    // "true".
    return text ? text->str() : write_json(argument);
}

// The core decodes a plain path twice, so a group called "%41" would be "A". A path with codes where none are
// needed is decoded only once.
std::string encode_segment(std::string_view text, std::string_view kept) {
    // `kept` names characters that may stay as they are. It has no effect on a text with a percent
    // sign, of which every byte is encoded: "%41" becomes "%25%34%31".
    if (!text.contains('%')) return http::percent_encode(text, kept);
    std::string encoded;
    // The cast matters for bytes above 127: a signed char would be formatted as a negative number.
    for (char c : text) encoded += fmt::format("%{:02X}", static_cast<std::uint8_t>(c));
    return encoded;
}

// Path and query with every argument encoded, so that no argument can change their structure.
std::string fill_in_target(std::string_view target, Mapping const& arguments) {
    // Split at the question mark, as path and query need different encodings. Without one, the
    // path is everything and the second part is empty.
    auto path = target.substr(0, target.find('?'));
    return fill_in(path,
                   [&](auto name) {
                       // In a connection's id these four marks stay plain, so "." and ".." would
                       // reach the path as they are; ask turns such ids away beforehand.
                       return encode_segment(plain_text(arguments[name]),
                                             name == "connectionId" ? "-._~" : "");
                   }) +
           fill_in(target.substr(path.size()),
                   [&](auto name) { return http::form_encode(plain_text(arguments[name])); });
}

Duration time_limit(Endpoint const& endpoint, Mapping const& arguments, Duration usual) {
    // A "timeout" argument is how long the core itself may test, in milliseconds. Five seconds on
    // top let its answer arrive: 5000 gives a limit of 10 s. It takes precedence over the
    // endpoint's own limit.
    if (auto const test = arguments["timeout"].integer()) return std::chrono::milliseconds(*test) + 5s;
    return endpoint.limit > 0s ? endpoint.limit : usual;
}

// The HTTP status, even if the body was cut off; 0 if no status line arrived.
int status_of(Result<http::Reply> const& reply) {
    if (reply) return reply->status;
    // A reply that broke off after its status line still carries the status, so send can treat a
    // cut-off 500 as a refusal and not as silence.
    auto const* broken = reply.failure().find<http::NoReply>();
    return broken ? broken->status : 0;
}

Result<std::string> refuse(MihomoConfig const& config, Endpoint const& endpoint, Mapping const& arguments,
                           Result<http::Reply> const& reply) {
    // These texts are for people and the log, so the arguments are put in without URL encoding.
    auto fill = [&](std::string_view text) {
        return fill_in(text, [&](auto name) { return plain_text(arguments[name]); });
    };
    // If the reply was cut off, its own failure takes the place of the decoding error.
    auto response = reply ? read_json<ErrorResponse>(reply->body).context("error decoding response body")
                          : reply.failure();
    if (!response) {
        auto const text = fmt::format("{} failed, {}", fill(endpoint.doing), response.failure().message());
        return saying(text, response.failure()).context("Failed Response, " + text);
    }
    auto const message = readable_core_output(config.folder.in_users_words(response->message));
    // An endpoint without a `refused` text reports the refusal as a failure. One that has such a
    // text logs it and succeeds, with the core's message as the body.
    if (endpoint.refused.empty()) return saying(message, fail("Failed Response, {}", message));
    log_event(tolmo::LogLevel::Debug, "corelink::mihomo", "{}{}", fill(endpoint.refused), message);
    return write_json(Mapping{{"message", message}});
}

}  // namespace

std::string FolderNames::in_users_words(std::string text) const {
    // Without a core folder there is nothing to look for, and the text is returned unchanged.
    return cores.empty() ? text : replace_all(std::move(text), cores, users);
}

Result<http::Request> build_request(MihomoConfig const& config, std::string_view method,
                                    std::string_view path) {
    constexpr std::array known{"GET"sv, "POST"sv, "PUT"sv, "DELETE"sv, "PATCH"sv};
    // Removes all leading slashes, since the URL formats below add one. A path of nothing but
    // slashes becomes empty.
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    http::Request request{.method = std::string(method),
                          .headers = {{"Host", "localhost"}, {"Content-Type", "application/json"}}};
    // The local socket needs neither host nor secret; the URL's "localhost" is only a placeholder,
    // as the connection goes to `request.socket`.
    if (config.protocol == Protocol::LocalSocket) {
        if (!config.socket_path) return fail("Missing socket_path parameter");
        request.url = fmt::format("http://localhost/{}", path);
        request.socket = *config.socket_path;
    } else {
        if (!config.host) return fail("Missing external_host parameter");
        request.url = fmt::format("http://{}:{}/{}", *config.host, config.port.value_or(9090), path);
        // Without a secret the header is left out altogether.
        if (config.secret)
            request.headers.push_back({"Authorization", fmt::format("Bearer {}", *config.secret)});
    }
    // Tested after the address, so a missing socket path or host is reported before an unknown
    // method.
    if (std::ranges::find(known, method) == known.end()) {
        log_event(tolmo::LogLevel::Error, "corelink::mihomo", "method not supported: {}", method);
        return fail("The {} method not supported", method);
    }
    return request;
}

Mihomo::Mihomo(MihomoConfig config)
    : config_(std::move(config)),
      untested_nodes_([this](auto command, auto const& arguments, auto const& wait) {
          // Calls send and not ask, because ask itself takes the lock for orders and reports back
          // to untested_nodes_. The function holds `this`, so the object must stay where it was
          // built.
          return send(endpoint(command), arguments, wait);
      }) {}

Result<std::string> Mihomo::ask(Endpoint const& endpoint, Mapping const& arguments, Wait const& wait) const {
    // With these ids the path would no longer name a single connection.
    if (auto const* id = arguments["connectionId"].text(); id && (id->empty() || *id == "." || *id == ".."))
        return fail("Connection not found for the given id: {}", *id);

    // Lives until the function returns, so the lock covers the request and the call of
    // forget_soon. Requests that only read a group don't take it.
    std::optional<UntestedNodes::GroupOrder::Held> order;  // to a group
    if (auto const* group = arguments["groupName"].text(); group && !endpoint.request.starts_with("GET"))
        order = TRY(untested_nodes_.lock_orders(*group, wait));
    auto answer = send(endpoint, arguments, wait);
    // Searches the raw text for the key, which spares parsing each reply. Only get_groups hands
    // over its whole answer; for the others an empty text is passed.
    bool const tells_of_groups = answer && answer->contains(R"("now":)");
    if (tells_of_groups) untested_nodes_.forget_soon(endpoint.command == "get_groups" ? *answer : "");
    return answer;
}

Result<std::string> Mihomo::send(Endpoint const& endpoint, Mapping const& arguments, Wait const& wait) const {
    // One copy for the whole request, so an update in between can't mix old and new settings.
    auto const config = this->config();
    auto method = endpoint.request.substr(0, endpoint.request.find(' '));
    // Skips the method and the space: "GET /version" leaves "/version".
    auto target = fill_in_target(endpoint.request.substr(method.size() + 1), arguments);
    auto request = TRY(build_request(config, method, target));
    // Arguments go into the body as JSON, so text gets its quotes and escapes here, unlike in the
    // path.
    if (!endpoint.body.empty())
        request.body = fill_in(endpoint.body, [&](auto name) { return write_json(arguments[name]); });
    // A body is asked for if it will be converted for the page, or if the status isn't 2xx, since
    // refuse reads the core's message from it.
    request.wants_body = [&](int status) { return endpoint.for_page.convert || status / 100 != 2; };

    // Run before and after sending, so one order adds two, even if it fails. A count noted while
    // the order was under way thus differs from the final one. A PATCH counts as an order but not
    // as a load.
    auto const count_order = [&, is_order = changes_configuration(endpoint)] {
        configuration_orders_ += is_order;
        configuration_loads_ += is_order && method != "PATCH";
    };
    count_order();
    // Ends at the time limit or when the caller's wait is stopped, whichever comes first.
    auto reply = http::send(request, Wait(wait, time_limit(endpoint, arguments, config.timeout)));
    count_order();
    auto const status = status_of(reply);
    // Also reached with a reply that broke off after an error status. Status 0 means that none
    // arrived, which is handled below.
    if (status != 0 && status / 100 != 2) return refuse(config, endpoint, arguments, reply);
    if (reply) return std::move(reply->body);
    // A request that was stopped on purpose is passed on as such and doesn't count as silence of
    // the core. A 2xx reply that was cut off does.
    if (reply.failure().find<Stopped>()) return reply.failure();
    return reply.failure().with(Fault{FaultKind::CoreSilent});
}

template <class T>
Result<T> Mihomo::ask_for(std::string_view command, Mapping const& arguments, Wait const& wait) const {
    auto answer = TRY(ask(endpoint(command), arguments, wait));
    // For void the body is ignored, so an empty one is no decoding error.
    if constexpr (std::is_void_v<T>)
        return {};
    else
        return read_json<T>(answer).context("error decoding response body");
}

Result<MihomoVersion> Mihomo::get_version(Wait const& wait) const {
    return ask_for<MihomoVersion>("get_version", {}, wait);
}
Result<std::uint16_t> Mihomo::get_mixed_port(Wait const& wait) const {
    // Gives 0 if the core leaves the port out.
    return TRY(ask_for<OpenPorts>("get_base_config", {}, wait)).mixed_port;
}
Result<OpenListeners> Mihomo::get_open_listeners(Wait const& wait) const {
    auto const open = TRY(ask_for<OpenPorts>("get_base_config", {}, wait));
    // A null or absent `tun` is passed to tun_state as an empty value.
    return OpenListeners{.mixed_port = open.mixed_port,
                         .tun = tun_state(open.tun.value_or(Value())),
                         .has_loaded = open.geo_update_interval != 0};
}
// Asks up to 20 times with 100 ms in between, all within 5 s and each try within 1 s. The result
// is empty if the last try got no usable answer.
std::optional<TunState> Mihomo::wait_for_tun(Wait const& wait) const {
    using enum TunState;
    std::optional<TunState> state;
    Wait const limit(wait, 5s);
    int times_missing = 0;  // a reload replaces it within a moment
    for (int tries = 20; tries > 0; --tries) {
        // Cleared on each try, so a failed one can't return the state of an earlier one.
        state.reset();
        if (auto const open = get_open_listeners(Wait(limit, 1s))) state = open->tun;
        // Working and Bypassed are final at once. Missing must be seen four times in all, not
        // necessarily in a row, which takes at least three pauses or 300 ms.
        if (state == Working || state == Bypassed || (state == Missing && ++times_missing == 4)) break;
        if (!sleep_for(100ms, limit)) break;
    }
    // A patch that another program has sent amid the core's start can leave it like this.
    return state == Starting ? Missing : state;
}
Result<bool> Mihomo::has_loaded(Wait const& wait) const {
    return TRY(ask_for<OpenPorts>("get_base_config", {}, wait)).geo_update_interval != 0;
}
Result<> Mihomo::patch_base_config(Value data, Wait const& wait) const {
    return ask_for<void>("patch_base_config", {{"data", std::move(data)}}, wait);
}
Result<> Mihomo::reload_config(bool force, std::string_view path, Wait const& wait) const {
    return ask_for<void>("reload_config", {{"force", force}, {"configPath", path}}, wait);
}

Result<Proxies> Mihomo::get_proxies(Wait const& wait) const {
    return ask_for<Proxies>("get_proxies", {}, wait);
}
Result<Proxy> Mihomo::get_proxy_by_name(std::string_view name, Wait const& wait) const {
    return ask_for<Proxy>("get_proxy_by_name", {{"proxyName", name}}, wait);
}
Result<Groups> Mihomo::get_groups(Wait const& wait) const {
    auto loaded = TRY(ask_for<LoadedGroups>("get_groups", {}, wait));
    // Null, while the groups aren't loaded yet, becomes an empty list and no error.
    return Groups{std::move(loaded.proxies).value_or(std::vector<Proxy>())};
}
Result<Proxy> Mihomo::get_group_by_name(std::string_view name, Wait const& wait) const {
    return ask_for<Proxy>("get_group_by_name", {{"groupName", name}}, wait);
}
Result<> Mihomo::select_node_for_group(std::string_view group, std::string_view node,
                                       Wait const& wait) const {
    return ask_for<void>("select_node_for_group", {{"groupName", group}, {"node", node}}, wait);
}
Result<> Mihomo::unfixed_proxy(std::string_view group, Wait const& wait) const {
    return ask_for<void>("unfixed_proxy", {{"groupName", group}}, wait);
}
Result<ProxyDelay> Mihomo::delay_proxy_by_name(std::string_view name, std::string_view test_url,
                                               std::uint32_t timeout, Wait const& wait) const {
    // `timeout` is in milliseconds. It is an argument of the command and also sets how long send
    // waits for the reply.
    return ask_for<ProxyDelay>("delay_proxy_by_name",
                               {{"proxyName", name}, {"testUrl", test_url}, {"timeout", timeout}}, wait);
}
Result<GroupDelays> Mihomo::delay_group(std::string_view group, std::string_view test_url,
                                        std::uint32_t timeout, Wait const& wait) const {
    return ask_for<GroupDelays>("delay_group",
                                {{"groupName", group}, {"testUrl", test_url}, {"timeout", timeout}}, wait);
}

Result<LeanProxyProviders> Mihomo::get_proxy_providers(Wait const& wait) const {
    return ask_for<LeanProxyProviders>("get_proxy_providers", {}, wait);
}
Result<ProxyProvider> Mihomo::get_proxy_provider_by_name(std::string_view name, Wait const& wait) const {
    return ask_for<ProxyProvider>("get_proxy_provider_by_name", {{"providerName", name}}, wait);
}
Result<Proxy> Mihomo::get_node_in_provider(std::string_view provider, std::string_view node,
                                           Wait const& wait) const {
    // A copy with only the request replaced, so the time limit and the error texts stay those of
    // get_proxy_by_name. Those texts can name the node because "proxyName" is passed here too.
    auto request = endpoint("get_proxy_by_name");  // this one is no command of the page
    request.request = "GET /providers/proxies/{providerName}/{proxyName}";
    auto const answer = TRY(ask(request, {{"providerName", provider}, {"proxyName", node}}, wait));
    return read_json<Proxy>(answer).context("error decoding response body");
}
Result<RuleProviders> Mihomo::get_rule_providers(Wait const& wait) const {
    return ask_for<RuleProviders>("get_rule_providers", {}, wait);
}
Result<Rules> Mihomo::get_rules(Wait const& wait) const { return ask_for<Rules>("get_rules", {}, wait); }

Result<Mapping> Mihomo::get_settings(Wait const& wait) const {
    // The inner TRY passes on a failed request, the outer one a body that isn't JSON.
    auto const settings = TRY(read_json(TRY(ask(endpoint("get_base_config"), {}, wait))));
    // Valid JSON that isn't an object, such as a list, is refused as well.
    return settings.mapping() ? Result<Mapping>(*settings.mapping()) : fail("error decoding response body");
}

Result<Connections> Mihomo::get_connections(Wait const& wait) const {
    return ask_for<Connections>("get_connections", {}, wait);
}
Result<> Mihomo::close_connection(std::string_view id, Wait const& wait) const {
    // ask fails for an empty id, "." or ".." before anything is sent.
    return ask_for<void>("close_connection", {{"connectionId", id}}, wait);
}
Result<> Mihomo::close_all_connections(Wait const& wait) const {
    return ask_for<void>("close_all_connections", {}, wait);
}

// Returns a copy made under the lock, so the caller can use it for as long as it likes while
// updates go on.
MihomoConfig Mihomo::config() const {
    std::lock_guard guard(mutex_);
    return config_;
}
void Mihomo::update_socket_path(std::string path, FolderNames folder) {
    std::lock_guard guard(mutex_);
    // Path and folder names change under one lock, so no request sees the new socket with the old
    // names.
    config_.socket_path = std::move(path);
    config_.folder = std::move(folder);
}
void Mihomo::update_controller(std::optional<std::string> host, std::optional<std::uint16_t> port) {
    std::lock_guard guard(mutex_);
    // Without a host, build_request and build_ws_url fail over HTTP; without a port they use 9090.
    config_.host = std::move(host);
    config_.port = port;
}
void Mihomo::update_secret(std::optional<std::string> secret) {
    std::lock_guard guard(mutex_);
    // Takes effect with the next request or feed. An open feed keeps its connection, as the token
    // is sent only while connecting.
    config_.secret = std::move(secret);
}

}  // namespace tolmo::corelink
