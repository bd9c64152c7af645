#include "core/validate/geo_data_files.h"

#include <algorithm>
#include <fstream>
#include <future>
#include <ranges>

#include <sys/xattr.h>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/white_space.h"
#include "base/work_limit.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/core_files.h"
#include "core/validate/geo_data.h"
#include "core/validate/geo_database.h"
#include "data/content.h"
#include "enhance/file_cache.h"
#include "utils/dirs.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t most_lists = 100'000;  // in one file; the usual ones have up to 2000
constexpr auto longest_look = std::chrono::seconds(10);

// Files with lists have the form of Protocol Buffers. A field's key also tells whether it has a number or a content.
constexpr std::uint64_t list_key = 10, name_key = 10, entry_key = 18;

struct Field {
    std::uint64_t key;
    std::string_view content;
};

// Seven bits a byte, the lowest first.
std::optional<std::uint64_t> take_number(std::string_view& bytes) {
    std::uint64_t number = 0;
    for (std::size_t i = 0; i < bytes.size() && i < 9; ++i) {
        number |= std::uint64_t(bytes[i] & 0x7F) << (7 * i);
        if (bytes[i] & 0x80) continue;
        bytes.remove_prefix(i + 1);
        return number;
    }
    return std::nullopt;
}

std::optional<Field> take_field(std::string_view& bytes) {
    auto const key = take_number(bytes);
    auto const number = take_number(bytes);
    if (!key || !number || *key < 8) return std::nullopt;
    bool const has_content = (*key & 7) == 2;
    if (!has_content && (*key & 7) != 0) return std::nullopt;
    auto const size = has_content ? *number : 0;
    if (size > bytes.size()) return std::nullopt;
    Field const field{*key, bytes.substr(0, size)};
    bytes.remove_prefix(size);
    return field;
}

// Only an address begins with a text as field 1. Of a site, that is its kind, a number.
bool is_sound(std::string_view entry, bool is_address) {
    bool sound = entry.empty() || entry.starts_with('\n') == is_address;
    while (sound && !entry.empty()) sound = take_field(entry).has_value();
    return sound;
}

// Each list begins with its name. The core wants to find "CN", and reads the file from its beginning to each list that it needs.
// In a list that is damaged, it finds nothing.
GeoDataState look_at_lists(std::string_view file, bool of_addresses) {
    bool has_china = false, is_empty = true;
    for (std::size_t lists = 0; !file.empty(); ++lists) {
        auto const next = take_field(file);
        if (!next || next->key != list_key || lists == most_lists) return GeoDataState::Damaged;
        auto fields = next->content;
        auto const first = take_field(fields);
        if (!first || first->key != name_key) return GeoDataState::Damaged;
        has_china |= ascii_lower(first->content) == "cn";
        is_empty &= fields.empty();
        while (!fields.empty()) {
            auto const field = take_field(fields);
            if (!field || (field->key == entry_key && !is_sound(field->content, of_addresses)))
                return GeoDataState::Damaged;
        }
    }
    if (is_empty) return has_china ? GeoDataState::Empty : GeoDataState::Damaged;
    return has_china ? GeoDataState::Usable : GeoDataState::Incomplete;
}

// The file itself remembers what it was found to be, so that a start needn't read 30 MB. Where the file system has no such
// attributes, each start does.
constexpr char attribute[] = "user.brask-tolmo.geo-data";

std::string describe_look(FileStamp const& stamp, GeoDataState state) {
    return fmt::format("4 {} {} {}", stamp.size, stamp.changed, std::to_underlying(state));
}

std::optional<GeoDataState> remembered_state(fs::path const& file, FileStamp const& stamp) {
    using enum GeoDataState;
    std::array<char, 100> note;
    auto const size = getxattr(file.c_str(), attribute, note.data(), note.size());
    for (auto const state : {Usable, Empty, Damaged, Incomplete})
        if (size > 0 &&
            std::string_view(note.data(), static_cast<std::size_t>(size)) == describe_look(stamp, state))
            return state;
    return std::nullopt;
}

}  // namespace

