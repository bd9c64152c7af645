// Profile scripts: JavaScript of the user or of a subscription's author that edits a configuration.
//
//     function main(config, profileName) { config["mixed-port"] = 7890; return config; }
//
// Each runs in a process of its own, which has no access to files, the network or other programs and ends
// with the call, whatever the script does.
#pragma once

#include "base/wait.h"
#include "brask-tolmo-profile-script/script_run.h"

namespace tolmo {

// Calls the script's main() with a configuration in its JSON form. Gives it four seconds of processor time.
ScriptRunResult run_profile_script(std::string const& script, Value const& config,
                                   std::string const& profile_name, Wait const& wait);

struct ScriptCheck {
    bool lacks_main;
};

// Runs the script's top level, without any configuration. Fails with the engine's error text, or with the
// wait's failure.
Result<ScriptCheck> validate_profile_script(std::string const& script, Wait const& wait);

}  // namespace tolmo
