/*
 * Reads and writes the file with the page's DNS settings, and ties the other DNS commands to the
 * methods of DnsSettings. Reading and saving share the path from dns_config_path. Saving only
 * writes the file; putting the settings to use is a command of its own, apply_dns_config.
 */
#include "feat/dns.h"

#include "base/linked_file.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "config/default_dns.h"
#include "config/mihomo_yaml.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

Result<std::optional<std::string>> get_dns_config_content(Wait const&) {
    auto text = read_text(TRY(dns_config_path()));
    if (text) return text.take();
    // Only a file that doesn't exist gives no value. Any other error, such as a lack of
    // permission, is returned as a failure, so the page can tell the two apart.
    if (is_system_error(text.failure(), ENOENT)) return std::nullopt;
    return text.failure();
}

// Empty settings stand for the usual ones.
Result<> save_dns_config(Wait const&, Mapping config) {
    if (config.empty()) config = default_dns_config();
    auto file = TRY(dns_config_path());
    auto saved = save_behind_link(file, render_mihomo_yaml(config));
    if (!saved) return saved.failure().cause().value_or(saved.failure());  // why, in one line for the page
    log_info(LogCategory::Config, "DNS config saved to {:?}", shown(file));
    return {};
}

}  // namespace

std::span<Command const> dns_commands() {
    static constexpr Command rows[] = {
        command<get_dns_config_content>("get_dns_config_content"),
        command<save_dns_config>("save_dns_config", {"dns_config"}),
        command<&DnsSettings::validate_dns_config>("validate_dns_config"),
        command<&DnsSettings::apply_dns_config>("apply_dns_config", {"apply"}).or_proxy_code(),
        command<&DnsSettings::set_dns_override>("set_dns_override",
                                                {"profile_uid", "enabled", "confirmation"})
            .fails("DNS_OVERRIDE_UPDATE_FAILED")
            .or_proxy_code(),
    };
    return rows;
}

}  // namespace tolmo
