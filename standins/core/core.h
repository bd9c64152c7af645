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
#include "standins/core/gate.h"
#include "standins/core/nodes.h"
#include "standins/core/output.h"
#include "standins/core/rules.h"

namespace tolmo::standin {

class Core {
public:
    // `plan` may ask for made-up connections and delays.
    Core(std::filesystem::path folder, Value plan, Wait const& stopping);
    ~Core();

    // Takes over a configuration; one that is unusable changes nothing.
    Result<> load(std::filesystem::path const& file);
    // Changes single settings until the next load.
    Result<> patch(Value const& settings);

    // What the current configuration has made. It stays usable after the next load.
    struct Loaded {
        Loaded(Value const& config, Value const& plan, std::filesystem::path const& folder)
            : nodes(config, plan, folder), rules(config, folder) {}
        Nodes nodes;
        Rules rules;
    };
    std::shared_ptr<Loaded> loaded() const;
    // The settings in force, as JSON.
    std::string settings() const;
    std::string setting(std::string_view key) const;

    struct Way {
        Rule rule;
        std::vector<std::string> way;
    };
    Way way_to(std::string const& host, std::uint16_t port) const;

    Connections& connections() { return connections_; }
    Output& output() { return output_; }
    Wait const& stopping() const { return stopping_; }

private:
    Result<> open_ports();

    std::filesystem::path const folder_;
    Value const plan_;
    Wait const& stopping_;
    Output output_{stopping_};
    Connections connections_;

    mutable std::mutex mutex_;
    Value config_;
    std::shared_ptr<Loaded> loaded_;

    TaskLock<struct Loading> loading_;
    struct Port {
        std::string place;  // where it was last asked to listen
        std::unique_ptr<Gate> gate;
    };
    std::map<std::string, Port> ports_;  // by setting, such as "mixed-port"
    ThreadPool threads_{"core"};
};

}  // namespace tolmo::standin
