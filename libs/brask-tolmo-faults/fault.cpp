/*
 * Works out from a failure's chain which fault the user should be told about, and adds faults to
 * failures. fault_of merges the faults named in the chain and, where none has a kind, infers one
 * from the system error, missing reply or refused rights it finds. The helpers that add a kind or
 * a text ask fault_of first, so that they don't cover what the chain already tells.
 */
#include "brask-tolmo-faults/fault.h"

#include "base/broken_line.h"
#include "base/file_writing.h"
#include "base/files.h"
#include "base/system_error.h"
#include "http/client.h"
#include "platform/elevation.h"

namespace tolmo {

namespace {

using enum FaultKind;

// The order matters: a full disk or an unwritable folder is recognised before the failed start of
// the elevating program, which accepts whatever error code is left.
std::optional<FaultKind> kind_of_system_error(Failure const& failure) {
    auto const* error = failure.find<SystemError>();
    if (!error) return std::nullopt;
    if (error->code == ENOSPC || error->code == EDQUOT) return DiskFull;
    // EACCES alone could concern reading or starting something, so it counts only together with
    // NoNewFile. A read-only file system needs no such support.
    if (error->code == EROFS || (error->code == EACCES && failure.find<NoNewFile>()))
        return FolderNotWritable;
    // Without it, the search may end at a folder that can't be entered: EACCES.
    auto const* program = failure.find<NotStarted>();
    return program && program->program == elevating_program ? std::optional(PkexecMissing) : std::nullopt;
}

std::optional<FaultKind> kind_of_missing_reply(Failure const& failure) {
    using enum http::NoReply::Reason;
    auto const* why = failure.find<http::NoReply>();
    if (!why) return std::nullopt;
    switch (why->reason) {
        case unknown_host:
        case refused:
        case unreachable:
            return ServerUnreachable;
        case tls:
            return CertificateUntrusted;
        case too_many_redirects:
            return AddressUnknown;
        case broken:
            return ConnectionLost;
        // Other reasons give no kind, and the failure is then shown without one.
        default:
            return std::nullopt;
    }
}

}  // namespace

std::optional<Fault> fault_of(Failure const& failure) {
    Fault fault;
    for (auto const* named : failure.find_all<Fault>()) {
        if (!fault.kind) fault.kind = named->kind;
        fault.values.insert(named->values.begin(), named->values.end());
    }
    if (!fault.kind) fault.kind = kind_of_system_error(failure);
    if (!fault.kind) fault.kind = kind_of_missing_reply(failure);
    // Both names are qualified because RightsNotGranted is a failure type as well as an enumerator
    // brought in by using enum.
    if (!fault.kind && failure.find<tolmo::RightsNotGranted>()) fault.kind = FaultKind::RightsNotGranted;
    // emplace leaves a line that a fault has named itself; the same holds for the folder below.
    if (auto const* line = failure.find<BrokenLine>())
        fault.values.emplace("line", std::to_string(line->number));
    if (auto const* place = failure.find<NoNewFile>()) fault.values.emplace("folder", shown(place->folder));
    // A fault with neither kind nor values tells nothing, so callers get none instead of an empty
    // one.
    return fault == Fault() ? std::nullopt : std::optional(std::move(fault));
}

Failure known_as(FaultKind kind, Failure const& failure) {
    auto const known = fault_of(failure);
    // A known fault may hold only values, such as the item from blamed_on. The kind is still added
    // then, and fault_of later merges the two.
    return known && known->kind ? failure : failure.with(Fault{kind});
}

Failure blamed_on(std::string_view uid, Failure const& failure) {
    // Carries no kind, so a kind deeper in the chain still counts.
    return failure.with(Fault{.values = {{"item", std::string(uid)}}});
}

Failure saying(std::string text, Failure const& failure) {
    auto const known = fault_of(failure);
    return known && known->values.contains("said")
               ? failure
               : failure.with(Fault{.values = {{"said", std::move(text)}}});
}

Failure retold(Failure const& failure, std::string text) {
    // A new failure without the old chain. The merged fault, with kinds inferred from that chain,
    // has to be attached because it could no longer be worked out from the text.
    Failure const told(std::move(text));
    auto const fault = fault_of(failure);
    return fault ? told.with(*fault) : told;
}

Failure with_fault_of_status(Failure failure, int status) {
    if (status == 401 || status == 403) return failure.with(Fault{AccessRefused});
    if (status == 404 || status == 410) return failure.with(Fault{AddressUnknown});
    // Integer division takes in 500 to 599, so 503 gives 5. Statuses not named here leave the
    // failure as it is.
    if (status == 429 || status / 100 == 5) return failure.with(Fault{ServerFault});
    return failure;
}

}  // namespace tolmo
