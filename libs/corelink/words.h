// The enumerations of the core's API.
//
// An open enumeration keeps an unknown text: `Open<ProxyType>`. The others reject it.
#pragma once

#include "data/enumeration.h"

namespace tolmo::corelink {

// Each member's name is also its text, as `words_as_named` takes it from the code: renaming
// `Selector` would change the text that is read and written. Values must count up from 0 without
// gaps, since they index the rows.
enum class ProxyType : std::uint8_t {
    Direct,
    Reject,
    RejectDrop,
    Compatible,
    Pass,
    PassRule,
    Dns,
    Shadowsocks,
    ShadowsocksR,
    Snell,
    Socks5,
    Http,
    Vmess,
    Vless,
    Trojan,
    Hysteria,
    Hysteria2,
    WireGuard,
    Tuic,
    Ssh,
    Mieru,
    Masque,
    AnyTLS,
    Relay,
    Sudoku,
    TrustTunnel,
    OpenVPN,
    Tailscale,
    GostRelay,
    // Groups
    Selector,
    Fallback,
    URLTest,
    LoadBalance,
};
// The argument only picks the overload: `words_of` calls `words(E{})`, and the value is ignored.
// The function has to stand in the namespace of its enumeration, because the templates of
// `data/enumeration.h` find it through the argument's type.
constexpr auto words(ProxyType) { return words_as_named<ProxyType>(); }

enum class RuleType : std::uint8_t {
    Domain,
    DomainSuffix,
    DomainKeyword,
    DomainRegex,
    DomainWildcard,
    GeoSite,
    GeoIP,
    SrcGeoIP,
    IPASN,
    SrcIPASN,
    IPCIDR,
    SrcIPCIDR,
    IPSuffix,
    SrcIPSuffix,
    SrcPort,
    DstPort,
    InPort,
    DSCP,
    InUser,
    InName,
    InType,
    ProcessName,
    ProcessPath,
    ProcessNameRegex,
    ProcessPathRegex,
    ProcessNameWildcard,
    ProcessPathWildcard,
    Match,
    RuleSet,
    Network,
    Uid,
    SubRules,
    AND,
    OR,
    NOT,
};
constexpr auto words(RuleType) { return words_as_named<RuleType>(); }

// The kind of listener that accepted a connection.
enum class InboundType : std::uint8_t {
    // These spellings differ from those of ProxyType: here "HTTP" and "ShadowSocks", there "Http"
    // and "Shadowsocks".
    HTTP,
    HTTPS,
    Socks4,
    Socks5,
    ShadowSocks,
    Snell,
    Vmess,
    Vless,
    Redir,
    TProxy,
    Trojan,
    Tunnel,
    Tun,
    Tuic,
    Hysteria2,
    AnyTLS,
    Mieru,
    Sudoku,
    TrustTunnel,
    Inner,
};
constexpr auto words(InboundType) { return words_as_named<InboundType>(); }

enum class ProviderType : std::uint8_t { Proxy, Rule };
constexpr auto words(ProviderType) { return words_as_named<ProviderType>(); }

// Where a provider's content comes from.
enum class VehicleType : std::uint8_t { File, HTTP, Compatible, Inline };
constexpr auto words(VehicleType) { return words_as_named<VehicleType>(); }

enum class RuleBehavior : std::uint8_t { Domain, IPCIDR, Classical };
constexpr auto words(RuleBehavior) { return words_as_named<RuleBehavior>(); }

enum class RuleFormat : std::uint8_t { YamlRule, TextRule, MrsRule };
constexpr auto words(RuleFormat) { return words_as_named<RuleFormat>(); }

// Lower case, unlike the enumerations above, since the member's name is the text itself.
enum class NetworkType : std::uint8_t { tcp, udp, all };
constexpr auto words(NetworkType) { return words_as_named<NetworkType>(); }

enum class DnsMode : std::uint8_t { normal, fake_ip, redir_host, hosts };
// Spelled out, because a hyphen can't stand in a C++ name: `words_as_named` would give "fake_ip"
// instead of "fake-ip".
constexpr auto words(DnsMode) {
    return std::array{
        word(DnsMode::normal, "normal"),
        word(DnsMode::fake_ip, "fake-ip"),
        word(DnsMode::redir_host, "redir-host"),
        word(DnsMode::hosts, "hosts"),
    };
}

enum class TunStack : std::uint8_t { Mixed, gVisor, System };
constexpr auto words(TunStack) { return words_as_named<TunStack>(); }

enum class CoreMode : std::uint8_t { rule, global, direct };
constexpr auto words(CoreMode) { return words_as_named<CoreMode>(); }

enum class LogLevel : std::uint8_t { DEBUG, INFO, WARNING, ERROR, SILENT };
// Each row has a second spelling in lower case, which `query_text` needs too; `text_of` gives the
// first, "INFO".
constexpr auto words(LogLevel) {
    return std::array{
        word(LogLevel::DEBUG, "DEBUG").or_else("debug"),
        word(LogLevel::INFO, "INFO").or_else("info"),
        word(LogLevel::WARNING, "WARNING").or_else("warning"),
        word(LogLevel::ERROR, "ERROR").or_else("error"),
        word(LogLevel::SILENT, "SILENT").or_else("silent"),
    };
}

// The spelling in the log feed's query: "info".
inline std::string_view query_text(LogLevel level) {
    // The value serves as index, which holds since `words_of` asserts at compile time that row i
    // has value i: INFO is 1, and row 1 has "info" as its other spelling. A level whose row lacked
    // `or_else` would give an empty text. The view points into a literal and stays valid.
    return words_of<LogLevel>()[static_cast<std::size_t>(level)].other_spelling;
}

enum class FindProcessMode : std::uint8_t { Strict, Always, Off };
constexpr auto words(FindProcessMode) {
    return std::array{
        word(FindProcessMode::Strict, "Strict").or_else("strict"),
        word(FindProcessMode::Always, "Always").or_else("always"),
        word(FindProcessMode::Off, "Off").or_else("off"),
    };
}

// Which builds the core updates itself to.
enum class CoreUpdaterChannel : std::uint8_t { release, alpha, auto_ };
constexpr auto words(CoreUpdaterChannel) {
    // `auto` is a keyword, so the member carries an underscore that its text "auto" must not have.
    return std::array{
        word(CoreUpdaterChannel::release, "release"),
        word(CoreUpdaterChannel::alpha, "alpha"),
        word(CoreUpdaterChannel::auto_, "auto"),
    };
}

}  // namespace tolmo::corelink
