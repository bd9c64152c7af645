// Writes lines to a descriptor without blocking the caller on a slow reader.
#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include "base/wait.h"

namespace tolmo {

class Outbox {
public:
    explicit Outbox(int descriptor);
    // Flushes, and drops what the reader doesn't take.
    ~Outbox();

    // `line` comes without its line feed. `written` is called, on another thread, when the line has
    // left, or is dropped.
    void write(std::string line, std::move_only_function<void(bool)> written = {});
    // Lines that come after this one are dropped.
    void write_last(std::string line);
    // Waits until everything is written, unless the reader has stopped reading.
    void flush();

private:
    struct Line {
        std::string text;  // empty: dropped
        std::move_only_function<void(bool)> written;
    };
    void work();
    bool write_all(std::string_view text);

    int const descriptor_;
    Wait given_up_;
    WaitDescriptor given_up_signal_{given_up_};
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<Line> lines_;
    bool writing_ = false;
    bool has_last_line_ = false;
    bool closing_ = false;
    std::thread thread_;
};

}  // namespace tolmo
