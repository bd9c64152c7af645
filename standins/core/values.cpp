/*
 * Checks the values of one entry, such as a proxy, a group or a rule, against a table of those
 * allowed, and words the refusal. `check_values` finds the entry's rows in an index that is built
 * once, skips those whose condition isn't met, and stops at the first that refuses its field. The
 * order of the table therefore decides which refusal is given. `value_at` reads fields for the
 * conditions, the checks and the messages alike, so a path means the same in all three.
 */
#include "standins/core/values.h"

#include <algorithm>
#include <map>
#include <vector>

#include "base/ascii_lower.h"
#include "base/number.h"
#include "base/replace_all.h"
#include "standins/core/addresses.h"
#include "standins/core/config.h"

namespace tolmo::standin {

namespace {
// `values` are separated by "|", so that one at an end stands for an empty or missing one. A "*" at the end of
// one stands for any rest, and <…> for one of `forms`. After "!" follow those that are refused. `when` names
// another field, and the values that it must have for a row to count.
struct AllowedValues {
    // `entries` may name several, separated by "|", and the row then counts for each. `field` and
    // the names in `refusal` may have one dot, for a field in a nested mapping:
    // "plugin-opts.mode". With an empty `when` the row always counts.
    std::string_view entries, when, field, values, refusal;
};
// Within an entry, general rows come before special ones. A "relay" group meets its own refusal
// before the list of known types, which lacks it too. For "2022-blake3-aes-128-gcm", a password of
// 44 Base64 letters passes "<keys>" and is then refused by "<16 bytes>". In "!|0" the empty
// pattern and "0" are both refused, so a port must be there and not be 0. A new row should go
// where its message is to win.
constexpr AllowedValues table[] = {
    {"proxy ss", "", "cipher",
     "none|aes-128-gcm|aes-192-gcm|aes-256-gcm|chacha20-ietf-poly1305|xchacha20-ietf-poly1305|"
     "chacha8-ietf-poly1305|xchacha8-ietf-poly1305|aes-128-ctr|aes-192-ctr|aes-256-ctr|aes-128-cfb|aes-192-"
     "cfb|"
     "aes-256-cfb|aes-128-ccm|aes-192-ccm|aes-256-ccm|aes-128-gcm-siv|aes-256-gcm-siv|chacha20|chacha20-ietf|"
     "xchacha20|rc4-md5|"
     "2022-blake3-aes-128-gcm|2022-blake3-aes-256-gcm|2022-blake3-aes-128-ccm|2022-blake3-aes-256-ccm|"
     "2022-blake3-chacha20-poly1305|2022-blake3-chacha8-poly1305|"
     "lea-*|rabbit128-poly1305|aegis-*|aez-384|deoxys-ii-256-128|ascon128*",
     "ss {at} cipher: {cipher} initialize error: unknown method: {cipher}"},
    {"proxy ss", "cipher=!none", "password", "!",
     "ss {at} cipher: {cipher} initialize error: missing password"},
    {"proxy ss", "cipher=2022-*", "password", "<keys>",
     "ss {at} cipher: {cipher} initialize error: decode key: illegal base64 data at input byte 0"},
    {"proxy ss", "cipher=2022-blake3-aes-128-*", "password", "<16 bytes>",
     "ss {at} cipher: {cipher} initialize error: bad key length, required 16, got 32"},
    {"proxy ss", "cipher=2022-blake3-aes-256-*|2022-blake3-chacha*", "password", "<32 bytes>",
     "ss {at} cipher: {cipher} initialize error: bad key length, required 32, got 16"},
    {"proxy ss", "plugin=obfs", "plugin-opts.mode", "tls|http",
     "ss {at} obfs mode error: {plugin-opts.mode}"},
    {"proxy ss", "plugin=v2ray-plugin|gost-plugin", "plugin-opts.mode", "websocket",
     "ss {at} obfs mode error: {plugin-opts.mode}"},
    {"proxy ss", "plugin=restls", "plugin-opts.version-hint", "tls12|tls13",
     "ss {at} initialize restls-plugin error: invalid version hint: should be either tls12 or tls13"},
    {"proxy ss", "", "udp-over-tcp-version", "|0|1|2",
     "ss {at} unknown udp over tcp protocol version: {udp-over-tcp-version}"},
    {"proxy ssr", "", "cipher",
     "none|dummy|rc4-md5|aes-128-ctr|aes-192-ctr|aes-256-ctr|aes-128-cfb|aes-192-cfb|aes-256-cfb|chacha20|"
     "chacha20-ietf|xchacha20",
     "ssr {at} cipher: {cipher} initialize error: cipher not supported"},
    {"proxy ssr", "", "obfs",
     "plain|http_simple|http_post|random_head|tls1.2_ticket_auth|tls1.2_ticket_fastauth",
     "ssr {at} initialize obfs error: Obfs {obfs} not supported"},
    {"proxy ssr", "", "protocol",
     "origin|auth_sha1_v4|auth_aes128_md5|auth_aes128_sha1|auth_chain_a|auth_chain_b",
     "ssr {at} initialize protocol error: protocol {protocol} not supported"},
    {"proxy vmess", "", "cipher", "auto|none|zero|aes-128-cfb|aes-128-gcm|chacha20-poly1305",
     "vmess: unsupported security type: {cipher}"},
    {"proxy vless", "", "flow", "!xtls-rprx-direct|xtls-rprx-origin|xtls-rprx-splice",
     "unsupported xtls flow type: {flow}"},
    {"proxy vless", "", "encryption", "|none|mlkem768x25519plus.*",
     "invaild vless encryption value: {encryption}"},
    {"proxy vless|proxy vmess|proxy trojan", "", "reality-opts.public-key", "|<reality key>",
     "invalid REALITY public key"},
    {"proxy vless|proxy vmess|proxy trojan", "reality-opts.public-key=!", "reality-opts.short-id", "|<hex>",
     "invalid REALITY short ID"},
    {"proxy trojan", "ss-opts.enabled=true", "ss-opts.password", "!", "empty password"},
    {"proxy vmess|proxy vless|proxy trojan|proxy hysteria|proxy hysteria2|proxy tuic|proxy anytls|"
     "proxy trusttunnel",
     "ech-opts.enable=true", "ech-opts.config", "|<keys>",
     "base64 decode ech config string failed: illegal base64 data at input byte 0"},
    {"proxy snell", "", "obfs-opts.mode", "|tls|http", "snell {at} obfs mode error: {obfs-opts.mode}"},
    {"proxy snell", "", "version", "|0|1|2|3|4|5", "snell version error: {version}"},
    {"proxy snell", "version=|0|1|2", "udp", "!true", "snell version {version} not support UDP"},
    {"proxy hysteria|proxy hysteria2|proxy tuic", "", "fingerprint",
     "!chrome|firefox|safari|ios|android|edge|360|qq|random",
     "`fingerprint` is used for TLS certificate pinning. If you need to specify the browser fingerprint, use "
     "`client-fingerprint`"},
    {"proxy hysteria", "", "up", "<speed>", "invaild upload speed: {up}"},
    {"proxy hysteria", "", "down", "<speed>", "invaild download speed: {down}"},
    {"proxy hysteria", "", "auth", "|<keys>", "illegal base64 data at input byte 0"},
    {"proxy hysteria2", "obfs=!", "obfs-password", "!", "missing obfs password"},
    {"proxy hysteria2", "", "obfs", "|salamander|gecko", "unknown obfs type: {obfs}"},
    {"proxy hysteria2", "", "ports", "|<ranges>", "invalid range: {ports}"},
    {"proxy hysteria2", "ports=!", "hop-interval", "|<ranges>", "invalid range: {hop-interval}"},
    {"proxy hysteria2", "ports=", "port", "!|0", "invalid port"},
    {"proxy wireguard", "ipv6=", "ip", "!", "missing local address"},
    {"proxy wireguard", "", "ip", "|<host>",
     "ip address parse error: netip.ParsePrefix(\"{ip}/32\"): ParseAddr(\"{ip}\"): unable to parse IP"},
    {"proxy wireguard", "", "ipv6", "|<host>",
     "ipv6 address parse error: netip.ParsePrefix(\"{ipv6}/128\"): ParseAddr(\"{ipv6}\"): unable to parse "
     "IP"},
    {"proxy wireguard", "", "private-key", "|<keys>",
     "decode private key: illegal base64 data at input byte 0"},
    {"proxy wireguard", "", "public-key", "|<keys>",
     "decode peer public key: illegal base64 data at input byte 0"},
    {"proxy wireguard", "", "pre-shared-key", "|<keys>",
     "decode pre shared key: illegal base64 data at input byte 0"},
    {"proxy wireguard", "", "reserved", "|<keys>",
     "try decode 'reserved' by base64 error: illegal base64 data at input byte 0"},
    {"proxy tuic", "", "udp-over-stream-version", "|0|1|2",
     "tuic {at} unknown udp over stream protocol version: {udp-over-stream-version}"},
    {"proxy gost-relay", "", "server", "!", "gost-relay {name} requires a valid server and port"},
    {"proxy gost-relay", "", "port", "<port>", "gost-relay {name} requires a valid server and port"},
    {"proxy rematch", "target-sub-rule=", "target-rematch-name", "!",
     "rematch {name} requires at least one of target-rematch-name or target-sub-rule"},
    {"proxy mieru", "", "name", "!",
     "failed to build mieru client config: failed to validate mieru option: name is empty"},
    {"proxy mieru", "", "server", "!",
     "failed to build mieru client config: failed to validate mieru option: server is empty"},
    {"proxy mieru", "", "username", "!",
     "failed to build mieru client config: failed to validate mieru option: username is empty"},
    {"proxy mieru", "", "password", "!",
     "failed to build mieru client config: failed to validate mieru option: password is empty"},
    {"proxy mieru", "port-range=", "port", "!|0",
     "failed to build mieru client config: failed to validate mieru option: either port or port-range must "
     "be set"},
    {"proxy mieru", "port-range=!", "port", "|0",
     "failed to build mieru client config: failed to validate mieru option: port and port-range cannot be "
     "set at the same time"},
    {"proxy mieru", "", "port", "|0|<port>",
     "failed to build mieru client config: failed to validate mieru option: port must be between 1 and "
     "65535"},
    {"proxy mieru", "", "port-range", "|<range>",
     "failed to build mieru client config: failed to validate mieru option: invalid port-range format"},
    {"proxy mieru", "", "transport", "TCP|UDP",
     "failed to build mieru client config: failed to validate mieru option: transport must be TCP or UDP"},
    {"proxy sudoku", "", "server", "!", "server is required"},
    {"proxy sudoku", "", "port", "<port>", "invalid port: {port}"},
    {"proxy sudoku", "", "key", "!", "key is required"},
    {"proxy sudoku", "", "table-type", "|prefer_ascii|prefer_entropy|up_*",
     "table-type must be prefer_ascii, prefer_entropy, up_ascii_down_entropy, or up_entropy_down_ascii"},
    {"proxy masque", "", "private-key", "<keys>",
     "failed to decode private key: illegal base64 data at input byte 0"},
    {"proxy openvpn", "", "server", "!", "openvpn config requires remote host and port"},
    {"proxy openvpn", "", "port", "!|0", "openvpn config requires remote host and port"},
    {"proxy openvpn", "", "ca", "!", "openvpn config requires inline <ca> block"},
    {"proxy openvpn", "", "ca", "-----BEGIN *", "inline <ca> block is not PEM"},
    {"proxy openvpn", "cert=", "username", "!",
     "openvpn requires either cert+key or username (auth-user-pass)"},
    {"smux", "enabled=true", "protocol", "|smux|yamux|h2mux", "unknown protocol: {protocol}"},

    {"group", "", "expected-status", "|*|<ranges>", "{name}: invalid range: {expected-status}"},
    {"group", "", "type", "!relay",
     "unsupported type: The group [{name}] with relay type was removed, please using dialer-proxy instead"},
    {"group", "", "type", "select|url-test|fallback|load-balance", "unsupported type: {type}"},
    {"group load-balance", "", "strategy", "|consistent-hashing|round-robin|sticky-sessions",
     "unsupported strategy: {strategy}"},
    {"proxy provider", "", "health-check.expected-status", "|*|<ranges>",
     "invalid range: {health-check.expected-status}"},
    {"proxy provider", "", "type", "http|file|inline", "unsupport vehicle type: {type}"},
    {"rule provider", "", "behavior", "domain|ipcidr|classical", "unsupported behavior type: {behavior}"},
    {"rule provider", "", "format", "|yaml|text|mrs", "unsupported format type: {format}"},
    {"rule provider", "", "type", "http|file|inline", "unsupported vehicle type: {type}"},
    {"listener", "", "port", "|<ranges>", "invalid range: {port}"},
    {"listener", "", "listen", "|<host>", "ParseAddr(\"{listen}\"): unable to parse IP"},

    {"rule IP-CIDR|rule IP-CIDR6|rule SRC-IP-CIDR|rule IP-SUFFIX|rule SRC-IP-SUFFIX", "", "payload",
     "<prefix>", "payloadRule error"},
    {"rule DST-PORT|rule SRC-PORT|rule IN-PORT|rule UID", "", "payload", "<ranges>",
     "payloadRule error, invalid range: {payload}"},
    {"sniffed ports", "", "ports", "|<ranges>", "invalid range: {ports}"},
    {"rule DSCP", "", "payload", "<ranges>", "parse DSCP rule fail: invalid range: {payload}"},
    {"rule NETWORK", "", "payload", "tcp|udp", "unsupported network type, only TCP/UDP"},
};

// A string rather than a view, so that the further letters of an alphabet can be added with `+`.
std::string const letters_and_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";

// True for an empty text as well, so a caller that needs a length has to check it.
bool is_made_of(std::string_view text, std::string_view letters) {
    return text.find_first_not_of(letters) == text.npos;
}

// "80", "80-90" or several of them
bool is_ranges(std::string const& text) {
    // Commas and slashes separate alike: "80,443/8000-9000" has three parts. The numbers may have
    // 64 bits, because the form serves status codes, intervals and user IDs as well as ports.
    return std::ranges::all_of(split(replace_all(text, ",", "/"), '/'), [](std::string_view range) {
        auto const middle = range.find('-');
        // A single number has no upper end, so a "0" that parses takes its place.
        auto const last = middle == range.npos ? "0" : range.substr(middle + 1);
        return parse_decimal<std::uint64_t>(range.substr(0, middle)) && parse_decimal<std::uint64_t>(last);
    });
}

// "30", "30 Mbps"
bool is_speed(std::string const& text) {
    // For "30 Mbps" `end` is 2 and the rest " Mbps"; without the blank and the "M" it is "bps",
    // which is a unit. For "30" `end` is npos, which `min` turns into the size, so that `substr`
    // stays in range and the rest is empty.
    auto const end = text.find_first_not_of("0123456789");
    auto unit = std::string_view(text).substr(std::min(end, text.size()));
    if (unit.starts_with(' ')) unit.remove_prefix(1);
    if (!unit.empty() && std::string_view("KMGT").contains(unit.front())) unit.remove_prefix(1);
    // An empty unit is fine only if the digits reach the end of the text: "30" is a speed, "30 "
    // and "30 M" are not. The number must be above 0, which also refuses a text that starts with
    // its unit.
    bool const has_unit = end == text.npos || unit == "bps" || unit == "Bps";
    return has_unit && parse_decimal<std::uint64_t>(text.substr(0, end)).value_or(0) > 0;
}

// Base64, with colons between several; if `size` is given, each is so long.
bool are_keys(std::string const& text, std::size_t size = 0) {
    // A colon is no Base64 letter, so it can separate keys. Base64 writes 3 bytes as 4 letters and
    // pads the last group: 16 bytes take 6 groups or 24 letters, 32 bytes take 11 groups or 44.
    // Without a size, any multiple of 4 will do. Only length and letters are looked at; nothing is
    // decoded.
    return std::ranges::all_of(split(text, ':'), [&](std::string_view key) {
        return (size == 0 ? key.size() % 4 == 0 : key.size() == size) &&
               is_made_of(key, letters_and_digits + "+/=");
    });
}

// `fits` is a plain function pointer, so the lambdas in the table can't capture anything.
struct Form {
    std::string_view name;
    bool (*fits)(std::string const&);
};
// Each <…> in the table of values needs its row here. "<port>" parses into 16 bits, so 65536 has
// no value, becomes 0 and is refused together with a real 0. "<host>" takes a prefix as well as an
// address. "<range>" asks for a dash and refuses commas before it leaves the numbers to
// `is_ranges`.
constexpr Form forms[] = {
    {"<ranges>", is_ranges},
    {"<speed>", is_speed},
    {"<port>", [](std::string const& text) { return parse_decimal<std::uint16_t>(text).value_or(0) > 0; }},
    {"<prefix>", [](std::string const& text) { return check_prefix(text).ok(); }},
    {"<host>", [](std::string const& text) { return is_address(text) || check_prefix(text).ok(); }},
    {"<range>",
     [](std::string const& text) { return text.contains('-') && !text.contains(',') && is_ranges(text); }},
    {"<keys>", [](std::string const& text) { return are_keys(text); }},
    {"<16 bytes>", [](std::string const& text) { return are_keys(text, 24); }},
    {"<32 bytes>", [](std::string const& text) { return are_keys(text, 44); }},
    {"<reality key>",
     [](std::string const& text) {
         // 32 bytes are 256 bits, which at 6 bits a letter need 43. This is the Base64 for URLs,
         // with "-" and "_" and without padding.
         return text.size() == 43 && is_made_of(text, letters_and_digits + "-_");
     }},
    {"<hex>",
     [](std::string const& text) {
         // Two digits make a byte, hence the even length; 16 digits are 8 bytes. An empty text
         // passes.
         return text.size() % 2 == 0 && text.size() <= 16 && is_made_of(text, "0123456789abcdefABCDEF");
     }},
};

bool fits(std::string_view pattern, std::string const& value) {
    // The name must be in `forms`, as the row is used without a look whether one was found.
    if (pattern.starts_with('<')) return std::ranges::find(forms, pattern, &Form::name)->fits(value);
    // A "*" alone is no wildcard but the text itself, as in the "|*|<ranges>" of a status. Longer
    // ones compare the beginning: "lea-*" takes every text that starts with "lea-".
    if (pattern.size() > 1 && pattern.ends_with('*'))
        return value.starts_with(pattern.substr(0, pattern.size() - 1));
    return value == pattern;
}

bool allows(std::string_view values, std::string const& value) {
    // As a number, `refused` is 1 or 0, so `substr` drops the "!" just when there is one. The
    // comparison below then turns the answer around: for "!|0" the value "0" matches and is not
    // allowed, while "443" matches nothing and is.
    bool const refused = values.starts_with('!');
    return refused != std::ranges::any_of(split(values.substr(refused), '|'),
                                          [&](std::string_view pattern) { return fits(pattern, value); });
}

std::string value_at(Value const& entry, std::string_view path) {
    auto const dot = path.find('.');
    // Only the first dot divides: "reality-opts.short-id" is "short-id" in the mapping
    // "reality-opts". Anything after a second dot would be part of the inner name.
    auto const& value = dot == path.npos ? entry[path] : entry[path.substr(0, dot)][path.substr(dot + 1)];
    // Booleans get fixed words, so that rows can ask for "enabled=true" or refuse "!true".
    return value.is_boolean() ? (value == true ? "true" : "false") : text_of(value);
}

bool counts(AllowedValues const& row, Value const& entry) {
    // What follows the first "=" is read like `values`. So "cipher=!none" counts for each cipher
    // but "none", and "version=|0|1|2" also for a proxy without a version.
    auto const middle = row.when.find('=');
    return middle == row.when.npos ||
           allows(row.when.substr(middle + 1), value_at(entry, row.when.substr(0, middle)));
}

using RowsByEntry = std::map<std::string, std::vector<AllowedValues const*>, std::less<>>;
// Lists the rows under each of their entries, in the table's order, which `check_values` relies
// on. The pointers stay valid because the table lasts as long as the program. The map's
// `std::less<>` lets a view be looked up without making a string of it.
RowsByEntry rows_by_entry() {
    RowsByEntry all;
    for (auto const& row : table)
        for (auto const name : split(row.entries, '|')) all[std::string(name)].push_back(&row);
    return all;
}
}  // namespace

Result<> check_values(std::string_view entry, Value const& mapping) {
    // Built on the first call, which the language guards against other threads, and only read
    // after that.
    static auto const known = rows_by_entry();
    auto const found = known.find(entry);
    // An entry that no row names has nothing to check and passes.
    if (found == known.end()) return {};
    for (auto const* row : found->second) {
        auto value = value_at(mapping, row->field);
        // The core takes these in any case.
        if (entry == "proxy vmess" || entry == "proxy ssr" || entry == "rule NETWORK")
            value = ascii_lower(value);
        // Only the field's own value was lowered: `counts` reads the mapping again, so a condition
        // still compares the case as written. The patterns for those three entries must be in
        // lower case. The refusal is filled in from the mapping too, and so shows the value as the
        // configuration has it.
        if (counts(*row, mapping) && !allows(row->values, value))
            return fail("{}", fill_in(std::string(row->refusal), mapping));
    }
    return {};
}

std::string fill_in(std::string text, Value const& mapping) {
    // Has to come first, since it brings in two names that the loop then fills: "ss {at}" becomes
    // "ss {server}:{port}" and, for example, "ss a.example:443".
    text = replace_all(std::move(text), "{at}", "{server}:{port}");
    for (auto begin = text.find('{'); begin != text.npos;) {
        // Each "{" in a text must have its "}", as the position is used without a check.
        auto const end = text.find('}', begin);
        // `value` is a string of its own, so it outlives the change to `text`, from which the name
        // is only viewed.
        auto const value = value_at(mapping, std::string_view(text).substr(begin + 1, end - begin - 1));
        text.replace(begin, end + 1 - begin, value);
        // Goes on behind the inserted value, so braces within a value stay as they are and can't
        // keep the loop going.
        begin = text.find('{', begin + value.size());
    }
    return text;
}

}  // namespace tolmo::standin