fs::path find_geo_data(fs::path const& folder, std::string_view name) {
    auto const is_the_one = [&](fs::path const& file) {
        auto const found = ascii_lower(file.filename().native());
        std::error_code unknown;
        return (found == ascii_lower(name) ||
                (name == geo_data::addresses && (found == "country.mmdb" || found == "geoip.db"))) &&
               !is_directory(file, unknown);
    };
    auto files = list_folder(folder).value_or({});
    std::erase_if(files, std::not_fn(is_the_one));
    return files.empty() ? folder / name : std::ranges::min(files);
}

GeoDataState look_at_geo_data(fs::path const& file, std::string_view content) {
    auto const name =
        ascii_lower((file.extension() == damaged_extension ? file.stem() : file.filename()).native());
    if (name.ends_with(".dat")) return look_at_lists(content, name.starts_with("geoip"));
    // Pointers can make a few bytes stand for any number of long values. This has a time of its own: a look that ended with
    // the building of a configuration would begin anew at the next one.
    auto const look = [&] {
        return limit_work(longest_look, Wait(),
                          [&]() -> Result<GeoDataState> { return look_at_geo_database(content); });
    };
    return std::async(std::launch::async, look).get().value_or(GeoDataState::Damaged);
}
GeoDataState look_at_geo_data(fs::path const& file) {
    static FileCache<GeoDataState> looked_at{100};
    auto const look = [](fs::path const& file) -> Result<GeoDataState> {
        auto const stamp = TRY(stamp_of(file));
        if (auto const state = remembered_state(file, stamp)) return *state;
        auto const state = look_at_geo_data(file, TRY(read_bytes(file)));
        auto const note = describe_look(stamp, state);
        (void)setxattr(file.c_str(), attribute, note.data(), note.size(), 0);
        return state;
    };
    if (auto const state = looked_at.get(file, look)) return *state;
    // At a named pipe, the core would wait for ever. At a link that leads nowhere, it would try to download the data.
    return is_missing(file) ? GeoDataState::Empty : GeoDataState::Damaged;
}

std::string empty_geo_data(std::string_view name) {
    if (name.ends_with(".dat")) return std::string(list_of_china);
    return empty_geo_database(name == geo_data::networks ? "GeoLite2-ASN" : "Meta-geoip0");
}

