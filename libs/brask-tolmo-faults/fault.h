// What is wrong, for failures of which the page can tell more than the report does: it has a sentence and a remedy for
// each kind (web/src/failure.ts). The code that finds a fault sets its kind, which is never derived from a text:
//
//     return fail("the update was refused: {}", why).with(Fault{FaultKind::UpdateRefused});
//
// A failure that is stored as a text, or put in other words, loses its fault unless that is copied too:
//
//     health = {.reason = failure.full(), .fault = fault_of(failure)};
//     return retold(failure, "Failed to import backup file: {}", failure.full());
#pragma once

#include "data/record.h"

namespace tolmo {

enum class FaultKind : std::uint8_t {
    // What a validation can find too, as its ValidationErrorKind
    FileMissing,
    FileRead,
    YamlSyntax,
    YamlMapping,
    ScriptSyntax,
    ScriptMissingMain,
    CoreRejected,
    ProcessTerminated,
    Timeout,
    // The core
    RejectedWithoutReason,
    CheckTimeExceeded,
    CoreTooOld,
    GeoDataMissing,
    CoreEnded,
    CoreReplacementFails,
    CoreSilent,
    NodeSilent,
    // The companion service
    ServiceSilent,
    ServiceStopped,
    ServiceNotAutoStarted,
    ServiceBusy,
    CoreNotApproved,
    // Servers, and what they send
    ServerUnreachable,
    CertificateUntrusted,
    AccessRefused,
    AddressUnknown,
    ServerFault,
    ServerFull,
    FileTooLarge,
    ConnectionLost,
    NoWebDavFolder,
    AddressMoved,
    LoginKindUnknown,
    UpdateRefused,
    BackupDamaged,
    SubscriptionRefused,
    WebPage,
    LinkList,
    BrokenYaml,
    NoConfiguration,
    ProfileNotApplied,
    NodesUnused,
    NodesGone,
    // This program and computer
    ChangeUnderWay,
    DiskFull,
    FolderNotWritable,
    RightsNotGranted,
    PkexecMissing,
    ProxyNotWritten,
};
constexpr auto words(FaultKind) {
    using enum FaultKind;
    return std::array{
        word(FileMissing, "fileMissing"),
        word(FileRead, "fileRead"),
        word(YamlSyntax, "yamlSyntax"),
        word(YamlMapping, "yamlMapping"),
        word(ScriptSyntax, "scriptSyntax"),
        word(ScriptMissingMain, "scriptMissingMain"),
        word(CoreRejected, "coreRejected"),
        word(ProcessTerminated, "processTerminated"),
        word(Timeout, "timeout"),
        word(RejectedWithoutReason, "rejectedWithoutReason"),
        word(CheckTimeExceeded, "checkTimeExceeded"),
        word(CoreTooOld, "coreTooOld"),
        word(GeoDataMissing, "geoDataMissing"),
        word(CoreEnded, "coreEnded"),
        word(CoreReplacementFails, "coreReplacementFails"),
        word(CoreSilent, "coreSilent"),
        word(NodeSilent, "nodeSilent"),
        word(ServiceSilent, "serviceSilent"),
        word(ServiceStopped, "serviceStopped"),
        word(ServiceNotAutoStarted, "serviceNotAutoStarted"),
        word(ServiceBusy, "serviceBusy"),
        word(CoreNotApproved, "coreNotApproved"),
        word(ServerUnreachable, "serverUnreachable"),
        word(CertificateUntrusted, "certificateUntrusted"),
        word(AccessRefused, "accessRefused"),
        word(AddressUnknown, "addressUnknown"),
        word(ServerFault, "serverFault"),
        word(ServerFull, "serverFull"),
        word(FileTooLarge, "fileTooLarge"),
        word(ConnectionLost, "connectionLost"),
        word(NoWebDavFolder, "noWebDavFolder"),
        word(AddressMoved, "addressMoved"),
        word(LoginKindUnknown, "loginKindUnknown"),
        word(UpdateRefused, "updateRefused"),
        word(BackupDamaged, "backupDamaged"),
        word(SubscriptionRefused, "subscriptionRefused"),
        word(WebPage, "webPage"),
        word(LinkList, "linkList"),
        word(BrokenYaml, "brokenYaml"),
        word(NoConfiguration, "noConfiguration"),
        word(ProfileNotApplied, "profileNotApplied"),
        word(NodesUnused, "nodesUnused"),
        word(NodesGone, "nodesGone"),
        word(ChangeUnderWay, "changeUnderWay"),
        word(DiskFull, "diskFull"),
        word(FolderNotWritable, "folderNotWritable"),
        word(RightsNotGranted, "rightsNotGranted"),
        word(PkexecMissing, "pkexecMissing"),
        word(ProxyNotWritten, "proxyNotWritten"),
    };
}

struct Fault {
    std::optional<FaultKind> kind = {};
    // What the kind's sentence has placeholders for, and:
    //     item      the uid of the profile, or of what is laid over one, that is to blame
    //     line      the line of its text, counted from 1
    //     said      the part of the report that tells the user something
    //     exitCode  of a core that has ended
    //     folder    that takes no new file
    //     address   to which a server has moved
    //     link      the name or host of the subscription that a link has asked to import
    std::map<std::string, std::string> values = {};

    bool operator==(Fault const&) const = default;
    static constexpr Rules rules{.doc = " What is wrong, by which the page finds its sentence and remedy."};
    static constexpr auto fields = std::array{
        field<&Fault::kind>("kind").omitted(),
        field<&Fault::values>("values").omitted().defaulted(),
    };
};

// All that the chain's faults say, of which the outermost one counts. Without a kind, that is what a system error or a
// missing reply stands for.
std::optional<Fault> fault_of(Failure const& failure);

// The same failure, which is of this kind unless its chain tells more.
Failure known_as(FaultKind kind, Failure const& failure);

// The same failure with the item that is to blame.
Failure blamed_on(std::string_view uid, Failure const& failure);

// The same failure, of which the user is told `text` in place of the whole report, unless its chain tells more.
Failure saying(std::string text, Failure const& failure);

// A text in place of the whole chain, with the same fault.
Failure retold(Failure const& failure, std::string text);
template <class... Args>
Failure retold(Failure const& failure, fmt::format_string<Args...> format, Args&&... args) {
    return retold(failure, fmt::format(format, std::forward<Args>(args)...));
}

// For a server's answer that is no success.
Failure with_fault_of_status(Failure failure, int status);

}  // namespace tolmo
