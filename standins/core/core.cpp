/*
 * Runs a proxy core's life: applies configurations, opens ports and TUN, shows the settings and
 * finds routes. start() and reload() hold loading_ while they go through apply() and
 * fetch_providers(); patch() changes single settings and leaves nodes and rules alone. Ports and
 * TUN change under listening_, which is taken after loading_ where both are needed. The mutex
 * guards config_ and loaded_ for short reads and swaps, so a slow download doesn't block those who
 * ask for settings or routes.
 */
#include "standins/core/core.h"

#include <algorithm>
#include <future>

#include <arpa/inet.h>
#include <sys/socket.h>

#include "base/ascii_lower.h"
#include "base/system_error.h"
#include "data/core_boolean.h"
#include "data/json.h"
#include "standins/core/config.h"
#include "standins/core/config_check.h"
#include "standins/core/downloads.h"
#include "standins/core/refusal.h"

namespace tolmo::standin {

namespace {
// The other two ports, redir-port and tproxy-port, can be patched and shown, but open_ports()
// opens nothing for them.
constexpr std::array<char const*, 3> served_ports{"port", "socks-port", "mixed-port"};

// The settings that the interface shows, and what they are when the configuration doesn't say.
Mapping const& defaults() {
    // The kinds matter as much as the values: setting_from() refuses a setting of another kind
    // than its default, and a null here lets it take whatever is given.
    static Mapping const settings{
        {"port", 0},
        {"socks-port", 0},
        {"redir-port", 0},
        {"tproxy-port", 0},
        {"mixed-port", 0},
        {"tun", Mapping{{"enable", false},
                        {"device", ""},
                        {"stack", "gVisor"},
                        {"dns-hijack", List::of("0.0.0.0:53")},
                        {"auto-route", true},
                        {"auto-detect-interface", true},
                        {"file-descriptor", 0}}},
        {"tuic-server",
         Mapping{
             {"enable", false}, {"listen", ""}, {"certificate", ""}, {"private-key", ""}, {"ech-key", ""}}},
        {"ss-config", ""},
        {"vmess-config", ""},
        {"authentication", Value()},
        {"skip-auth-prefixes", Value()},
        {"lan-allowed-ips", List::of("0.0.0.0/0", "::/0")},
        {"lan-disallowed-ips", Value()},
        {"allow-lan", false},
        {"bind-address", "*"},
        {"inbound-tfo", false},
        {"inbound-mptcp", false},
        {"mode", "rule"},
        {"unified-delay", false},
        {"log-level", "info"},
        {"ipv6", false},
        {"interface-name", ""},
        {"routing-mark", 0},
        {"geox-url", Mapping{{"geo-ip", ""}, {"mmdb", ""}, {"asn", ""}, {"geo-site", ""}}},
        {"geo-auto-update", false},
        {"geo-update-interval", 24},
        {"geodata-mode", false},
        {"geodata-loader", "memconservative"},
        {"geosite-matcher", "succinct"},
        {"tcp-concurrent", false},
        {"find-process-mode", "strict"},
        {"sniffing", false},
        {"global-ua", ""},
        {"etag-support", true},
        {"keep-alive-interval", 0},
        {"keep-alive-idle", 0},
        {"disable-keep-alive", false}};
    return settings;
}

using Fits = bool (*)(Value const&);
bool is_flag(Value const& value) { return value.is_boolean(); }
bool is_text(Value const& value) { return value.text() != nullptr; }
// The range is left to open_ports(): a mixed-port of 70000 passes here, fails to open and is then
// shown as 0.
bool is_port(Value const& value) { return value.integer<int>().has_value(); }
// The value is put in lower case before the search, so the names have to be given in lower case.
bool is_one_of(Value const& value, std::initializer_list<std::string_view> names) {
    return std::ranges::find(names, ascii_lower(text_of(value))) != names.end();
}

// The settings that a running core takes singly, and what each has to be.
constexpr std::pair<std::string_view, Fits> patched[] = {
    {"port", is_port},
    {"socks-port", is_port},
    {"redir-port", is_port},
    {"tproxy-port", is_port},
    {"mixed-port", is_port},
    {"tun", [](Value const& tun) { return tun.mapping() != nullptr; }},
    {"allow-lan", is_flag},
    {"bind-address", is_text},
    {"mode", [](Value const& mode) { return is_one_of(mode, {"rule", "global", "direct"}); }},
    {"log-level",
     [](Value const& level) { return is_one_of(level, {"debug", "info", "warning", "error", "silent"}); }},
    {"ipv6", is_flag},
    {"sniffing", is_flag},
    {"tcp-concurrent", is_flag},
    {"find-process-mode", [](Value const& mode) { return is_one_of(mode, {"always", "strict", "off"}); }},
    {"interface-name", is_text}};

// The device's addresses follow from settings outside of "tun", so a change of those replaces it, too.
void add_tun_addresses(Value& config) {
    auto* tun = config.mapping()->edit("tun");
    if (!tun || !tun->mapping()) return;
    auto range = text_in(config["dns"], "fake-ip-range");
    if (range.empty()) range = "198.18.0.1/16";
    tun->mapping()->set("inet4-address", List::of(range.substr(0, range.find('/')) + "/30"));
    if (core_boolean(config["ipv6"]).value_or(false) && !(*tun)["inet6-address"].list())
        tun->mapping()->set("inet6-address", List::of("fdfe:dcba:9876::1/126"));
}

// Takes the configuration's value where it is of the right kind.
Value setting_from(Value const& given, Value const& otherwise) {
    // Flags go first, since core_boolean() decides what counts as one, not the kind of the value.
    if (otherwise.is_boolean()) return core_boolean(given).value_or(otherwise == true);
    // With a default of 0, the text "7890" gives 0.
    if (given.is_null() || (!otherwise.is_null() && given.kind() != otherwise.kind())) return otherwise;
    if (!otherwise.mapping()) return given;
    // Starting from the defaults keeps the inner settings that the configuration leaves out. Inner
    // keys without a default are taken over as they are.
    auto merged = *otherwise.mapping();
    for (auto const& [key, value] : *given.mapping())
        merged.set(key, setting_from(value, otherwise[text_of(key)]));
    return merged;
}

// SOCKS needs its port for UDP as well. On an IPv6 address this holds nothing.
Result<Descriptor> hold_udp_port(std::string const& address, std::uint16_t port) {
    sockaddr_in place{.sin_family = AF_INET, .sin_port = htons(port)};
    // An address that can't be read as IPv4 gives an empty descriptor and no failure, so the port
    // itself can still be served.
    if (inet_pton(AF_INET, address.c_str(), &place.sin_addr) != 1) return Descriptor();
    // Nothing is read from the socket here. It keeps the UDP port taken for as long as the
    // descriptor lives.
    Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!socket || bind(socket.get(), reinterpret_cast<sockaddr*>(&place), sizeof place) != 0)
        return SystemError().context("listen udp {}:{}", address, port);
    return socket;
}
}  // namespace

