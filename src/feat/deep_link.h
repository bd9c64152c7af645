// Links that reach the program: as its argument, from a second start, or from the shell. Any web page can open one,
// so nothing is downloaded before the user has agreed.
//
//     links.open("brask://install?url=…");            // kept until there can be a window
//     links.on_window_opened();                       // now it shows the question, whether a core runs yet or not
//     links.get_link_question();                      // {.id = 1, .name = "Work", .host = "a.example"}
//     links.answer_link_question(1, /*import=*/true);
#pragma once

#include <deque>

#include "base/threads.h"
#include "data/record.h"
#include "utils/deep_link.h"

namespace tolmo {

class PageEvents;
class Subscriptions;

// Whether a link's subscription is to be imported.
struct LinkQuestion {
    std::uint32_t id;
    std::optional<std::string> name;  // as the link has it
    std::string host;

    static constexpr auto fields = std::array{
        field<&LinkQuestion::id>("id"),
        field<&LinkQuestion::name>("name"),
        field<&LinkQuestion::host>("host"),
    };
};

class DeepLinks {
public:
    struct Needs {
        PageEvents& events;
        std::function<void(Wait const&)> show_window;
        Subscriptions& subscriptions;
        ThreadPool& pool;
    };
    explicit DeepLinks(Needs needs) : needs_(std::move(needs)), tasks_(needs_.pool) {}

    // From any thread; never waits. A link that is no URL or names no address is logged and dropped, and so is one
    // that is being asked about already, or that comes while several others wait.
    void open(std::string link);
    void on_window_opened();

    // The one that the page is to show now, if any. The page is told whenever that changes.
    std::optional<LinkQuestion> get_link_question();
    // Starts the import, or forgets the link. Does nothing for a question that has been answered.
    void answer_link_question(std::uint32_t id, bool import);

private:
    struct Waiting {
        DeepLinkImport link;
        std::string address;  // the link's, in its normal form
        LinkQuestion question;
    };

    Result<> handle_deep_link(std::string_view text, Wait const& wait);
    void ask(DeepLinkImport const& link, http::Url address);

    Needs const needs_;
    std::mutex mutex_;
    bool window_is_open_ = false;
    std::vector<std::string> early_links_;
    std::uint32_t last_id_ = 0;
    std::deque<Waiting> waiting_;  // the first one is shown
    Tasks tasks_;
};

}  // namespace tolmo
