// Hashes with a seed of their own in each process.
#pragma once

#include <cstdint>

namespace tolmo {

extern std::uint64_t hash_seed;  // chosen at start

inline std::size_t mix(std::uint64_t a, std::uint64_t b) {
    auto product = static_cast<unsigned __int128>(a) * b;
    return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
}

}  // namespace tolmo
