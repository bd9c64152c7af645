#include "standins/core/core.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "data/json.h"
#include "standins/core/config.h"
#include "standins/core/refusal.h"

namespace tolmo::standin {

namespace {
constexpr std::array<char const*, 3> served_ports{"port", "socks-port", "mixed-port"};

// The settings that the interface shows, and what they are when the configuration doesn't say.
Mapping const& defaults() {
    static Mapping const settings{
        {"port", 0},
        {"socks-port", 0},
        {"redir-port", 0},
        {"tproxy-port", 0},
        {"mixed-port", 0},
        {"tun", Mapping{{"enable", false},
                        {"device", ""},
                        {"stack", "gVisor"},
                        {"dns-hijack", List()},
                        {"auto-route", false},
                        {"auto-detect-interface", false},
                        {"file-descriptor", 0}}},
        {"tuic-server",
         Mapping{
             {"enable", false}, {"listen", ""}, {"certificate", ""}, {"private-key", ""}, {"ech-key", ""}}},
        {"ss-config", ""},
        {"vmess-config", ""},
        {"authentication", Value()},
        {"skip-auth-prefixes", Value()},
        {"lan-allowed-ips", Value()},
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
        {"keep-alive-interval", 15},
        {"keep-alive-idle", 15},
        {"disable-keep-alive", false}};
    return settings;
}

// Takes the configuration's value where it is of the right kind.
Value setting_from(Value const& given, Value const& otherwise) {
    if (given.is_null() || (!otherwise.is_null() && given.kind() != otherwise.kind())) return otherwise;
    if (!otherwise.mapping()) return given;
    auto merged = *otherwise.mapping();
    for (auto const& [key, value] : *given.mapping())
        merged.set(key, setting_from(value, otherwise[text_of(key)]));
    return merged;
}
}  // namespace

Core::Core(std::filesystem::path folder, Value plan, Wait const& stopping)
    : folder_(std::move(folder)), plan_(std::move(plan)), stopping_(stopping) {
    connections_.make_up(plan_["connections"].integer<int>().value_or(0), stopping_);
}

Core::~Core() = default;

Result<> Core::load(std::filesystem::path const& file) {
    auto config = TRY(read_config(file, folder_));
    auto loaded = std::make_shared<Loaded>(config, plan_, folder_);
    {
        std::lock_guard guard(mutex_);
        config_ = config;
        loaded_ = loaded;
    }
    TRY(open_ports());
    output_.set_level(level_named(setting("log-level")));
    output_.log(Level::info, "Initial configuration complete");
    threads_.run([this, loaded] {
        loaded->nodes.fetch_missing(stopping_);
        loaded->rules.fetch_missing(stopping_);
    });
    return {};
}

Result<> Core::patch(Value const& settings) {
    if (!settings.mapping()) return Refusal{400, "Body invalid"};
    if (auto mode = ascii_lower(text_in(settings, "mode"));
        !mode.empty() && mode != "rule" && mode != "global" && mode != "direct")
        return Refusal{400, "Body invalid"};
    {
        std::lock_guard guard(mutex_);
        for (auto const& [key, value] : *settings.mapping()) {
            auto& setting = config_.mapping()->edit_or_add(key);
            if (!setting.mapping() || !value.mapping())
                setting = value;
            else
                for (auto const& [inner_key, inner] : *value.mapping())
                    setting.mapping()->set(inner_key, inner);
        }
    }
    output_.set_level(level_named(setting("log-level")));
    return open_ports();
}

// A port that is taken stays closed, and the settings then show 0.
Result<> Core::open_ports() {
    auto lock = TRY(loading_.lock(stopping_));
    std::unique_lock guard(mutex_);
    auto config = config_;
    guard.unlock();
    auto address = text_in(config, "bind-address");
    if (!config["allow-lan"].boolean(false)) address = "127.0.0.1";
    if (address.empty() || address == "*") address = "0.0.0.0";
    for (auto const* key : served_ports) {
        auto wanted = fmt::format("{} {}", address, config[key].integer<std::uint16_t>().value_or(0));
        auto& [open, gate] = ports_[key];
        if (open == wanted) continue;
        gate.reset();
        open = wanted;
        auto port = config[key].integer<std::uint16_t>().value_or(0);
        if (port == 0) continue;
        auto listener = http::Listener::tcp(address, port);
        if (listener) {
            gate = std::make_unique<Gate>(listener.take(), *this);
            output_.log(Level::info, fmt::format("{} proxy listening at: {}:{}", key, address, port));
        } else {
            open.clear();
            output_.log(Level::error,
                        fmt::format("Start {} server error: {}", key, listener.failure().full()));
        }
        guard.lock();
        config_.mapping()->set(key, gate ? port : 0);
        guard.unlock();
    }
    return {};
}

std::shared_ptr<Core::Loaded> Core::loaded() const {
    std::lock_guard guard(mutex_);
    return loaded_;
}

std::string Core::settings() const {
    std::unique_lock lock(mutex_);
    auto config = config_;
    lock.unlock();
    auto settings = defaults();
    for (auto [key, value] : settings.edit()) value = setting_from(config[text_of(key)], value);
    for (auto key : {"mode", "log-level", "find-process-mode"})
        settings.set(key, ascii_lower(text_in(settings, key)));
    static std::map<std::string, std::string> const stacks{
        {"mixed", "Mixed"}, {"gvisor", "gVisor"}, {"system", "System"}};
    auto* tun = settings.edit("tun")->mapping();
    if (auto stack = stacks.find(ascii_lower(text_in(*tun, "stack"))); stack != stacks.end())
        tun->set("stack", stack->second);
    return write_json(settings);
}

std::string Core::setting(std::string_view key) const {
    std::lock_guard guard(mutex_);
    return ascii_lower(text_in(config_, key));
}

Core::Way Core::way_to(std::string const& host, std::uint16_t port) const {
    auto const now = loaded();
    auto mode = setting("mode");
    auto rule = mode == "global"   ? Rule{"", "", "GLOBAL"}
                : mode == "direct" ? Rule{"", "", "DIRECT"}
                                   : now->rules.match(host, port);
    return {rule, now->nodes.way_from(rule.target)};
}

}  // namespace tolmo::standin
