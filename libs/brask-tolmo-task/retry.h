// Bounded retries with a fixed delay, and fallbacks.
//
//     auto view = retry({.attempts = 5, .delay = 300ms}, wait, [&](Attempt& attempt) -> Result<View> {
//         auto view = probe_service(wait);
//         if (!view && view.failure().find<Refused>()) attempt.give_up = true;  // it won't change its mind
//         return view;
//     });
#pragma once

#include <cstdint>

#include "base/wait.h"

namespace tolmo {

struct RetryPolicy {
    std::uint64_t attempts;  // the first try counts
    Duration delay{};        // before every further one
};

struct Attempt {
    std::uint64_t index = 0;
    bool give_up = false;  // set by a try after which no other would help
};

struct NoAttempts {
    std::string message() const { return "no attempt was made"; }
};

// Waits before the next try; false if the wait has ended.
inline bool pause_between_tries(Duration delay, Wait const& wait) {
    return delay > Duration::zero() ? sleep_for(delay, wait) : !wait.ended();
}

// The first success, or the failure of the last try; that may come early, if the wait ends.
template <std::invocable<Attempt&> Try>
auto retry(RetryPolicy policy, Wait const& wait, Try once) -> std::invoke_result_t<Try, Attempt&> {
    if (policy.attempts == 0) return NoAttempts{};
    for (Attempt attempt;; ++attempt.index) {
        auto result = once(attempt);
        if (result || attempt.give_up || attempt.index + 1 == policy.attempts) return result;
        if (!pause_between_tries(policy.delay, wait)) return result;
    }
}

// Tries until the answer is true, and returns whether it was.
template <std::predicate Try>
bool retry_until_done(RetryPolicy policy, Wait const& wait, Try once) {
    for (std::uint64_t tried = 0; tried < policy.attempts; ++tried) {
        if (tried > 0 && !pause_between_tries(policy.delay, wait)) return false;
        if (once()) return true;
    }
    return false;
}

// Tries one alternative after the other, without a pause: the first success, or the last failure.
template <class Alternatives, class Try>
auto try_alternatives(Alternatives const& alternatives, Try once) {
    auto alternative = std::begin(alternatives);
    auto result = once(*alternative);
    while (!result && ++alternative != std::end(alternatives)) result = once(*alternative);
    return result;
}

}  // namespace tolmo
