// Builds the configuration that the core runs with, from the current profile, its edit layers,
// the base configuration and the settings.
//
//     auto const runtime = TRY(chain.enhance(profiles, base_config, settings, wait));
#pragma once

#include "base/wait.h"
#include "brask-tolmo-config-render/render.h"
#include "config/runtime.h"
#include "enhance/profile_files.h"

namespace tolmo {

// What a build needs to know of the settings.
struct EnhanceSettings {
    Listeners listeners;
    bool enable_tun_mode = false;
    bool enable_builtin_enhanced = true;
    // For the current profile: whether the DNS override is on, and for what the user confirmed it.
    bool dns_override = false;
    std::optional<std::string> dns_confirmation;
};

class EnhanceChain {
public:
    explicit EnhanceChain(PostNotice post_notice)
        : post_notice_(post_notice), files_(std::move(post_notice)) {}

    // Fails when the current profile can't be read. Whatever else is missing or broken is left out.
    // Several builds may run at once.
    Result<IRuntime> enhance(IProfiles const& profiles, Mapping const& base_config,
                             EnhanceSettings const& settings, Wait const& wait);

    ProfileFiles& files() { return files_; }

private:
    Result<ProfileChainInputs> load_profile(IProfiles const& profiles);

    // Tells the user why a script had no effect: once, until it is saved again or fails in another way.
    struct ScriptFailure {
        ChainItemHandle script;
        std::string reason;
        bool operator==(ScriptFailure const&) const = default;
    };
    void report_script_failures(std::vector<ScriptFailure> failures);

    PostNotice const post_notice_;
    ProfileFiles files_;
    std::mutex mutex_;
    std::vector<ScriptFailure> reported_;
};

}  // namespace tolmo
