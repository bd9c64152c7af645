// Lets a task wait for something that the desktop answers later, such as a dialog:
//
//     auto paths = TRY(await_callback<std::vector<std::string>>(
//         shell, wait, [&](auto answered) { shell.desktop().ask(dialog, std::move(answered)); }));
#pragma once

#include "shell/shell.h"

namespace tolmo {

// Calls `start` on the event loop's thread with a callback, and returns what the callback is given. Fails if
// the wait ends first. Not for the event loop's own thread.
template <class T>
Result<T> await_callback(Shell& shell, Wait const& wait, auto start) {
    struct State {
        std::mutex mutex;
        std::condition_variable_any answered;
        std::optional<T> answer;
    };
    auto state = std::make_shared<State>();
    TRY(shell.ask([&] {
        start([state](T answer) {
            std::lock_guard guard(state->mutex);
            state->answer.emplace(std::move(answer));
            state->answered.notify_all();
        });
    }));
    std::unique_lock lock(state->mutex);
    if (!wait_until(state->answered, lock, wait, [&] { return state->answer.has_value(); }))
        return wait.failure();
    return *std::move(state->answer);
}

}  // namespace tolmo
