// Builds a Value from the events of a parser.
//
// Finished values wait on one stack until the list or mapping around them ends, which then takes
// them in its exact size.
#pragma once

#include <vector>

#include "data/text_pool.h"
#include "data/value.h"

namespace tolmo {

class TreeBuilder {
public:
    std::size_t depth() const { return starts_.size(); }
    void add(Value value) { finished_.push_back(std::move(value)); }
    void add_text(std::string_view text) { finished_.emplace_back(texts_.make(text)); }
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
        Mapping mapping;
        auto twice = mapping.fill({first, finished_.end()});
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

    TextPool texts_;
    std::vector<Value> finished_;
    std::vector<std::size_t> starts_;
};

}  // namespace tolmo
