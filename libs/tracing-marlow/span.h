// Marks the operation that a thread is in, so that the log can be opened for that operation alone:
// BRASK_TOLMO_LOG='[stop_core]=debug' or '[stop_core{mode=Sidecar}]=debug'.
//
//     Span span("stop_core");
//     span.record("mode", mode);                                 // anything that fmt can print
//     span.record("status", [&] { return debug_text(status); }); // computed only if it is wanted
//     record_in_span("outcome", "reloaded");                     // from a function that it calls
//
// No line prints a span; the filter is the only reader. Unless a directive names a span, nothing is kept
// or formatted. A span belongs to its thread's stack: a task that it starts is not inside it.
#pragma once

#include <atomic>
#include <concepts>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include <fmt/format.h>

namespace tolmo {

class Span {
public:
    // Names of spans and fields must outlive the span; they are literals.
    explicit Span(std::string_view name) : name_(name), is_kept_(are_wanted.load(std::memory_order_relaxed)) {
        if (is_kept_) outer_ = std::exchange(innermost_, this);
    }
    ~Span() {
        if (is_kept_) innermost_ = outer_;
    }
    Span(Span const&) = delete;
    Span& operator=(Span const&) = delete;

    template <class T>
    void record(std::string_view field, T const& value) {
        if (!is_kept_) return;
        if constexpr (std::invocable<T>)
            record(field, value());
        else
            fields_[field] = fmt::format("{}", value);
    }

    // For the filter.
    static inline std::atomic<bool> are_wanted = false;
    static Span* innermost() { return innermost_; }
    Span const* outer() const { return outer_; }
    std::string_view name() const { return name_; }
    std::map<std::string_view, std::string> const& fields() const { return fields_; }

private:
    static inline thread_local Span* innermost_ = nullptr;
    std::string_view const name_;
    bool const is_kept_;
    Span* outer_ = nullptr;
    std::map<std::string_view, std::string> fields_;
};

template <class T>
void record_in_span(std::string_view field, T const& value) {
    if (auto* span = Span::innermost()) span->record(field, value);
}

}  // namespace tolmo
