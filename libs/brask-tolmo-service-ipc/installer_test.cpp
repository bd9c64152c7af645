/*
 * Shell scripts stand in for the installer, to check what launching it gives back. The helper
 * writes each script to a temporary folder, makes it executable and launches it with two fixed
 * cores. The script's exit status and output then decide between success, quoted output, a typed
 * fault and a verification error.
 */
#include "brask-tolmo-service-ipc/installer.h"

#include <fstream>

#include <gmock/gmock.h>

#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

Result<> launch(std::string const& script, bool core_only = false) {
    TemporaryFolder const folder;
    auto const installer = folder.path() / "installer";
    // The unnamed stream closes here, so the script is complete before it runs.
    std::ofstream(installer) << "#!/bin/sh\n" << script;
    permissions(installer, std::filesystem::perms::owner_all);
    return launch_service_installer(installer, {{"a", "/x y/a"}, {"b", "/b"}}, core_only, "May I?", Wait());
}

TEST(ServiceInstaller, GetsItsArgumentsAndIsQuotedWhenItFails) {
    EXPECT_EQ(launch("printf '%s|' \"$@\"; echo; echo sorry >&2; exit 2", true).failure().full(),
              "service installation failed: --prepare-install|--core-only|--prompt|May I?|--core|a|/x y/a|"
              "--core|b|/b|\n sorry\n");
}

TEST(ServiceInstaller, ItsFaultIsTakenFromItsOutput) {
    auto const failure =
        launch(
            R"(echo 'BRASK_TOLMO_SETUP_FAULT={"kind":"diskFull","values":{"folder":"/a"}}'; echo no; exit 1)")
            .failure();
    // The marker line is cut from the quoted text, which leaves "no\n", a space and the empty
    // error output.
    EXPECT_EQ(failure.full(), "service installation failed: no\n ");
    EXPECT_EQ(fault_of(failure), (Fault{FaultKind::DiskFull, {{"folder", "/a"}}}));
    auto const plain = launch(R"(echo 'BRASK_TOLMO_SETUP_FAULT={"kind":"pkexecMissing"}'; exit 1)").failure();
    EXPECT_EQ(fault_of(plain), Fault{FaultKind::PkexecMissing});
}

TEST(ServiceInstaller, FirstReadableReportCountsAfterAFailure) {
    std::string const script = R"(
        marker=BRASK_TOLMO_INSTALLATION_FAILURE_V1=
        echo "$marker{"
        printf '%s{"status":["",["1",[2,6],5],[["a",["ready"]],["b",["missing"]],' $marker
        printf '["c",["rejected","too big"]],["d",["digest_mismatch"]]],false]}\r\n'
    )";
    // Exit status 0 wins over whatever the reports say.
    EXPECT_TRUE(launch(script));
    auto const failure = launch(script + "exit 1").failure();
    EXPECT_TRUE(failure.find<InstallationVerificationError>());
    // The report cut off after "{" is passed over, and a is left out because it is ready.
    EXPECT_EQ(failure.full(),
              "installation finished without satisfying the requested service and cores; b: missing; "
              "c: rejected: too big; d: digest mismatch");
}

}  // namespace
}  // namespace tolmo
