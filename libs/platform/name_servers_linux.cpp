#include <algorithm>
#include <set>
#include <sstream>
#include <string>

#include "base/files.h"
#include "platform/file_changes.h"
#include "platform/name_servers.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

std::set<std::string> name_servers_in(std::filesystem::path const& file) {
    std::set<std::string> servers;
    std::istringstream lines(read_text(file).value_or(""));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        std::string key, server;
        if (words >> key >> server && key == "nameserver") servers.insert(server);
    }
    return servers;
}

}  // namespace

bool has_local_resolver(std::filesystem::path const& file) {
    auto const is_local = [own = own_addresses()](std::string const& server) {
        return server.starts_with("127.") || own.contains(server);
    };
    return std::ranges::any_of(name_servers_in(file), is_local);
}

NameServerWatch::NameServerWatch(std::function<void(Wait const&)> on_move, std::filesystem::path file)
    : on_move_(std::move(on_move)),
      file_(std::move(file)),
      thread_("name-servers", [this](Wait const& wait) { follow(wait); }) {}

void NameServerWatch::follow(Wait const& wait) const {
    std::error_code unknown;
    // Often it is a link to a file that the network's own program writes.
    auto changes = FileChanges::follow({file_, weakly_canonical(file_, unknown)});
    auto known = name_servers_in(file_);
    while (changes && changes->wait_for_next(wait)) {
        if (!sleep_for(500ms, wait)) return;  // several programs may write it in turn
        auto const now = name_servers_in(file_);
        if (now.empty()) continue;  // there is no network for now
        bool const has_moved = !known.empty() && std::ranges::none_of(known, [&](auto const& server) {
            return now.contains(server);
        });
        known = now;
        if (has_moved) on_move_(wait);
    }
}

}  // namespace tolmo
