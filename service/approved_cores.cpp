/*
 * Decides whether a core may be used by comparing it with what the registered service lists.
 * select() hashes the user's file and passes its file name and digest to inspect_cores(), which
 * looks them up in the registration. The last digest is kept with the file's version under a
 * mutex, so asking again for an unchanged file costs no hashing.
 */
#include "service/approved_cores.h"

#include <algorithm>

#include "base/files.h"
#include "base/system_error.h"
#include "brask-tolmo-service-ipc/routes.h"
#include "platform/digest.h"
#include "service/denial.h"
#include "service/layout.h"

namespace tolmo::service {

namespace {
CoreAvailability availability(ServiceRegistration const& registration, ExpectedCore const& expected) {
    using namespace core_availability;
    auto const core = std::ranges::find(registration.cores, expected.name, &RegisteredCore::name);
    if (core == registration.cores.end()) return Missing{};
    if (core->refusal) return Rejected{*core->refusal};
    if (is_missing(installed_program(core->name))) return Missing{};
    // Compared with the digest in the registration; nothing is hashed here. Without an expected
    // digest, a core that is there counts as ready.
    if (expected.sha256 && expected.sha256 != core->sha256) return DigestMismatch{};
    return Ready{};
}
}  // namespace

ProtocolInfo service_version() {
    return {std::string(required_service_build), client_protocol, minimum_service_revision};
}

Result<OpenFile> open_program_file(UserRights const& rights, std::filesystem::path const& file) {
    auto program = TRY(open_regular_file(rights, file));
    if (program.status.st_mode & S_IWOTH) return fail("{} is writable by other users", shown(file));
    return program;
}

Result<std::vector<CoreInspection>> inspect_cores(std::vector<ExpectedCore> const& expected) {
    // Without a registered service the list is empty, so each core is reported as missing and the
    // call still succeeds.
    auto const registration = TRY(open_registered_service()).value_or(ServiceRegistration());
    std::vector<CoreInspection> cores;
    for (auto const& core : expected) cores.push_back({core.name, availability(registration, core)});
    return cores;
}

Result<ApprovedCore> ApprovedCores::select(User user, std::filesystem::path const& core_path) {
    auto const digest =
        TRY(or_deny(service_code::invalid_core_path,
                    digest_of(user, core_path).context("the core {} is unusable", shown(core_path))));
    auto const name = shown(core_path.filename());
    // One expected core gives exactly one inspection, so front() is valid.
    auto const state = TRY(inspect_cores({{name, digest}})).front().availability;
    if (std::holds_alternative<core_availability::Ready>(state)) return ApprovedCore{name, digest};
    return Denial{service_code::core_not_approved,
                  fmt::format("the core {} {}; reinstall the service to repair it", name,
                              std::holds_alternative<core_availability::DigestMismatch>(state)
                                  ? "does not match the approved one"
                                  : "is not approved")};
}

Result<std::string> ApprovedCores::digest_of(User user, std::filesystem::path const& core_path) {
    auto const rights = TRY(UserRights::take(user));
    auto const file = TRY(open_program_file(rights, core_path));
    // Held while hashing, so a second request for the same file waits and then finds the digest.
    std::lock_guard guard(mutex_);
    if (last_.file_version == file.version()) return last_.sha256;
    if (file.size() > largest_program) return SystemError(EFBIG);
    Sha256 digest;
    TRY(file.for_each_piece([&](std::string_view piece) -> Result<> {
        digest.add(piece);
        return {};
    }));
    // Set only after the whole file was read, so a failure leaves the former pair intact. There is
    // one place: two files asked for in turn are hashed each time.
    last_ = {file.version(), digest.finish_hex()};
    return last_.sha256;
}

}  // namespace tolmo::service
