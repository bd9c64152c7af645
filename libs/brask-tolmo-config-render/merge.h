// Merging a document of the user's into a configuration.
//
//     configuration   {tun: {enable: true, mtu: 9000}, rules: [A, B]}
//     document        {tun: {mtu: 1400}, rules: [C]}
//     result          {tun: {enable: true, mtu: 1400}, rules: [C]}
#pragma once

#include "data/value.h"

namespace tolmo {

// Mappings are merged at every depth, all else is replaced: a list by a list, too. Two sections
// differ: the keys of "dns" are replaced whole, and "hosts" is replaced altogether. Top-level keys
// are lowercased.
void merge_into_config(Mapping& config, Mapping document);

}  // namespace tolmo
