// Failures and results: how every operation that can go wrong reports it.
//
//     Result<std::string> read_text(path const& file);
//     auto text = TRY(read_text(file).context("failed to read the file \"{}\"", file.string()));
//     if (text.empty()) return fail("\"{}\" is empty", file.string());
//
// A Failure is a chain: the outermost message over its causes. A link may carry typed values,
// which `find<T>()` finds through any number of wrappings.
//
// New code decides by these values, never by the words of a message. Users search for the messages, so they stay as they are.
#pragma once

#include <any>
#include <concepts>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>

namespace tolmo {

// A typed failure: `message()` returns its text, and `Failure::find` finds it by its type.
class Failure;
template <class T>
concept FailureKind = std::is_class_v<T> && !std::is_same_v<T, Failure> && requires(T const& value) {
    { value.message() } -> std::convertible_to<std::string>;
};

class Failure {
public:
    explicit Failure(std::string message);

    template <FailureKind T>
    explicit(false) Failure(T kind) : Failure(kind.message()) {
        link_->values.emplace_back(std::move(kind));
    }

    // The outermost text alone.
    std::string const& message() const { return link_->message; }
    // All texts from the outermost to the first cause, joined by ": ", or by a space after a sentence.
    std::string full() const;

    // The same failure under a new outermost text or kind.
    Failure context(std::string message) const;
    Failure context(Failure outer) const;
    // The same failure with one more value, which `find` finds before earlier ones. The texts stay.
    template <class T>
    Failure with(T value) const {
        auto link = std::make_shared<Link>(*link_);
        link->values.emplace(link->values.begin(), std::move(value));
        return Failure(std::move(link));
    }

    // What lies under the outermost link, if anything.
    std::optional<Failure> cause() const;

    template <class T>
    T const* find() const {
        auto const all = find_all<T>();
        return all.empty() ? nullptr : all.front();
    }
    // From the outermost on.
    template <class T>
    std::vector<T const*> find_all() const {
        std::vector<T const*> all;
        for (auto const* link = link_.get(); link; link = link->cause.get())
            for (auto const& value : link->values)
                if (auto const* found = std::any_cast<T>(&value)) all.push_back(found);
        return all;
    }

private:
    struct Link {
        std::string message;
        std::vector<std::any> values;
        std::shared_ptr<Link const> cause;
    };
    explicit Failure(std::shared_ptr<Link> link) : link_(std::move(link)) {}

    std::shared_ptr<Link> link_;  // never changed once the failure has been handed out
};

template <class... Args>
Failure fail(fmt::format_string<Args...> format, Args&&... args) {
    return Failure(fmt::format(format, std::forward<Args>(args)...));
}

// Either a T or a Failure.
template <class T = void>
class [[nodiscard]] Result {
public:
    using Type = T;

    Result()
        requires std::default_initializable<T>
        : state_() {}
    template <class U = T>
        requires(std::constructible_from<T, U &&> && !std::same_as<std::remove_cvref_t<U>, Result> &&
                 !FailureKind<std::remove_cvref_t<U>> && !std::same_as<std::remove_cvref_t<U>, Failure>)
    explicit(!std::is_convertible_v<U&&, T>) Result(U&& value) : state_(std::forward<U>(value)) {}
    Result(Failure failure) : state_(std::unexpect, std::move(failure)) {}
    template <FailureKind K>
    Result(K kind) : state_(std::unexpect, Failure(std::move(kind))) {}

    bool ok() const { return state_.has_value(); }
    explicit operator bool() const { return ok(); }

    // Only if ok().
    T& operator*() & { return *state_; }
    T const& operator*() const& { return *state_; }
    T&& operator*() && { return *std::move(state_); }
    T* operator->() { return &*state_; }
    T const* operator->() const { return &*state_; }
    T take() { return *std::move(state_); }

    // Only if !ok().
    Failure const& failure() const { return state_.error(); }

    T value_or(T other) && {
        if (state_) return *std::move(state_);
        return other;
    }

    // Puts a text on top of a failure; formats nothing on success.
    template <class... Args>
    Result context(fmt::format_string<Args...> format, Args&&... args) && {
        if (ok()) return std::move(*this);
        return failure().context(fmt::format(format, std::forward<Args>(args)...));
    }

private:
    std::expected<T, Failure> state_;
};

template <>
class [[nodiscard]] Result<void> {
public:
    using Type = void;

    Result() = default;
    Result(Failure failure) : state_(std::unexpect, std::move(failure)) {}
    template <FailureKind K>
    Result(K kind) : state_(std::unexpect, Failure(std::move(kind))) {}

    bool ok() const { return state_.has_value(); }
    explicit operator bool() const { return ok(); }
    void take() const {}
    Failure const& failure() const { return state_.error(); }

    template <class... Args>
    Result context(fmt::format_string<Args...> format, Args&&... args) && {
        if (ok()) return std::move(*this);
        return failure().context(fmt::format(format, std::forward<Args>(args)...));
    }

private:
    std::expected<void, Failure> state_;
};

// The value of a Result; on failure, returns that from the function around it.
#define TRY(...)                                            \
    ({                                                      \
        auto try_result_ = (__VA_ARGS__);                   \
        if (!try_result_.ok()) [[unlikely]]                 \
            return ::tolmo::Failure(try_result_.failure()); \
        try_result_.take();                                 \
    })

}  // namespace tolmo
