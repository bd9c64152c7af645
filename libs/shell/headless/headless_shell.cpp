/*
 * Runs an event loop over a queue of tasks, with functions that act for the user and the page.
 * Other threads get in through post(), so windows, waiting calls and the exit code are used on the
 * loop's thread without a lock; the mutex guards the queue, ended_ and changes of page_. Events
 * for the program go to the ShellEvents given to run(), which must come first, as events_ is null
 * until then. What a page would receive goes to the Outside.
 */
#include "shell/headless/headless_shell.h"

#include "base/threads.h"
#include "shell/headless/headless_window.h"

namespace tolmo {

class HeadlessShell::MainPage final : public Page {
public:
    explicit MainPage(Outside& outside) : outside_(outside) {}
    // `json` ends with this call and the outside gets only a view of it, so on_message has to copy
    // what it keeps.
    void deliver(std::uint64_t channel, std::string json,
                 std::move_only_function<void(bool)> taken) override {
        outside_.on_message(channel, json, std::move(taken));
    }

private:
    Outside& outside_;
};

HeadlessShell::HeadlessShell(Outside& outside)
    : outside_(outside), desktop_([&outside](Value what) { outside.on_desktop(std::move(what)); }) {}

HeadlessShell::~HeadlessShell() = default;

int HeadlessShell::run(ShellEvents& events) {
    events_ = &events;
    events.on_ready();
    while (!exit_code_) {
        std::unique_lock lock(mutex_);
        posted_.wait(lock, [&] { return !tasks_.empty(); });
        auto task = std::move(tasks_.front());
        tasks_.pop_front();
        // Unlocked before the task runs, since a task may post, which takes the same mutex.
        lock.unlock();
        run_task(task);
    }

    // Dropping the queued tasks wakes the threads that wait for their results.
    std::unique_lock lock(mutex_);
    // Set under the same lock that empties the queue, so no task can slip in afterwards and stay
    // there undestroyed. The clearing waits for the unlock, because a destructor that it runs may
    // post.
    ended_ = true;
    auto unanswered = std::exchange(tasks_, {});
    lock.unlock();
    unanswered.clear();
    early_calls_.clear();
    awaiting_start_.clear();

    events.on_exit();
    while (!windows_.empty()) windows_.begin()->second->destroy();
    return *exit_code_;
}

void HeadlessShell::run_task(std::move_only_function<void()>& task) {
    try {
        task();
    } catch (...) {
        report_exception(std::current_exception());
    }
}

void HeadlessShell::post(std::move_only_function<void()> task) {
    std::lock_guard guard(mutex_);
    if (ended_) return;
    tasks_.push_back(std::move(task));
    posted_.notify_one();
}

void HeadlessShell::end(int code) {
    // The first code stands: after end(0), a late refusal that leads to end(1) changes nothing.
    if (!exit_code_) exit_code_ = code;
}

void HeadlessShell::exit(int code) {
    post([this, code] {
        // Once quit() has been called, a refusal no longer keeps the loop alive: an exit(0) that
        // is turned down then ends with 1, not 0.
        if (events_->on_exit_wanted(code))
            end(code);
        else if (must_end_)
            end(1);
    });
}

void HeadlessShell::quit() {
    post([this] {
        must_end_ = true;
        events_->on_quit([this] { post([this] { end(1); }); });
    });
}

void HeadlessShell::end_session() {
    post([this] { end(0); });
}

void HeadlessShell::started() {
    post([this] {
        started_ = true;
        deliver_early_calls();
        for (auto& then : std::exchange(awaiting_start_, {})) then();
    });
}

void HeadlessShell::when_started(std::move_only_function<void()> then) {
    if (started_)
        then();
    else
        awaiting_start_.push_back(std::move(then));
}

Result<Window*> HeadlessShell::create_window(WindowSettings settings) {
    auto label = settings.label;
    if (windows_.contains(label)) return fail("a window labelled \"{}\" exists already", label);
    desktop_.use_theme(settings.theme);
    auto& window = windows_[label];
    window = std::make_unique<HeadlessWindow>(*this, std::move(settings));
    if (label == main_window) {
        std::lock_guard guard(mutex_);
        page_ = std::make_shared<MainPage>(outside_);
    }
    // Posted, so the program has its Window before the page is announced. The label is looked up
    // again because the window may be destroyed by then.
    post([this, label] {
        if (auto* loaded = this->window(label)) events_->on_page_loaded(*loaded);
        deliver_early_calls();
    });
    return window.get();
}

Window* HeadlessShell::window(std::string_view label) {
    auto found = windows_.find(label);
    return found == windows_.end() ? nullptr : found->second.get();
}

void HeadlessShell::remove(HeadlessWindow const& window) {
    // The extracted node keeps the window alive until this function returns. The loss of focus is
    // reported directly, since a posted event would look for the label in vain.
    auto gone = windows_.extract(window.settings().label);
    if (!exit_code_) events_->on_focus(*gone.mapped(), false);
    if (gone.key() == main_window) {
        std::unique_lock lock(mutex_);
        auto page = std::exchange(page_, nullptr);
        // end() may run stop callbacks on this thread, and one that emits needs the mutex.
        lock.unlock();
        page->end();
    }
    if (!windows_.empty()) return;
    post([this] {
        // Checked again, since a task queued earlier may have opened a window.
        if (windows_.empty() && events_->on_exit_wanted({})) end(0);
    });
}

void HeadlessShell::emit(std::string event, std::string json) {
    std::lock_guard guard(mutex_);  // also keeps the events in order
    // The mutex is held during on_event, so that function must not call emit() or post() itself.
    if (page_) outside_.on_event(event, json);
}

void HeadlessShell::call(PageCall call) {
    if (!page_ && !started_) return early_calls_.push_back(std::move(call));
    if (!page_) return call.answer.reject({"\"there is no main window\""});
    call.page = page_;
    events_->on_call(std::move(call));
}

void HeadlessShell::deliver_early_calls() {
    // The list is taken out first because call() may append to early_calls_ again, as when a
    // window other than the main one opens before started().
    for (auto& early : std::exchange(early_calls_, {})) call(std::move(early));
}

Value HeadlessShell::state() const {
    List windows;
    for (auto const& [label, window] : windows_) windows.append(window->state());
    return Mapping{{"windows", windows},        {"tray", tray_.state()},
                   {"keys", keys_.state()},     {"clipboard", desktop_.clipboard()},
                   {"theme", desktop_.theme()}, {"notifications", desktop_.notifications()}};
}

Result<> HeadlessShell::click_tray() {
    if (!tray_.exists()) return fail("there is no tray icon");
    if (!tray_.opens_menu_on_click()) events_->on_tray_click();
    return {};
}

Result<> HeadlessShell::open_tray_menu() {
    if (!tray_.exists()) return fail("there is no tray icon");
    events_->on_menu_open();
    return {};
}

Result<> HeadlessShell::click_menu(std::string_view item, std::string_view within) {
    auto const* found = tray_.find(item, within);
    if (!found) return fail("the tray menu has no item \"{}\"", item);
    if (!found->enabled) return fail("the item \"{}\" is disabled", item);
    if (found->kind == TrayIcon::Item::Kind::Submenu) return fail("the item \"{}\" is a submenu", item);
    events_->on_menu_item(found->id, found->payload);
    return {};
}

Result<> HeadlessShell::press_key(std::string const& shortcut) {
    if (!TRY(keys_.registered(shortcut))) return fail("the shortcut \"{}\" is not registered", shortcut);
    events_->on_key(shortcut, true);
    events_->on_key(shortcut, false);
    return {};
}

Result<> HeadlessShell::close_window(std::string_view label) {
    auto* found = window(label);
    if (!found) return fail("there is no window \"{}\"", label);
    // This only posts the question, so success here doesn't mean that the window closes.
    found->close();
    return {};
}

Result<> HeadlessShell::set_focus(std::string_view label, bool focused) {
    auto found = windows_.find(label);
    if (found == windows_.end()) return fail("there is no window \"{}\"", label);
    // Changes just this window; to move the focus, the window that loses it has to be told too.
    found->second->set_focused(focused);
    return {};
}

void HeadlessShell::open_links(std::vector<std::string> urls) { events_->on_links(std::move(urls)); }

Result<> HeadlessShell::answer(std::uint64_t dialog, std::vector<std::string> value) {
    return desktop_.answer(dialog, std::move(value));
}

}  // namespace tolmo
