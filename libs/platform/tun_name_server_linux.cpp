#include "platform/tun_name_server.h"

#include <algorithm>
#include <set>
#include <sstream>

#include <fmt/ranges.h>
#include <ifaddrs.h>
#include <libpsl.h>
#include <net/if.h>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "platform/address.h"
#include "platform/child.h"
#include "platform/network.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

// The core answers queries at the address after its own.
std::optional<std::string> address_after(sockaddr const& address) {
    IpAddress next{.family = address.sa_family};
    std::size_t size = 0;
    if (address.sa_family == AF_INET) {
        size = sizeof(in_addr);
        std::memcpy(&next.bytes, &reinterpret_cast<sockaddr_in const&>(address).sin_addr, size);
    } else if (address.sa_family == AF_INET6) {
        size = sizeof(in6_addr);
        next.bytes = reinterpret_cast<sockaddr_in6 const&>(address).sin6_addr;
        if (IN6_IS_ADDR_LINKLOCAL(&next.bytes)) return std::nullopt;  // the kernel's, not the core's
    } else {
        return std::nullopt;
    }
    while (size > 0 && ++next.bytes.s6_addr[size - 1] == 0) --size;
    return next.text();
}

using Words = std::vector<std::string>;
constexpr char all_names[] = "~.";

// Whether a device's server gets names by this domain that aren't the network's own: all, or all below "com". A network
// can name any domain.
bool claims_others_names(std::string const& domain) {
    auto const name = ascii_lower(std::string_view(domain).substr(domain.starts_with('~') ? 1 : 0));
    return name == "." ||
           psl_is_public_suffix2(psl_builtin(), name.c_str(), PSL_TYPE_ANY | PSL_TYPE_NO_STAR_RULE);
}

Result<std::string> resolvectl(Words arguments, Wait const& wait) {
    arguments.insert(arguments.begin(), "--");  // the network names its domains, and one can begin with "-"
    auto run = TRY(run_program({.path = "resolvectl", .arguments = arguments}, Wait(wait, 10s)));
    if (run.code != 0) return fail("resolvectl {} failed: {}", fmt::join(arguments, " "), run.err);
    return std::move(run.out);
}

// The domains for which each device's servers are asked, by its number: "Link 2 (eth0): ~. example.org". What is too
// long for one line goes on in the next, which begins with blanks.
Result<std::map<unsigned, Words>> list_domains(Wait const& wait) {
    std::map<unsigned, Words> domains;
    // It fails if a device vanishes meanwhile, as the core's does at its end.
    auto listed = resolvectl({"domain"}, wait);
    for (int tries = 1; !listed && tries < 5 && sleep_for(100ms, wait); ++tries)
        listed = resolvectl({"domain"}, wait);
    std::istringstream lines(TRY(listed));
    Words* found = nullptr;
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string word, name;
        unsigned device = 0;
        if (!line.starts_with(' '))
            found = words >> word >> device >> name && word == "Link" ? &domains[device] : nullptr;
        while (found && words >> word) found->push_back(word);
    }
    return domains;
}

Result<> set_domains(unsigned device, Words domains, Wait const& wait) {
    if (domains.empty()) domains = {""};
    domains.insert(domains.begin(), {"domain", std::to_string(device)});
    TRY(resolvectl(domains, wait));
    return {};
}

Result<> set_servers(unsigned device, Words addresses, Wait const& wait) {
    auto const number = std::to_string(device);
    TRY(set_domains(device, {all_names}, wait));
    TRY(resolvectl({"default-route", number, "true"}, wait));
    // The core can do neither, and the machine's own settings may ask for both.
    TRY(resolvectl({"dnsovertls", number, "no"}, wait));
    TRY(resolvectl({"dnssec", number, "no"}, wait));
    addresses.insert(addresses.begin(), {"dns", number});
    TRY(resolvectl(addresses, wait));
    return {};
}

Result<> revert(unsigned device, Wait const& wait) {
    TRY(resolvectl({"revert", std::to_string(device)}, wait));
    return {};
}

}  // namespace

TunNameServer::TunNameServer(pid_t core, std::function<void(std::string const&)> report)
    : core_(core),
      report_(std::move(report)),
      thread_("tun-dns", [this, changes = NetworkChanges::follow()](Wait const& wait) mutable {
          if (changes)
              follow(*changes, wait);
          else
              report_(fmt::format("failed to watch the network's devices: {}", changes.failure().full()));
      }) {}

