// What the user has typed into the page and not saved yet. Whatever would end the page lets it ask first:
//
//     if (edits.page_asks_first(Leaving::exit_app, wait)) return;    // once the user agrees, the page calls that itself
#pragma once

#include "core/notify/event_payloads.h"
#include "core/window/window_manager.h"

namespace tolmo {

class UnsavedEdits {
public:
    UnsavedEdits(WindowManager& windows, PageEvents& events) : windows_(windows), events_(events) {}

    // By the page, when this has changed and whenever it is asked.
    void mark(bool exist);
    bool exist() const { return exist_; }

    // Brings the window up with the question. False if nothing would be lost, or if the page doesn't respond: it must
    // not be able to keep the program from ending.
    bool page_asks_first(Leaving leaving, Wait const& wait);

private:
    WindowManager& windows_;
    PageEvents& events_;
    std::atomic<bool> exist_ = false;
    std::atomic<unsigned> marks_ = 0;
};

}  // namespace tolmo