namespace {

using Names = std::set<std::string, std::less<>>;

// What the conditions of rules name, by their types: "GEOSITE,!google@ads" is {"geosite": {"google"}}.
using Uses = std::map<std::string, Names, std::less<>>;

// A line of a list. Behind a rule, only YAML has comments, and "C #.exe" in quotes has none.
std::string_view without_comment(std::string_view line) {
    line = trimmed(line);
    if (line.starts_with('#') || line.starts_with("//")) return "";
    bool const may_end_with_one = line.starts_with('-') && line.find_first_of("'\"") == line.npos;
    return may_end_with_one ? line.substr(0, std::min(line.find(" #"), line.find("\t#"))) : line;
}

Uses find_uses(std::string_view rules) {
    Uses uses;
    auto const add = [&](std::string_view type, std::string_view name) {
        if (type != "rule-set" && geo_data::file_for(type, name, Mapping()).empty()) return;
        auto& names = uses[std::string(type)];
        if (names.size() <= most_lists) names.insert(geo_data::list_name(name));
    };
    for (auto const line : std::views::split(rules, '\n'))
        for_each_condition(without_comment({line.begin(), line.end()}), add);
    return uses;
}

bool has_lists(fs::path const& file, Names const& wanted) {
    static FileCache<std::shared_ptr<Names const>> looked_at{10};
    auto const look = [](fs::path const& file) -> Result<std::shared_ptr<Names const>> {
        auto const bytes = TRY(read_bytes(file));
        Names names;
        for (std::string_view rest = bytes; auto list = take_field(rest);)
            if (auto const name = take_field(list->content)) names.insert(ascii_lower(name->content));
        if (bytes.ends_with(list_of_china)) names.erase("cn");
        return std::make_shared<Names const>(std::move(names));
    };
    auto const names = looked_at.get(file, look);
    return names && std::ranges::all_of(wanted, [&](auto const& name) { return (*names)->contains(name); });
}

using SharedUses = std::shared_ptr<Uses const>;

Result<SharedUses> uses_in_list(std::string_view path) {
    // Each build of a configuration asks, and there can be many large lists.
    static FileCache<SharedUses> looked_at{100'000};
    return looked_at.get(TRY(downloaded_list(path)), [](fs::path const& file) -> Result<SharedUses> {
        return std::make_shared<Uses const>(find_uses(TRY(read_bytes(file))));
    });
}

// By the names of the sets of rules. Many can read the same list.
std::map<std::string, SharedUses> uses_of_sets(Mapping const& config) {
    std::map<std::string, SharedUses> all;
    for (auto const& [name, item] : mapping_in(config["rule-providers"])) {
        auto const& set = item.untagged();
        if (set["behavior"].untagged() != Value("classical")) continue;
        SharedUses uses;
        if (auto const path = text_in(set["path"]); !path.empty() && set["type"].untagged() != "inline")
            uses = uses_in_list(path).value_or(nullptr);
        if (!uses) {
            std::string rules;
            for (auto const& rule : list_in(set["payload"])) rules += fmt::format("{}\n", text_in(rule));
            uses = std::make_shared<Uses const>(find_uses(rules));
        }
        if (!uses->empty()) all[core_key_name(name.untagged()).value_or("").str()] = uses;
    }
    return all;
}

// Whether that list is only there for the core.
bool lacks_china(fs::path const& file) {
    std::ifstream bytes(file, std::ios::binary);
    bytes.seekg(-static_cast<std::streamoff>(list_of_china.size()), std::ios::end);
    return std::string(std::istreambuf_iterator(bytes), {}) == list_of_china;
}

}  // namespace

ListsWithoutGeoData lists_without_geo_data(Mapping const& config, std::set<std::string_view> const& missing) {
    auto const sets = uses_of_sets(config);
    auto const folder =
        sets.empty() ? fs::path() : prepare_home_for_check(geo_data_folder(config)).value_or("");
    ListsWithoutGeoData lacking;
    if (folder.empty()) return lacking;
    auto const lacks = [&](std::string_view file, Names const& lists) {
        auto const place = find_geo_data(folder, file);
        return missing.contains(file) || look_at_geo_data(place) != GeoDataState::Usable ||
               (file.ends_with(".dat") && !has_lists(place, lists));
    };
    std::map<SharedUses, std::set<std::string>> files_lacked;
    std::set<std::string> all;
    for (auto const& [name, uses] : sets) {
        auto const [files, is_new] = files_lacked.try_emplace(uses);
        if (is_new)
            for (auto const& [type, lists] : *uses)
                if (auto const file = geo_data::file_for(type, "", config);
                    !file.empty() && lacks(file, lists))
                    files->second.emplace(file);
        if (files->second.empty()) continue;
        lacking[name] = files->second;
        all.insert(files->second.begin(), files->second.end());
    }
    if (all.empty()) return lacking;
    for (auto const& [name, uses] : sets)
        if (uses->contains("rule-set")) lacking[name] = all;  // it may name one of those
    return lacking;
}

std::set<std::string> leave_out_missing_geo_data(Mapping& config, std::set<std::string_view> missing) {
    auto const folder = prepare_home_for_check(geo_data_folder(config));
    if (!folder) {
        log_failure(LogCategory::Config, folder.failure());
        return {};
    }
    std::set<std::string_view> without_china;
    for (auto const name : geo_data::all)
        if (auto const file = find_geo_data(*folder, name); look_at_geo_data(file) != GeoDataState::Usable)
            missing.insert(name);
        else if (lacks_china(file))
            without_china.insert(name);
    return leave_out_geo_data(config, missing, lists_without_geo_data(config, missing), without_china);
}

std::set<std::string> needed_geo_data(Mapping config) {
    return leave_out_missing_geo_data(config, {geo_data::all.begin(), geo_data::all.end()});
}

}  // namespace tolmo
