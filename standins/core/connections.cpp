/*
 * Keeps a register of open connections and writes it as JSON, with what has flowed and the memory
 * in use. A Connection enters itself when it is made and leaves when it is destroyed, both under
 * the register's mutex, so whoever walks the map with that mutex held finds living objects behind
 * its plain pointers. The fixed part of a record is written once, at the start; the counters are
 * atomic and are joined to it at listing time.
 */
#include "standins/core/connections.h"

#include <fstream>

#include <unistd.h>

#include "base/uuid.h"
#include "data/json.h"
#include "standins/core/timestamp.h"
#include "standins/core/wire.h"

namespace tolmo::standin {

namespace {
bool is_number(std::string const& host) {
    return host.find_first_not_of("0123456789.") == host.npos || host.contains(':');
}

std::string write_facts(std::string const& id, Connection::Facts const& facts) {
    // Bound by position, and three neighbours are of the same type: a new order of the fields in
    // Facts has to be followed here, or addresses trade places without an error.
    auto const& [inbound, source, destination, listener, rule, chain, remote] = facts;
    auto numeric = is_number(destination.host);
    List chains;
    for (auto const& name : chain) chains.append(name);
    Mapping metadata{{"network", "tcp"},
                     {"type", inbound},
                     {"sourceIP", source.host},
                     {"destinationIP", numeric ? destination.host : ""},
                     {"sourceGeoIP", Value()},
                     {"destinationGeoIP", Value()},
                     {"sourceIPASN", ""},
                     {"destinationIPASN", ""},
                     {"sourcePort", std::to_string(source.port)},
                     {"destinationPort", std::to_string(destination.port)},
                     {"inboundIP", listener.host},
                     {"inboundPort", std::to_string(listener.port)},
                     {"inboundName", "DEFAULT-MIXED"},
                     {"inboundUser", ""},
                     {"host", numeric ? "" : destination.host},
                     {"dnsMode", "normal"},
                     {"uid", 0},
                     {"process", ""},
                     {"processPath", ""},
                     {"specialProxy", ""},
                     {"specialRules", ""},
                     {"remoteDestination", remote},
                     {"dscp", 0},
                     {"sniffHost", ""}};
    // The counters are left out, and json() relies on the closing brace being the last character.
    return write_json(Mapping{{"id", id},
                              {"metadata", metadata},
                              {"start", timestamp()},
                              {"chains", chains},
                              {"providerChains", List::of("")},
                              {"rule", rule.type},
                              {"rulePayload", rule.payload}});
}
}  // namespace

// The id has to be declared before the record, which is written from it. Registering comes last,
// since another thread may list the connection as soon as the mutex is free.
Connection::Connection(Connections& all, Facts const& facts, Wait const& stopping)
    : all_(all), id_(random_uuid()), facts_(write_facts(id_, facts)), open_(stopping) {
    std::lock_guard guard(all_.mutex_);
    all_.open_[id_] = this;
}

// Waits for a listing or closing under way, so the members outlast its use of them.
Connection::~Connection() {
    std::lock_guard guard(all_.mutex_);
    all_.open_.erase(id_);
}

// The total keeps its share after the connection is gone. No lock is taken, so a listing may catch
// one counter raised and the next not yet.
void Connection::count(std::uint64_t upload, std::uint64_t download) {
    for (auto* traffic : {&traffic_, &all_.totals_}) {
        traffic->upload += upload;
        traffic->download += download;
    }
}

// An unknown id is passed over. The entry stays listed until the connection's owner destroys it.
void Connections::close(std::string const& id) const {
    std::lock_guard guard(mutex_);
    if (auto found = open_.find(id); found != open_.end()) found->second->open().stop();
}

void Connections::close_all() const {
    std::lock_guard guard(mutex_);
    for (auto const& [id, connection] : open_) connection->open().stop();
}

std::string Connections::json() {
    // Two listings bring a simulated connection to 240 up and 6800 down.
    for (auto& connection : made_up_) connection.count(120, 3400);
    std::lock_guard guard(mutex_);
    std::vector<std::string> entries;
    for (auto const& [id, connection] : open_) {
        std::string_view const facts = connection->facts_;
        // Cuts the record's last brace off, appends the counters and closes it again: {"id":"a"}
        // would become {"id":"a","upload":120,"download":3400}.
        entries.push_back(fmt::format(R"({},"upload":{},"download":{}}})", facts.substr(0, facts.size() - 1),
                                      connection->traffic_.upload.load(),
                                      connection->traffic_.download.load()));
    }
    return fmt::format(R"({{"downloadTotal":{},"uploadTotal":{},"connections":{},"memory":{}}})",
                       totals_.download.load(), totals_.upload.load(), unordered_list(std::move(entries)),
                       memory_.load());
}

// The connections are built in place in a list, because they can't be copied and the register
// keeps their addresses.
void Connections::make_up(int count, std::vector<std::string> const& chain, Wait const& stopping) {
    for (int i = 0; i < count; ++i)
        made_up_.emplace_back(
            *this,
            Connection::Facts{.inbound = "HTTPS",
                              .source = {"127.0.0.1", static_cast<std::uint16_t>(20000 + i)},
                              .destination = {fmt::format("host-{}.example.com", i), 443},
                              .listener = {"127.0.0.1", 7897},
                              .rule = {"DomainSuffix", "example.com", "DIRECT"},
                              .chain = chain,
                              .remote = fmt::format("host-{}.example.com", i)},
            stopping);
}

std::uint64_t Connections::measure_memory() {
    std::uint64_t whole = 0, resident = 0;
    // The file counts in pages: 2500 resident pages of 4096 bytes make 10240000. If it can't be
    // read, the result is 0.
    std::ifstream("/proc/self/statm") >> whole >> resident;
    return memory_ = resident * static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
}

}  // namespace tolmo::standin
