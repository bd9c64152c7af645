/*
 * Builds the configuration for the core from the current profile, the user's chain items, the base
 * settings and the optional DNS override. enhance() loads the inputs, decides about DNS, renders,
 * reports failed scripts, and packs everything into one IRuntime. A profile that can't be read
 * ends the build, while a broken chain item or DNS file only drops out of it. The script failures
 * of the last completed build are remembered under a mutex, so that repeated ones stay quiet.
 */
#include "enhance/enhance.h"

#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "enhance/dns_override.h"

namespace tolmo {

Result<ProfileChainInputs> EnhanceChain::load_profile(IProfiles const& profiles) {
    ProfileChainInputs inputs;
    // No profile chosen is no error: the build goes on with the defaults in every slot.
    if (!profiles.current) return inputs;
    auto const& uid = *profiles.current;
    auto config = files_.read_current_profile(profiles);
    if (!config) {
        auto const problem = config.failure().full();  // users see only the outermost text of a failure
        return blamed_on(uid, retold(saying(problem, config.failure()),
                                     "failed to read current profile \"{}\": {}", uid, problem));
    }
    inputs.config = config.take();
    auto const* profile = TRY(profiles.get_item(uid).context("failed to get current profile \"{}\"", uid));
    // Whatever isn't exactly "local" counts as a subscription.
    inputs.is_subscription = profile->itype != "local";
    inputs.profile_name = profile->name.value_or("").str();

    // For a missing or broken item the slot keeps its default, which does nothing.
    auto load = [&](ChainItemHandle& slot, std::string_view item_uid) {
        auto item = profiles.get_item(item_uid);
        if (!item) return;
        if (auto loaded = files_.load_chain_item(**item)) slot = loaded.take();
    };
    // A profile without options, or with some of them unset, falls back on the items with the
    // standard names. If it names no merge item, "Merge" fills both the profile's slot and the
    // global one below.
    auto const option = profile->option.value_or(PrfOption());
    load(inputs.profile_merge, option.merge.value_or("Merge"));
    load(inputs.profile_script, option.script.value_or("Script"));
    load(inputs.profile_rules, option.rule_edits.value_or("Rules"));
    load(inputs.profile_proxies, option.proxies.value_or("Proxies"));
    load(inputs.profile_groups, option.groups.value_or("Groups"));
    load(inputs.global_merge, "Merge");
    load(inputs.global_script, "Script");
    return inputs;
}

namespace {

// The failure is logged and swallowed, so a bad DNS file costs the user the override but not the
// whole build.
std::optional<Mapping> dns_override_or_none() {
    auto file = read_dns_override_file();
    if (file) return file.take();
    log_warn(LogCategory::Config, "the DNS override is on, but its file can't be used: {}",
             file.failure().full());
    return std::nullopt;
}

}  // namespace

void EnhanceChain::report_script_failures(std::vector<ScriptFailure> failures) {
    std::unique_lock guard(mutex_);
    // Swapping in one locked step gives each build the list of the one before it, even if two
    // report at once. The failures are copied since the loop still needs them, and the lock is
    // released before any notice is posted.
    auto const earlier = std::exchange(reported_, failures);
    guard.unlock();
    for (auto const& failure : failures)
        if (!std::ranges::count(earlier, failure))
            post_notice_(
                "config_validate::script_error",
                blamed_on(failure.script->uid,
                          saying(failure.reason, fail("{}.js: {}", failure.script->uid, failure.reason))));
}

Result<IRuntime> EnhanceChain::enhance(IProfiles const& profiles, Mapping const& base_config,
                                       EnhanceSettings const& settings, Wait const& wait) {
    RenderInputs inputs{
        .profile = TRY(load_profile(profiles)),
        .base_config = base_config,
        .listeners = settings.listeners,
        .enable_tun_mode = settings.enable_tun_mode,
        .enable_builtin_enhanced = settings.enable_builtin_enhanced,
    };
    auto uid = profiles.current.value_or("").str();
    // Taken from the profile as loaded, before merges and scripts have run, so the user's
    // confirmation doesn't depend on what those change.
    auto fingerprint = TRY(profile_dns_fingerprint(uid, inputs.profile.config));
    auto dns = build_dns_override_state(uid, fingerprint, settings.dns_override, settings.dns_confirmation);
    if (dns.applied) inputs.dns_override = dns_override_or_none();

    // render_config() consumes the inputs, so the two handles are kept here for reading the logs
    // and for has_script. Their uids are read without a check, so a slot must not hold null.
    std::array const scripts{inputs.profile.global_script, inputs.profile.profile_script};
    auto rendered = render_config(std::move(inputs), wait);
    // A cancelled script counts as failed, so the result would lack its edits.
    if (wait.ended()) return wait.failure();
    std::vector<ScriptFailure> failures;
    for (auto const& script : scripts)
        if (auto const logs = rendered.item_logs.find(script->uid); logs != rendered.item_logs.end())
            for (auto const& [level, reason] : logs->second)
                if (level == "exception") failures.push_back({script, reason});
    // Called with an empty list too: that clears the memory, and a script that fails again later
    // is reported again. A cancelled build has returned by now and leaves the memory untouched.
    report_script_failures(std::move(failures));
    // Compares the text, so a script item that still holds the default doesn't count as the
    // user's.
    auto const is_users = [](ChainItemHandle const& script) { return script->script != default_script; };
    return IRuntime{.config = std::move(rendered.config),
                    .present_keys = std::move(rendered.present_keys),
                    .item_logs = std::move(rendered.item_logs),
                    .discarded_keys = std::move(rendered.discarded_keys),
                    .left_out_keys = std::move(rendered.left_out_keys),
                    .node_use = rendered.node_use,
                    .has_script = std::ranges::any_of(scripts, is_users),
                    .dns_override = std::move(dns),
                    .sources = files_.sources()};
}

}  // namespace tolmo
