// For tests of what the page is told.
#pragma once

#include <mutex>

#include "shell/shell.h"

namespace tolmo {

// Keeps what is sent to the page.
struct RecordingShell : Shell {
    std::mutex mutex;
    std::vector<std::string> events;

    int run(ShellEvents&) override { return 0; }
    void exit(int) override {}
    void post(std::move_only_function<void()>) override {}
    Result<Window*> create_window(WindowSettings) override { return nullptr; }
    Window* window(std::string_view) override { return nullptr; }
    void emit(std::string event, std::string json) override {
        std::lock_guard guard(mutex);
        events.push_back(event + " " + json);
    }
};

}  // namespace tolmo
