#include "brask-tolmo-profile/profiles.h"

namespace tolmo {

Result<PrfItem const*> IProfiles::get_item(std::string_view uid) const {
    if (items)
        for (auto const& item : *items)
            if (item.uid == uid) return &item;
    return ProfileNotFound{uid};
}

Result<> validate_profile_file_name(std::string_view name) {
    // A drive like "C:" would be no name either where the file may have come from.
    bool is_drive = name.size() >= 2 && name[1] == ':' && std::isalpha(static_cast<unsigned char>(name[0]));
    if (name.empty() || name == "." || name == ".." || is_drive ||
        name.find_first_of(std::string_view("/\\\0", 3)) != std::string_view::npos)
        return fail("profile file must be a single filename");
    return {};
}

}  // namespace tolmo
