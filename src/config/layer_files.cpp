/*
 * Loads the layers from their YAML files and saves them. Loading goes on in spite of damage: what
 * can't be read is reported as a notice, and defaults or an empty list stand in for a document
 * that is lost altogether. For each type a hash of the value last loaded or saved is kept, by
 * which is_stored() tells whether the value in memory has changed since. The core configuration
 * must be loaded before the settings, because their ports are taken from it.
 */
#include "config/layer_files.h"

#include "base/folder.h"
#include "base/mask.h"
#include "base/user_file.h"
#include "brask-tolmo-logging/log.h"
#include "data/json.h"
#include "data/lenient_yaml.h"
#include "http/web_page.h"
#include "utils/home_entries.h"
#include "utils/uid.h"
#include "utils/yaml_file.h"
#include "utils/yaml_mapping.h"

namespace tolmo {

namespace {

using std::filesystem::path;

// Hash of the value that was last loaded or saved.
template <class T>
std::atomic<std::size_t> stored_value;

template <class T>
std::size_t hash_of(T const& value) {
    // Equal JSON gives an equal hash, so a value that was changed and then changed back counts as
    // stored again.
    return std::hash<std::string>()(write_json(value));
}

// Keeps a copy of a document of which something can't be read.
void report_losses(path const& file, std::vector<LostValue> const& lost, Failure const* failure,
                   DocumentNotices& notices) {
    set_aside_before_saving(file);
    auto const aside = set_aside(file, "unreadable");
    // A failed copy doesn't stop the report; the notice then names no copy.
    if (!aside) log_failure(LogCategory::Config, aside.failure());
    auto notice = DocumentNotice::of_lost_values(file, lost);
    // With a failure the whole document is lost, so this notice replaces the one about single
    // values. It gives the cause where there is one, since the notice names the file itself.
    if (failure)
        notice = {DocumentProblem::Unreadable,
                  shown(file),
                  {},
                  mask_urls_in_text(failure->cause().value_or(*failure).full()),
                  {}};
    if (aside) notice.copy = shown(aside->copy);
    notices.add(std::move(notice));
}

// `parse` adds to the list what it has to leave out, and fails if nothing is left.
template <class Parse>
auto load(path const& file, DocumentNotices& notices, Parse const& parse)
    -> std::invoke_result_t<Parse, std::string_view, std::vector<LostValue>&> {
    // A missing file is a failure for the caller but gives no notice, as there is nothing to keep
    // or to mend.
    if (is_missing(file)) return fail("file not found \"{}\"", shown(file));
    auto const text = read_bytes(file).context("failed to read YAML file {}", shown(file));
    std::vector<LostValue> lost;
    if (text) {
        auto document = parse(*text, lost).context("failed to parse YAML file {}", shown(file));
        // Just one of these three cases applies. Content is accepted only if nothing was lost from
        // it; a document with gaps is reported but still returned for use.
        if (document && lost.empty()) accept_content(file, *text);
        if (document && !lost.empty()) report_losses(file, lost, nullptr, notices);
        if (!document) report_losses(file, {}, &document.failure(), notices);
        return document;
    }
    report_losses(file, {}, &text.failure(), notices);
    return text.failure();
}

template <class T>
Result<T> load_record(path const& file, DocumentNotices& notices) {
    return load(file, notices, [&](std::string_view text, std::vector<LostValue>& lost) {
        return read_yaml_leniently<T>(text, lost);
    });
}

Result<IBraskTemp> read_core_config(DocumentNotices& notices) {
    auto const file = brask_config_path();
    if (!file) return fail("Failed to get brask path");
    return load(*file, notices, parse_core_config);
}

template <class T>
Result<> save_layer(path const& file, auto const& content, std::string_view header) {
    TRY(save_yaml(file, content, header));
    // Reached only after a successful save. After a failed one the old hash stays, so the new
    // value still counts as not stored.
    stored_value<T> = hash_of(content);
    return {};
}

// Fills in what older versions didn't write. Returns whether it removed what must not stay in the file.
bool repair(PrfItem& item) {
    // The uid and the options filled in here don't cause a save; only an unusable home address
    // does, through the return value.
    if (!item.uid) item.uid = make_uid("d");
    if (item.itype == "remote") {
        if (!item.option) item.option.emplace();
        if (!item.option->allow_auto_update) item.option->allow_auto_update = true;
    }
    // An item without a home address, or with one that can be normalized, is kept as it is.
    if (!item.home || http::normalize_web_page_url(*item.home)) return false;
    item.home.reset();
    return true;
}

// The list may have been lost or replaced by an empty one, while the profiles are still in their folder.
void report_unlisted_profiles(path const& file, std::vector<PrfItem> const& items, DocumentNotices& notices) {
    auto const is_profile = [](PrfItem const& item) {
        return item.itype == "remote" || item.itype == "local";
    };
    auto const folder = app_profiles_dir();
    // A single remote or local profile in the list is enough to show that it wasn't lost, so no
    // files are looked for.
    if (std::ranges::any_of(items, is_profile) || !folder) return;
    std::vector<std::string> names;
    for (auto const& other : list_folder(*folder).value_or({})) {
        constexpr std::size_t uid_length = 12;
        auto const name = other.stem().string();
        // Matches names such as "Rabc12345678.yaml": an R or L and 11 more characters, 12 in all
        // before the extension.
        if (name.size() == uid_length && (name[0] == 'R' || name[0] == 'L') && other.extension() == ".yaml")
            names.push_back(shown(other.filename()));
    }
    // The names go into the text by which repeated notices are recognized, so their order must not
    // depend on the folder's listing.
    std::ranges::sort(names);
    if (!names.empty())
        notices.add({DocumentProblem::ProfilesUnlisted, shown(file), std::move(names), "", std::nullopt});
}

}  // namespace

Result<IBraskTemp> parse_core_config(std::string_view text, std::vector<LostValue>& lost) {
    auto const parse = [](std::string_view text) {
        return parse_yaml_mapping(text, text_of(HomeEntry::BaseConfig), [](auto, auto const&) {});
    };
    auto config = parse(text);
    // Second attempt, only if the whole text can't be parsed: the broken blocks are cut out and
    // listed in `lost`. If this fails too, the function fails.
    if (!config) config = parse(without_broken_blocks(text, lost));
    IBraskTemp core{TRY(std::move(config))};
    // What is removed here or by close_lan_if_unlimited() also goes into `lost`, so load() reports
    // the document instead of accepting its content.
    std::ranges::move(core.remove_unusable_values(), std::back_inserter(lost));
    core.complete();
    close_lan_if_unlimited(core.config, lost);
    return core;
}

IBraskTemp load_core_config(DocumentNotices& notices) {
    auto core = read_core_config(notices);
    if (!core)
        log_error(LogCategory::Config, "failed to load brask config, using template: {}",
                  mask_urls_in_text(core.failure().full()));
    auto loaded = core ? core.take() : IBraskTemp::defaults();
    // Also set for the defaults that stand in for a broken file. As long as they stay unchanged
    // they count as stored, and the save at the program's end can leave the user's file alone.
    stored_value<IBraskTemp> = hash_of(loaded.config);
    return loaded;
}

// The core configuration decides on these three ports; whatever the settings file held for them is
// overwritten.
void take_ports(ITolmo& settings, IBraskTemp const& core) {
    auto const ports = BraskInfo::from_config(core.config);
    settings.tolmo_mixed_port = ports.mixed_port;
    settings.tolmo_socks_port = ports.socks_port;
    settings.tolmo_port = ports.port;
}

ITolmo load_settings(IBraskTemp const& core, DocumentNotices& notices) {
    auto const file = tolmo_config_path();
    if (!file) {
        log_error(LogCategory::Config, "failed to get tolmo config path: {}", file.failure().full());
        return ITolmo::defaults();
    }
    auto settings = load_record<ITolmo>(*file, notices);
    if (!settings)
        log_error(LogCategory::Config, "failed to read tolmo config: {}",
                  mask_urls_in_text(settings.failure().full()));
    auto loaded = settings ? settings.take() : ITolmo::defaults();
    // Stored files can hold this former address of the overview.
    if (loaded.start_page == "/home") loaded.start_page = "/";
    take_ports(loaded, core);
    // Taken after the ports and the start page were adjusted, so these adjustments alone don't
    // make the settings count as changed.
    stored_value<ITolmo> = hash_of(loaded);
    return loaded;
}

IProfiles load_profiles(DocumentNotices& notices) {
    auto const file = profiles_path();
    if (!file) {
        log_error(LogCategory::Config, "failed to get profiles path: {}", file.failure().full());
        return {};
    }
    auto profiles = load_record<IProfiles>(*file, notices);
    if (!profiles) {
        log_error(LogCategory::Config, "failed to read profiles.yaml: {}",
                  mask_urls_in_text(profiles.failure().full()));
        stored_value<IProfiles> = hash_of(IProfiles());
        return {};
    }
    // After a successful load `items` is always present, even if the file has no such key.
    if (!profiles->items) profiles->items.emplace();
    bool must_save = false;
    // The operator |= calls repair() for each item; a short-circuiting || would skip the items
    // after the first hit.
    for (auto& item : *profiles->items) must_save |= repair(item);
    report_unlisted_profiles(*file, *profiles->items, notices);
    stored_value<IProfiles> = hash_of(*profiles);
    // If this save fails, it is only logged, and the repaired list is used from memory.
    if (must_save)
        if (auto saved = save_profiles(*profiles); !saved)
            log_error(LogCategory::Config, "无法保存已清理的 profiles.yaml: {}", saved.failure().full());
    return profiles.take();
}

Result<> save_core_config(IBraskTemp const& core) {
    // Hashes `core.config`, not the whole object, just as load_core_config() and is_stored() do;
    // the three must agree.
    return save_layer<IBraskTemp>(TRY(brask_config_path()), core.config, "# Generated by Nimbro");
}

Result<> save_settings(ITolmo const& settings) {
    return save_layer<ITolmo>(TRY(tolmo_config_path()), settings, "# Nimbro Config");
}

Result<> save_profiles(IProfiles const& profiles) {
    return save_layer<IProfiles>(TRY(profiles_path()), profiles, "# Profiles Config for Nimbro");
}

// Example: after loading "en", a change to "fa" gives another hash and false, until a save stores
// the new one.
bool is_stored(IBraskTemp const& core) { return stored_value<IBraskTemp> == hash_of(core.config); }
bool is_stored(ITolmo const& settings) { return stored_value<ITolmo> == hash_of(settings); }
bool is_stored(IProfiles const& profiles) { return stored_value<IProfiles> == hash_of(profiles); }

}  // namespace tolmo
