/*
 * Builds the installer's command line, runs it and turns its exit code and output into a result. A
 * run that ends with 0 is a success whatever it printed. Otherwise the output is searched for a
 * marked line with a report on the cores, which becomes the failure itself; failing that, the
 * failure quotes the output and carries a fault if a marked line names one.
 */
#include "brask-tolmo-service-ipc/installer.h"

#include <ranges>

#include "base/utf8.h"
#include "data/json.h"

namespace tolmo {

namespace {

std::optional<InstallationVerificationError> find_report(std::string_view output) {
    for (auto range : std::views::split(output, '\n')) {
        std::string_view const line(range);
        if (!line.starts_with(installation_failure_marker)) continue;
        // Read in place: a Result would take this record for a failure.
        InstallationVerificationError report;
        // A marked line that can't be read is passed over and the search goes on. `report` is new
        // for each line, so nothing half-read is left in the next.
        if (shapes::read_json(line.substr(installation_failure_marker.size()),
                              shape_of<InstallationVerificationError>(), &report))
            return report;
    }
    return std::nullopt;
}

// Takes its line out of the output.
std::optional<Fault> take_fault(std::string& output) {
    auto const start = output.find(setup_fault_marker);
    if (start == output.npos) return std::nullopt;
    // Without a newline at the end, `find` gives npos and the last character ends the line. For
    // "ok\n", the 24 characters of the marker and "{}", `start` is 3 and `end` 28, which leaves
    // "ok\n". The output holds the marker here, so `size() - 1` can't wrap.
    auto const end = std::min(output.find('\n', start), output.size() - 1);
    auto const line = output.substr(start, end + 1 - start);
    output.erase(start, line.size());
    auto fault = read_json<Fault>(std::string_view(line).substr(setup_fault_marker.size()));
    return fault ? std::optional(fault.take()) : std::nullopt;
}

}  // namespace

std::string InstallationVerificationError::message() const {
    using namespace core_availability;
    std::string text = "installation finished without satisfying the requested service and cores";
    // A core in another state than these three adds nothing to the text.
    for (auto const& [name, availability] : status.cores) {
        if (std::holds_alternative<Missing>(availability))
            text += fmt::format("; {}: missing", name);
        else if (auto const* rejected = std::get_if<Rejected>(&availability))
            text += fmt::format("; {}: rejected: {}", name, rejected->reason);
        else if (std::holds_alternative<DigestMismatch>(availability))
            text += fmt::format("; {}: digest mismatch", name);
    }
    return text;
}

Program service_installer(std::filesystem::path const& installer, std::vector<CoreEntry> const& cores,
                          bool core_only, std::string const& prompt) {
    std::vector<std::string> arguments{"--prepare-install"};
    if (core_only) arguments.push_back("--core-only");
    // Prompt, name and path are arguments of their own, so spaces in them need no quoting.
    arguments.insert(arguments.end(), {"--prompt", prompt});
    for (auto const& core : cores)
        arguments.insert(arguments.end(), {"--core", core.name, core.path.native()});
    return {.path = installer, .arguments = std::move(arguments)};
}

Result<> check_installation(ProgramResult run) {
    if (run.code == 0) return {};
    if (auto report = find_report(run.out)) return *std::move(report);
    // Has to come before the text is composed, because it removes the fault's line from the output
    // quoted there.
    auto const fault = take_fault(run.out);
    auto const failure =
        fail("service installation failed: {} {}", repair_utf8(run.out), repair_utf8(run.err));
    return fault ? failure.with(*fault) : failure;
}

Result<> launch_service_installer(std::filesystem::path const& installer, std::vector<CoreEntry> const& cores,
                                  bool core_only, std::string const& prompt, Wait const& wait) {
    // The context is added only if the program couldn't be run; a failure that the installer
    // itself reports keeps its own text.
    return check_installation(TRY(run_program(service_installer(installer, cores, core_only, prompt), wait)
                                      .context("failed to launch the service installer")));
}

}  // namespace tolmo
