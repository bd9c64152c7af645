// Changes of what the core and the desktop follow, one at a time, each made as a whole:
//
//     return changes.make(TRY(config.begin_change(wait)), wait, [&](Change& change) -> Result<> {
//         config.settings.draft_mut([&](ITolmo& settings) { merge(settings, patch); });
//         TRY(updater.follow_settings(change, wait));       // the core runs with the drafts
//         return change.commit();
//     });
//
// The function can give orders freely and return at any point: drafts that it leaves are discarded, and core, TUN mode
// and desktop are made to agree with what is committed.
#pragma once

#include "base/rate_limit.h"
#include "config/config.h"
#include "core/manager/runtime_updater.h"

namespace tolmo {

class OpenConnections;
class Reconciler;

class Changes {
public:
    struct Needs {
        Config& config;
        CoreManager const& manager;
        RuntimeUpdater& updater;
        Reconciler& reconciler;
        OpenConnections& connections;
        std::atomic<bool> const& exiting;  // while it is set, nothing is changed any more
        std::function<void()> on_end;      // called after each change, when the next may already have begun
    };
    explicit Changes(Needs needs) : needs_(std::move(needs)) {}

    template <class Make>
    auto make(Change change, Wait const& wait, Make const& make) -> std::invoke_result_t<Make, Change&> {
        bool const core_was_ready = begin(change, wait);
        auto result = make(change);
        // A change that has succeeded without a core has stopped it on purpose.
        end(std::move(change), core_was_ready && !result.ok(), wait);
        return result;
    }

    // For an act that has given orders without a change, such as a quit that is called off.
    void restore_agreement(bool core_is_wanted, Wait const& wait);

    // Builds the core's configuration anew from the committed values. While another update is under
    // way, these are refused: their outcome is Busy then.
    Result<ValidationOutcome> update_config(Wait const& wait) { return update_config_with_force(true, wait); }
    // Without `force` it is skipped within 300 ms of the last one's beginning.
    Result<ValidationOutcome> update_config_with_force(bool force, Wait const& wait);
    // Has proxies dialled through each other, from the first hop to the exit node, in this build and all later ones.
    // Without names, the chain before ends. Open connections end too.
    Result<ValidationOutcome> set_proxy_chain(List const& names, Wait const& wait);

    // Like `update_config`, for what must not be refused.
    Result<ValidationOutcome> update_config_after(Change change, Wait const& wait);

private:
    using Update = std::function<Result<ValidationOutcome>(Change const&)>;
    Result<ValidationOutcome> make_update(Result<Change> change, bool force, Wait const& wait,
                                          Update const& update);
    // Returns whether a core is ready.
    bool begin(Change& change, Wait const& wait);
    void end(Change change, bool core_is_wanted, Wait const& wait);

    Needs const needs_;
    RateLimit updates_{std::chrono::milliseconds(300)};
};

}  // namespace tolmo
