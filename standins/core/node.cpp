/*
 * Keeps one node's test delays and the JSON record that shows them. The constructor gathers the
 * fields that stay fixed and makes up some history; record() adds a result both to the common
 * history and to the list of its test address. Both end in write(), which renders the whole record
 * anew, so json() only hands out a finished string. Nothing here locks, so callers must keep
 * record() apart from reads.
 */
#include "standins/core/node.h"

#include <chrono>

#include "data/json.h"
#include "standins/core/config.h"
#include "standins/core/timestamp.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
constexpr std::size_t remembered_delays = 10;

// A type that isn't here is shown as it stands.
std::map<std::string, std::string> const node_types{
    {"ss", "Shadowsocks"},
    {"ssr", "ShadowsocksR"},
    {"snell", "Snell"},
    {"socks5", "Socks5"},
    {"http", "Http"},
    {"vmess", "Vmess"},
    {"vless", "Vless"},
    {"trojan", "Trojan"},
    {"hysteria", "Hysteria"},
    {"hysteria2", "Hysteria2"},
    {"wireguard", "WireGuard"},
    {"tuic", "Tuic"},
    {"ssh", "Ssh"},
    {"mieru", "Mieru"},
    {"masque", "Masque"},
    {"anytls", "AnyTLS"},
    {"sudoku", "Sudoku"},
    {"trusttunnel", "TrustTunnel"},
    {"openvpn", "OpenVPN"},
    {"tailscale", "Tailscale"},
    {"gost-relay", "GostRelay"},
    {"direct", "Direct"},
    {"reject", "Reject"},
    {"dns", "Dns"},
};

std::string shown_type(std::string const& type) {
    auto found = node_types.find(type);
    return found == node_types.end() ? type : found->second;
}

// A number that depends on the text alone, and so is the same in every run.
std::uint32_t number_for(std::string_view text) {
    std::uint32_t number = 2166136261;
    for (unsigned char c : text) number = (number ^ c) * 16777619;
    // Folds the high bits into the low ones; >> binds tighter than ^.
    return number ^ number >> 15;
}
}  // namespace

Node::Node(Value const& config, std::string provider, int seeded)
    : name_(text_in(config, "name")),
      type_(shown_type(text_in(config, "type"))),
      server_(text_in(config, "server")) {
    auto yes = [&](std::string_view key) { return config[key].boolean(false); };
    // The id's first part stays the same between runs, while the last holds the clock's low 48
    // bits. Braced lists are evaluated left to right, so the hash reads `provider` before the last
    // entry moves it away.
    fixed_part_ = {
        {"name", name_},
        {"type", type_},
        {"id", fmt::format("{:08x}-0000-4000-8000-{:012x}", number_for(name_.str() + provider),
                           std::chrono::system_clock::now().time_since_epoch().count() & 0xffffffffffff)},
        {"udp", yes("udp")},
        {"uot", yes("udp-over-tcp")},
        {"xudp", yes("xudp")},
        {"tfo", yes("tfo")},
        {"mptcp", yes("mptcp")},
        {"smux", config["smux"]["enabled"].boolean(false)},
        {"interface", text_in(config, "interface-name")},
        {"dialer-proxy", text_in(config, "dialer-proxy")},
        {"routing-mark", config["routing-mark"].integer<std::int32_t>().value_or(0)},
        {"provider-name", std::move(provider)}};
    // Oldest first, as alive() and last_delay() read the newest from the back: 3 gives entries
    // three, two and one minutes old. The count is hashed in place of an address, so that the
    // delays vary.
    for (int i = seeded; i > 0; --i) {
        history_.push_back(
            {timestamp(std::chrono::system_clock::now() - i * 1min), delay_to(std::to_string(i))});
    }
    write();
}

std::uint16_t Node::last_delay(std::string const& url) const {
    // An address without tests of its own falls back on the common history. 0 means no delay yet
    // or a failed last test.
    auto found = by_url_.find(url);
    auto const& delays = found == by_url_.end() ? history_ : found->second;
    return delays.empty() ? 0 : delays.back().milliseconds;
}

std::uint16_t Node::delay_to(std::string const& url) const {
    // From 20 to 299, so it can't be 0, which marks a failure.
    return static_cast<std::uint16_t>(20 + number_for(name_.str() + url) % 280);
}

void Node::record(std::string const& url, std::uint16_t milliseconds) {
    Delay delay{timestamp(), milliseconds};
    remember(by_url_[url], delay);
    remember(history_, std::move(delay));
    write();
}

void Node::write() {
    Mapping record{{"alive", alive()}, {"history", as_value(history_)}};
    Mapping extra;
    // back() needs a delay: lists get into by_url_ only through record(), which fills them at
    // once.
    for (auto const& [url, delays] : by_url_)
        extra.set(url, Mapping{{"alive", delays.back().milliseconds > 0}, {"history", as_value(delays)}});
    record.set("extra", extra);
    for (auto const& [key, value] : fixed_part_) record.set(key, value);
    json_ = write_json(record);
}

Value Node::as_value(std::vector<Delay> const& delays) {
    List list;
    for (auto const& [time, milliseconds] : delays)
        list.append(Mapping{{"time", time}, {"delay", milliseconds}});
    return list;
}

void Node::remember(std::vector<Delay>& delays, Delay delay) {
    if (delays.size() >= remembered_delays) delays.erase(delays.begin());
    delays.push_back(std::move(delay));
}

}  // namespace tolmo::standin
