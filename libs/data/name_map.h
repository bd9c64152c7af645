// Values under names, in the order in which the names came.
//
//     NameMap<Proxy> proxies;
//     proxies["HK 01"].alive = true;
//     if (auto* proxy = proxies.find("HK 01")) …
//     for (auto const& [name, proxy] : proxies) …
//
// For the many thousand nodes that a core can have: twice as fast to build and to walk as std::map.
#pragma once

#include <vector>

#include "data/position_index.h"
#include "data/text.h"

namespace tolmo {

template <class T>
class NameMap {
public:
    struct Entry {
        Text name;
        T value{};
        bool operator==(Entry const&) const = default;
    };
    using key_type = Text;
    using mapped_type = T;

    std::size_t size() const { return entries_.size(); }
    bool empty() const { return entries_.empty(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }

    T const* find(std::string_view name) const { return const_cast<NameMap*>(this)->find(name); }
    T* find(std::string_view name) {
        if (index_.is_used()) {
            auto found = index_.find(hash_of(name), [&](std::size_t i) { return entries_[i].name == name; });
            return found ? &entries_[*found].value : nullptr;
        }
        for (auto& entry : entries_)
            if (entry.name == name) return &entry.value;
        return nullptr;
    }
    bool contains(std::string_view name) const { return find(name); }

    void reserve(std::size_t size) { entries_.reserve(size); }

    // Adds the name if it's new. Adding one can move all values.
    T& operator[](Text name) {
        if (auto* known = find(name)) return *known;
        entries_.emplace_back().name = std::move(name);
        index_.grow(entries_.size(), [&](std::size_t i) { return hash_of(entries_[i].name); });
        return entries_.back().value;
    }

    bool operator==(NameMap const& other) const { return entries_ == other.entries_; }

private:
    std::vector<Entry> entries_;
    PositionIndex index_;
};

}  // namespace tolmo
