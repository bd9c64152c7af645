#include "base/random.h"

#include <array>
#include <cerrno>
#include <system_error>

#include <sys/random.h>

namespace tolmo {

void random_bytes(std::span<std::byte> bytes) {
    while (!bytes.empty()) {
        auto count = getrandom(bytes.data(), bytes.size(), 0);
        if (count < 0 && errno != EINTR) throw std::system_error(errno, std::generic_category(), "getrandom");
        if (count > 0) bytes = bytes.subspan(count);
    }
}

std::string random_text(std::size_t length, std::string_view alphabet) {
    // Bytes above the last whole multiple of the alphabet would favour its first characters.
    auto const usable = 256 - 256 % alphabet.size();
    std::string text;
    std::array<std::byte, 32> bytes;
    while (text.size() < length) {
        random_bytes(bytes);
        for (auto byte : bytes)
            if (auto number = std::to_integer<std::size_t>(byte); number < usable && text.size() < length)
                text += alphabet[number % alphabet.size()];
    }
    return text;
}

}  // namespace tolmo