// Until the first configuration is applied, config_ is an empty mapping, by which settings() knows
// that nothing has started, and loaded_ already points to something, so readers needn't test it
// for null.
Core::Core(std::filesystem::path folder, std::filesystem::path file, Value plan, Wait const& stopping)
    : folder_(std::move(folder)),
      file_(std::move(file)),
      plan_(std::move(plan)),
      stopping_(stopping),
      config_(Mapping()),
      loaded_(std::make_shared<Loaded>(Value(), plan_, folder_)) {
    // The node comes first and its group after it, as in the chains that routes have.
    std::vector<std::string> chain{"DIRECT"};
    if (auto const* group = plan_["through"].text()) chain.push_back(group->str());
    connections_.make_up(plan_["connections"].integer<int>().value_or(0), chain, stopping_);
}

Core::~Core() = default;

// Returns when the configuration is applied or has failed to be, and leaves the downloads to the
// thread. The caller isn't told of a failure.
void Core::start(Value const& config) {
    std::promise<void> applied;
    auto const is_applied = applied.get_future();
    // The configuration is captured by value, because the thread goes on using it after start()
    // has returned. The promise can only be moved, and setting it needs a mutable lambda.
    threads_.run([this, config, applied = std::move(applied)]() mutable {
        // Held until the downloads are done, so a reload in the meantime waits for its turn.
        auto const held = loading_.lock(stopping_);
        auto const loaded = held ? apply(*held, config, true) : held.failure();
        // Comes before the look at the result, so that a failure releases start() as well, and
        // before the downloads, so that it doesn't wait for them.
        applied.set_value();
        if (!loaded) return;
        fetch_providers(**loaded);
        fetch_page(config, folder_, stopping_);
    });
    is_applied.wait();
}

// Without a file, the core's own is read again. Unlike start(), it returns after the downloads.
Result<> Core::reload(std::filesystem::path const& file, bool force) {
    if (!file.empty()) TRY(file_in(folder_, file));
    // Reading and checking come before the locks and before anything changes, so a refused
    // configuration leaves the running one as it was.
    auto const config = TRY(read_config(file.empty() ? file_ : file, folder_));
    auto const held = TRY(loading_.lock(stopping_));
    fetch_providers(*TRY(apply(held, config, force)));
    fetch_page(config, folder_, stopping_);
    return {};
}

