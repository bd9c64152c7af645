// Running the service's installer, and the report that it prints when a core isn't ready afterwards.
//
//     auto installed = launch_service_installer(installer, {{"tolmo-mihomo", core}}, false, prompt, wait);
//     if (auto* report = installed ? nullptr : installed.failure().find<InstallationVerificationError>()) …
//
// The installer's command line: --prepare-install [--core-only] --prompt TEXT [--core NAME PATH]...
#pragma once

#include <filesystem>

#include "base/wait.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-service-ipc/records.h"
#include "platform/child.h"

namespace tolmo {

inline constexpr std::string_view service_installer_program = "brask-tolmo-service-install";
inline constexpr std::string_view service_uninstaller_program = "brask-tolmo-service-uninstall";
// The cores that the service can hold.
inline constexpr std::array<std::string_view, 2> service_cores = {"tolmo-mihomo", "tolmo-mihomo-alpha"};

struct CoreEntry {
    std::string name;
    std::filesystem::path path;
};

// Begins the line of the installer's standard output that goes on with the JSON of the record below.
inline constexpr std::string_view installation_failure_marker = "BRASK_TOLMO_INSTALLATION_FAILURE_V1=";

// Begins a line there that goes on with the JSON of a Fault, if it is known what is wrong.
inline constexpr std::string_view setup_fault_marker = "BRASK_TOLMO_SETUP_FAULT=";

// The pause (PausingProgram in platform/child.h) that installer and uninstaller make when they have the administrator's
// rights and haven't changed anything yet. Without that line on its standard input, neither waits.
inline constexpr std::string_view service_setup_pause = "BRASK_TOLMO_SETUP_READY_V1";

struct InstallationVerificationError {
    InstallationStatus status;
    static constexpr auto fields = std::array{field<&InstallationVerificationError::status>()};

    std::string message() const;
};

Program service_installer(std::filesystem::path const& installer, std::vector<CoreEntry> const& cores,
                          bool core_only, std::string const& prompt);
Result<> check_installation(ProgramResult run);

// Returns when the installer has ended. It asks for the administrator's rights itself, which takes as
// long as the user does.
Result<> launch_service_installer(std::filesystem::path const& installer, std::vector<CoreEntry> const& cores,
                                  bool core_only, std::string const& prompt, Wait const& wait);

}  // namespace tolmo
