// Edit lists: what a user adds to a profile's rules, proxies or groups, and what he takes away.
#pragma once

#include <string>
#include <vector>

#include "data/record.h"

namespace tolmo {

struct SeqMap {
    std::vector<Value> prepend;
    std::vector<Value> append;
    std::vector<std::string> remove;  // names

    static constexpr auto fields = std::array{
        field<&SeqMap::prepend>("prepend"),
        field<&SeqMap::append>("append"),
        field<&SeqMap::remove>("delete"),
    };
};

// Applies an edit list to the list under `key`, which ends as the last key, also when nothing
// changed. For "proxies" the groups follow: removed proxies leave them, and new ones come first in
// the first group from which the user selects.
void apply_seq_map(Mapping& config, SeqMap const& edits, std::string_view key);

}  // namespace tolmo
