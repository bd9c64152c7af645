// The rules that the core follows.
#pragma once

#include "corelink/keys.h"
#include "corelink/words.h"

namespace tolmo::corelink {

struct Rule {
    Open<RuleType> type;
    std::int32_t index = 0;
    Text payload;
    Text proxy;
    std::int32_t size = 0;
    Mapping extra_keys;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{
        field<&Rule::type>(),  field<&Rule::index>(), field<&Rule::payload>(),
        field<&Rule::proxy>(), field<&Rule::size>(),  other_keys<&Rule::extra_keys>(),
    };
};

// In the order in which they are tried.
struct Rules {
    std::vector<Rule> list;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&Rules::list>("rules")};
};

}  // namespace tolmo::corelink
