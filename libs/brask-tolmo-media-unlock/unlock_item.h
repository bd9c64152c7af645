// The result of one media check.
#pragma once

#include "data/record.h"

namespace tolmo::media_unlock {

struct UnlockItem {
    std::string name;
    std::string status;                     // "Pending", "Yes", "No", "Failed", or a longer text
    std::optional<std::string> region;      // a flag and a code
    std::optional<std::string> check_time;  // local time; none while pending

    static constexpr auto fields = std::array{
        field<&UnlockItem::name>(),
        field<&UnlockItem::status>(),
        field<&UnlockItem::region>(),
        field<&UnlockItem::check_time>(),
    };
};

}  // namespace tolmo::media_unlock
