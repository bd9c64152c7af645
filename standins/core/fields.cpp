/*
 * Reads a compact table of the fields that each kind of entry may have, and checks mappings
 * against it. rows() expands the table once, on first use, so that a "+" row is already filled in
 * when find_fields() or check_fields() looks one up. A check runs through Faults, where
 * check_mapping(), check() and check_list() call each other down the tree and gather what is wrong
 * instead of stopping at the first fault; result() joins it into one failure. Keys that no field
 * matches raise no fault.
 */
#include "standins/core/fields.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include <fmt/ranges.h>

#include "base/ascii_lower.h"
#include "data/json.h"
#include "standins/core/config.h"

namespace tolmo::standin {

namespace {
// The fields of each kind of entry. One is a text, unless its kind follows a colon:
//
//     bool, int, uint     texts (a list of them)     bytes (numbers, or Base64)
//     map (of anything)   headers (a map of texts)   lists (a map of texts' lists)
//
// or another row, with "*" for a list of such. "!" marks what must be there, and "+" stands for the fields of
// another row.
constexpr std::pair<std::string_view, std::string_view> table[] = {
    {"node", "name! tfo:bool mptcp:bool interface-name routing-mark:int ip-version dialer-proxy"},
    {"server", "+node server! port:int!"},
    {"certificate", "skip-cert-verify:bool fingerprint certificate private-key"},
    {"tls", "alpn:texts sni ech-opts:ech +certificate"},
    {"ech", "enable:bool config query-server-name"},
    {"reality", "public-key! short-id support-x25519mlkem768:bool"},
    {"http-opts", "method path:texts headers:map"},
    {"h2-opts", "host:texts path"},
    {"grpc-opts",
     "grpc-service-name grpc-user-agent ping-interval:int max-connections:int min-streams:int "
     "max-streams:int"},
    {"ws-opts",
     "path headers:headers max-early-data:int early-data-header-name v2ray-http-upgrade:bool "
     "v2ray-http-upgrade-fast-open:bool"},
    {"transport", "network grpc-opts:grpc-opts ws-opts:ws-opts reality-opts:reality client-fingerprint"},
    {"v2ray",
     "uuid! tls:bool udp:bool packet-addr:bool xudp:bool packet-encoding servername http-opts:http-opts "
     "h2-opts:h2-opts alpn:texts ech-opts:ech +certificate +transport"},

    {"proxy ss",
     "+server password! cipher! udp:bool plugin plugin-opts:map udp-over-tcp:bool udp-over-tcp-version:int "
     "client-fingerprint"},
    {"proxy ssr", "+server password! cipher! obfs! obfs-param protocol! protocol-param udp:bool"},
    {"proxy socks5", "+server username password tls:bool udp:bool +certificate"},
    {"proxy http", "+server username password tls:bool sni +certificate headers:headers"},
    {"proxy vmess", "+server alterId:int! cipher! +v2ray global-padding:bool authenticated-length:bool"},
    {"proxy vless", "+server flow encryption +v2ray xhttp-opts:map ws-headers:headers"},
    {"proxy snell", "+server psk! udp:bool version:int reuse:bool obfs-opts:obfs"},
    {"proxy trojan", "+server password! udp:bool +tls +transport ss-opts:trojan-ss"},
    {"trojan-ss", "enabled:bool method password"},
    {"proxy hysteria",
     "+node server! port:int ports protocol obfs-protocol up! up-speed:int down! down-speed:int auth "
     "auth-str "
     "obfs +tls recv-window-conn:int recv-window:int disable-mtu-discovery:bool fast-open:bool "
     "hop-interval:int"},
    {"proxy hysteria2",
     "+node server! port:int ports hop-interval up down password obfs obfs-password obfs-min-packet-size:int "
     "obfs-max-packet-size:int +tls cwnd:int bbr-profile udp-mtu:int realm-opts:map"},
    {"wireguard-peer", "server port:int public-key pre-shared-key reserved:bytes allowed-ips:texts"},
    {"proxy wireguard",
     "+node ip ipv6 private-key! workers:int mtu:int udp:bool persistent-keepalive:int amnezia-wg-option:map "
     "peers:wireguard-peer* remote-dns-resolve:bool dns:texts refresh-server-ip-interval:int "
     "+wireguard-peer"},
    {"proxy tuic",
     "+server token uuid password ip heartbeat-interval:int reduce-rtt:bool request-timeout:int "
     "udp-relay-mode congestion-controller disable-sni:bool max-udp-relay-packet-size:int fast-open:bool "
     "max-open-streams:int cwnd:int bbr-profile +tls recv-window-conn:int recv-window:int "
     "disable-mtu-discovery:bool max-datagram-frame-size:int udp-over-stream:bool "
     "udp-over-stream-version:int"},
    {"proxy gost-relay",
     "+server forward:bool udp:bool tls:bool mux:bool sni username password +certificate client-fingerprint"},
    {"proxy direct", "+node"},
    {"proxy dns", "+node"},
    {"proxy reject", "+node"},
    {"proxy rematch", "+node target-rematch-name target-sub-rule"},
    {"proxy ssh",
     "+server username! password private-key private-key-passphrase host-key:texts "
     "host-key-algorithms:texts"},
    {"proxy mieru",
     "+node server! port:int port-range transport! udp:bool username! password! multiplexing handshake-mode "
     "traffic-pattern"},
    {"proxy anytls",
     "+server password! +tls client-fingerprint udp:bool idle-session-check-interval:int "
     "idle-session-timeout:int min-idle-session:int"},
    {"proxy sudoku",
     "+server key! aead-method padding-min:int padding-max:int table-type enable-pure-downlink:bool "
     "http-mask:bool http-mask-mode http-mask-tls:bool http-mask-host path-root http-mask-multiplex "
     "httpmask:map custom-table custom-tables:texts"},
    {"proxy masque",
     "+server private-key! public-key! ip ipv6 uri sni mtu:int udp:bool skip-cert-verify:bool network "
     "congestion-controller cwnd:int bbr-profile remote-dns-resolve:bool dns:texts"},
    {"proxy trusttunnel",
     "+server username password +tls client-fingerprint udp:bool health-check:bool quic:bool "
     "congestion-controller cwnd:int bbr-profile max-connections:int min-streams:int max-streams:int"},
    {"proxy openvpn",
     "+server proto dev cipher auth comp-lzo ca! cert key tls-crypt username password ping:int "
     "ping-restart:int mtu:int udp:bool remote-dns-resolve:bool dns:texts"},
    {"proxy tailscale",
     "+node hostname auth-key control-url state-dir ephemeral:bool udp:bool accept-routes:bool exit-node "
     "exit-node-allow-lan-access:bool"},
    {"smux",
     "enabled:bool protocol max-connections:int min-streams:int max-streams:int padding:bool statistic:bool "
     "only-tcp:bool brutal-opts:map"},

    {"obfs", "mode host"},
    {"plugin obfs", "+obfs"},
    {"plugin v2ray-plugin",
     "mode! host path tls:bool ech-opts:ech +certificate headers:headers mux:bool v2ray-http-upgrade:bool "
     "v2ray-http-upgrade-fast-open:bool"},
    {"plugin gost-plugin", "mode! host path tls:bool ech-opts:ech +certificate headers:headers mux:bool"},
    {"plugin shadow-tls", "password host! +certificate version:int alpn:texts"},
    {"plugin restls", "password! host! version-hint! restls-script"},

    {"group",
     "name! type! proxies:texts use:texts url interval:int timeout:int max-failed-times:int empty-fallback "
     "lazy:bool disable-udp:bool filter exclude-filter exclude-type expected-status include-all:bool "
     "include-all-proxies:bool include-all-providers:bool hidden:bool icon"},
    {"proxy provider",
     "type! path url proxy interval:int filter exclude-filter exclude-type dialer-proxy size-limit:int "
     "payload:map* age-secret-key health-check:health-check override:override header:lists"},
    {"group select", "default-selected"},
    {"group url-test", "tolerance:int"},
    {"group load-balance", "strategy"},
    {"health-check", "enable:bool! url interval:int timeout:int lazy:bool expected-status"},
    {"override",
     "tfo:bool mptcp:bool udp:bool udp-over-tcp:bool up down dialer-proxy skip-cert-verify:bool "
     "interface-name "
     "routing-mark:int ip-version additional-prefix additional-suffix proxy-name:renaming*"},
    {"renaming", "pattern! target!"},
    {"rule provider",
     "type! behavior! path url proxy format interval:int size-limit:int payload:texts header:lists "
     "path-in-bundle"},

    {"listener", "name! listen port rule proxy routing-mark:int"},
    {"listener_with_users", "+listener users:user* udp:bool"},
    {"user", "username! password!"},
    {"listener socks", "+listener_with_users"},
    {"listener http", "+listener_with_users"},
    {"listener mixed", "+listener_with_users"},
    {"listener redir", "+listener"},
    {"listener tproxy", "+listener udp:bool"},
    {"listener tunnel", "+listener network:texts! target!"},
    {"listener tun", "+listener"},
    {"listener shadowsocks", "+listener password! cipher!"},
    {"listener snell", "+listener psk!"},
    {"listener vmess", "+listener users:map*!"},
    {"listener vless", "+listener users:map*!"},
    {"listener trojan", "+listener users:map*!"},
    {"listener mieru", "+listener users:map! transport!"},
    {"listener sudoku", "+listener key!"},
    {"listener tuic", "+listener certificate! private-key!"},
    {"listener hysteria2", "+listener certificate! private-key!"},
    {"listener hysteria2-realm", "+listener"},
    {"listener anytls", "+listener certificate! private-key!"},
    {"listener trusttunnel", "+listener certificate! private-key!"},

    // The core reads these more strictly; see settings_check.cpp. It uses the names in its refusals.
    {"config.RawConfig",
     "port:int socks-port:int redir-port:int tproxy-port:int mixed-port:int ss-config vmess-config "
     "inbound-tfo:bool inbound-mptcp:bool authentication:texts skip-auth-prefixes:prefixes "
     "lan-allowed-ips:prefixes lan-disallowed-ips:prefixes allow-lan:bool bind-address mode:mode "
     "unified-delay:bool log-level:log-level ipv6:bool external-controller external-controller-pipe "
     "external-controller-unix external-controller-tls external-controller-cors:config.RawCors external-ui "
     "external-ui-url external-ui-name external-doh-server secret interface-name routing-mark:int "
     "geo-auto-update:bool geo-update-interval:int geodata-mode:bool geodata-loader geosite-matcher "
     "tcp-concurrent:bool find-process-mode:find-process-mode global-client-fingerprint global-ua "
     "etag-support:bool keep-alive-idle:int keep-alive-interval:int disable-keep-alive:bool "
     "proxy-providers:maps rule-providers:maps proxies:map* proxy-groups:map* rules:texts sub-rules:lists "
     "listeners:map* hosts:map dns:config.RawDNS ntp:config.RawNTP tun:config.RawTun "
     "tuic-server:config.RawTuicServer iptables:config.RawIPTables experimental:config.RawExperimental "
     "profile:config.RawProfile geox-url:config.RawGeoXUrl sniffer:config.RawSniffer tls:config.RawTLS"},
    {"config.RawCors", "allow-origins:texts allow-private-network:bool"},
    {"config.RawDNS",
     "enable:bool prefer-h3:bool ipv6:bool ipv6-timeout:uint use-hosts:bool use-system-hosts:bool "
     "respect-rules:bool nameserver:texts fallback:texts fallback-filter:config.RawFallbackFilter "
     "fallback-lazy-query:bool listen listen-routing-mark:int enhanced-mode:enhanced-mode fake-ip-range "
     "fake-ip-range6 fake-ip-filter:texts fake-ip-filter-mode:fake-ip-filter-mode fake-ip-ttl:int "
     "default-nameserver:texts cache-algorithm cache-max-size:int nameserver-policy:map "
     "proxy-server-nameserver:texts proxy-server-nameserver-policy:map direct-nameserver:texts "
     "direct-nameserver-follow-policy:bool"},
    {"config.RawFallbackFilter", "geoip:bool geoip-code ipcidr:texts domain:texts geosite:texts"},
    {"config.RawNTP", "enable:bool server port:int interval:int dialer-proxy write-to-system:bool"},
    {"config.RawTun",
     "enable:bool device stack:stack dns-hijack:texts auto-route:bool auto-detect-interface:bool mtu:uint "
     "gso:bool gso-max-size:uint inet6-address:prefixes iproute2-table-index:int iproute2-rule-index:int "
     "auto-redirect:bool auto-redirect-input-mark:uint auto-redirect-output-mark:uint loopback-address:texts "
     "strict-route:bool route-address:prefixes route-address-set:texts route-exclude-address:prefixes "
     "inet4-route-address:prefixes inet4-route-exclude-address:prefixes inet6-route-address:prefixes "
     "inet6-route-exclude-address:prefixes route-exclude-address-set:texts include-interface:texts "
     "exclude-interface:texts include-uid:uint* "
     "include-uid-range:texts exclude-uid:uint* exclude-uid-range:texts exclude-src-port:uint* "
     "exclude-dst-port:uint* include-package:texts exclude-package:texts endpoint-independent-nat:bool "
     "udp-timeout:int icmp-timeout:int disable-icmp-forwarding:bool file-descriptor:int"},
    {"config.RawTuicServer", "enable:bool listen token:texts certificate private-key alpn:texts"},
    {"config.RawIPTables", "enable:bool inbound-interface bypass:texts dns-redirect:bool"},
    {"config.RawExperimental", "quic-go-disable-gso:bool quic-go-disable-ecn:bool dialer-ip4p-convert:bool"},
    {"config.RawProfile", "store-selected:bool store-fake-ip:bool"},
    {"config.RawGeoXUrl", "geoip mmdb asn geosite"},
    {"config.RawSniffer",
     "enable:bool override-destination:bool sniffing:texts force-domain:texts skip-src-address:texts "
     "skip-dst-address:texts skip-domain:texts port-whitelist:texts force-dns-mapping:bool "
     "parse-pure-ip:bool sniff:map"},
    {"config.RawTLS", "certificate private-key client-auth-type client-auth-cert ech-key"},
};

using Row = std::vector<Field>;
using Rows = std::map<std::string, Row, std::less<>>;

// Turns one text of the table into fields, in the order of its words. A "+" word brings in the
// fields of the named row at its place, through `row_named`, which may itself come back here:
// "+server" brings "server", and that brings "node" first. So a row must not lead back to itself.
Row read_row(std::string_view fields, auto const& row_named) {
    Row row;
    for (auto word : split(fields, ' ')) {
        if (word.starts_with('+')) {
            auto const more = row_named(word.substr(1));
            row.insert(row.end(), more.begin(), more.end());
            continue;
        }
        // The "!" comes last, after the kind and its "*", so it is cut off before the word is
        // split at the colon: "users:map*!" gives the name "users", the kind "map*" and needed.
        bool const needed = word.ends_with('!');
        if (needed) word.remove_suffix(1);
        auto const colon = word.find(':');
        row.push_back({std::string(word.substr(0, colon)),
                       colon == word.npos ? "text" : std::string(word.substr(colon + 1)), needed});
    }
    return row;
}

// The rows by name, with their "+" parts filled in. They are built on the first call and live as
// long as the program, so pointers to them stay good.
Rows const& rows() {
    static Rows const rows = [] {
        // A std::function, since it must hand itself on to read_row() for rows within rows.
        std::function<Row(std::string_view)> const row_named = [&](std::string_view name) {
            // Looks in the table and not in `all`, so a row may name one that stands below it. The
            // name after a "+" must be in the table.
            auto const* entry = std::ranges::find(table, name, [](auto const& entry) { return entry.first; });
            return read_row(entry->second, row_named);
        };
        Rows all;
        for (auto const& [name, _] : table) all.emplace(name, row_named(name));
        return all;
    }();
    return rows;
}

// As the core's language calls them.
std::string_view type_of(Value const& value) {
    switch (value.kind()) {
        case Value::Kind::boolean:
            return "bool";
        case Value::Kind::integer:
            return "int";
        case Value::Kind::real:
            return "float64";
        case Value::Kind::list:
            return "[]interface {}";
        case Value::Kind::mapping:
            return "map[string]interface {}";
        // Null ends up here as well as text, so a null in the place of a whole entry is reported
        // as 'string'.
        default:
            return "string";
    }
}

// Lists and mappings have shorter names here than in type_of(): the messages about an expected map
// say 'slice' where those about a wrong type say '[]interface {}'.
std::string_view kind_of(Value const& value) {
    return value.list() ? "slice" : value.mapping() ? "map" : type_of(value);
}

// Also "0x1F".
bool is_whole_number(std::string const& text) {
    char* end = nullptr;
    // strtoll() sets errno for a number that doesn't fit, such as 9223372036854775808, but doesn't
    // clear it, so an older error would count against this text.
    errno = 0;
    (void)std::strtoll(text.c_str(), &end, 0);
    // strtoll() skips leading blanks and takes an empty text for 0, so both are ruled out by hand;
    // `end` rules out a rest, as in "12a". By base 0, "010" is octal and passes, while "08" stops
    // at the 8 and fails.
    return errno == 0 && !text.empty() && !std::isspace(static_cast<unsigned char>(text[0])) && *end == '\0';
}

// Gathers the faults of one check in `all_`, in the order in which they are met. A fault names its
// place by a path such as "peers[0].port", which is built up on the way down.
class Faults {
public:
    // Matches the entries to the fields first and checks them afterwards, so faults come in the
    // order of the row and not of the mapping, with the unset fields of this mapping last. `name`
    // is the path so far, empty at the top. For "proxy ss" with only a name and the port "x", the
    // port is reported first, then "'' has unset fields: cipher, password, server".
    void check_mapping(Row const& row, Value const& value, std::string const& name) {
        if (!value.mapping()) return add("'{}' expected a map, got '{}'", name, kind_of(value));
        // The core takes a key for a field in any case, and with "_" for "-".
        std::vector<Value const*> found(row.size());
        for (auto const& [key, entry] : *value.mapping()) {
            auto const text = text_of(key);
            auto const field =
                std::ranges::find_if(row, [&](Field const& field) { return same_name(field.name, text); });
            // A key without a field is passed over. If two keys fit one field, as "public-key" and
            // "public_key" do, the later one counts.
            if (field != row.end()) found[field - row.begin()] = &entry;
        }
        std::vector<std::string> missing;
        for (std::size_t i = 0; i < row.size(); ++i) {
            // A field that is there but null counts as set, because check() lets null pass.
            if (found[i])
                check(row[i].kind, *found[i], name.empty() ? row[i].name : name + "." + row[i].name);
            else if (row[i].needed)
                missing.push_back(row[i].name);
        }
        // Sorted by name, so that the message does not depend on the order in the table.
        std::ranges::sort(missing);
        if (!missing.empty()) add("'{}' has unset fields: {}", name, fmt::join(missing, ", "));
    }

