/*
 * Turns a file of the user's into an immutable chain item, parsed in the way its type asks for.
 * The work happens in the loader passed to the file cache, so an unchanged file is served without
 * it.
 */
#include "enhance/chain_files.h"

#include "base/files.h"
#include "base/yaml.h"

namespace tolmo {

namespace {

std::optional<ChainType> chain_type(std::string_view name) {
    constexpr std::array<std::pair<std::string_view, ChainType>, 5> types = {{
        {"merge", ChainType::Merge},
        {"script", ChainType::Script},
        {"rules", ChainType::Rules},
        {"proxies", ChainType::Proxies},
        {"groups", ChainType::Groups},
    }};
    // The match is exact, so "Merge" is as unknown as "remote".
    auto found = std::ranges::find(types, name, [](auto const& type) { return type.first; });
    return found == types.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace

Result<ChainItemHandle> ChainFiles::load_chain_item(std::string_view uid, std::string_view type,
                                                    std::filesystem::path const& file) {
    // The cache goes by the file. The uid and type of a later request don't matter while the first
    // item is still valid.
    return files_.get(file, [&](auto const&) -> Result<ChainItemHandle> {
        auto known_type = chain_type(type);
        if (!known_type) return fail("a profile item of type {:?} changes no configuration", type);
        ChainItem item{.uid = std::string(uid), .type = *known_type};
        // Only merge documents can post a notice to the user. The three types left over at the end
        // share the form of an edit list.
        if (item.type == ChainType::Merge)
            item.merge = TRY(read_mapping(file, post_notice_));
        else if (item.type == ChainType::Script)
            item.script = TRY(read_text(file));
        else
            item.edits = TRY(read_yaml<SeqMap>(TRY(read_text(file))));
        return std::make_shared<ChainItem const>(std::move(item));
    });
}

}  // namespace tolmo
