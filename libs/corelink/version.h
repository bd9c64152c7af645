// The core's reply to GET /version.
#pragma once

#include "corelink/keys.h"

namespace tolmo::corelink {

// Keys other than these two are kept and follow them: {"x":1,"version":"v1"} becomes
// {"meta":false,"version":"v1","x":1}.
struct MihomoVersion {
    bool meta = false;
    Text version;
    Mapping extra_keys;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{
        field<&MihomoVersion::meta>(),
        field<&MihomoVersion::version>(),
        other_keys<&MihomoVersion::extra_keys>(),
    };
};

}  // namespace tolmo::corelink
