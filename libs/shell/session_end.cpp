#include "shell/session_end.h"

#include <csignal>

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "base/threads.h"

namespace tolmo {

namespace {

constexpr int signals[] = {SIGTERM, SIGINT, SIGHUP};

// Stays open: a signal may come until the very end.
int const arrived = eventfd(0, EFD_CLOEXEC);

void note(int) {
    auto error = errno;
    eventfd_write(arrived, 1);
    errno = error;
}

void handle_signals(void (*handler)(int)) {
    for (int signal : signals) {
        bool const was_ignored = std::signal(signal, handler) == SIG_IGN;
        if (was_ignored && signal == SIGHUP) std::signal(signal, SIG_IGN);  // nohup: outlives its terminal
    }
}

}  // namespace

SessionEnd::SessionEnd(std::function<void()> ended)
    : thread_([this, ended = std::move(ended)] {
          set_thread_name("session-end");
          if (wait_ready(arrived, POLLIN, closed_) && !closed_.ended()) ended();
      }) {
    handle_signals(note);
}

// The handler stays: a signal that comes while the process is ending must not make a failure of its success.
SessionEnd::~SessionEnd() {
    closed_.stop();
    thread_.join();
}

bool stop_following_session_end() {
    handle_signals(SIG_DFL);
    pollfd noted{arrived, POLLIN, 0};
    return poll(&noted, 1, 0) > 0;
}

}  // namespace tolmo
