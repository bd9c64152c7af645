/*
 * Checks the run state's rules without a real core or service. The first test fills snapshots by
 * hand and looks at what they conclude; the others drive a RunState through its public methods,
 * with a recording shell behind its events. They cover stale probes, waiting for a service
 * operation, and late news of a core that has been replaced.
 */
#include "core/runstate/run_state.h"

#include <gtest/gtest.h>

#include "core/notify/page_events.h"
#include "tests/support/recording_shell.h"

namespace tolmo {
namespace {

using enum ServiceHealthKind;

class RunStateTest : public testing::Test {
protected:
    // Each member is built from those above it, so the order of declaration matters.
    RecordingShell shell;
    std::atomic<bool> exiting = false;
    ThreadPool pool{"test"};
    PageEvents events{shell, exiting, pool};
    RunState state{{.events = events, .is_admin = false}};
};

// Each row gives the health, the pending action and the sidecar's allowance, then op_in_flight and
// the two expected answers. NotInstalled alone rules TUN out, but with Install pending that is
// still open, and while the operation runs nothing needs attention either.
TEST(RunStateSnapshot, GivesUpTunOnlyWhenNoDecisionIsOutstanding) {
    struct {
        StoredService service;
        bool op_in_flight, needs_attention, tun_cannot_work;
    } const cases[] = {
        {{{Unknown}, {}, false}, false, false, false},
        {{{Ready}, {}, true}, false, false, false},
        {{{NotInstalled}, {}, false}, false, false, true},
        {{{NotInstalled}, PendingAction::Install, false}, false, true, false},
        {{{NotInstalled}, PendingAction::Install, false}, true, false, false},
        {{{VersionMismatch}, {}, false}, false, true, false},
        {{{Unavailable, "silent"}, {}, true}, false, false, true},
    };
    for (auto const& each : cases) {
        SCOPED_TRACE(debug_text(each.service));
        RunStateSnapshot snapshot;
        // Assigns only the service part, so op_in_flight has to be set separately.
        static_cast<StoredService&>(snapshot) = each.service;
        snapshot.op_in_flight = each.op_in_flight;
        EXPECT_EQ(snapshot.view().service_needs_attention, each.needs_attention);
        EXPECT_EQ(snapshot.tun_cannot_work(), each.tun_cannot_work);
        // With admin rights, no row may rule TUN out.
        snapshot.is_admin = true;
        EXPECT_FALSE(snapshot.tun_cannot_work());
    }
}

TEST_F(RunStateTest, DropsAProbeThatAnyChangeHasOvertaken) {
    state.set_service_health({NotInstalled});
    auto const probe = state.claim_probe_generation();
    state.set_service_health({NotInstalled});  // nothing to publish, yet newer than the probe
    // The generation went 1, 2 for the probe, then 3, so the claim of 2 is stale and Ready is
    // dropped. Only the first call changed the state, hence the single event.
    EXPECT_EQ(state.set_service_health_if_current({Ready}, probe).kind, NotInstalled);
    EXPECT_EQ(shell.events.size(), 1);

    state.allow_sidecar_unless_ready();
    // A fresh claim is accepted, and the new health ends the allowance.
    EXPECT_EQ(state.set_service_health_if_current({Ready}, state.claim_probe_generation()).kind, Ready);
    EXPECT_FALSE(state.snapshot_run_state().sidecar_allowed);
}

TEST_F(RunStateTest, HidesAHalfDoneOperationAndRefusesASecond) {
    state.set_service_health({NotInstalled});
    auto operation = state.begin_service_operation().take();
    EXPECT_FALSE(state.begin_service_operation());
    EXPECT_FALSE(state.allow_sidecar_continuation());
    EXPECT_FALSE(state.fall_back_to_sidecar({Unavailable, "silent"}));
    EXPECT_FALSE(state.current_run_state(Wait(std::chrono::milliseconds(1))));

    // Whether this runs before or after the reset, it sees Ready: it can't return while the
    // operation lasts, and the health is set before that ends.
    auto seen = in_background(pool, [&] { return state.current_run_state(Wait()).take().health.kind; });
    state.set_service_health({Ready});
    operation.reset();
    EXPECT_EQ(seen.get(Wait()), Ready);
}

TEST_F(RunStateTest, LateNewsOfAnEarlierCoreLeaveItsSuccessorAlone) {
    auto const held = *state.lifecycle_lock.try_lock();
    auto const first = state.mark_ready(held);
    state.mark_core_not_running(held);
    auto const second = state.mark_ready(held);
    state.set_running_mode(held, RunningMode::Sidecar);

    // The readiness word went 3, 4, 7, so the first token no longer matches.
    EXPECT_FALSE(state.end_ready(first));
    state.record_core_failure(core_failure::StartFailed{"late"});
    EXPECT_EQ(state.readiness(), second);
    EXPECT_FALSE(state.get_core_startup_error());

    // The core that answers now may be another program's.
    state.mark_core_not_running(held);
    state.set_tun_active(true);
    EXPECT_FALSE(state.snapshot_run_state().tun_active);
}

}  // namespace
}  // namespace tolmo