    // Success if nothing was gathered, else one failure with all messages, separated by commas
    // without blanks.
    Result<> result() const {
        if (all_.empty()) return {};
        // The messages go in as an argument, since a "{" from a key or a text within them would
        // break a format.
        return fail("{}", fmt::join(all_, ","));
    }

private:
    template <class... Args>
    void add(fmt::format_string<Args...> format, Args&&... args) {
        all_.push_back(fmt::format(format, std::forward<Args>(args)...));
    }

    // Both sides are lowered, since some fields have capitals: "ALTERID" fits "alterId". Only the
    // key's "_" is turned into "-", so "skip_cert_verify" fits "skip-cert-verify", but a field
    // written with "_" in the table would never match.
    static bool same_name(std::string_view field, std::string_view key) {
        return std::ranges::equal(
            field, key, [](char a, char b) { return ascii_lower(a) == (b == '_' ? '-' : ascii_lower(b)); });
    }

    // Picks the check by the kind that read_row() cut out. A kind not named here must be a row of
    // the table, which is checked as a mapping of its own, as "ech" is. Kinds such as "uint" and
    // "prefixes" are neither; they occur only in the "config." rows, which are not for this
    // method.
    void check(std::string_view kind, Value const& value, std::string const& name) {
        // Comes first, so null passes for any kind, also as an item of a list.
        if (value.is_null()) return;
        // Tested before the names: "map*" must become a list of "map", and "wireguard-peer*" a
        // list of that row, whose items come back here one by one.
        if (kind.ends_with('*')) return check_list(kind.substr(0, kind.size() - 1), value, name);
        if (kind == "texts") return check_list("text", value, name);
        // A text is taken without a look at whether it is Base64; anything else must be a list of
        // numbers.
        if (kind == "bytes") return value.text() ? void() : check_list("int", value, name);
        // These three share the test for a mapping. "map" stops there, "headers" wants a text
        // under each key and "lists" a list of texts; a fault below is named by its key in
        // brackets, as in "headers[Host]".
        if (kind == "map" || kind == "headers" || kind == "lists") {
            if (!value.mapping()) return add("'{}' expected a map, got '{}'", name, kind_of(value));
            if (kind == "map") return;
            for (auto const& [key, entry] : *value.mapping())
                check(kind == "lists" ? "texts" : "text", entry, fmt::format("{}[{}]", name, text_of(key)));
        } else if (kind == "bool") {
            // Integers pass as truth values; a text such as "true" does not.
            if (!value.is_boolean() && value.kind() != Value::Kind::integer) add_type(name, "bool", value);
        } else if (kind == "int") {
            check_number(value, name);
        } else if (kind == "text") {
            // A number passes as a text, so a password of 1234 needs no quotes; a boolean does
            // not.
            if (!value.text() && !value.is_number()) add_type(name, "string", value);
        } else {
            // The name goes along, so a fault within "ws-opts" is reported under a path such as
            // "ws-opts.max-early-data".
            check_mapping(rows().find(kind)->second, value, name);
        }
    }

