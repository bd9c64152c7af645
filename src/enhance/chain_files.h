// Loading what the user lays over a profile: merge documents, scripts and edit lists.
#pragma once

#include "brask-tolmo-config-render/chain_item.h"
#include "enhance/file_cache.h"
#include "utils/yaml_mapping.h"

namespace tolmo {

class ChainFiles {
public:
    explicit ChainFiles(PostNotice post_notice) : post_notice_(std::move(post_notice)) {}

    // `type` is the profile item's: "merge", "script", "rules", "proxies" or "groups". A file that hasn't
    // changed is not read again, whichever item asks for it.
    Result<ChainItemHandle> load_chain_item(std::string_view uid, std::string_view type,
                                            std::filesystem::path const& file);

private:
    PostNotice const post_notice_;
    FileCache<ChainItemHandle> files_;
};

}  // namespace tolmo
