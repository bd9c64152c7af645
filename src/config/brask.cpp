/*
 * Turns the user's settings for the core into a mapping that the core accepts, and reads ports,
 * mode and address back out of it. The defaults serve as a pattern too: the helpers walk along
 * them to learn which keys are known and what kind of value belongs there.
 * `remove_unusable_values` takes out bad values and reports them, `close_lan_if_unlimited` judges
 * that report, and `complete` fills the gaps. Removing has to come before completing, since
 * `complete` replaces a bad port without a word.
 */
#include "config/brask.h"

#include "base/ascii_lower.h"
#include "base/number.h"
#include "base/random.h"
#include "base/white_space.h"
#include "brask-tolmo-logging/log.h"
#include "build_settings.h"
#include "data/content.h"
#include "data/core_boolean.h"
#include "data/yaml.h"
#include "platform/address.h"
#include "platform/sockets.h"

namespace tolmo {

namespace {

// A key that holds a port, and the port that stands in when the key gives none.
struct Port {
    std::string_view key;
    std::uint16_t default_port;
};
constexpr Port mixed{"mixed-port", 7897};
constexpr Port socks{"socks-port", 7898};
constexpr Port http{"port", 7899};

std::uint16_t read_port_key(Mapping const& config, Port const& port) {
    // 0 stands for "not set" here, so a missing key, 0 and 70000 all lead to the default, 7897 for
    // `mixed-port`.
    auto const set = parse_port(config[port.key]).value_or(0);
    return set ? set : port.default_port;
}

// Dereferenced without a check, which holds as long as the literal is a valid address.
SocketAddress default_controller() { return *SocketAddress::parse("127.0.0.1:9097"); }

// A port alone, such as ":9090", is one on this machine, and so is that of "localhost".
std::optional<SocketAddress> parse_controller(std::string_view text) {
    auto address = ascii_lower(trimmed(text));
    if (address.starts_with("localhost:")) address.erase(0, address.find(':'));
    if (address.starts_with(':')) address.insert(0, "127.0.0.1");
    return SocketAddress::parse(address);
}

SocketAddress controller_address(Mapping const& config) {
    auto const* text = config["external-controller"].untagged().text();
    // A value that is no text, such as the number 1, gets the default address just like a text
    // that can't be parsed.
    return (text ? parse_controller(*text) : std::nullopt).value_or(default_controller());
}

// Follows the defaults, so only keys with a boolean default are changed: `device: on` under `tun`
// stays the text "on". Keys that a section lacks are not added.
void normalize_booleans(Mapping& config, Mapping const& defaults) {
    for (auto const& [key, usual] : defaults) {
        Value const value = config[key.text()->view()];
        if (auto const on = usual.is_boolean() ? core_boolean(value) : std::nullopt) config.set(key, *on);
        if (!value.mapping() || !usual.mapping()) continue;
        // The section is changed as a copy and then put back whole.
        auto inner = *value.mapping();
        normalize_booleans(inner, *usual.mapping());
        config.set(key, std::move(inner));
    }
}

bool is_scalar(Value const& value) { return !value.untagged().list() && !value.untagged().mapping(); }

// Whether the core can read this value in the place of a default one.
bool is_usable(std::string_view key, Value const& value, Value const& usual) {
    static constexpr std::string_view modes[] = {"rule", "global", "direct"};
    static constexpr std::string_view levels[] = {"debug", "info", "warning", "error", "silent"};
    static constexpr std::string_view stacks[] = {"mips", "mixed", "gvisor", "system"};
    auto is_one_of = [&](std::span<std::string_view const> words) {
        return value.text() && std::ranges::find(words, ascii_lower(*value.text())) != words.end();
    };
    // Null passes under any key, so a key that the user left blank is not reported as lost.
    if (value.is_null()) return true;
    // These keys are judged by name before the kind of the default is looked at, since their
    // defaults are plain texts and would let any scalar through.
    if (key == "mode") return is_one_of(modes);
    if (key == "log-level") return is_one_of(levels);
    if (key == "stack") return is_one_of(stacks);
    if (key == "external-controller") {
        // "?" makes a value that is no text fail both tests below. An empty text passes, because
        // `controller_address` puts the default in its place.
        auto const text = value.text() ? trimmed(*value.text()) : "?";
        return text.empty() || parse_controller(text);
    }
    if (usual.is_boolean()) return core_boolean(value).has_value();
    // The only numbers among the defaults are ports, so 65536 is unusable while 0 passes. A
    // default number that is no port would need a case of its own.
    if (usual.is_number()) return parse_port(value).has_value();
    if (usual.list()) return value.list() && std::ranges::all_of(*value.list(), is_scalar);
    if (usual.mapping()) return value.mapping() != nullptr;
    // What is left has a text as its default, and any scalar will do: a secret written as 12 is
    // kept.
    return is_scalar(value);
}

// Judges only keys that have a default; others, such as `rules`, stay unseen. `where` is the path
// so far, so a bad stack is reported as "tun.stack".
void remove_unusable(Mapping& config, Mapping const& defaults, std::string const& where,
                     std::vector<LostValue>& lost) {
    for (auto const& [default_key, usual] : defaults) {
        auto const& key = *default_key.text();
        // Points into `config`, so both branches below finish with it before they change the
        // mapping.
        auto const* value = config.find(key);
        if (!value) continue;
        if (!is_usable(key, value->untagged(), usual)) {
            // The secret's value is left out of the report, which only says that it was unusable.
            auto const shown = key == "secret" ? "…" : std::string(trimmed(write_yaml(*value)));
            lost.push_back({where + key.str(), fmt::format("unusable value `{}`", shown)});
            config.remove_in_order(key);
        } else if (value->mapping() && usual.mapping()) {
            auto inner = *value->mapping();
            remove_unusable(inner, *usual.mapping(), where + key.str() + ".", lost);
            config.set(key, std::move(inner));
        }
    }
}

// The result has the order of the defaults. Sections are cut down likewise, but where only one
// side is a mapping the value is taken as it is, so this is no check of kinds.
Mapping only_known(Mapping const& config, Mapping const& defaults) {
    Mapping known;
    for (auto const& [key, usual] : defaults) {
        auto const* value = config.find(key);
        if (!value) continue;
        bool const is_section = value->mapping() && usual.mapping();
        known.set(key, is_section ? Value(only_known(*value->mapping(), *usual.mapping())) : *value);
    }
    return known;
}

// Drawn at the first call and the same from then on. `defaults` and `complete` both rely on that:
// two different secrets in one run would not match.
std::string const& new_secret() {
    static std::string const secret = random_text(15, "abcdefghijklmnopqrstuvwxyz");
    return secret;
}

// The pages that may call the core's interface: our own, whose origin web engines write in one of two ways, and the hosted
// dashboards.
List allowed_origins() {
    auto origins = List::of("tolmo://localhost", "http://tolmo.localhost");
    for (auto origin : build_settings::dashboard_origins)
        if (!origin.empty()) origins.append(origin);
    return origins;
}

// In any letter case and with any tag, since the runtime configuration gets its keys in lowercase.
bool is_controller_key(Value const& key) {
    auto const* text = key.untagged().text();
    auto const name = text ? ascii_lower(*text) : "";
    // The prefix covers whole families of keys, `external-controller-cors` among them. A key that
    // is no text has the name "" and belongs to none.
    return name.starts_with("external-") || name == "secret" || name == "tls";
}

}  // namespace

IBraskTemp IBraskTemp::defaults() {
    // A new entry here does more than add a value: its key becomes known to `known_values`, and
    // its kind decides what `is_usable` lets through.
    return {{
        {mixed.key, mixed.default_port},
        {socks.key, socks.default_port},
        {http.key, http.default_port},
        {"log-level", "info"},
        {"allow-lan", false},
        {"ipv6", true},
        {"mode", "rule"},
        {"external-controller", default_controller().text()},
        {"external-controller-pipe", get_controller_pipe_path()},
        {"tun", Mapping{{"enable", false},
                        {"stack", "mips"},
                        {"auto-route", true},
                        {"strict-route", false},
                        {"auto-detect-interface", true},
                        {"dns-hijack", List::of("any:53")}}},
        {"secret", new_secret()},
        {"external-controller-cors",
         Mapping{{"allow-private-network", true}, {"allow-origins", allowed_origins()}}},
        {"unified-delay", true},
    }};
}

std::vector<LostValue> IBraskTemp::remove_unusable_values() {
    // The core compares each key with all others: 30,000 take it three seconds, and 100,000 a minute.
    constexpr std::size_t most_keys = 30'000;
    std::vector<LostValue> lost;
    // Exactly 30,000 keys still pass. Above that, all keys without a default go at once, whichever
    // of them made it too many.
    if (config.size() > most_keys) {
        lost.push_back({"*", fmt::format("more than {} keys", most_keys)});
        config = known_values();
    }
    // Walks through a copy, because entries are removed from `config` on the way. Sections without
    // a default, such as `hosts`, are measured too.
    for (auto const& [key, value] : Mapping(config))
        if (auto const* section = value.untagged().mapping(); section && section->size() > most_keys) {
            lost.push_back(
                {std::string(trimmed(write_yaml(key))), fmt::format("more than {} keys", most_keys)});
            config.remove_in_order(key);
        }
    remove_unusable(config, defaults().config, "", lost);
    // The core passes over a login without a colon, and asks for none if no other is left.
    for (auto const& login : list_in(config["authentication"]))
        if (!text_in(login).contains(':')) lost.push_back({"authentication", "a login has no password"});
    return lost;
}

Mapping IBraskTemp::known_values() const { return only_known(config, defaults().config); }

void close_lan_if_unlimited(Mapping& config, std::vector<LostValue> const& lost) {
    // "…": more are lost than are listed. "*": the file has more keys than are kept.
    constexpr std::array<std::string_view, 7> limits{"authentication",
                                                     "bind-address",
                                                     "lan-allowed-ips",
                                                     "lan-disallowed-ips",
                                                     "skip-auth-prefixes",
                                                     "…",
                                                     "*"};
    auto const may_be_limit = [&](LostValue const& one) {
        // An entry that names no place might be any key and so counts as a limit. Only beginnings
        // are compared, so "lan-allowed-ips.2" would count like "lan-allowed-ips".
        return one.where.empty() ||
               std::ranges::any_of(limits, [&](std::string_view key) { return one.where.starts_with(key); });
    };
    // Overrules even an `allow-lan: true` of the user. If no limit is lost, the mapping stays
    // unchanged.
    if (std::ranges::any_of(lost, may_be_limit)) config.set("allow-lan", false);
}

void IBraskTemp::complete() {
    // Fills in top-level keys only: a `tun` with nothing but `enable` gets no further entries. A
    // key that is present with null counts as set.
    for (auto const& [key, value] : defaults().config)
        if (!config.contains(key)) config.set(key, value);
    // An empty text gets the drawn secret, while null stays null, because the key exists and isn't
    // equal to "".
    if (config["secret"] == Value("")) config.set("secret", new_secret());

    // Booleans and the mode get the form in which the core reports them, whatever it was given.
    normalize_booleans(config, defaults().config);
    if (auto const mode = get_mode()) config.set("mode", ascii_lower(*mode));
    // Written back as numbers, so '0080' becomes 80, and 0 or 65536 becomes the default.
    for (auto const& port : {mixed, socks, http}) config.set(port.key, read_port_key(config, port));
    config.set("external-controller", controller_address(config).text());
    // The core ignores this key on Linux and gets its socket as an option (core_command.h). Scripts may look it up here.
    config.set("external-controller-pipe", get_controller_pipe_path());
}

void IBraskTemp::patch_config(Mapping const& patch) {
    for (auto const& [key, value] : patch) config.set(key, value);
}

void IBraskTemp::take_controller_keys(IBraskTemp const& other) {
    // Built anew: the own keys come first in their order, then the controller keys of `other`. One
    // that `other` lacks is gone afterwards and isn't kept from here.
    Mapping kept;
    for (auto const& [key, value] : config)
        if (!is_controller_key(key)) kept.set(key, value);
    for (auto const& [key, value] : other.config)
        if (is_controller_key(key)) kept.set(key, value);
    config = std::move(kept);
}

std::optional<Text> IBraskTemp::get_mode() const {
    // The mode is given as written, without a check against the known modes; a mode that is no
    // text counts as none.
    auto const* mode = config["mode"].untagged().text();
    return mode ? std::optional(*mode) : std::nullopt;
}

std::uint16_t IBraskTemp::mixed_port() const { return read_port_key(config, mixed); }

std::optional<std::uint16_t> parse_port(Value const& value) {
    // Doesn't look through a tag: `!x 7890` gives nothing unless the caller has untagged the
    // value, as `remove_unusable` does.
    if (auto const* text = value.text()) return parse_decimal<std::uint16_t>(*text);
    return value.integer<std::uint16_t>();
}

std::string get_controller_pipe_path() {
    if (auto socket = sidecar_socket()) return socket->string();
    log_error(LogCategory::Config, "Failed to get IPC path");
    return default_controller().text();
}

BraskInfo BraskInfo::from_config(Mapping const& config) {
    // A core that listens on every address is reached on this machine's own.
    auto server = controller_address(config);
    if (server.ip.is_unspecified()) server = {.ip = default_controller().ip, .port = server.port};

    auto const& secret = config["secret"];
    // Stays empty for null, a list or a mapping. The number 12 becomes "12", and an empty text
    // stays an empty text, which is not the same as no secret.
    std::optional<std::string> secret_text;
    if (auto const* text = secret.text())
        secret_text = text->str();
    else if (secret.is_number() || secret.is_boolean())
        secret_text = trimmed(write_yaml(secret));

    return {.mixed_port = read_port_key(config, mixed),
            .socks_port = read_port_key(config, socks),
            .port = read_port_key(config, http),
            .server = server.text(),
            .secret = std::move(secret_text)};
}

}  // namespace tolmo
