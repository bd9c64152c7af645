// The connections that are open through the core, and what has flowed in all.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/wait.h"
#include "standins/core/rules.h"

namespace tolmo::standin {

struct Address {
    std::string host;
    std::uint16_t port = 0;
};

struct Traffic {
    std::atomic<std::uint64_t> upload = 0, download = 0;
};

class Connections;

class Connection {
public:
    struct Facts {
        std::string inbound;  // "HTTP", "HTTPS", "Socks5"
        Address source, destination, listener;
        Rule rule;
        std::vector<std::string> chain;  // the node first, then its groups
        std::string remote;              // the node's server, or the destination if it has none
    };
    // Listed as long as it lives.
    Connection(Connections& all, Facts const& facts, Wait const& stopping);
    ~Connection();
    Connection(Connection const&) = delete;
    Connection& operator=(Connection const&) = delete;

    // Ends when the connection is closed through the interface.
    Wait const& open() const { return open_; }
    void count(std::uint64_t upload, std::uint64_t download);

private:
    friend Connections;
    Connections& all_;
    std::string const id_;
    std::string const facts_;  // its record but for the counters, as JSON
    Wait const open_;
    Traffic traffic_;
};

class Connections {
public:
    void close(std::string const& id) const;
    void close_all() const;
    Traffic const& totals() const { return totals_; }
    std::string json();
    // The memory in use. json() shows what was measured last.
    std::uint64_t measure_memory();

    // Simulated connections, on which a little flows whenever they are listed.
    void make_up(int count, std::vector<std::string> const& chain, Wait const& stopping);

private:
    friend Connection;
    mutable std::mutex mutex_;
    std::map<std::string, Connection*> open_;
    Traffic totals_;
    std::atomic<std::uint64_t> memory_ = 0;
    std::list<Connection> made_up_;
};

}  // namespace tolmo::standin
