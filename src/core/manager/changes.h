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

class Reconciler;

class Changes {
public:
    struct Needs {
        Config& config;
        CoreManager const& manager;
        RuntimeUpdater& updater;
        Reconciler& reconciler;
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

    // Like `make`, for a change that only has the core run with a profile. `make` gets a Wait of its own, too.
    template <class Make>
    auto make_update(Change change, Text const& profile, Wait const& wait, Make const& make) {
        return this->make(std::move(change), wait, [&](Change& change) {
            auto const update = begin_update(profile, wait);
            return make(change, update->wait);
        });
    }
    // Ends the Wait of such a change: a large profile can keep the core busy for a minute, and the user wants to delete it or
    // to have another one. To be called just before the change that does this.
    void call_off_update(Text const& profile);

    // For an act that has given orders without a change, such as a quit that is called off.
    void restore_agreement(bool core_is_wanted, Wait const& wait);

    // Builds the core's configuration anew from the committed values. While another update is under
    // way, these are refused: their outcome is Busy then.
    Result<ValidationOutcome> update_config(Wait const& wait) { return update_config_with_force(true, wait); }
    // Without `force` it is skipped within 300 ms of the last one's beginning.
    Result<ValidationOutcome> update_config_with_force(bool force, Wait const& wait);
    // Has proxies dialled through each other, from the first hop to the exit node, in this build and all later ones.
    // Without names, the chain before ends.
    Result<ValidationOutcome> set_proxy_chain(List const& names, Wait const& wait);

    // Like `update_config`, for what must not be refused.
    Result<ValidationOutcome> update_config_after(Change change, Wait const& wait);

private:
    using Update = std::function<Result<ValidationOutcome>(Change&, Wait const&)>;
    Result<ValidationOutcome> rebuild(Result<Change> change, bool force, Wait const& wait,
                                      Update const& update);
    // Returns whether a core is ready.
    bool begin(Change& change, Wait const& wait);
    void end(Change change, bool core_is_wanted, Wait const& wait);
    bool next_brings_other_profile();
    Update update_core() const;

    Needs const needs_;
    RateLimit updates_{std::chrono::milliseconds(300)};

    struct RunningUpdate {
        RunningUpdate(Text profile, Wait const& outer) : profile(std::move(profile)), wait(outer) {}
        Text profile;
        Wait wait;
    };
    std::shared_ptr<RunningUpdate const> begin_update(Text const& profile, Wait const& wait);
    std::mutex mutex_;
    std::weak_ptr<RunningUpdate const> running_update_;
    std::optional<Text> called_off_;  // the profile of the update under way
    bool was_called_off_ =
        false;  // so the next change needs a core, even if there is none; under the change's lock
};

}  // namespace tolmo
