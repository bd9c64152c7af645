#include "shell/gtk/live_page.h"

#include <webkit2/webkit2.h>

#include "brask-tolmo-logging/log.h"
#include "shell/gtk/owned_variant.h"

namespace tolmo {

namespace {
// A larger answer is given to the page as a file that it fetches. As the reply to the page's message, it would hold up
// the event loop much longer.
constexpr std::size_t large = 1 << 20;

// The page is given a batch at once if it is idle, and otherwise 20 a second: each costs as much as a hundred messages.
constexpr unsigned pause_ms = 50;
// Senders needn't wait for the page before a batch has this size.
constexpr std::size_t room = 1 << 18;

// The toolkit takes no other text, and a child's output may hold anything.
std::string valid_utf8(std::string text) {
    if (g_utf8_validate_len(text.data(), text.size(), nullptr)) return text;
    std::unique_ptr<char, decltype(&g_free)> mended(
        g_utf8_make_valid(text.data(), static_cast<gssize>(text.size())), g_free);
    return mended.get();
}

// The text travels as the reply's error message. With WebKitGTK 2.50, returning it as a JSCValue of a
// context of our own corrupts the heap, and the program dies after about a megabyte of answers.
void return_text(WebKitScriptMessageReply* reply, std::string const& text) {
    webkit_script_message_reply_return_error_message(reply, text.c_str());
}
}  // namespace

void LivePage::deliver(std::uint64_t channel, std::string json, Taken taken) {
    auto message = fmt::format(R"({{"channel":{},"message":{}}})", channel, json);
    shell_.post([self = shared_from_this(), message = std::move(message),
                 taken = std::move(taken)]() mutable { self->send(std::move(message), std::move(taken)); });
}

void LivePage::emit(std::string_view event, std::string_view json, CallInProgress::Origin const& origin) {
    auto const call = origin.page.get() == this ? fmt::format(R"(,"call":{})", origin.id) : "";
    send(fmt::format(R"({{"event":"{}","payload":{}{}}})", event, json, call));
}

void LivePage::send(std::string message, Taken taken) {
    if (!view_) {
        if (taken) taken(false);
        return;
    }
    batch_ += batch_.empty() ? '[' : ',';
    batch_ += message;
    if (taken && batch_.size() < room)
        taken(true);
    else if (taken)
        batch_taken_.push_back(std::move(taken));
    if (batches_under_way_ == 0) send_batch();
}

// While the page is busy with a batch, and for a pause after that, the next one grows.
void LivePage::send_batch() {
    struct Sent {
        std::shared_ptr<LivePage> page;
        std::vector<Taken> taken;
    };
    auto* sent = new Sent{shared_from_this(), std::exchange(batch_taken_, {})};
    static constexpr auto after_pause = [](gpointer data) -> gboolean {
        std::unique_ptr<Sent> const sent(static_cast<Sent*>(data));
        if (--sent->page->batches_under_way_ == 0 && !sent->page->batch_.empty()) sent->page->send_batch();
        return G_SOURCE_REMOVE;
    };
    auto done = [](GObject* view, GAsyncResult* result, gpointer data) {
        std::unique_ptr<Sent> sent(static_cast<Sent*>(data));
        GError* error = nullptr;
        auto* value =
            webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(view), result, &error);
        if (error && sent->page->view_)
            log_warn(LogCategory::Frontend, "Event emit failed: {}", error->message);
        g_clear_error(&error);
        for (auto& taken : sent->taken) taken(value != nullptr);
        if (value) g_object_unref(value);
        sent->taken.clear();
        g_timeout_add(pause_ms, after_pause, sent.release());
    };

    ++batches_under_way_;
    auto messages = valid_utf8(std::exchange(batch_, {}) + ']');
    GVariantDict named;
    g_variant_dict_init(&named, nullptr);
    g_variant_dict_insert(&named, "messages", "s", messages.c_str());
    OwnedVariant const arguments(g_variant_ref_sink(g_variant_dict_end(&named)));
    webkit_web_view_call_async_javascript_function(view_, "__TOLMO_SHELL__.take(messages)", -1,
                                                   arguments.get(), nullptr, nullptr, nullptr, done, sent);
}

Answer LivePage::answer_to(WebKitScriptMessageReply* reply) {
    auto call = ++last_call_;
    calls_[call] = webkit_script_message_reply_ref(reply);
    return Answer([self = shared_from_this(), call](bool ok, Payload payload) {
        self->shell_.post([self, call, ok, payload = std::move(payload)]() mutable {
            self->reply(call, ok, std::move(payload));
        });
    });
}

void LivePage::reply(std::uint64_t call, bool ok, Payload payload) {
    auto found = calls_.extract(call);
    if (found.empty()) return;          // the page has gone
    if (!batch_.empty()) send_batch();  // an answer comes after what was sent before it
    if (!payload.fault.empty()) payload.data += fmt::format(R"(,"fault":{})", payload.fault);
    if (!payload.bytes) payload.data = fmt::format(R"({{"{}":{}}})", ok ? "ok" : "err", payload.data);
    if (payload.bytes || payload.data.size() > large) {
        auto path = fmt::format("/answers/{}/{}", call, payload.bytes ? "bytes" : "json");
        large_answers_[path] = {"application/octet-stream", std::move(payload.data)};
        payload.data = path;
    }
    return_text(found.mapped(), valid_utf8(std::move(payload.data)));
    webkit_script_message_reply_unref(found.mapped());
}

std::optional<PageFile> LivePage::take_large_answer(std::string_view path) {
    auto found = large_answers_.find(path);
    if (found == large_answers_.end()) return std::nullopt;
    return std::move(large_answers_.extract(found).mapped());
}

void LivePage::close() {
    view_ = nullptr;
    for (auto [call, reply] : std::exchange(calls_, {})) webkit_script_message_reply_unref(reply);
    large_answers_.clear();
    batch_.clear();
    for (auto& taken : std::exchange(batch_taken_, {})) taken(false);
    end();
}

}  // namespace tolmo
