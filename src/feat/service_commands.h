// Installing, reinstalling and repairing the companion service, as the user asks for it.
//
//     auto outcome = TRY(commands.run_service_command(PendingAction::Install, wait));
//
// An install leaves a running sidecar alone, and replaces a core that has ended with the earlier service. After the others
// no core runs. If the installer fails or its password is refused, the core runs on. If it rejects a core, the program
// goes on with the sidecar.
#pragma once

#include "base/wait.h"
#include "core/run_state_view.h"

namespace tolmo {

class Change;
class Changes;
class Config;
class CoreControl;
class CoreManager;
class Reconciler;
class RunState;

namespace service_install {
struct Installed {};
struct Sidecar {
    std::string reason;  // a line for each rejected core
    static constexpr auto fields = std::array{field<&Sidecar::reason>()};
};
}  // namespace service_install

struct ServiceInstallOutcome : std::variant<service_install::Installed, service_install::Sidecar> {
    using variant::variant;
    static constexpr Rules rules{
        .keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase, .tag = "status"};
};

class ServiceCommands {
public:
    struct Needs {
        Config& config;
        Changes& changes;
        CoreManager& manager;
        RunState& run_state;
        Reconciler& reconciler;
        CoreControl& control;
    };
    explicit ServiceCommands(Needs needs) : needs_(needs) {}

    // Not for Uninstall, which is CoreControl's.
    Result<ServiceInstallOutcome> run_service_command(PendingAction action, Wait const& wait);

private:
    void follow_lost_core(Change& change, bool core_is_wanted, Wait const& wait);

    Needs const needs_;
};

}  // namespace tolmo
