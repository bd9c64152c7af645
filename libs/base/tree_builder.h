// Builds a Value from the events of a parser.
//
// Finished values wait on one stack until the list or mapping around them ends, which then takes
// them in its exact size.
#pragma once

#include <vector>

#include "base/value.h"

namespace tolmo {

class TreeBuilder {
public:
    std::size_t depth() const { return starts_.size(); }
    void add(Value value) { finished_.push_back(std::move(value)); }
    void begin() { starts_.push_back(finished_.size()); }
    void end_list() {
        auto first = take_start();
        std::vector<Value> items{std::make_move_iterator(first), std::make_move_iterator(finished_.end())};
        finished_.erase(first, finished_.end());
        add(List(std::move(items)));
    }
    // Keys and values were added in turn. Gives the first key that stood twice, if any; its last
    // value counts.
    std::optional<Value> end_mapping() {
        auto first = take_start();
        std::optional<Value> twice;
        Mapping mapping;
        for (auto at = first; at != finished_.end(); at += 2) {
            if (!twice && mapping.contains(at[0])) twice = at[0];
            mapping.set(std::move(at[0]), std::move(at[1]));
        }
        finished_.erase(first, finished_.end());
        add(std::move(mapping));
        return twice;
    }
    Value& last() { return finished_.back(); }
    Value take() { return finished_.empty() ? Value() : std::move(finished_.back()); }

private:
    std::vector<Value>::iterator take_start() {
        auto start = starts_.back();
        starts_.pop_back();
        return finished_.begin() + static_cast<std::ptrdiff_t>(start);
    }

    std::vector<Value> finished_;
    std::vector<std::size_t> starts_;
};

}  // namespace tolmo
