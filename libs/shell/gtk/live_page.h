// A page that is open in a window: the replies to its calls, and the messages sent to it.
#pragma once

#include <map>

#include "shell/gtk/gtk_shell.h"

struct _JSCValue;
struct _WebKitScriptMessageReply;
struct _WebKitWebView;

namespace tolmo {

class LivePage final : public Page, public std::enable_shared_from_this<LivePage> {
public:
    LivePage(GtkShell& shell, _WebKitWebView* view) : shell_(shell), view_(view) {}

    void deliver(std::uint64_t channel, std::string json, std::move_only_function<void(bool)> taken) override;

    // The rest only on the event loop's thread.

    void emit(std::string_view event, std::string_view json, CallInProgress::Origin const& origin);
    // The Answer for one call, which the page awaits at `reply`.
    Answer answer_to(_WebKitScriptMessageReply* reply);
    std::optional<PageFile> take_large_answer(std::string_view path);
    // The page has gone, and its view perhaps, too.
    void close();

private:
    using Taken = std::move_only_function<void(bool)>;

    void send(std::string message, Taken taken = nullptr);
    void send_batch();
    void reply(std::uint64_t call, bool ok, Payload payload);

    GtkShell& shell_;
    _WebKitWebView* view_;  // nothing once the page has gone
    std::string batch_;     // the messages that wait for the next batch
    std::vector<Taken> batch_taken_;
    int batches_under_way_ = 0;
    std::uint64_t last_call_ = 0;
    std::map<std::uint64_t, _WebKitScriptMessageReply*> calls_;
    std::map<std::string, PageFile, std::less<>> large_answers_;
};

}  // namespace tolmo
