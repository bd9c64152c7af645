#include "core/manager/moved_lists.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/core_files.h"
#include "data/content.h"
#include "data/name_map.h"
#include "enhance/ways_to_lists.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

using std::filesystem::path;

struct MovedList {
    path earlier, file;
    bool has_new_address;  // else just another name
};

// Nothing if there is no such file.
std::optional<std::int64_t> changed(path const& file) {
    auto const stamp = stamp_of(file);
    return stamp ? std::optional(stamp->changed) : std::nullopt;
}

// Else the core asks for it only once, and never if there is a file.
bool is_renewed(Mapping const& list) {
    return list["interval"].untagged().integer<std::uint32_t>().value_or(0) > 0;
}

// Only within a profile, and if the core can read it.
bool can_stand_in(Mapping const& earlier, Mapping const& list) {
    return path(text_in(earlier["path"])).parent_path() == path(text_in(list["path"])).parent_path() &&
           earlier["format"] == list["format"] && earlier["behavior"] == list["behavior"];
}

std::vector<MovedList> find_moved_lists(Mapping const& running, Mapping const& next,
                                        std::string_view section) {
    auto const &before = mapping_in(running[section]), &after = mapping_in(next[section]);
    NameMap<Mapping const*> by_address;
    NameMap<bool> still_used;
    for (auto const& [_, provider] : before)
        by_address[Text(text_in(mapping_in(provider)["url"]))] = &mapping_in(provider);
    for (auto const& [_, provider] : after) still_used[Text(text_in(mapping_in(provider)["url"]))] = true;

    std::vector<MovedList> found;
    auto const home = core_home_dir();
    if (!home) return found;
    for (auto const& [name, value] : after) {
        auto const& provider = mapping_in(value);
        auto const* const* same = by_address.find(text_in(provider["url"]));
        auto const* known = before.find(name);
        auto const* earlier = same ? *same : known ? &mapping_in(*known) : nullptr;
        if (!earlier || provider["type"].untagged() != "http" || (*earlier)["path"] == provider["path"] ||
            !can_stand_in(*earlier, provider))
            continue;
        if (!same && (still_used.contains(text_in((*earlier)["url"])) || !is_renewed(provider))) continue;
        auto const source = downloaded_list(text_in((*earlier)["path"])),
                   present = downloaded_list(text_in(provider["path"]));
        // A list can return to an address that it has had before.
        if (source && present && changed(*source) > changed(*present))
            found.push_back({*source, *home / text_in(provider["path"]), !same});
    }
    return found;
}

Result<> copy_list(MovedList const& list) {
    std::error_code failed;
    create_directories(list.file.parent_path(), failed);
    auto const draft = path(list.file) += ".earlier";
    TRY(copy_file_atomically(list.earlier, draft, IfTaken::replace));
    // So old that the core asks for the new list as soon as it has loaded this one, and again until it comes.
    last_write_time(draft, list.has_new_address ? time_of_stand_in : last_write_time(list.earlier, failed),
                    failed);
    return move_file(draft, list.file);
}

}  // namespace

void let_earlier_lists_stand_in(Mapping const& running, Mapping const& next) {
    for (std::string_view const section : {"proxy-providers", "rule-providers"})
        for (auto const& list : find_moved_lists(running, next, section))
            if (auto const copied = copy_list(list); !copied)
                log_failure(LogCategory::Core, copied.failure());
}

}  // namespace tolmo
