#include "standins/core/node_check.h"

#include <algorithm>
#include <ranges>
#include <string>

#include "base/ascii_lower.h"
#include "base/replace_all.h"
#include "data/json.h"
#include "standins/core/config.h"
#include "standins/core/fields.h"

namespace tolmo::standin {

namespace {
// A field with few values. They are separated by "|", so that one at an end stands for an empty or missing one, and
// one with "*" for all that begin so; after "!" those follow that are refused. In a refusal, {field} is its value and
// {at} the server.
struct Choice {
    std::string_view type, field, values, refusal;
};
constexpr Choice choices[] = {
    {"ss", "cipher",
     "none|aes-128-gcm|aes-192-gcm|aes-256-gcm|chacha20-ietf-poly1305|xchacha20-ietf-poly1305|"
     "chacha8-ietf-poly1305|xchacha8-ietf-poly1305|aes-128-ctr|aes-192-ctr|aes-256-ctr|aes-128-cfb|aes-192-"
     "cfb|"
     "aes-256-cfb|aes-128-ccm|aes-192-ccm|aes-256-ccm|aes-128-gcm-siv|aes-256-gcm-siv|chacha20|chacha20-ietf|"
     "xchacha20|rc4-md5|2022-blake3-*|lea-*|rabbit128-poly1305|aegis-*|aez-384|deoxys-ii-256-128|ascon128*",
     "ss {at} cipher: {cipher} initialize error: unknown method: {cipher}"},
    {"ss", "udp-over-tcp-version", "|0|1|2",
     "ss {at} unknown udp over tcp protocol version: {udp-over-tcp-version}"},
    {"ss with obfs", "plugin-opts.mode", "tls|http", "ss {at} obfs mode error: {plugin-opts.mode}"},
    {"ss with v2ray-plugin", "plugin-opts.mode", "websocket", "ss {at} obfs mode error: {plugin-opts.mode}"},
    {"ss with gost-plugin", "plugin-opts.mode", "websocket", "ss {at} obfs mode error: {plugin-opts.mode}"},
    {"ssr", "cipher",
     "none|dummy|rc4-md5|aes-128-ctr|aes-192-ctr|aes-256-ctr|aes-128-cfb|aes-192-cfb|aes-256-cfb|chacha20|"
     "chacha20-ietf|xchacha20",
     "ssr {at} cipher: {cipher} initialize error: cipher not supported"},
    {"ssr", "obfs", "plain|http_simple|http_post|random_head|tls1.2_ticket_auth|tls1.2_ticket_fastauth",
     "ssr {at} initialize obfs error: Obfs {obfs} not supported"},
    {"ssr", "protocol", "origin|auth_sha1_v4|auth_aes128_md5|auth_aes128_sha1|auth_chain_a|auth_chain_b",
     "ssr {at} initialize protocol error: protocol {protocol} not supported"},
    {"vmess", "cipher", "auto|none|zero|aes-128-cfb|aes-128-gcm|chacha20-poly1305",
     "vmess: unsupported security type: {cipher}"},
    {"vless", "flow", "!xtls-rprx-direct|xtls-rprx-origin|xtls-rprx-splice",
     "unsupported xtls flow type: {flow}"},
    {"vless", "encryption", "|none|mlkem768x25519plus.*", "invaild vless encryption value: {encryption}"},
    {"snell", "obfs-opts.mode", "|tls|http", "snell {at} obfs mode error: {obfs-opts.mode}"},
    {"snell", "version", "|0|1|2|3|4|5", "snell version error: {version}"},
    {"hysteria2", "obfs", "|salamander|gecko", "unknown obfs type: {obfs}"},
    {"tuic", "udp-over-stream-version", "|0|1|2",
     "tuic {at} unknown udp over stream protocol version: {udp-over-stream-version}"},
    {"smux", "protocol", "|smux|yamux|h2mux", "unknown protocol: {protocol}"},
    {"sudoku", "table-type", "|prefer_ascii|prefer_entropy|up_*",
     "table-type must be prefer_ascii, prefer_entropy, up_ascii_down_entropy, or up_entropy_down_ascii"},
};

std::string value_at(Value const& node, std::string_view path) {
    auto const dot = path.find('.');
    return dot == path.npos ? text_in(node, path) : text_in(node[path.substr(0, dot)], path.substr(dot + 1));
}

bool allows(std::string_view values, std::string_view value) {
    bool const refused = values.starts_with('!');
    auto const is_listed =
        std::ranges::any_of(std::views::split(values.substr(refused), '|'), [&](auto const part) {
            std::string_view const known(part);
            return known.ends_with('*') ? value.starts_with(known.substr(0, known.size() - 1))
                                        : value == known;
        });
    return is_listed != refused;
}

// Puts the node's values into a text.
std::string filled_in(std::string text, Value const& node) {
    text = replace_all(std::move(text), "{at}", text_in(node, "server") + ":" + text_in(node, "port"));
    for (auto begin = text.find('{'); begin != text.npos; begin = text.find('{')) {
        auto const end = text.find('}', begin);
        text.replace(begin, end + 1 - begin,
                     value_at(node, std::string_view(text).substr(begin + 1, end - begin - 1)));
    }
    return text;
}

Result<> check_choices(std::string_view type, Value const& node) {
    for (auto const& choice : choices) {
        if (choice.type != type) continue;
        auto value = value_at(node, choice.field);
        if (type == "vmess" || type == "ssr") value = ascii_lower(value);
        if (!allows(choice.values, value)) return fail("{}", filled_in(std::string(choice.refusal), node));
    }
    return {};
}
}  // namespace

Result<> check_node(Value const& node) {
    auto const* type = node["type"].text();
    if (!type) return fail("missing type");
    auto const row = "proxy " + type->str();
    if (!has_fields(row)) return fail("unsupport proxy type: {}", *type);
    TRY(check_fields(row, node));
    TRY(check_choices(*type, node));
    if (*type == "ss") {
        if (text_in(node, "password").empty() && text_in(node, "cipher") != "none")
            return fail("{}", filled_in("ss {at} cipher: {cipher} initialize error: missing password", node));
        auto const plugin = text_in(node, "plugin");
        if (has_fields(plugin))
            TRY(check_fields(plugin, node["plugin-opts"].is_null() ? Mapping() : node["plugin-opts"])
                    .context("{}", filled_in("ss {at} initialize {plugin} error", node)));
        TRY(check_choices("ss with " + plugin, node));
    }
    if (auto const& smux = node["smux"]; smux.mapping()) {
        TRY(check_fields("smux", smux));
        if (smux["enabled"].boolean(false)) TRY(check_choices("smux", smux));
    }
    return {};
}

}  // namespace tolmo::standin