// The first parameter isn't used; asking for it makes callers show that they hold loading_.
Result<std::shared_ptr<Core::Loaded>> Core::apply(LoadingLock::Held const&, Value config, bool with_ports) {
    auto loaded = std::make_shared<Loaded>(config, plan_, folder_);
    // While files of providers are missing, route_to() gives no routes. fetch_providers() ends
    // that.
    loaded->complete = !loaded->nodes.misses_files() && !loaded->rules.misses_files();
    add_tun_addresses(config);
    auto const held = TRY(listening_.lock(stopping_));
    output_.set_level(level_named(ascii_lower(text_in(config, "log-level"))));
    output_.log(Level::info, "Initial configuration complete");
    // Without force, the running ports and addresses replace the new ones, and open_ports() then
    // finds them in place. Reading config_ without the mutex will do, because it is written with
    // listening_ held, as it is here.
    if (!with_ports)
        for (auto const* key : {"port", "socks-port", "mixed-port", "allow-lan", "bind-address"})
            config.mapping()->set(key, config_[key]);
    // Both write into the configuration what couldn't be had, so it is stored after them.
    open_ports(held, config);
    switch_tun(held, config);
    // Settings and nodes are swapped under one lock, so no reader sees the mutex free with just
    // one of them new.
    std::lock_guard guard(mutex_);
    config_ = config;
    return loaded_ = loaded;
}

void Core::fetch_providers(Loaded& loaded) {
    loaded.nodes.fetch_missing(output_, stopping_);
    loaded.rules.fetch_missing(stopping_);
    // Choices are put back after the fetch, because they may name nodes that came with it.
    if (keeps_choices()) loaded.nodes.put_back(choices_.all());
    loaded.complete = true;
    has_loaded_ = true;
}

bool Core::keeps_choices() const {
    std::lock_guard guard(mutex_);
    // Choices are kept unless the configuration turns that off.
    return core_boolean(config_["profile"]["store-selected"]).value_or(true);
}

void Core::remember(std::string const& group, std::string const& node) {
    if (keeps_choices()) choices_.set(group, node);
}

Result<> Core::patch(Value const& settings) {
    if (!settings.mapping()) return body_invalid();
    // The whole body is checked before a setting is touched, so one bad value refuses it all. A
    // null counts as not given, and keys outside the table are passed over.
    for (auto const& [key, fits] : patched)
        if (auto const& value = settings[key]; !value.is_null() && !fits(value)) return body_invalid();
    std::unique_lock lock(mutex_);
    auto config = config_;
    lock.unlock();
    // Only now: a patch amid a start or reload takes away the ports and the TUN device that this has opened meanwhile.
    auto const held = TRY(listening_.lock(stopping_));
    for (auto const& [key, fits] : patched) {
        auto const& value = settings[key];
        if (value.is_null()) continue;
        auto& setting = config.mapping()->edit_or_add(key);
        if (!value.mapping()) {
            setting = value;
            continue;
        }
        if (!setting.mapping()) setting = Mapping();
        // The patch's own values follow and overwrite this: {"tun": {"stack": "system"}} turns TUN
        // off and keeps its other settings, while one that also has "enable": true leaves it on.
        setting.mapping()->set("enable", false);  // unless the patch says otherwise, whatever it was
        for (auto const& [inner_key, inner] : *value.mapping()) setting.mapping()->set(inner_key, inner);
    }
    output_.set_level(level_named(ascii_lower(text_in(config, "log-level"))));
    open_ports(held, config);
    switch_tun(held, config);
    lock.lock();
    // The mutex was free while ports and TUN were being switched, so this replaces the whole
    // configuration, not just the patched keys.
    config_ = config;
    return {};
}

