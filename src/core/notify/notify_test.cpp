/*
 * Checks the announcements to the page, and the two stores that keep failures and notices for it,
 * against a shell that records events. Calls on `notices` or a PendingFailures run through
 * `events` into `shell`, so the tests compare the strings recorded there with what the take and
 * snapshot functions return. The refresh test has to wait for a second thread, because refreshes
 * are emitted from the pool.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/notify/pending_failures.h"
#include "core/notify/pending_notices.h"
#include "data/json.h"
#include "tests/support/log_capture.h"
#include "tests/support/recording_shell.h"

namespace tolmo {
namespace {

using ::testing::ElementsAre;

class Notify : public ::testing::Test {
protected:
    RecordingShell shell;
    std::atomic<bool> exiting = false;
    ThreadPool pool{"test"};
    // Keeps references to the shell, the flag and the pool, so it has to be declared after them
    // and is destroyed before them.
    PageEvents events{shell, exiting, pool};
    PendingNotices notices{events};
};

TEST_F(Notify, RefreshesThatComeTogetherAreOneEvent) {
    // The first call starts the task, the second adds its kind, and the other 198 find their kind
    // waiting, provided that all come within the 20 ms that the task sleeps.
    for (int i = 0; i < 100; ++i) {
        events.announce_refresh(TolmoEvent::RefreshProfiles);
        events.announce_refresh(TolmoEvent::RefreshTolmo);
    }
    // The temporary guard lives until the returned copy is made, so the vector isn't read while
    // the pool's thread appends to it.
    auto seen = [&] { return std::lock_guard(shell.mutex), shell.events; };
    while (seen().size() < 2) std::this_thread::yield();
    EXPECT_THAT(seen(), ElementsAre("tolmo://refresh-profiles null", "tolmo://refresh-tolmo-config null"));
}

TEST_F(Notify, LogsEachNoticeWithoutTheNamesInIt) {
    LogCapture const log;
    // No page has loaded yet, so this is logged as it is queued; on_page_loaded() then emits it
    // without a second line.
    events.post_notice_once_loaded(NoticeStatus::UpdateWithBraskProxy, "t0ken");
    events.on_page_loaded();
    events.post_notice(NoticeStatus::ConfigValidateError, "t0ken",
                       Fault{FaultKind::Timeout, {{"item", "L1"}, {"said", "t0ken"}}});
    notify_desktop_event(shell, {DesktopNotice::ProfileNotUsed, {{"name", "t0ken"}}});
    EXPECT_THAT(
        log.lines(),
        ElementsAre(
            "INFO [Frontend] Notice update_with_brask_proxy",
            "INFO [Frontend] Notice config_validate::error of profile L1 (timeout)",
            "INFO [Frontend] Desktop notification: “…” cannot be used, so programs connect directly."));
}

TEST_F(Notify, HandsEachNoticeOutOnce) {
    notices.set_service_repair_notice();
    EXPECT_THAT(shell.events, ElementsAre(R"(tolmo://notice-message ["service_core::repair_required",""])"));
    EXPECT_TRUE(notices.take_service_repair_notice());
    EXPECT_FALSE(notices.take_service_repair_notice());

    notices.set_service_owner_notice("sudo chown");
    notices.set_dns_override_notice();
    notices.clear_service_notices();
    EXPECT_EQ(notices.take_service_owner_notice(), std::nullopt);
    EXPECT_TRUE(notices.take_dns_override_notice());

    exiting = true;
    notices.set_dns_override_notice();
    // Repair, owner and DNS make three; the fourth is dropped because `exiting` is set.
    EXPECT_THAT(shell.events, ::testing::SizeIs(3));
}

TEST_F(Notify, TellsWhyTheServiceDoesNotRunTheCore) {
    std::pair<std::optional<Fault>, std::string> const cases[] = {
        {std::nullopt, R"({"kind":"unavailable"})"},
        {Fault{FaultKind::ServiceSilent}, R"({"kind":"unavailable"})"},
        {Fault{FaultKind::ServiceNotAutoStarted}, R"({"kind":"notAutoStarted"})"},
        {Fault{FaultKind::CoreNotApproved}, R"({"kind":"coreRejected","reason":"too big"})"},
    };
    for (auto const& [fault, notice] : cases) {
        // The reason is passed in all four cases, but only the core that wasn't approved keeps it.
        notices.set_service_fallback_notice("too big", fault);
        EXPECT_EQ(write_json(notices.take_service_fallback_notice()), notice);
    }
    EXPECT_EQ(write_json(notices.take_service_fallback_notice()), "null");
}

TEST_F(Notify, KeepsFailuresUntilASuccessAnswersThem) {
    using enum FailedOperation;
    PendingFailures failures(events);
    auto codes = [&] {
        std::string all;
        for (auto const& failure : failures.snapshot_pending_failures())
            all += fmt::format("{}{} {} ", failure.code, failure.sequence, text_of(failure.operation));
        return all;
    };
    failures.record_pending_failure(SystemProxyEnable, "A", "1");
    failures.record_pending_failure(SystemProxyGuard, "B", "2");
    // A is already there as a failed enable, so it keeps that operation and moves behind B as
    // number 3. C is new and stays a restore.
    failures.record_pending_failure(SystemProxyRestore, "A", "3");
    failures.record_pending_failure(SystemProxyRestore, "C", "4");
    EXPECT_EQ(codes(), "B2 systemProxyGuard A3 systemProxyEnable C4 systemProxyRestore ");

    auto announced = shell.events.size();
    // A success of the guard answers nothing here, so the count of events stays at 4.
    failures.resolve_operation_failures(SystemProxyGuard);
    EXPECT_EQ(shell.events.size(), announced);
    failures.resolve_operation_failures(SystemProxyRestore);
    EXPECT_EQ(codes(), "B2 systemProxyGuard A3 systemProxyEnable ");
    failures.resolve_operation_failures(SystemProxyDisable);
    EXPECT_EQ(codes(), "B2 systemProxyGuard ");
    failures.resolve_guard_failures();
    EXPECT_EQ(codes(), "");
    // C, A and B were removed by three separate calls, each with one announcement.
    EXPECT_EQ(shell.events.size(), announced + 3);
}

TEST_F(Notify, CountsTheChangesOfTheSidecarFailure) {
    PendingFailures failures(events);
    // There is nothing to clear, so this makes neither a new revision nor an event.
    failures.clear_sidecar_failure();
    EXPECT_EQ(write_json(failures.sidecar_failure()), R"({"revision":0,"detail":null})");
    failures.set_sidecar_failure(fail("x"));
    // The same text again still counts as a change: the revision goes from 1 to 2.
    failures.set_sidecar_failure(fail("x"));
    EXPECT_EQ(write_json(failures.sidecar_failure()), R"({"revision":2,"detail":"x"})");
    failures.clear_sidecar_failure();
    EXPECT_EQ(write_json(failures.sidecar_failure()), R"({"revision":3,"detail":null})");
    EXPECT_THAT(shell.events, ::testing::SizeIs(3));
}

}  // namespace
}  // namespace tolmo