    // Checks each item as a value of the kind, with its position from 0 in the name: the second of
    // "allowed-ips" is "allowed-ips[1]". An empty list raises no fault.
    void check_list(std::string_view kind, Value const& value, std::string const& name) {
        if (!value.list()) return add("'{}' is not a slice", name);
        int position = 0;
        for (auto const& item : *value.list()) check(kind, item, fmt::format("{}[{}]", name, position++));
    }

    // Takes numbers, and texts that read as whole numbers, so "443" and "0x1F" pass. Another text
    // gets the message of a failed parse, in which write_json() supplies the quotes around it;
    // what is neither, such as a list, gets that of a wrong type.
    void check_number(Value const& value, std::string const& name) {
        if (value.text() && !is_whole_number(value.text()->str()))
            add("cannot parse '{}' as int: strconv.ParseInt: parsing {}: invalid syntax", name,
                write_json(value));
        else if (!value.text() && !value.is_number())
            add_type(name, "int", value);
    }

    void add_type(std::string const& name, std::string_view wanted, Value const& value) {
        add("'{}' expected type '{}', got unconvertible type '{}'", name, wanted, type_of(value));
    }

    std::vector<std::string> all_;
};
}  // namespace

// Takes the name exactly as the table has it, case and blank included. The caller doesn't own the
// row, which stays valid as long as the program runs.
std::vector<Field> const* find_fields(std::string_view row) {
    auto const found = rows().find(row);
    return found == rows().end() ? nullptr : &found->second;
}

// The row must exist, so a name that may be unknown is first put to find_fields(). Faults on the
// top level have no prefix in their names, since the path starts empty.
Result<> check_fields(std::string_view row, Value const& mapping) {
    Faults faults;
    faults.check_mapping(rows().find(row)->second, mapping, "");
    return faults.result();
}

}  // namespace tolmo::standin
