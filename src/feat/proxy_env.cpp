/*
 * Builds the commands that set a shell's proxy variables and puts them on the clipboard. The
 * syntax is looked up by the `env_type` setting, then the checked host is joined with the running
 * mixed port and fills the template. An unknown syntax or an invalid host fails before the
 * clipboard is touched.
 */
#include "feat/proxy_env.h"

#include <cstdlib>

#include "base/ascii_lower.h"
#include "base/utf8.h"
#include "core/running_port.h"
#include "shell/shell.h"

namespace tolmo {

namespace {

struct Syntax {
    std::string_view env_type;
    std::string_view commands;  // {0} is "HOST:PORT"
};
// These go through fmt, so a literal brace is doubled: nushell's "{{" comes out as "{".
constexpr Syntax syntaxes[] = {
    {"bash", "export https_proxy=http://{0} http_proxy=http://{0} all_proxy=socks5://{0}"},
    {"cmd", "set http_proxy=http://{0}\r\nset https_proxy=http://{0}"},
    {"fish", "set -x http_proxy http://{0}; set -x https_proxy http://{0}"},
    {"nushell", R"(load-env {{ http_proxy: "http://{0}", https_proxy: "http://{0}" }})"},
    {"powershell", R"($env:HTTP_PROXY="http://{0}"; $env:HTTPS_PROXY="http://{0}")"},
};

// The user pastes it into a shell, and a restored backup may have brought anything.
Result<Text> proxy_host(ITolmo const& settings) {
    // Overrides the setting, for terminals that reach the core at another address.
    auto const* forced = std::getenv("BRASK_TOLMO_NOX_IP");
    // A variable with invalid UTF-8 counts as unset, and the setting applies.
    auto host = forced && !find_invalid_utf8(forced) ? Text(forced) : value_of<&ITolmo::proxy_host>(settings);
    constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789.-_:[]";
    // Blanks, quotes, ";" and "$" would become part of the pasted command. Brackets and colons are
    // let through for IPv6, as in "[::1]". The lower-case copy is just for the comparison:
    // "LocalHost" passes and keeps its spelling.
    if (ascii_lower(host).find_first_not_of(allowed) != std::string::npos)
        return fail("Invalid proxy host: {:?}", host.view());
    return host;
}

}  // namespace

Result<> copy_brask_env(Config& config, corelink::Mihomo& core, Shell& shell, Wait const& wait) {
    auto const settings = config.settings.latest();
    auto const env_type = value_of<&ITolmo::env_type>(*settings);
    auto const* syntax = std::ranges::find(syntaxes, env_type.view(), &Syntax::env_type);
    if (syntax == std::end(syntaxes)) return fail("Invalid environment variable format: {}", env_type);
    auto const address =
        fmt::format("{}:{}", TRY(proxy_host(*settings)), get_running_mixed_port(config, core, wait));
    return shell
        .ask([&] { return shell.desktop().copy(fmt::format(fmt::runtime(syntax->commands), address)); })
        .context("Failed to write proxy environment variables to clipboard");
}

}  // namespace tolmo
