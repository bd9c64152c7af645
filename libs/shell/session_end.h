// Reports the signals that stand for the end of the user's session: SIGTERM, SIGINT, SIGHUP.
#pragma once

#include <functional>
#include <thread>

#include "base/wait.h"

namespace tolmo {

// One at a time in a process. `ended` is called on a thread of its own.
class SessionEnd {
public:
    explicit SessionEnd(std::function<void()> ended);
    ~SessionEnd();

private:
    Wait closed_;
    std::thread thread_;
};

// From now on such a signal ends the process at once. Returns whether one has come before, be it reported or not.
bool stop_following_session_end();

}  // namespace tolmo
