// Client of the core's HTTP API. Every request to the core goes through it.
//
//     auto proxies = TRY(core.get_proxies(wait));
//     TRY(core.select_node_for_group("GLOBAL", "DIRECT", wait));
//
// Thread-safe; requests are never retried. A failure's message is fit for the user: "Failed Response, …" if
// the core answered with an error status, otherwise the transport error.
#pragma once

#include <mutex>

#include "corelink/connection.h"
#include "corelink/endpoints.h"
#include "corelink/provider.h"
#include "corelink/rule.h"
#include "corelink/tun_state.h"
#include "corelink/untested_nodes.h"
#include "corelink/version.h"
#include "http/client.h"

namespace tolmo::corelink {

enum class Protocol : std::uint8_t { Http, LocalSocket };

// Two paths of a folder: the core's messages name files by the first, and are passed on with the second.
struct FolderNames {
    std::string cores, users;
    std::string in_users_words(std::string text) const;
};

struct MihomoConfig {
    Protocol protocol = Protocol::Http;
    std::optional<std::string> socket_path = {};

    // Used only with Protocol::Http.
    std::optional<std::string> host = "127.0.0.1";
    std::optional<std::uint16_t> port = 9090;  // also used when unset
    std::optional<std::string> secret = {};

    FolderNames folder = {};  // empty if both are the same

    Duration timeout = std::chrono::seconds(5);  // for each request that has no limit of its own
};

// What the core listens on. A listener that it couldn't open is missing here, and nowhere else.
struct OpenListeners {
    std::uint16_t mixed_port = 0;
    TunState tun = TunState::Starting;
    bool has_loaded = false;  // as Mihomo::has_loaded says
};

class Mihomo {
public:
    explicit Mihomo(MihomoConfig config);

    MihomoConfig config() const;
    // Requests that are already running keep the previous settings.
    void update_socket_path(std::string path, FolderNames folder = {});
    void update_controller(std::optional<std::string> host, std::optional<std::uint16_t> port);
    void update_secret(std::optional<std::string> secret);

    Result<MihomoVersion> get_version(Wait const& wait) const;
    // 0 while that port isn't open. The core's other settings, which can be null just after its start, are not
    // looked at.
    Result<std::uint16_t> get_mixed_port(Wait const& wait) const;
    Result<OpenListeners> get_open_listeners(Wait const& wait) const;
    // What has become of the TUN device of a core that may have only just started, or be about to replace the device.
    // Nothing if the core doesn't answer.
    std::optional<TunState> wait_for_tun(Wait const& wait) const;
    // False while the core still loads its first configuration: until it has tried all providers. True then for good.
    // The core tells it by "geo-update-interval", which is 0 until then.
    Result<bool> has_loaded(Wait const& wait) const;
    Result<> patch_base_config(Value data, Wait const& wait) const;
    Result<> reload_config(bool force, std::string_view path, Wait const& wait) const;

    Result<Proxies> get_proxies(Wait const& wait) const;
    Result<Proxy> get_proxy_by_name(std::string_view name, Wait const& wait) const;
    Result<Groups> get_groups(Wait const& wait) const;
    Result<Proxy> get_group_by_name(std::string_view name, Wait const& wait) const;
    Result<> select_node_for_group(std::string_view group, std::string_view node, Wait const& wait) const;
    // Clears a group's fixed node, so that it selects automatically again.
    Result<> unfixed_proxy(std::string_view group, Wait const& wait) const;
    // Tests it with this address, for at most `timeout` milliseconds.
    Result<ProxyDelay> delay_proxy_by_name(std::string_view name, std::string_view test_url,
                                           std::uint32_t timeout, Wait const& wait) const;
    // Tests all members with this address, each for at most `timeout` milliseconds.
    Result<GroupDelays> delay_group(std::string_view group, std::string_view test_url, std::uint32_t timeout,
                                    Wait const& wait) const;

    // All providers, with one entry more for each group that lists nodes: with 10,000 nodes in 10 groups the core
    // works on the reply for seconds.
    Result<LeanProxyProviders> get_proxy_providers(Wait const& wait) const;
    Result<ProxyProvider> get_proxy_provider_by_name(std::string_view name, Wait const& wait) const;
    Result<Proxy> get_node_in_provider(std::string_view provider, std::string_view node,
                                       Wait const& wait) const;
    Result<RuleProviders> get_rule_providers(Wait const& wait) const;
    Result<Rules> get_rules(Wait const& wait) const;

    // The core's settings as it reports them, by their names in the configuration. A port that it couldn't open is 0.
    Result<Mapping> get_settings(Wait const& wait) const;

    Result<Connections> get_connections(Wait const& wait) const;
    Result<> close_connection(std::string_view id, Wait const& wait) const;
    Result<> close_all_connections(Wait const& wait) const;

    // Sends the request of any endpoint, with its arguments by name. Returns the reply's body, which is empty
    // for an endpoint without a result.
    Result<std::string> ask(Endpoint const& endpoint, Mapping const& arguments, Wait const& wait) const;

    // Moves on with each request that may have changed the core's configuration, at its beginning and its end.
    std::uint64_t configuration_orders() const { return configuration_orders_; }
    // Moves on only with those after which the core may have other groups: single settings don't count.
    std::uint64_t configuration_loads() const { return configuration_loads_; }
    // For a core that another program has started anew: it may have forgotten earlier requests.
    void count_configuration_order() {
        ++configuration_orders_;
        ++configuration_loads_;
    }

private:
    template <class T>
    Result<T> ask_for(std::string_view command, Mapping const& arguments, Wait const& wait) const;
    Result<std::string> send(Endpoint const& endpoint, Mapping const& arguments, Wait const& wait) const;

    mutable std::mutex mutex_;
    MihomoConfig config_;
    mutable std::atomic<std::uint64_t> configuration_orders_ = 0, configuration_loads_ = 0;
    mutable UntestedNodes untested_nodes_;
};

// A request to the core without its query and body. Fails if the host or socket path is unset.
Result<http::Request> build_request(MihomoConfig const& config, std::string_view method,
                                    std::string_view path);

}  // namespace tolmo::corelink
