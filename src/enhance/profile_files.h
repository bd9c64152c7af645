// Loads the files of the user's profiles and their edit layers. One that hasn't changed since it was
// last read is not read again.
//
//     auto const config = TRY(files.read_current_profile(profiles));
#pragma once

#include "brask-tolmo-config-render/chain_item.h"
#include "brask-tolmo-profile/profiles.h"
#include "enhance/file_cache.h"
#include "utils/yaml_mapping.h"

namespace tolmo {

// Whether a build can read the text as an item of this type. Failures name the line. Scripts pass.
Result<> check_chain_item(std::string_view type, std::string_view text);

class ProfileFiles {
public:
    explicit ProfileFiles(PostNotice post_notice) : post_notice_(std::move(post_notice)) {}

    // The configuration of the current profile; empty when there is none. An item that still carries its text needs no file.
    Result<Mapping> read_current_profile(IProfiles const& profiles);

    // A merge document, a script or an edit list. The same file gives the same item, for any uid.
    Result<ChainItemHandle> load_chain_item(PrfItem const& item);

    // The files that were read, and as which.
    std::map<std::filesystem::path, FileStamp> sources() const;

private:
    // For what is wrong with the item's file.
    PostNotice notices_about(PrfItem const& item) const;

    PostNotice const post_notice_;
    FileCache<Mapping> profiles_{1};  // they are large, and one is current
    FileCache<ChainItemHandle> items_{1000};
};

}  // namespace tolmo