TunNameServer::Servers TunNameServer::find_servers() const {
    Servers servers;
    ifaddrs* list = nullptr;
    auto const names = tun_devices_of(core_);
    if (names.empty() || getifaddrs(&list) != 0) return servers;
    std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> const owner(list, freeifaddrs);
    std::set<unsigned> bypassed;
    for (auto const* entry = list; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || !names.contains(entry->ifa_name)) continue;
        auto const device = if_nametoindex(entry->ifa_name);
        auto server = address_after(*entry->ifa_addr);
        if (!server || !device) continue;
        servers[device].push_back(*std::move(server));
        if (others_have_traffic_of(entry->ifa_name, entry->ifa_addr->sa_family)) bypassed.insert(device);
    }
    for (auto const device : bypassed) servers[device].clear();
    return servers;
}

Result<> TunNameServer::tell_resolver(Servers const& servers, Wait const& wait) {
    if (servers.empty() && told_.empty() && taken_claims_.empty()) return {};
    auto domains = TRY(list_domains(wait));
    std::erase_if(taken_claims_, [&](auto const& taken) { return !domains.contains(taken.first); });
    // One device's refusal, as of those that systemd-networkd manages, must not keep the core's from its server.
    Result<> outcome;
    auto const go_on_after = [&](Result<> done) {
        if (!done) outcome = done;
        return done.ok();
    };
    auto const answers = [](auto const& server) { return !server.second.empty(); };
    bool const core_answers = std::ranges::any_of(servers, answers);
    auto told = servers;
    // Other devices lose their claims before the core's device gets its servers. A core that runs as root has set those
    // itself by now, so names go to it alone as soon as nothing else claims them.
    for (auto const& [device, names] : domains) {
        auto const own = servers.find(device);
        if (own != servers.end() && answers(*own)) continue;
        if (own == servers.end() && !told_.contains(device))
            go_on_after(core_answers ? take_claims(device, names, wait)
                                     : give_back_claims(device, names, wait));
        else if ((own == servers.end() || !names.empty()) && !go_on_after(revert(device, wait)))
            told.try_emplace(device);  // so that it is reverted the next time
    }
    for (auto const& [device, addresses] : servers)
        if (!addresses.empty() &&
            (std::ranges::count(domains[device], all_names) == 0 || told_[device] != addresses) &&
            !go_on_after(set_servers(device, addresses, wait)))
            told.erase(device);
    told_ = std::move(told);
    return outcome;
}

Result<> TunNameServer::take_claims(unsigned device, Words names, Wait const& wait) {
    auto const [claims, end] = std::ranges::stable_partition(names, std::not_fn(claims_others_names));
    if (claims == end) return {};
    auto& taken = taken_claims_[device];
    for (auto claim = claims; claim != end; ++claim)
        if (std::ranges::count(taken, *claim) == 0) taken.push_back(*claim);
    names.erase(claims, end);
    return set_domains(device, std::move(names), wait);
}

Result<> TunNameServer::give_back_claims(unsigned device, Words names, Wait const& wait) {
    auto const taken = taken_claims_.find(device);
    if (taken == taken_claims_.end()) return {};
    for (auto const& claim : taken->second)
        if (std::ranges::count(names, claim) == 0) names.push_back(claim);
    TRY(set_domains(device, std::move(names), wait));
    taken_claims_.erase(taken);
    return {};
}

void TunNameServer::follow(NetworkChanges& changes, Wait const& wait) {
    auto const tell = [&](Servers const& servers, Wait const& wait) {
        if (is_missing("/run/systemd/resolve"))
            return;  // another resolver, which sends its queries to the device
        if (auto const told = tell_resolver(servers, wait); !told && !told.failure().find<Stopped>())
            report_(fmt::format("failed to tell systemd-resolved of the core's DNS server: {}",
                                told.failure().full()));
    };
    for (bool has_changed = true; !wait.ended();) {
        tell(find_servers(), wait);
        // NetworkManager changes the domains shortly after the network, and now and then without such a reason.
        has_changed = changes.wait_for_next(Wait(wait, has_changed ? 3s : 60s));
    }
    tell({}, Wait(2s));
}

}  // namespace tolmo
