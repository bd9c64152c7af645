// Text: a short, immutable text that is cheap to copy.
//
//     Text name = "HK 01";
//     if (name == "DIRECT") …
//     std::string copy = name.str();
//
// It takes 16 bytes. Up to 15 bytes of text lie inside it, longer ones are shared and counted, so
// a copy never allocates. It converts to `std::string_view` by itself; such a view lasts as long
// as this very Text stays where it is.
#pragma once

#include <atomic>
#include <compare>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include <fmt/format.h>

namespace tolmo {

class Text;

// Different in every process: names come from outside, and an attacker must not find collisions.
std::size_t hash_of(std::string_view text);

template <class T>
concept TextLike =
    std::convertible_to<T const&, std::string_view> && !std::same_as<std::remove_cvref_t<T>, Text>;

class Text {
public:
    static constexpr std::size_t inline_capacity = 15;

    Text() noexcept = default;
    template <TextLike T>
    Text(T const& text) : Text(Copy{}, std::string_view(text)) {}

    Text(Text const& other) noexcept : low_(other.low_), high_(other.high_) {
        if (is_shared()) block()->fetch_add(1, std::memory_order_relaxed);
    }
    Text(Text&& other) noexcept : low_(std::exchange(other.low_, 0)), high_(std::exchange(other.high_, 0)) {}
    Text& operator=(Text other) noexcept {
        std::swap(low_, other.low_);
        std::swap(high_, other.high_);
        return *this;
    }
    ~Text() {
        if (is_shared()) release();
    }

    char const* data() const { return is_shared() ? reinterpret_cast<char const*>(low_) : inline_data(); }
    std::size_t size() const { return is_shared() ? static_cast<std::uint32_t>(high_) : high_ >> 56; }
    bool empty() const { return high_ == 0; }
    std::string_view view() const { return {data(), size()}; }
    operator std::string_view() const { return view(); }
    std::string str() const { return std::string(view()); }

    friend bool operator==(Text const& a, Text const& b) {
        return (a.low_ == b.low_ && a.high_ == b.high_) || (a.is_shared() && a.view() == b.view());
    }
    friend auto operator<=>(Text const& a, Text const& b) { return a.view() <=> b.view(); }
    template <TextLike T>
    friend bool operator==(Text const& a, T const& b) {
        return a.view() == std::string_view(b);
    }
    template <TextLike T>
    friend auto operator<=>(Text const& a, T const& b) {
        return a.view() <=> std::string_view(b);
    }

private:
    friend class Value;
    friend class TextPool;
    struct Copy {};
    using Count = std::atomic<std::uint32_t>;

    // The last byte is the length of an inline text, or this. (Value's own kinds lie between.)
    static constexpr std::uint64_t shared_tag = 0x80;

    Text(Copy, std::string_view text) {
        if (text.size() > inline_capacity) {
            share(text);
            return;
        }
        if (text.empty()) return;
        std::memcpy(&low_, text.data(), std::min<std::size_t>(text.size(), 8));
        if (text.size() > 8) std::memcpy(&high_, text.data() + 8, text.size() - 8);
        high_ |= static_cast<std::uint64_t>(text.size()) << 56;
    }
    // Takes over one count of the block that holds `data`.
    Text(Count* block, char const* data, std::size_t size) noexcept
        : low_(reinterpret_cast<std::uintptr_t>(data)),
          high_(shared_tag << 56 | static_cast<std::uint64_t>(data - reinterpret_cast<char*>(block)) << 32 |
                size) {}

    bool is_shared() const { return high_ >> 63; }
    char const* inline_data() const { return reinterpret_cast<char const*>(this); }
    // A block begins with its count; the distance from there to the text is kept in 24 bits.
    Count* block() const { return reinterpret_cast<Count*>(low_ - (high_ >> 32 & 0xffffff)); }
    void share(std::string_view text);
    void release() noexcept;

    // Inline: 15 bytes of text, zeros, the length. Shared: address; 32 bits of length, 24 of distance, the
    // tag.
    std::uint64_t low_ = 0;
    std::uint64_t high_ = 0;
};

static_assert(sizeof(Text) == 16);

}  // namespace tolmo

template <>
struct std::hash<tolmo::Text> {
    std::size_t operator()(tolmo::Text const& text) const { return tolmo::hash_of(text); }
};

template <>
struct fmt::formatter<tolmo::Text> : fmt::formatter<std::string_view> {
    auto format(tolmo::Text const& text, fmt::format_context& context) const {
        return fmt::formatter<std::string_view>::format(text.view(), context);
    }
};
