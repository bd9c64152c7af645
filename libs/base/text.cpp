#include "base/text.h"

#include <cstring>
#include <new>
#include <stdexcept>

namespace tolmo {

Text::Text(Copy, std::string_view text) {
    if (text.size() <= inline_capacity) {
        std::memcpy(&low_, text.data(), std::min<std::size_t>(text.size(), 8));
        if (text.size() > 8) std::memcpy(&high_, text.data() + 8, text.size() - 8);
        high_ |= static_cast<std::uint64_t>(text.size()) << 56;
        return;
    }
    if (text.size() > UINT32_MAX) throw std::length_error("a text of more than 4 GiB");
    auto* memory = static_cast<char*>(::operator new(sizeof(Count) + text.size()));
    auto* count = new (memory) Count(1);
    std::memcpy(memory + sizeof(Count), text.data(), text.size());
    *this = Text(count, memory + sizeof(Count), text.size());
}

void Text::release() noexcept {
    if (block()->fetch_sub(1, std::memory_order_acq_rel) == 1) ::operator delete(block());
}

}  // namespace tolmo
