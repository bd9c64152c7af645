// The failures of this library that a caller can recognise by type.
//
//     if (auto const* missing = item.failure().find<ProfileNotFound>()) … missing->uid …
#pragma once

#include "brask-tolmo-profile/foreign_text.h"
#include "data/record.h"

namespace tolmo {

struct ProfileNotFound {
    std::string uid;
    static constexpr auto fields = std::array{field<&ProfileNotFound::uid>()};

    std::string message() const { return fmt::format("failed to get the profile item \"uid:{}\"", uid); }
};

namespace remote_profile {
struct InvalidYaml {
    std::string reason;  // the reader's failure
    static constexpr auto fields = std::array{field<&InvalidYaml::reason>().unnamed()};
};
struct MissingProviders {};
struct Foreign {
    ForeignText kind;
    static constexpr auto fields = std::array{field<&Foreign::kind>().unnamed()};
};
}  // namespace remote_profile

// Why a downloaded text can't be a profile.
struct RemoteProfileError
    : std::variant<remote_profile::InvalidYaml, remote_profile::MissingProviders, remote_profile::Foreign> {
    using variant::variant;

    std::string message() const {
        if (auto const* foreign = std::get_if<remote_profile::Foreign>(this))
            return std::string(describe(foreign->kind));
        return std::holds_alternative<remote_profile::InvalidYaml>(*this)
                   ? "the remote profile data is invalid yaml"
                   : "profile does not contain `proxies` or `proxy-providers`";
    }
};

}  // namespace tolmo
