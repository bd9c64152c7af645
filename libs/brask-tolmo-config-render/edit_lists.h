// Edit lists: what a user adds to a profile's rules, proxies or groups, and what is taken away.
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

// The entries stay as they were written, with their order and tags; merge keys are applied.
Result<SeqMap> read_seq_map(std::string_view yaml);

// Applies an edit list to the list under `key`, which ends as the last key, also when nothing
// changed. For "proxies" the groups follow: removed proxies leave them, and new ones come first in
// the first group from which the user selects.
void apply_seq_map(Mapping& config, SeqMap const& edits, std::string_view key);

}  // namespace tolmo
