// The core as a whole: what it was configured with, its ports, and what goes on in it.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/locks.h"
#include "base/threads.h"
#include "standins/core/connections.h"
#include "standins/core/nodes.h"
#include "standins/core/output.h"
#include "standins/core/proxy_port.h"
#include "standins/core/rules.h"
#include "standins/core/tun.h"

namespace tolmo::standin {

class Core {
public:
    // `plan` may ask for made-up connections and delays. Until start(), lists are empty and ports are 0.
    Core(std::filesystem::path folder, std::filesystem::path file, Value plan, Wait const& stopping);
    ~Core();

    // Takes over the first configuration and opens its ports; providers are fetched in the background.
    void start(Value const& config);
    // Takes over another one, that of the start if `file` is empty, and waits for its providers, and for those
    // of a load that is under way. One that is unusable changes nothing. Ports change only with `force`.
    Result<> reload(std::filesystem::path const& file, bool force);
    // Changes single settings until the next load, at once. Settings that need a load are ignored.
    Result<> patch(Value const& settings);

    // What the current configuration has made. It stays usable after the next load.
    struct Loaded {
        Loaded(Value const& config, Value const& plan, std::filesystem::path const& folder)
            : nodes(config, plan, folder), rules(config, folder) {}
        Nodes nodes;
        Rules rules;
        std::atomic<bool> complete = false;  // every provider has been tried
    };
    std::shared_ptr<Loaded> loaded() const;
    // Keeps a choice for later configurations, unless this one forbids it.
    void remember(std::string const& group, std::string const& node);
    // The settings in force, as JSON.
    std::string settings() const;
    std::string setting(std::string_view key) const;
    // The dashboard (see downloads.h).
    Result<> update_page() const;
    std::string page(std::string const& name) const;

    Connections& connections() { return connections_; }
    Output& output() { return output_; }
    Wait const& stopping() const { return stopping_; }

private:
    using LoadingLock = TaskLock<LockRank::CoreLoading>;
    using ListeningLock = TaskLock<LockRank::CoreListening>;
    Result<std::shared_ptr<Loaded>> apply(LoadingLock::Held const&, Value config, bool with_ports);
    // And then puts the remembered choices back.
    void fetch_providers(Loaded& loaded);
    bool keeps_choices() const;
    void open_ports(ListeningLock::Held const&, Value& config);
    ProxyPort::Needs proxy_port_needs();
    std::optional<Route> route_to(Address const& destination) const;
    void switch_tun(ListeningLock::Held const&, Value& config);

    std::filesystem::path const folder_, file_;
    Value const plan_;
    Wait const& stopping_;
    Output output_{stopping_};
    Connections connections_;

    std::atomic<bool> has_loaded_ = false;  // the first configuration, with its providers

    mutable std::mutex mutex_;
    Value config_;
    std::shared_ptr<Loaded> loaded_;

    // In this order. The first is held until all providers have been tried.
    LoadingLock loading_;
    ListeningLock listening_;  // for changes of the settings, the ports and TUN

    Choices choices_{folder_};
    Tun tun_{plan_};
    ThreadPool threads_{"core"};
    struct Port {
        std::string place;  // where it was last asked to listen
        std::unique_ptr<ProxyPort> server;
        Descriptor datagrams;  // only held
    };
    std::map<std::string, Port>
        ports_;  // by setting, such as "mixed-port"; the last, since they use the threads
};

}  // namespace tolmo::standin
