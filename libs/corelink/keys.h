// How the keys of the core's records are spelled: in its replies, and for the page.
#pragma once

#include "data/record.h"

namespace tolmo::corelink {

// The core may leave out any key.
inline constexpr tolmo::Rules as_named{.all_defaulted = true};
inline constexpr tolmo::Rules in_camel_case{
    .keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase, .all_defaulted = true};
inline constexpr tolmo::Rules from_kebab_case{
    .keys_read = Spelling::kebab_case, .keys_written = Spelling::camelCase, .all_defaulted = true};

// An absent field is omitted for the page, not written as null.
inline constexpr tolmo::Rules from_kebab_case_omitting{.keys_read = Spelling::kebab_case,
                                                       .keys_written = Spelling::camelCase,
                                                       .all_defaulted = true,
                                                       .all_omitted = true};

}  // namespace tolmo::corelink
