// Drives the program through text: one JSON object a line comes in, one a line goes out.
//
//     > {"id":1,"cmd":"get_tolmo_config","args":{}}
//     < {"id":1,"ok":{"language":"en"}}
//     < {"event":"tolmo://notice-message","payload":["config_validate::boot_error","…"]}
//     > {"id":2,"shell":"state"}
//
// docs/driver.md has the whole protocol.
#pragma once

#include "shell/headless/headless_shell.h"
#include "shell/headless/outbox.h"

namespace tolmo {

class Driver final : private HeadlessShell::Outside {
public:
    // `input` and `output` stay the caller's, and open until the driver has gone.
    Driver(int input, int output);
    ~Driver() override;

    HeadlessShell& shell() { return shell_; }
    // After the event loop has ended: waits until all answers are written, unless the reader has stalled.
    void flush();
    // In place of flush(): stops reading, and writes {"shell":"restart"} as the last line. What the client
    // sends after that line is left in the input for the next run.
    void announce_restart();

private:
    struct Request;

    void read();
    void stop_reading();
    void await_last_answers();
    void handle(std::string_view line);
    void handle_call(Request request);
    void handle_shell(Request request);

    void on_event(std::string_view name, std::string_view json) override;
    void on_message(std::uint64_t channel, std::string_view json,
                    std::move_only_function<void(bool)> taken) override;
    void on_desktop(Value what) override;

    int const input_;
    Wait closed_;
    std::mutex mutex_;
    std::condition_variable_any answered_;
    std::size_t unanswered_ = 0;
    Outbox outbox_;
    HeadlessShell shell_{*this};
    std::thread reader_;
};

}  // namespace tolmo
