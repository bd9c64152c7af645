/*
 * Checks the user's DNS file and carries it, or the choice to go without it, into the core's
 * configuration. Both public ways of changing something run inside a change: the file is validated
 * if it is to be used, the updater makes the core follow the settings, and only then is the change
 * committed. Pages are told after that, so what they read on an event is already in force. The
 * choice for a profile also depends on a fingerprint of that profile's own DNS entries, which the
 * user has to confirm before they are overridden.
 */
#include "feat/dns.h"

#include "base/files.h"
#include "brask-tolmo-config-render/tun_dns.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/validator.h"
#include "enhance/dns_override.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

constexpr auto category = LogCategory::Config;

// The log gets the path and the details; a missing file is reported to the caller in a short text
// without its path.
Result<> check_dns_config_file() {
    auto const file = TRY(dns_config_path());
    std::error_code unknown;
    if (!exists(file, unknown)) {
        log_warn(category, "DNS config file not found: {}", shown(file));
        return fail("DNS config file not found");
    }
    auto settings = read_dns_override_file();
    if (settings) return {};
    // The file is read a second time just to word the message: if its text can be had, parsing was
    // what failed.
    log_error(category, "Failed to {} DNS config {}: {}", read_text(file) ? "parse" : "read", shown(file),
              settings.failure().full());
    return settings.failure();
}

// In the draft of the settings.
void choose(Config& config, Text const& profile_uid, ProfileDnsSettings choice) {
    // Replaces the whole entry of this profile, an earlier confirmation included, and leaves those
    // of other profiles alone.
    config.settings.draft_mut([&](ITolmo& settings) {
        settings.profile_dns_settings.insert_or_assign(profile_uid, std::move(choice));
    });
}

}  // namespace

// Settings found wrong come back as an outcome that isn't valid; a failed Result means that the
// check itself couldn't be carried out. A missing file belongs to the first kind.
Result<ValidationOutcome> DnsSettings::validate_dns_config(Wait const& wait) const {
    auto const file = TRY(dns_config_path());
    std::error_code unknown;
    if (!exists(file, unknown))
        return ValidationOutcome(
            validation::Invalid{ValidationErrorKind::FileMissing, "DNS config file not found"});
    // Syntax comes first, since the next steps parse the file and would turn a mere typing error
    // into a failed Result.
    auto const syntax = TRY(needs_.validator.validate_profile_file(file, true, wait));
    if (!syntax.is_valid()) return syntax;
    auto config = surroundings_of_dns(*needs_.config.runtime.data());
    apply_dns_override(config, TRY(read_dns_override_file()));
    return needs_.validator.check_part(config, wait);
}

Result<> DnsSettings::apply_dns_config(Wait const& wait, bool apply) {
    // Done before the update begins, so a missing or broken file ends the call with no change
    // started.
    if (apply)
        TRY(check_dns_config_file());
    else
        log_info(category, "DNS settings disabled, regenerating config");
    // Each return before commit() leaves the change uncommitted. Without `apply` nothing is
    // validated, and a default outcome stands for a valid one.
    auto const follow = [&](Change& change) -> Result<> {
        // Else the core would get the profile without them.
        if (auto const outcome = apply ? TRY(validate_dns_config(wait)) : ValidationOutcome();
            !outcome.is_valid())
            return outcome.failure();
        TRY(needs_.updater.follow_settings(change, wait));
        return change.commit();
    };
    if (auto updated = needs_.changes.make(TRY(needs_.config.begin_update(wait)), wait, follow); !updated) {
        log_error(category, "failed to apply the {}: {}", apply ? "config with DNS" : "regenerated config",
                  updated.failure().full());
        return updated;
    }
    log_info(category, "{}", apply ? "DNS config successfully applied" : "Config regenerated successfully");
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

Result<DnsOverrideOutcome> DnsSettings::set_dns_override(Wait const& wait, Text const& profile_uid,
                                                         bool enabled,
                                                         std::optional<std::string> const& confirmation) {
    // The change is begun before set_within reads the current profile, so that the comparison, the
    // draft and the commit all belong to one change.
    return needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) {
        return set_within(change, profile_uid, enabled, confirmation, wait);
    });
}

Result<DnsOverrideOutcome> DnsSettings::set_within(Change& change, Text const& profile_uid, bool enabled,
                                                   std::optional<std::string> const& confirmation,
                                                   Wait const& wait) {
    using dns_override::ConfirmationRequired;
    auto& config = needs_.config;
    auto const profiles = config.profiles.data();
    if (profiles->current != profile_uid) return fail("The active profile changed; retry the DNS setting");
    auto const profile = TRY(needs_.files.read_current_profile(*profiles));
    auto const fingerprint = TRY(profile_dns_fingerprint(profile_uid, profile));
    if (enabled) {
        // Without a fingerprint there is nothing to confirm. With the fingerprint "F", a
        // confirmation that is absent or "E" ends here with ConfirmationRequired{"F"} and no draft
        // made, while "F" goes on.
        if (fingerprint && confirmation != fingerprint)
            return DnsOverrideOutcome(ConfirmationRequired{*fingerprint});
        TRY(read_dns_override_file().context("the DNS settings in dns_config.yaml can't be read"));
        // The core would get the profile without them.
        if (auto const outcome = TRY(validate_dns_config(wait)); !outcome.is_valid())
            return outcome.failure();
    }
    // The confirmed fingerprint is kept with the choice; switching off drops it, so switching on
    // again has to ask anew.
    choose(config, profile_uid, {.enabled = enabled, .confirmation = enabled ? fingerprint : std::nullopt});
    TRY(needs_.updater.follow_settings(change, wait));
    DnsOverrideOutcome outcome;
    // follow_settings has built the runtime configuration by now, and its record tells whether the
    // override really took part.
    auto const runtime = config.runtime.latest();
    if (auto const& built = runtime->dns_override; enabled && built && !built->applied) {
        // The profile has changed since we read it.
        choose(config, profile_uid, {.enabled = false});
        if (built->fingerprint) outcome = ConfirmationRequired{*built->fingerprint};
    }
    // Also commits the entry just switched back to off, so the stored choice agrees with what the
    // core runs with.
    TRY(change.commit());
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return outcome;
}

}  // namespace tolmo
