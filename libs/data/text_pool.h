// Makes texts that share their memory.
//
// A reader's texts are made together and mostly go together. Cut from common blocks, they cost no
// allocation each and lie side by side. Blocks are small, since a single text keeps its whole one.
#pragma once

#include "data/text.h"

namespace tolmo {

class TextPool {
public:
    TextPool() = default;
    TextPool(TextPool const&) = delete;
    TextPool& operator=(TextPool const&) = delete;
    ~TextPool() { close(); }

    Text make(std::string_view text) {
        if (text.size() <= Text::inline_capacity || text.size() > longest) return Text(text);
        if (text.size() > static_cast<std::size_t>(end_ - next_)) open();
        auto* place = next_;
        std::memcpy(place, text.data(), text.size());
        next_ += text.size();
        --spare_;
        return Text(block_, place, text.size());
    }

private:
    static constexpr std::size_t size = 4000;
    static constexpr std::size_t longest = size / 8;

    void open();
    void close();

    Text::Count* block_ = nullptr;
    char* next_ = nullptr;
    char* end_ = nullptr;
    // The block is counted once for every text that it could still hold; giving these back at its end
    // is cheaper than counting each text.
    std::uint32_t spare_ = 0;
};

}  // namespace tolmo
