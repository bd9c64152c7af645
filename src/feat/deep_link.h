// Links that reach the program: as its argument, from a second start, or from the shell.
//
//     links.open("brask://install?url=…");     // kept while the program starts
//     links.on_started();                      // now it is imported
#pragma once

#include "base/threads.h"

namespace tolmo {

struct DeepLinkImport;

class DeepLinks {
public:
    struct Needs {
        // Reports its own failures.
        std::function<void(DeepLinkImport const&, Wait const&)> import_profile;
        ThreadPool& pool;
    };
    explicit DeepLinks(Needs needs) : needs_(std::move(needs)), tasks_(needs_.pool) {}

    // From any thread; never waits. A link that is no URL or names no address is logged and dropped.
    void open(std::string link);
    void on_started();

private:
    Result<> handle_deep_link(std::string_view text, Wait const& wait) const;

    Needs const needs_;
    std::mutex mutex_;
    bool started_ = false;
    std::vector<std::string> early_links_;
    Tasks tasks_;
};

}  // namespace tolmo
