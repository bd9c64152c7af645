// One layer of the configuration: the committed value that every reader sees, and at most one
// draft that collects changes until it is applied or discarded.
//
//     settings.draft_mut([&](ITolmo& draft) { draft.language = "en"; });
//     settings.apply();                                // now settings.data()->language is "en"
//
// A handle from latest() or data() keeps showing what it showed when it was taken. Changes that write files while
// they edit use edit_committed().
#pragma once

#include "base/locks.h"

namespace tolmo {

// T can be copied. Copies should be cheap.
template <class T>
class Layer {
public:
    using Handle = std::shared_ptr<T const>;
    using EditLock = TaskLock<LockRank::LayerEdit>;

    explicit Layer(T value) : committed_(std::make_shared<T const>(std::move(value))) {}

    Handle data() const {
        std::lock_guard guard(mutex_);
        return committed_;
    }
    // The draft if there is one, else the committed value.
    Handle latest() const {
        std::lock_guard guard(mutex_);
        return draft_ ? draft_ : committed_;
    }

    bool has_draft() const {
        std::lock_guard guard(mutex_);
        return draft_ != nullptr;
    }

    // Changes the draft, beginning with a copy of the committed value. `edit` runs under the
    // layer's short lock: it must not wait, nor call anything of this layer.
    template <class Edit>
    auto draft_mut(Edit edit) -> std::invoke_result_t<Edit, T&> {
        std::lock_guard guard(mutex_);
        // Always a copy: readers may hold the draft, and whether they do can't be asked safely.
        auto copy = std::make_shared<T>(draft_ ? *draft_ : *committed_);
        draft_ = copy;
        return edit(*copy);
    }
    // Puts a whole new value in the draft's place, without copying the old one first.
    void replace_draft(T value) {
        auto draft = std::make_shared<T const>(std::move(value));
        std::lock_guard guard(mutex_);
        draft_.swap(draft);
    }

    void apply() {
        std::unique_lock lock(mutex_);
        if (!draft_) return;
        committed_ = std::exchange(draft_, nullptr);
        report_settled(lock);
    }
    void discard() {
        std::unique_lock lock(mutex_);
        if (std::exchange(draft_, nullptr)) report_settled(lock);
    }

    // The one listener is called after each commit and each discarded draft, on that thread, which may hold any
    // of the program's locks: it must not wait.
    void on_settled(std::function<void()> listener) {
        std::lock_guard guard(mutex_);
        listener_ = std::move(listener);
    }

    // For a caller that replaces the committed value of a layer which others change by edit_committed().
    Result<EditLock::Held> lock_edits(Wait const& wait) { return edit_lock_.lock(wait); }

    // Runs `edit` on a copy of the committed value, which takes that value's place if `edit` succeeds. The draft
    // is left alone. `edit` may write files; it must not start another such edit. First come first served.
    template <class Edit>
    auto edit_committed(Wait const& wait, Edit edit) -> std::invoke_result_t<Edit, T&> {
        auto held = TRY(edit_lock_.lock(wait));
        auto copy = std::make_shared<T>(*data());
        auto result = edit(*copy);
        if (!result) return result;
        std::unique_lock lock(mutex_);
        committed_ = std::move(copy);
        report_settled(lock);
        return result;
    }

private:
    void report_settled(std::unique_lock<std::mutex>& lock) {
        auto const listener = listener_;
        lock.unlock();
        if (listener) listener();
    }

    mutable std::mutex mutex_;
    Handle committed_;  // never empty
    Handle draft_;
    std::function<void()> listener_;
    EditLock edit_lock_;
};

}  // namespace tolmo
