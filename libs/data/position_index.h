// Finds entries of a vector by the hash of their key.
//
// A few entries are found as quickly by looking at each, so the index stays unused until there are
// more; `is_used()` tells. Once in use it may stay so while entries go.
#pragma once

#include <bit>
#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

namespace tolmo {

class PositionIndex {
public:
    bool is_used() const { return !slots_.empty(); }

    // The position with this hash for which `matches(position)` is true.
    template <class Matches>
    std::optional<std::size_t> find(std::size_t hash, Matches matches) const {
        for (auto at = hash & mask();; at = (at + 1) & mask()) {
            auto slot = slots_[at];
            if (slot.position == 0) return std::nullopt;
            if (slot.hash == static_cast<std::uint32_t>(hash) && matches(slot.position - 1))
                return slot.position - 1;
        }
    }

    // After an entry was added at the end: `hash_of(position)` gives each one's.
    template <class HashOf>
    void grow(std::size_t entries, HashOf hash_of) {
        if (!is_used()) return rebuild(entries, hash_of);
        if (entries * 2 > slots_.size())
            for (auto slot : std::exchange(slots_, std::vector<Slot>(slots_.size() * 4)))
                if (slot.position != 0) add(slot);
        add(hash_of(entries - 1), entries - 1);
    }
    template <class HashOf>
    void rebuild(std::size_t entries, HashOf hash_of) {
        slots_.clear();
        if (entries <= few) return;
        slots_.resize(std::bit_ceil(entries * 3));
        for (std::size_t position = 0; position < entries; ++position) add(hash_of(position), position);
    }

    void remove(std::size_t hash, std::size_t position) {
        auto hole = slot_of(hash, position);
        // Closes the gap: later ones move up unless they'd stand before their own place.
        for (auto at = (hole + 1) & mask(); slots_[at].position != 0; at = (at + 1) & mask()) {
            auto way = (at - slots_[at].hash) & mask();
            if (way < ((at - hole) & mask())) continue;
            slots_[hole] = slots_[at];
            hole = at;
        }
        slots_[hole] = {};
    }
    void move(std::size_t hash, std::size_t from, std::size_t to) {
        slots_[slot_of(hash, from)].position = static_cast<std::uint32_t>(to + 1);
    }

private:
    static constexpr std::size_t few = 16;
    struct Slot {
        std::uint32_t hash = 0;
        std::uint32_t position = 0;  // counted from 1; 0 is a free slot
    };

    std::size_t mask() const { return slots_.size() - 1; }
    void add(std::size_t hash, std::size_t position) {
        add({static_cast<std::uint32_t>(hash), static_cast<std::uint32_t>(position + 1)});
    }
    void add(Slot slot) {
        auto at = slot.hash & mask();
        while (slots_[at].position != 0) at = (at + 1) & mask();
        slots_[at] = slot;
    }
    std::size_t slot_of(std::size_t hash, std::size_t position) const {
        auto at = hash & mask();
        while (slots_[at].position != position + 1) at = (at + 1) & mask();
        return at;
    }

    std::vector<Slot> slots_;  // their number is a power of two, above twice that of the entries
};

}  // namespace tolmo
