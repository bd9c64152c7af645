// Requests to put the nodes that a profile remembers back into the core. Only the newest one counts.
//
//     activator.submit({});       // another profile is the current one
//     activator.begin_anew();     // the user has chosen a node
//     activator.withdraw();       // the core has gone
#pragma once

#include "brask-tolmo-task/latest_value.h"

namespace tolmo {

struct SelectedNodesRequest {
    // The core has the nodes of another profile than before. Otherwise it may have yet to load some of them.
    bool is_other_profile = true;
    // A choice of the user may have been undone in the core. Otherwise a node that differs was chosen in a panel.
    bool repeats_choices = false;
    // Releasing this wakes the thread that waits for the nodes to be restored.
    std::shared_ptr<void const> completion;
};

class SelectedNodesActivator {
    struct EndChoice {
        void operator()(SelectedNodesActivator* activator) const { activator->end_choice(); }
    };

public:
    void submit(SelectedNodesRequest request) {
        std::lock_guard guard(mutex_);
        unfinished_ = request.is_other_profile;
        requests_.set(std::move(request));
    }
    // What is under way would undo a choice that it doesn't know, but the other groups still need it.
    void begin_anew() {
        std::lock_guard guard(mutex_);
        repeat_unfinished();
    }
    // Held while a choice of the user is given to the core and then remembered. What runs meanwhile may have undone it, and
    // of two at once the core may keep one and the list the other. So that is put right at the end.
    using Choice = std::unique_ptr<SelectedNodesActivator, EndChoice>;
    Choice begin_choice() {
        std::lock_guard guard(mutex_);
        if (choices_++ > 0 && !unfinished_) unfinished_ = false;
        return Choice(this);
    }
    // Until the next one of these calls, and of submit().
    void interrupt() { requests_.set(std::nullopt); }
    void withdraw() {
        std::lock_guard guard(mutex_);
        unfinished_.reset();
        requests_.set(std::nullopt);
    }

    // These two are for SelectedNodesReplay; see LatestValue.
    auto take(Wait const& wait) { return requests_.take(wait); }
    void finish(Wait const& current) {
        std::lock_guard guard(mutex_);
        if (!current.ended() && choices_ == 0) unfinished_.reset();
    }

private:
    void end_choice() {
        std::lock_guard guard(mutex_);
        --choices_;
        repeat_unfinished();
    }
    void repeat_unfinished() {
        if (unfinished_ && choices_ == 0)
            requests_.set(SelectedNodesRequest{.is_other_profile = *unfinished_, .repeats_choices = true});
    }

    std::mutex mutex_;
    int choices_ = 0;
    std::optional<bool> unfinished_;  // the newest request's `is_other_profile`
    LatestValue<SelectedNodesRequest> requests_;
};

}  // namespace tolmo
