// An output buffer for a long text. Appending small pieces is several times faster than to a std::string.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

#include "base/utf8.h"

namespace tolmo {

class Output {
public:
    std::size_t size() const { return size_; }
    char last() const { return size_ > 0 ? text_[size_ - 1] : '\0'; }

    // Reserves that many more bytes. Write there, then report how many were written.
    char* room(std::size_t bytes) {
        if (text_.size() - size_ < bytes) grow(bytes);
        return text_.data() + size_;
    }
    void add(std::size_t bytes) { size_ += bytes; }

    void put(char c) {
        *room(1) = c;
        add(1);
    }
    void put(std::string_view text) {
        if (text.empty()) return;  // it may be a null pointer
        std::memcpy(room(text.size()), text.data(), text.size());
        add(text.size());
    }
    // For texts with so much readable memory behind them: a copy of fixed size is several times faster.
    static constexpr std::size_t padding = 24;
    void put_padded(std::string_view text) {
        if (text.size() > padding) return put(text);
        std::memcpy(room(padding), text.data(), padding);
        add(text.size());
    }
    void put(std::size_t count, char c) {
        std::memset(room(count), c, count);
        add(count);
    }
    void insert(std::size_t position, std::string_view text) {
        put(text);
        std::memmove(text_.data() + position + text.size(), text_.data() + position,
                     size_ - text.size() - position);
        std::memcpy(text_.data() + position, text.data(), text.size());
    }

    // Names of files and servers can hold anything; one bad byte must not make a whole document unreadable.
    std::string take() {
        text_.resize(size_);
        return find_invalid_utf8(text_) ? repair_utf8(text_) : std::move(text_);
    }

private:
    // By a lot: copying costs time, memory that stays unwritten costs nothing.
    void grow(std::size_t bytes) {
        text_.resize_and_overwrite(std::max(size_ + bytes, text_.size() * 4 + 256),
                                   [](char*, std::size_t size) { return size; });
    }

    std::string text_;  // the end of it isn't written yet
    std::size_t size_ = 0;
};

}  // namespace tolmo