// A port that is taken stays closed, and the settings then show 0.
void Core::open_ports(ListeningLock::Held const&, Value& config) {
    // With allow-lan off, the bind-address is ignored and the ports are on 127.0.0.1. With it on,
    // an empty address or "*" means 0.0.0.0.
    auto address = text_in(config, "bind-address");
    if (!core_boolean(config["allow-lan"]).value_or(false)) address = "127.0.0.1";
    if (address.empty() || address == "*") address = "0.0.0.0";
    for (std::string_view const key : served_ports) {
        auto const number = config[key].integer<int>().value_or(0);
        auto const wanted = fmt::format("{}:{}", address, number);
        auto& port = ports_[std::string(key)];
        if (port.place == wanted) continue;
        // The old listener goes before the new one is opened, as the two could claim the same port
        // number. It also leaves no place noted if opening fails.
        port = {};
        if (number == 0) continue;
        // A function of its own, so that TRY ends the attempt at this port and not the whole
        // round.
        auto opened = [&]() -> Result<Port> {
            // Checked before the number is narrowed to 16 bits, where 70000 would turn into 4464.
            if (!std::in_range<std::uint16_t>(number)) return fail("address {}: invalid port", number);
            auto listener = TRY(http::Listener::tcp(address, number));
            // The plain "port" gets no UDP port, since it isn't for SOCKS.
            auto datagrams = key == "port" ? Descriptor() : TRY(hold_udp_port(address, number));
            return Port{wanted, std::make_unique<ProxyPort>(std::move(listener), proxy_port_needs()),
                        std::move(datagrams)};
        }();
        if (opened) {
            port = opened.take();
            output_.log(Level::info, fmt::format("{} proxy listening at: {}", key, wanted));
        } else {
            config.mapping()->set(key, 0);
            output_.log(Level::error, fmt::format("Start {} server error: {}", key, opened.failure().full()));
        }
    }
}

ProxyPort::Needs Core::proxy_port_needs() {
    // The ports call back into this object, so it has to outlive them.
    return {connections_, output_, threads_, stopping_, std::bind_front(&Core::route_to, this)};
}

// Likewise, TUN that can't be had shows as off.
void Core::switch_tun(ListeningLock::Held const&, Value& config) {
    auto const applied = tun_.apply(config["tun"]);
    if (applied) return;
    config.mapping()->edit("tun")->mapping()->set("enable", false);
    output_.log(Level::error, "Start TUN listening error: " + applied.failure().full());
}

// The caller's share keeps the nodes and rules alive, even if a reload replaces them meanwhile.
std::shared_ptr<Core::Loaded> Core::loaded() const {
    std::lock_guard guard(mutex_);
    return loaded_;
}

std::string Core::settings() const {
    std::unique_lock lock(mutex_);
    auto config = config_;
    lock.unlock();
    auto settings = defaults();
    // Walks the defaults, so top-level settings without one aren't shown.
    for (auto [key, value] : settings.edit()) value = setting_from(config[text_of(key)], value);
    for (auto key : {"mode", "log-level", "find-process-mode"})
        settings.set(key, ascii_lower(text_in(settings, key)));
    static std::map<std::string, std::string> const stacks{
        {"mixed", "Mixed"}, {"gvisor", "gVisor"}, {"system", "System"}};
    // Shown as 0 until the first round of fetching is over, whatever is configured.
    if (!has_loaded_) settings.set("geo-update-interval", 0);
    auto* tun = settings.edit("tun")->mapping();
    // A stack that isn't in the table is shown as it was written.
    if (auto stack = stacks.find(ascii_lower(text_in(*tun, "stack"))); stack != stacks.end())
        tun->set("stack", stack->second);
    tun->set("device", tun_.device_name(text_in(*tun, "device")));
    bool const has_started = !config.mapping()->empty();
    if (!has_started) tun->set("dns-hijack", Value());
    return write_json(settings);
}

std::string Core::setting(std::string_view key) const {
    std::lock_guard guard(mutex_);
    return ascii_lower(text_in(config_, key));
}

// Works on a copy, so the mutex is free while the page is being replaced.
Result<> Core::update_page() const {
    std::unique_lock lock(mutex_);
    auto const config = config_;
    lock.unlock();
    return replace_page(config, folder_, stopping_);
}

std::string Core::page(std::string const& name) const {
    std::lock_guard guard(mutex_);
    return show_page(config_, folder_, name);
}

// The mode decides first: "global" and "direct" name their target without a look at the rules, and
// other modes, or none, go by the rules.
std::optional<Route> Core::route_to(Address const& destination) const {
    auto const now = loaded();
    if (!now->complete) return std::nullopt;
    auto mode = setting("mode");
    auto rule = mode == "global"   ? Rule{"", "", "GLOBAL"}
                : mode == "direct" ? Rule{"", "", "DIRECT"}
                                   : now->rules.match(destination.host, destination.port);
    // The chain has to have an entry, as its first one is the node that is asked for its server.
    // With GLOBAL set to a group G that has chosen N, it runs N, G, GLOBAL.
    auto const chain = now->nodes.chain_from(rule.target);
    return Route{rule, chain, now->nodes.server_of(chain.front()), now->nodes.answers(chain.front())};
}

}  // namespace tolmo::standin
