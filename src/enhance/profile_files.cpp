/*
 * Reads profiles and their edit layers from disk into the values that a build works with.
 * read_current_profile() and load_chain_item() each ask a FileCache, and the function they pass to
 * it parses the file only on a miss. check_chain_item() judges a bare text without reading a file,
 * so a change to what the loaders accept belongs there too.
 */
#include "enhance/profile_files.h"

#include "base/broken_line.h"
#include "base/files.h"
#include "brask-tolmo-profile/foreign_text.h"
#include "config/profile_list.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

// Names must match exactly: "Merge" is no type, nor are "remote" and "local", which are profiles
// and not layers.
std::optional<ChainType> chain_type(std::string_view name) {
    constexpr std::array<std::pair<std::string_view, ChainType>, 5> types = {{
        {"merge", ChainType::Merge},
        {"script", ChainType::Script},
        {"rules", ChainType::Rules},
        {"proxies", ChainType::Proxies},
        {"groups", ChainType::Groups},
    }};
    auto found = std::ranges::find(types, name, [](auto const& type) { return type.first; });
    return found == types.end() ? std::nullopt : std::optional(found->second);
}

// Counted from 1. In YAML only spaces and tabs are white space.
std::size_t first_line_with_content(std::string_view text) {
    for (std::size_t line = 1;; ++line) {
        auto const end = text.find('\n');
        auto const content = text.substr(0, end).find_first_not_of(" \t\r");
        // On a blank line `content` is npos and so not below `end`. The last line is returned
        // whatever it holds, which ends the loop: "# x\n" gives 2.
        if (end == text.npos || (content < end && text[content] != '#')) return line;
        text.remove_prefix(end + 1);
    }
}

// A few aliases can stand for gigabytes of text. The core has no memory for this much.
Result<Value> read_bounded_yaml(std::string_view text) { return read_core_yaml_within(250 << 20, text); }

Result<fs::path> file_of(PrfItem const& item) {
    if (!item.file) return fail("failed to get the file field");
    return profile_file_path(*item.file);
}

}  // namespace

Result<> check_chain_item(std::string_view type, std::string_view text) {
    auto const chain = chain_type(type);
    bool const is_profile = type == "remote" || type == "local";
    if (chain == ChainType::Script || (!chain && !is_profile)) return {};
    if (chain && chain != ChainType::Merge) {
        TRY(read_seq_map(text));
        return {};
    }
    // Merge keys are resolved before the shape is judged, so "<<: 1" fails here with its own line.
    auto const document = TRY(apply_merge_keys(TRY(read_bounded_yaml(text))));
    if (!is_profile)
        TRY(read_yaml(text));  // which refuses a second document; the core takes a profile's first one
    // An empty merge document changes nothing and is fine, but an empty profile is not.
    if (document.mapping() || (document.is_null() && !is_profile)) return {};
    auto const line = first_line_with_content(text);
    return fail("expected keys with values at line {}", line).with(BrokenLine{line});
}

// The callback copies the uid but keeps `this`, so it must not outlive this object.
PostNotice ProfileFiles::notices_about(PrfItem const& item) const {
    return [this, uid = item.uid.value_or("").str()](std::string_view key, Failure const& problem) {
        post_notice_(key, blamed_on(uid, problem));
    };
}

Result<Mapping> ProfileFiles::read_current_profile(IProfiles const& profiles) {
    if (!profiles.current || !profiles.items) return Mapping();
    auto item = profiles.get_item(*profiles.current);
    if (!item) return fail("failed to find the current profile \"uid:{}\"", *profiles.current);
    // The item's own text bypasses the cache, but its file field must still hold a valid name.
    if (auto const& text = (*item)->file_data)
        return parse_yaml_mapping(*text, TRY(file_of(**item)), notices_about(**item), read_bounded_yaml);
    return profiles_.get(TRY(file_of(**item)), [&](fs::path const& file) -> Result<Mapping> {
        auto profile = read_mapping(file, notices_about(**item), read_bounded_yaml);
        if (profile) return profile;
        // The text is read again only after a failure, to say what it is if it is no profile at
        // all. If it can't be read or isn't recognised, the first failure stands.
        auto const foreign = recognise_foreign_text(read_text(file).value_or(""));
        return foreign ? Failure(std::string(describe(*foreign))).with(fault_of(*foreign))
                       : profile.failure();
    });
}

std::map<fs::path, FileStamp> ProfileFiles::sources() const {
    auto sources = items_.stamps();
    // merge() keeps the entry that is already there, so for a file in both caches the stamp from
    // items_ counts.
    sources.merge(profiles_.stamps());
    return sources;
}

Result<ChainItemHandle> ProfileFiles::load_chain_item(PrfItem const& item) {
    if (!item.itype) return fail("failed to get the type field");
    return items_.get(TRY(file_of(item)), [&](fs::path const& file) -> Result<ChainItemHandle> {
        auto type = chain_type(*item.itype);
        if (!type) return fail("a profile item of type {:?} changes no configuration", item.itype->view());
        ChainItem loaded{.uid = item.uid.value_or("").str(), .type = *type};
        if (type == ChainType::Merge)
            loaded.merge = TRY(read_mapping(file, notices_about(item), read_bounded_yaml));
        else if (type == ChainType::Script)
            loaded.script = TRY(read_text(file));
        else
            loaded.edits = TRY(read_seq_map(TRY(read_text(file))));
        // Shared and const, so the cache and several builds can hold the same item without copying
        // it.
        return std::make_shared<ChainItem const>(std::move(loaded));
    });
}

}  // namespace tolmo
