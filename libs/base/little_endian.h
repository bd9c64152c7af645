// Numbers in binary file formats.
#pragma once

#include <cstdint>
#include <string_view>

namespace tolmo {

// Up to eight bytes, the least significant first.
inline std::uint64_t little_endian(std::string_view bytes) {
    std::uint64_t number = 0;
    for (auto i = bytes.size(); i-- > 0;) number = number << 8 | static_cast<unsigned char>(bytes[i]);
    return number;
}

}  // namespace tolmo
