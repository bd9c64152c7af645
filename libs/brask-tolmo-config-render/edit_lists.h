// Edit lists: the entries that a user adds to or removes from a profile's rules, proxies or groups.
//
//     auto const edits = TRY(read_seq_map("{prepend: ['DOMAIN,a.example,DIRECT'], delete: ['MATCH,Main']}"));
//     apply_seq_map(config, edits, "rules");
#pragma once

#include <string>
#include <vector>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo {

struct SeqMap {
    std::vector<Value> prepend;
    std::vector<Value> append;
    std::vector<std::string> remove;  // names
};

// The entries stay as they were written, with their order; merge keys are applied. A missing list is empty.
Result<SeqMap> read_seq_map(std::string_view yaml);

// Applies an edit list to the list under `key`, which becomes the last key even if nothing changed. Domains in added rules
// get the form that DNS uses. For "proxies" it also updates the groups: removed proxies leave them, and the first group of
// type "select" offers the new ones. No group gets a proxy that is dialled through it.
void apply_seq_map(Mapping& config, SeqMap const& edits, std::string_view key);

}  // namespace tolmo
